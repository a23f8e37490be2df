#pragma once

#include "gui/widgets/TextBox.h"
#include "search/StructureSearch.h"

namespace osmara {

// A field that lists the structures of a name while it is typed. The pointer on a row selects the structure, Shift and
// a click show or hide it, a click takes it. Enter takes the only row, or else searches all names for the text.
//
// Taking a structure navigates to its information. A subclass may offer other rows and do something else.
class SearchBox : public TextBox {
public:
    SearchBox(String name, int top, int left, int width);

    boost::signals2::signal<void(std::shared_ptr<SearchBox>, String text)> EnterPressed;   // after Submit

    virtual void Submit();   // takes the chosen structure, or searches for the text; any thread
    void Reset();            // empties the box and forgets what was chosen
    void CloseList();
    bool IsListOpen() const;
    bool HasLines() const override { return IsListOpen(); }

    bool HitTest(const MouseEventArgs& event) const override;   // while the list is open also above and below the box
    bool IsPopupOpen() const override;
    void OnUpdate() override;
    void Draw() override;
    void OnMouseMove(MouseEventArgs& event) override;
    void OnLeftClick(MouseEventArgs& event) override;
    void OnRightClick(MouseEventArgs& event) override;
    bool OnKey(unsigned code) override;
    void Tab() override;
    virtual bool IsOverBoxOrList(const MouseEventArgs& event) const;

protected:
    using Rows = std::vector<SearchMatch>;
    virtual Rows FindRows(const StructureIndex& index, const String& typed, int maxRows) const;

    // Changes the text and the choice together, and closes the list.
    void Choose(const String& newText, int elementId);
    int ChosenId() const;    // 0 for none
    void SearchAllNames();   // on a thread of its own; nothing while another search runs, or for less than 3 letters

private:
    struct List {
        std::shared_ptr<const Rows> rows = std::make_shared<Rows>();   // the list is open while there are some
        int width = 0, height = 0;
        int hovered = -1;

        std::shared_ptr<Element> At(int row) const;   // null for none
    };
    List GetList() const;
    void UpdateSuggestions();
    List MakeList(const StructureIndex& index, const String& typed) const;
    int RowAt(const MouseEventArgs& event) const;
    void DrawList(const List& shown, const String& typed) const;
    void DrawRow(const SearchMatch& row, bool isHovered, const String& typed) const;

    // Guarded by textLock, like the text: all of them change together.
    List list;
    String lastText;                                   // for which the rows were found, and
    std::shared_ptr<const StructureIndex> lastIndex;   // in which index
    int chosenId = 0;
};

// Looks for the text in all names, on the calling thread, and sends the page to whoever shows it.
void ShowSearchResults(const String& text);

// A page of results for the hypertext viewer, with the title that its form gets. On the main thread.
inline boost::signals2::signal<void(String page, String title)> SearchPageReady;

}
