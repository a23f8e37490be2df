#pragma once

#include "gui/Control.h"
#include "gui/input/Cursor.h"
#include "structures/ElementManager.h"

namespace osmara {

// What the pointer does to a structure that a list names, beside SelectOnly and ToggleShown. All allow for null, and
// run on any thread.
void ShowOrOpenPage(const std::shared_ptr<Element>& structure);   // ToggleShown with Shift, else its page
void SelectByName(const std::shared_ptr<Element>& structure);     // alone, and its name is shown
void ShowStructureMenu(const std::shared_ptr<Element>& structure);
void DeselectStructures();

// The colour of a structure's name in a list: `marked` while it is selected, else its NameColor.
Color StructureNameColor(const Element* structure, const Color& marked, const Color& plain);

// Makes a Panel or a Label the row of a structure: the pointer selects it, a click opens its page or, with Shift, shows
// or hides it, and the right button brings its menu. Labels inside a row must leave their events alone; a Label takes
// the right button unless its contextMenuDisabled is set.
template <class Base>
class StructureRow : public Base {
public:
    using Base::Base;

    std::shared_ptr<Element> element;   // set before the row is shown; may stay empty
    bool deselectsOnLeave = true;

    void OnMouseEnter() override { SelectOnly(element); }
    void OnMouseLeave() override
    {
        if (deselectsOnLeave)
            DeselectStructures();
    }
    void OnMouseMove(MouseEventArgs& event) override
    {
        if (!Take(event))
            return;
        SelectOnly(element);
        SetCursorShape(HelpCursor);
    }
    void OnLeftClick(MouseEventArgs& event) override
    {
        if (!Take(event))
            return;
        SelectByName(element);
        ShowOrOpenPage(element);
    }
    void OnRightClick(MouseEventArgs& event) override
    {
        if (Take(event))
            ShowStructureMenu(element);
    }

private:
    bool Take(MouseEventArgs& event) const
    {
        if (event.handled || !element)
            return false;
        event.handled = true;
        return true;
    }
};

}
