// Opens a body area without a window, turns every third structure on, and writes what the 2D and the 3D view show:
//     scene_picture PROGRAM_FOLDER BODY_AREA PICTURE.png
// PROGRAM_FOLDER is the viewer's folder, with the sample anatomy in it.

#include "structures/ElementGroup.h"
#include "template/tests/programs/OffscreenScene.h"

#include <cstdio>
#include <cstdlib>

using namespace osmara;

int main(int argc, char** argv)
{
    if (argc < 4) {
        std::puts("scene_picture PROGRAM_FOLDER BODY_AREA PICTURE.png");
        return 2;
    }
    const std::string picture = std::filesystem::absolute(argv[3]);
    constexpr int width = 1024, height = 768;
    if (!StartOffscreenScene(argv[1], width, height))
        return 1;
    const OffscreenScreen screen(width, height);
    const auto area = OpenBodyAreaAndWait(std::atoi(argv[2]));
    const auto elements = area->anatomicalStructures->GetElements();
    for (size_t i = 0; i < elements.size(); i += 3)
        ElementManager::SetVisible(elements[i], true, true, true, true, true);
    DrawOffscreenScene(screen);
    DrawOffscreenScene(screen);
    screen.Save(picture);

    DrawSettings()->Show2DView = false;
    DrawSettings()->Show3DView = DrawSettings()->Render3DView = true;
    DrawOffscreenScene(screen);
    screen.Save(picture.substr(0, picture.size() - 4) + "-3d.png");
    LeaveOffscreenScene(0);
}
