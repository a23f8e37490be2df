#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

#include <glm/vec2.hpp>
#include <glm/vec4.hpp>

#include <random>

namespace osmara {

class BasicVolumeTexture;
class GLSLSymmetryFinder;
class Label;
class TextureViewerControl;
class ToggleButton;
struct FeatureTable;

// Looks at the first scan from one direction after another, in ever smaller steps, and shows how even each picture is.
// It only shows numbers. A step takes its time on the OpenGL worker; the next begins when it is done.
class SymmetryForm : public Form {
public:
    SymmetryForm(String name, int top, int left, int width, int height);
    void Connect() override;
    void OnUpdate() override;

private:
    struct Search {
        float iterations = 1;
        glm::vec4 bestEntropy{1000000};
        glm::vec2 bestAngles{0};
    };
    struct Step;

    glm::vec2 ChooseCandidate();
    void OnStepDone(const std::shared_ptr<Step>& step);
    void OnTexturesModified();
    void OnPatientLeft();
    void StartAnew();

    const std::shared_ptr<Label> values;
    const std::shared_ptr<ToggleButton> go;
    const std::shared_ptr<TextureViewerControl> preview;

    // Main thread
    Search search;
    std::weak_ptr<BasicVolumeTexture> searched;
    std::shared_ptr<Step> running, shown;
    std::minstd_rand random;

    std::shared_ptr<GLSLSymmetryFinder> symmetryFinder;   // the worker's
};

inline Instance<SymmetryForm> SymmetryFormInstance;

void AddSymmetryFinder(FeatureTable& table);

}
