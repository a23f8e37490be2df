#pragma once

#include "Picture.h"

namespace osmara {

void DrawStandingFigure(Picture& picture, bool female);
// A strip of the skeleton from head to pelvis; the strips stack into one figure.
void DrawSkeleton(Picture& picture, int firstRow);

}
