#pragma once

#include "foundation/Color.h"
#include "foundation/Relaxed.h"

namespace osmara {

class Control;
class GLTexture;

// What push buttons and toggle buttons have in common.

// Where a text stands on a button, as bits. The first one set in this order wins on its axis.
enum TextAlign { AlignLeft = 1, AlignRight = 4, AlignCentre = 2, AlignTop = 8, AlignBottom = 16, AlignMiddle = 32 };

struct TextPlacement {
    Relaxed<int> textAlign{AlignCentre | AlignMiddle};
    Relaxed<int> marginTop{2}, marginLeft{2}, marginRight{2}, marginBottom{2};
};

bool LooksPressed(const Control& button);   // the click itself comes with the release
void DrawButtonFace(const Control& button, bool sunken);
void DrawButtonText(const Control& button, const TextPlacement& placement, const Color& color);

// A width or height of 0 makes room for the picture and the button's text below it.
void SizeForPicture(Control& button, TextPlacement& placement, const GLTexture& picture, int width, int height);
// Over the whole button; above the text where there is one.
void DrawButtonPicture(const Control& button, const TextPlacement& placement, GLTexture& picture, int reservedWidth);

}
