#pragma once

namespace osmara {

// When a headset is there, asks whether to use it, and connects to it. False when the user would rather not start the
// program at all.
bool OfferHeadset();

}
