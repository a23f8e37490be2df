#include "tools/measuring/ProximityLink.h"

#include "gui/FormParts.h"
#include "tools/measuring/PointText.h"

namespace osmara {

Color ProximityColor(double distanceMm)
{
    constexpr double stepMm = 5;
    constexpr Color steps[] = {Color::Red,   Color::Orange,    Color::Yellow,
                               Color::Green, Color::LightBlue, Color::DarkPurple};
    return distanceMm < stepMm * std::size(steps) ? steps[size_t(std::max(distanceMm, 0.0) / stepMm)] : Color::White;
}

ProximityLink::ProximityLink(String name, const Neighbour& neighbour)
    : StructureRow(std::move(name)), distanceMm(neighbour.distanceMm),
      distanceLabel(MakeControl<Label>("LabelDistance", 0, 0, 100, DistanceText(distanceMm), Label::Left)),
      elementLabel(MakeControl<Label>("LabelElementInfo", 0, 0, 0, neighbour.name, Label::Left))
{
    element = neighbour.structure;
    distanceLabel->textColor = ProximityColor(distanceMm);
    drawBorder = false;
    margin = 0;
}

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
