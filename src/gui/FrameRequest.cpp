#include "gui/FrameRequest.h"

#include "gui/Control.h"

#include <bit>
#include <functional>
#include <string_view>

namespace osmara {

static void Add(size_t& look, size_t part)
{
    look = (look ^ part) * 0x9E3779B97F4A7C15;
    look ^= look >> 32;
}

static void AddControl(size_t& look, const Control& control)
{
    if (control.hidden) {
        Add(look, 0);
        return;
    }
    Add(look, reinterpret_cast<size_t>(&control));
    for (const int number : {int(control.top), int(control.left), int(control.width), int(control.height)})
        Add(look, static_cast<size_t>(number));
    for (const bool flag : {bool(control.disabled), bool(control.clipChildren), bool(control.drawBeforeChildren),
                            bool(control.fillBackground), bool(control.drawBorder)})
        Add(look, flag);
    for (const Color colour : {Color(control.backgroundColor), Color(control.borderColor), Color(control.hoverBorderColor)})
        Add(look, std::bit_cast<uint32_t>(colour));
    for (const String& text : {control.GetText(), control.GetTooltip()})
        Add(look, std::hash<std::string_view>()(text));
    const auto children = control.GetChildren();
    Add(look, children.size());
    for (const auto& child : children)
        AddControl(look, *child);
}

size_t LookOf(const Control& control)
{
    size_t look = 0;
    AddControl(look, control);
    return look;
}

}
