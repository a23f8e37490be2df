#pragma once

#include "foundation/Instance.h"
#include "gui/forms/FileSetForm.h"
#include "gui/forms/MinimalForm.h"

namespace tinyxml2 {
class XMLElement;
}

namespace osmara {

class DataSynk;
class HierarchyControl;
class ScrollingControl;
struct FeatureTable;

// The information panel: the structures of the open body area as a tree, in which the user chooses what is shown.
class InfoForm : public MinimalForm {
public:
    InfoForm(String name, int top, int left, int width, int height);
    void Connect() override;

    // Use these on the main thread only.
    String title;   // the chosen tumour; empty for none
    void LoadHierarchy(int bodyArea);
    void ResetHierarchy();

    // Any thread may call these. The ".info" files store which structures are shown and which branches are open.
    void SelectUID(int elementId);
    FileStep SaveInfo(const String& path);
    FileStep AppendInfo(const String& path) { return LoadInfo(path, LoadMode::Append); }
    FileStep ReplaceInfo(const String& path) { return LoadInfo(path, LoadMode::Replace); }

    void Update() override;
    void OnUpdate() override;

    const std::shared_ptr<HierarchyControl> list;
    const std::shared_ptr<ScrollingControl> scroller;

private:
    enum class LoadMode { Append, Replace };
    FileStep LoadInfo(const String& path, LoadMode mode);
    static FileResult ShowSavedStructures(tinyxml2::XMLElement& root, DataSynk& scene, HierarchyControl& list,
                                          LoadMode mode);
    void DockOrMakeMovable();
    std::shared_ptr<Control> MakeButtons();
    void RegisterFileType();
    void FitIntoWindow();
    void KeepScrollPosition();
    void ForgetTumour();

    int fittedWindowHeight = 0;
    float scrolledY = 0;   // the list's scroll position in the last frame
};

inline Instance<InfoForm> InfoFormInstance;

void AddInformationPanel(FeatureTable& table);

}
