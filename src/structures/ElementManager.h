#pragma once

#include "structures/Element.h"
#include "structures/ElementGroup.h"

#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

namespace tinyxml2 {
class XMLNode;
}

namespace osmara {

// One row of a saved visibility list.
struct VisibilityEntry {
    int32_t id = 0;
    bool showLeft = false, showRight = false;
    Color colour;
    String structureSet = {}, name = {};   // by these a plan's structure is known when it has come in again
};

// All elements of the program by id, and what is selected, shown and highlighted among them. Any thread may call.
namespace ElementManager {

using ElementMap = std::unordered_map<int32_t, std::shared_ptr<Element>>;
using NameMap = std::multimap<String, std::shared_ptr<Element>>;

inline constexpr int32_t ToolCategory = 1073741823;

// Reads the element library on the first call. The others do it when they need to.
void EnsureInstance();
void StartLoading();   // the start-up task
String GetLibraryPath();

// Groups that are listed by name
void RegisterGroup(const String& name, const std::shared_ptr<ElementGroup>& group);
void UnregisterGroup(const String& name);   // once it has gone; a later one of that name stays
std::map<String, std::shared_ptr<ElementGroup>> GetGroups();
void ClearAllGroupCaches();

// Elements
std::shared_ptr<Element> GetElement(int32_t id, bool create);
String GetElementName(int32_t id);   // "ERROR" without such an element
std::shared_ptr<Element> CreateToolElement(const String& name);
void ForgetToolElement(int32_t id);   // once nothing uses it
void AssignObject(const std::shared_ptr<Element>& element, const std::shared_ptr<ComplexObject>& mesh);
ElementMap GetElements();
ElementMap GetMeshedElements();
std::shared_ptr<const NameMap> GetElementsByName();   // search names of the library; never null

// Selection. Selecting deselects nothing; the text names what is selected.
void Select(const std::shared_ptr<Element>& element, bool setText, bool fire);
void SelectMany(const std::vector<std::shared_ptr<Element>>& elements, bool setText, bool fire);
void ClearSelection(bool fire);
String GetSelectedText();
int GetSelectedCount();
ElementMap GetSelected();
long long LastSelectionTime();   // as Milliseconds() tells it

// Visibility
void SetVisible(const std::shared_ptr<Element>& element, bool setLeft, bool setRight, bool left, bool right, bool fire);
void NoteVisibility(const std::shared_ptr<Element>& element);
void HideAll();
std::vector<VisibilityEntry> GetVisibilityList();
// As a "VisibilityList" below the node. Reading only ever shows, and is false when there is no list. What a plan or a
// tool brought gets other ids each time, and is found by its name and its structure set, or else its group; what is not
// found joins `missing`.
bool SerializeVisibility(bool write, tinyxml2::XMLNode& node, std::set<String>* missing = nullptr);

// Highlights: what the report tells of
void AddHighlights(const ElementMap& elements);
void ClearHighlights();
bool HasHighlights();
ElementMap GetShownIds();   // highlighted or shown

// The meshes of a body area. False when the file, or a part of it, could not be read.
bool LoadObjects(ElementGroup& group, ProgressIndicator& progress, const String& path);
void ClearObjects(ProgressIndicator& progress);   // hides and deselects all first
void ClearMeshes(ProgressIndicator& progress);    // the meshes alone; tools keep theirs

}

namespace VisibilityList {
void Apply(std::vector<VisibilityEntry> entries);   // hides everything else
}

inline boost::signals2::signal<void()> SelectionChanged, VisibilityChanged, HighlightChanged;

// What the pointer does to a structure in a list. Both allow for null, and run on any thread.
void SelectOnly(const std::shared_ptr<Element>& structure);    // no view is drawn again when that is so already
void ToggleShown(const std::shared_ptr<Element>& structure);   // shown on either side: hidden; else shown on both

}
