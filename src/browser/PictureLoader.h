#pragma once

#include <functional>

namespace osmara {

// Runs the task soon, on one of a few threads that end when nothing is left to do. For decoding pictures: the task
// holds its view weakly.
void LoadPictureSoon(std::function<void()> task);

// The same for what will probably be wanted next: it waits until nothing else does.
void LoadPictureAhead(std::function<void()> task);

}
