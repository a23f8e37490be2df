#pragma once

#include "gl/view/DualDepthPeel.h"
#include "template/views/SceneLook.h"
#include "template/views/ToolMarker.h"

#include <map>
#include <memory>

namespace osmara {

class Element;

// What the drawing of a body area keeps from frame to frame. All of it is the main thread's.
struct BodyAreaPictures {
    std::unique_ptr<SceneLook> drawn2D, drawn3D;   // what the views' pictures show
    bool wasTurned = false;
    std::map<String, DualDepthPeel> peels;                      // by the name of the framebuffer
    std::map<String, std::unique_ptr<SceneLook>> peeledLooks;   // what its layer of structures shows, if that is kept

    // Markers, made when they are first needed
    struct Crosshair {
        std::shared_ptr<Element> element;
        glm::dvec4 builtFor{0};
    };
    std::shared_ptr<Element> boundingBox;
    glm::dvec3 boundingBoxExtent{0};
    Crosshair clickCrosshair, hoverCrosshair;
    ToolMarker drill{"Drill Tool Region"};
};

// Takes the new look over. When it differs from the former one, the picture has to be drawn, and the window after it.
bool HasChanged(std::unique_ptr<SceneLook>& former, const SceneLook& now);

}
