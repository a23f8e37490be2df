#pragma once

namespace osmara {

// What to write where a letter is missing: "r" for "ř", and step by step "ê", then "e" for "ế". 0 when there is nothing
// like it: letters of other scripts have no counterpart that would hold for every language.
char32_t PlainerLetter(char32_t letter);

}
