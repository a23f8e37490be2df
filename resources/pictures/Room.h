#pragma once

#include "Picture.h"

namespace osmara {

// For the buttons in the headset, 128 x 128. A head shows the plane that it is seen in, and the cut that parts it.
void DrawHeadFromFront(Picture& picture);
void DrawHeadFromSide(Picture& picture);
void DrawHeadCutAcross(Picture& picture);
void DrawPeeledHead(Picture& picture);
void DrawControllers(Picture& picture);
void DrawTracker(Picture& picture);

}
