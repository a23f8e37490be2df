#pragma once

namespace osmara {

// One picture in the window: the document updates and draws itself, once for each eye. Also takes a screenshot when one
// was asked for. Nothing happens before there is a document.
void RenderFrame();

}
