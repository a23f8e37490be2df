#pragma once

namespace osmara {

class GLDocument;

void RenderDocument(GLDocument& document);   // updates and draws it; in stereo once for each eye

// One picture in the window: the document updates and draws itself, once for each eye. Also takes a screenshot when one
// was asked for. Nothing happens before there is a document.
void RenderFrame();

// A pass of the main loop: a new picture when the old one is no longer true (gui/FrameRequest.h), otherwise the
// document only updates itself. Tells whether there was a picture.
bool RunFrame();

}
