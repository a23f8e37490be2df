#pragma once

#include <functional>

namespace osmara {

// Runs the task soon, on one of a few threads that end when nothing is left to do. The tasks decode images for views.
// They should only hold a weak pointer to their view, and do nothing if it was closed.
void LoadPictureSoon(std::function<void()> task);

// For images that will probably be needed next: runs the task once no other image is waiting to be shown.
void LoadPictureAhead(std::function<void()> task);

}
