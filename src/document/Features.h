#pragma once

#include "foundation/Instance.h"
#include "gui/Control.h"

#include <functional>
#include <map>

namespace osmara {

class Element;

// What is read on the regular worker while the user sees the agreement, in this order.
enum class Loader { Elements, BodyAreas, TumorStages, Hierarchies, DiagnosticInformation, Simulations };

// The tools' windows in the order in which they are made: some are placed beside earlier ones.
enum class ToolForm {     // in quotes: what the user presses for it, or its title
    Lighting,             // "Lighting Configuration" in the menu of "3D"
    OverlayImport,        // "Overlay Import" in the menu of "Overlay"
    Windowing,            // "Rendering"
    Key,                  // "Key"
    Presentation,         // "Presenter"
    KeyAlign,             // "QuadView"
    BodyAreaSelection,    // "Body Area Selection", the home screen
    Tavrel,               // "Status"
    DrawTools,            // "Draw"
    VRControl,            // "VR"
    HTML,                 // a page about a structure
    Info,                 // "Info"
    AreaOfInterest,       // "QEV"
    Diagnostic,           // "QEV Report"
    Drill,                // "Drill"
    Proximity,            // "Proximity"
    Displacement,         // "Deform"
    Smudge,               // "Smudge"
    Symmetry,             // "Symmetry Finder" in the menu of "Home"
    Opacity,              // "Controls"
    Volume,               // "Volumes"
    AutoRegistration,     // "Auto"
    Filter,               // "Go" beside a filter in "Volumes"
    PACSPatient,          // "Import"
    VolumeRegistration,   // "Register Selected Volume" in the menu of "Volumes"
    DTIImport,            // "DTI Import"
    IGTL,                 // "Navigate"
    Logic,                // "Expert"
    Search,               // "Search", the toolbar
    BodyAreaTexture,      // "3D View" in the menu of "Home"
    RT,                   // no window of its own
    RTStructSelection,    // "RT Structure Selection"
    RTExportConfig,       // "Export RTSTRUCTs..." in a structure's menu
    VolumeStatistics      // "Calculate DVH..." in a structure's menu
};

// What happens when the user has chosen a body area, and when he goes home to choose another.
enum class OpeningStep {
    HideStructures,
    OpenBodyArea,
    ShowInformation,
    ShowKeys,
    ShowOpacity,
    ResetWindowing,
    FindSlice
};
enum class HomeStep {
    ResetInformation,
    ShowSelection,
    ShowSearch,
    HideAreaOfInterest,
    CloseBodyArea,
    HideWindowing,
    HideDrill,
    ForgetStudyWindows
};

// Who hears of clicks, drags and hovering in the scene. The first may take an event, and the others see that it did.
enum class SceneListener { Proximity, Displacement, DrillOrigin, DrillDestination, Smudge };

// What can be done with a structure, by a right click on it or on its row in a list. The menus show what is registered.
enum class StructureAction {
    ShowText,
    TurnOn,
    TurnOff,
    FindSlice,
    ChangeColor,
    ChangeAllColors,
    TurnAllOn,
    TurnAllOff,
    SearchImages,
    SearchLiterature,
    SearchWeb,
    MakeTool,
    CalculateVolume,
    MakeStencil,
    CalculateDose,
    CalculateDoses,
    Export
};
struct StructureChoice {
    using Structures = std::vector<std::shared_ptr<Element>>;

    std::shared_ptr<Element> structure;   // null for a group that stands for none
    Structures subtree;                   // of a row in a list: all rows' from there on, as they were at the click
    String searchName;
    bool isListed = false, hasChildren = false;
};

// How the features join the program. Each has one function that fills in its rows:
//     void AddDrill(FeatureTable& table)
//     {
//         table.forms[ToolForm::Drill].make = [] { … return form; };
//         table.goingHome[HomeStep::HideDrill] = [] { … };
//     }
// and a line in app/FeatureList.cpp that calls it. What has no row is passed over.
struct FeatureTable {
    std::map<Loader, std::function<void()>> loaders;

    struct FormRow {
        std::function<std::shared_ptr<Control>()> make;   // also sets the form's own Instance; empty for no form
        std::function<void()> attached;                   // when the form has joined the root's children
        SharedObject<Control> form;                       // once it is made
    };
    std::map<ToolForm, FormRow> forms;

    std::map<OpeningStep, std::function<void(int bodyArea)>> opening;
    std::map<HomeStep, std::function<void()>> goingHome;

    // Makes the scene before all forms. It gets the mouse events that no control takes.
    std::function<std::shared_ptr<Control>()> makeScene;
    std::map<SceneListener, std::function<void()>> sceneListeners;   // each connects a form, when there is one
    std::function<bool()> showsPreview3D;                            // the list of volumes does
    std::function<int()> sceneVolumeCount;                           // scans in the scene

    std::map<StructureAction, std::function<void(const StructureChoice&)>> structureActions;
    std::function<void(int uid)> selectInformation;   // shows an entry in the list of structures
    std::function<void(int uid)> focusStructure;      // goes to its slice

    // What the pointer does to a structure in the scene.
    using StructureHandler = std::function<void(MouseEventArgs&, const std::shared_ptr<Element>&)>;
    StructureHandler structureClicked, structureRightClicked, structureHovered;

    // From corner to corner of the open body area; 0 while there is none.
    std::function<double()> bodyAreaDiagonalMm;
};

// Filled at start, before there are other threads.
inline FeatureTable Features;

// How tools reach one another without knowing each other. Empty for one that is not made, and that is not shown either.
inline std::shared_ptr<Control> FindForm(ToolForm tool)
{
    const auto row = Features.forms.find(tool);
    return row == Features.forms.end() ? nullptr : row->second.form.Get();
}
inline bool IsShown(ToolForm tool)
{
    const std::shared_ptr<Control> form = FindForm(tool);
    return form && !form->IsHidden();
}

// Either of the two fills the window: the main views behind it are neither drawn nor pointed at.
inline bool IsSceneCovered()
{
    return IsShown(ToolForm::KeyAlign) || IsShown(ToolForm::Volume);
}

}
