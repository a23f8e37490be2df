#pragma once

namespace osmara {

// Makes the three fonts of the GUI. When one can't be used, none is there afterwards; with showMessages the user is
// told.
bool LoadFonts(bool showMessages);

}
