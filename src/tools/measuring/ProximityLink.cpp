#include "tools/measuring/ProximityLink.h"

#include "gui/FormParts.h"
#include "tools/measuring/PointText.h"

namespace osmara {

// Returns another colour for every 5 mm, from red for the nearest structures to white for those from 30 mm.
Color ProximityColor(double distanceMm)
{
    constexpr double millimetresPerColour = 5;
    constexpr Color colours[] = {Color::Red,   Color::Orange,    Color::Yellow,
                                 Color::Green, Color::LightBlue, Color::DarkPurple};
    if (distanceMm < millimetresPerColour * std::size(colours))
        return colours[size_t(std::max(distanceMm, 0.0) / millimetresPerColour)];
    return Color::White;
}

ProximityLink::ProximityLink(String name, const Neighbour& neighbour)
    : StructureRow(std::move(name)), distanceMm(neighbour.distanceMm),
      distanceLabel(MakeControl<Label>("LabelDistance", 0, 0, 100, DistanceText(distanceMm), Label::Left)),
      elementLabel(MakeControl<Label>("LabelElementInfo", 0, 0, 0, neighbour.name, Label::Left))
{
    element = neighbour.structure;   // StructureRow selects it when the pointer is over this row
    distanceLabel->textColor = ProximityColor(distanceMm);
    drawBorder = false;
    margin = 0;   // the rows of the list are close together
}

// The user's clicks reach the row itself, not its labels: see GetControlAt. The labels' handlers are only for code
// that calls PerformClick on a label.
void ProximityLink::Connect()
{
    Panel::Connect();
    for (const auto& label : {distanceLabel, elementLabel})
        Listen(label->clicked, [this](auto) { OpenPageOrToggleShown(element); });
    SetContent(Row({distanceLabel, elementLabel}));
}

std::shared_ptr<Control> ProximityLink::GetControlAt(const MouseEventArgs& event)
{
    return HitTest(event) ? shared_from_this() : nullptr;
}

void ProximityLink::OnUpdate()
{
    if (element)
        elementLabel->textColor =
            IsMouseOver() ? Color::White : StructureNameColor(element.get(), Color::White, Color::LightBlue);
}

}
