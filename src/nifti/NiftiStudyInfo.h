#pragma once

#include "gui/ControlGroup.h"

namespace osmara {

class NiftiCollection;
struct StripState;

// A strip with a preview of each file of a collection, also of files that are added later. Only the main thread may use
// it.
class NiftiStudyInfo : public HorizontalControlGroup {
public:
    NiftiStudyInfo(String name, std::shared_ptr<NiftiCollection> collection);
    void Connect() override;
    void Render() override;

private:
    void AddNewFiles();

    const std::shared_ptr<NiftiCollection> collection;
    size_t previewCount = 0;
    const std::shared_ptr<StripState> strip;
};

}
