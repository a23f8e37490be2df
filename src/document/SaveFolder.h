#pragma once

namespace osmara {

// Sets the folder in which file dialogs start. With the option --emulate-thinclient, the file "save_to.cfg" beside the
// program can name another one. The name may contain environment variables, such as %HOME%.
void SetUpSaveFolder();

}
