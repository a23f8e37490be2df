#pragma once

class DcmItem;
class DcmTagKey;

namespace osmara {

// Some makers tell of diffusion in private elements, and the toolkit knows their types by the maker's name. Where it
// doesn't know that, or an anonymiser has taken it out, it reads mere bytes, and a b-value of 0 as the text "30".
// This gives such an element the type that it has with the maker who is known for its place. All others stay.
void GiveTypeOfKnownMaker(DcmItem& item, const DcmTagKey& tag);

}
