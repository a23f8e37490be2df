#pragma once

namespace osmara {

// Decides where files are saved unless the user says otherwise. On a thin client "save_to.cfg" beside the program may
// name a folder, with environment variables in it.
void ChooseSaveFolder();

}
