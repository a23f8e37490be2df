#include "tools/windowing/WindowHistogram.h"

#include "foundation/Log.h"
#include "gui/BindWeak.h"
#include "gui/HeadControl.h"
#include "gui/forms/ColorForm.h"
#include "gui/forms/FileDialog.h"
#include "gui/input/Cursor.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/Menu.h"
#include "template/OpenScene.h"

#include <glm/common.hpp>

#include <algorithm>
#include <random>

namespace osmara {

// The dialogs get their callbacks later, from StartPresetDialog.
WindowHistogram::WindowHistogram(String name, int top, int left, int width, int height)
    : Control(std::move(name), top, left, width, height), openDialog(std::make_shared<OpenFileDialog>(nullptr)),
      saveDialog(std::make_shared<SaveFileDialog>(nullptr))
{
    drawBorder = true;
    const std::vector<FileFilter> filters{{"Transfer Function Files (*.presets)", "*.presets"},
                                          {"All Files (*.*)", "*.*"}};
    openDialog->SetUp("Open Transfer Function File...", filters, GetDefaultFolder());
    saveDialog->SetUp("Save Transfer Function As...", filters, GetDefaultFolder());
}

// Makes the menu for the whole transfer function. There is one for the edit mode, in which a click adds a point, and
// one for the normal mode. They only differ in the two texts.
std::shared_ptr<Menu> WindowHistogram::MakeMainMenu(const char* toggleEditModeText, const char* clearText)
{
    const auto menu = MakeControl<Menu>();
    menu->AddItem(toggleEditModeText, BindWeak(this, &WindowHistogram::ToggleEditMode));
    menu->AddItem("Create Heatmap", BindWeak(this, &WindowHistogram::CreateHeatmap));
    const auto saveItem =
        menu->AddItem("Save Transfer Function Presets", BindWeak(this, &WindowHistogram::OnSavePresets));
    menu->AddItem("Load Transfer Function Presets", BindWeak(this, &WindowHistogram::OnLoadPresets));
    menu->AddItem(clearText, BindWeak(this, &WindowHistogram::ClearTransferFunction));
    saveItems.push_back(saveItem);   // OnRightClick disables it while there are no points
    return menu;
}

void WindowHistogram::Connect()
{
    Control::Connect();
    normalMenu = MakeMainMenu("Edit Transfer Function", "Clear Transfer Function");
    editMenu = MakeMainMenu("Save Transfer Function", "Reset Transfer Function");   // "Save" only ends the edit mode
    presetMenu = MakeControl<Menu>();
    presetMenu->AddItem("Change Color", BindWeak(this, &WindowHistogram::ChangePresetColor));
    presetMenu->AddItem("Remove Preset", BindWeak(this, &WindowHistogram::RemovePreset));
    Listen(PatientClosed, [this] { editMode = false; });
}

// --- Changes

std::shared_ptr<BasicVolumeTexture> WindowHistogram::GetEditedScan() const
{
    return isDragging ? hoveredScan.Get().lock() : GetSelectedVolume();
}

// Call this after each change of the edited scan's value window or points. Before the next frame, the main thread then
// computes the scan's colours, and saves its value window, once for all calls since the last frame. Any thread.
void WindowHistogram::UpdateTransferFunction()
{
    if (!DataSynkInstance.Get())
        return;
    PostToGuiThreadUnique("Update Transfer Function", [changedScan = std::weak_ptr(GetEditedScan())] {
        if (const auto scan = changedScan.lock())
            scan->UpdateTransferFunction();   // computes the colours
        if (const auto scene = DataSynkInstance.Get())
            scene->SaveAlignment();   // stores the scan's value window, too
    });
}

// A bound that is moved beyond the other one takes it along.
void WindowHistogram::MoveLine(ValueLine line, float value)
{
    const auto scan = GetEditedScan();
    if (!scan)
        return;
    if (line == ValueLine::Lower)
        scan->SetWindow(value, std::max(value, scan->GetUpper()));
    else if (line == ValueLine::Upper)
        scan->SetWindow(std::min(value, scan->GetLower()), value);
    else if (line == ValueLine::Threshold)
        scan->threshold = value;
    UpdateTransferFunction();
}

// Adds a point with a random colour, which the user can change by its menu.
void WindowHistogram::AddPresetAt(float location, float alpha)
{
    const auto scan = GetSelectedVolume();
    if (!scan)
        return;
    const unsigned randomBits = std::random_device()();
    const Color randomColour(randomBits & 255, randomBits >> 8 & 255, randomBits >> 16 & 255);
    scan->AddPreset(std::make_shared<TransferFunctionPreset>(location, alpha, randomColour));
    UpdateTransferFunction();
}

void WindowHistogram::ToggleEditMode()
{
    editMode = !editMode;
}

// Replaces the points of the transfer function by the default ones.
void WindowHistogram::CreateHeatmap()
{
    constexpr float opacity = 0.1f;
    if (const auto scan = GetSelectedVolume()) {
        scan->SetDefaultPresets(opacity);
        UpdateTransferFunction();
    }
}

// Removes all points, so that the value window determines the colours again. Also called when a body area is opened.
void WindowHistogram::ClearTransferFunction()
{
    if (const auto scan = GetSelectedVolume()) {
        scan->SetPresets({});
        scan->UpdateTransferFunction();   // only computes the colours: the points aren't stored with the alignment
    }
}

// Does nothing while this dialog is open, because the file that is being chosen must go to the callback it was opened
// for.
static void StartPresetDialog(FileDialog& dialog, FileDialog::Callback callback)
{
    if (dialog.IsBusy())
        return;
    dialog.SetCallback(std::move(callback));
    dialog.Start();
}

void WindowHistogram::OnLoadPresets()
{
    Log("Load Presets Button Hit");
    StartPresetDialog(*openDialog, std::bind_front(LoadPresets, hoveredScan.Get()));
}

void WindowHistogram::OnSavePresets()
{
    Log("Save Presets Button Hit");
    StartPresetDialog(*saveDialog, std::bind_front(SavePresets, hoveredScan.Get()));
}

// --- One point

// A point whose colour the user is changing in the colour form, and its scan.
struct WindowHistogram::ColorEdit {
    Preset preset;
    std::weak_ptr<BasicVolumeTexture> scan;
};

// Opens the colour form for the point whose menu was opened.
void WindowHistogram::ChangePresetColor()
{
    const auto form = ColorFormInstance.Get();
    if (!form || !menuPreset)
        return;
    const auto edit = std::make_shared<ColorEdit>(menuPreset, GetSelectedVolume());
    colorEdit = edit;   // for IsColorFormOpenFor
    const auto showColour = [edit, weak = std::weak_ptr(SharedFromThisAs<WindowHistogram>())](Color colour) {
        if (const auto self = weak.lock())
            self->ShowPresetColor(*edit, colour);
    };
    form->Edit(menuPreset->Colour, showColour);
}

// The colour form's callback owns the ColorEdit. So `colorEdit` expires when that form is closed, or used for something
// else.
bool WindowHistogram::IsColorFormOpenFor(const Preset& preset) const
{
    const auto edit = colorEdit.lock();
    return edit && edit->preset == preset;
}

// Called for each colour that the user tries in the colour form. By now, another scan may be selected than the one to
// which the point belongs.
void WindowHistogram::ShowPresetColor(const ColorEdit& edit, const Color& color)
{
    edit.preset->Colour = color;
    if (const auto scanOfPoint = edit.scan.lock())
        scanOfPoint->UpdateTransferFunction();
    UpdateTransferFunction();   // updates the selected scan, and saves the alignment
}

// Removes the point whose menu was opened, and closes the colour form if it shows the colour of that point.
void WindowHistogram::RemovePreset()
{
    const auto scan = GetSelectedVolume();
    if (!scan || !menuPreset)
        return;
    const auto form = ColorFormInstance.Get();
    if (form && IsColorFormOpenFor(menuPreset))
        form->Hide();
    scan->RemovePreset(menuPreset);
    // Otherwise the next drag or menu would still change the removed point.
    menuPreset = nullptr;
    hoveredPreset.Set(nullptr);
    UpdateTransferFunction();
}

// --- The mouse

// Returns the value (x) and the opacity (y) at the pointer. Inside the plot, both are from 0 to 1.
glm::dvec2 WindowHistogram::ToPlot(const MouseEventArgs& event) const
{
    const double fromLeft = (event.x - left) / std::max<int>(width, 1);
    const double fromTop = (event.y - top) / std::max<int>(height, 1);
    return {fromLeft, 1 - fromTop};
}

// Returns the value from 0 to 1 at which the line is, or `otherwise` for ValueLine::None.
static double ValueOfLine(const BasicVolumeTexture& scan, ValueLine line, double otherwise)
{
    switch (line) {
    case ValueLine::Lower:
        return scan.GetLower();
    case ValueLine::Upper:
        return scan.GetUpper();
    case ValueLine::Threshold:
        return float(scan.threshold);
    case ValueLine::None:
        break;
    }
    return otherwise;
}

static String DescribePoint(const BasicVolumeTexture& scan, const TransferFunctionPreset& point)
{
    return ToHex(point.Colour) + " at " + scan.FormatRawValue(float(point.Location)) + " with " +
           String(point.Alpha * 100.0) + "% opacity";
}

static String DescribeValue(const BasicVolumeTexture& scan, double value)
{
    return "At " + scan.FormatRawValue(float(value)) + " (" + String(value * 100) + "%)";
}

// Sets the tooltip and the shape of the cursor for what a drag would move: the line or point that OnMouseMove has
// found. If there is none, the tooltip describes the value at the pointer, from 0 to 1.
void WindowHistogram::UpdateTooltip(double valueAtPointer)
{
    const auto scan = GetEditedScan();
    if (!scan)
        return;
    const ValueLine line = dragTarget;
    const Preset point = hoveredPreset.Get();
    if (line != ValueLine::None) {
        SetCursorShape(SizeWECursor);
        SetTooltip(DescribeValue(*scan, ValueOfLine(*scan, line, valueAtPointer)));
    } else if (point) {
        SetCursorShape(SizeAllCursor);
        SetTooltip(DescribePoint(*scan, *point));
    } else {
        SetCursorShape(CrossCursor);
        SetTooltip(DescribeValue(*scan, valueAtPointer));
    }
}

// The bounds of the value window can't be dragged in edit mode, nor when the points of the transfer function replace
// them.
ValueLine WindowHistogram::FindLineAt(BasicVolumeTexture& scan, double x) const
{
    const bool hasValueWindow = scan.GetSortedPresets().size() < 2 && !editMode;
    return HitTestWindow({scan.GetLower(), scan.GetUpper(), scan.threshold, hasValueWindow}, x, width);
}

// Returns the line or, if there is none, the point of the transfer function at this position in the plot.
WindowHistogram::Handle WindowHistogram::FindHandleAt(BasicVolumeTexture& scan, const glm::dvec2& position) const
{
    const ValueLine line = FindLineAt(scan, position.x);
    if (line != ValueLine::None)
        return {.line = line, .point = nullptr};
    return {.line = ValueLine::None,
            .point = FindPresetAt(scan.GetSortedPresets(), position, {int(width), int(height)})};
}

// Stores what is under the pointer: the scan and its line or point. The next drag, click or menu applies to this.
// During a drag, the mouse sends no such events.
void WindowHistogram::OnMouseMove(MouseEventArgs& event)
{
    if (event.handled || !DataSynkInstance.Get())
        return;
    isDragging = false;
    const auto scan = GetSelectedVolume();
    const glm::dvec2 position = ToPlot(event);
    const Handle handle = scan ? FindHandleAt(*scan, position) : Handle();
    hoveredScan.Set(scan);
    dragTarget = handle.line;
    hoveredPreset.Set(handle.point);

    if (scan)
        UpdateTooltip(position.x);
    else
        SetTooltip("");
    event.handled = true;
}

// In edit mode, a click beside all points adds a point.
void WindowHistogram::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || !editMode || !HitTest(event))
        return;
    const glm::vec2 position = ToPlot(event);
    if (!hoveredPreset.Get())
        AddPresetAt(position.x, position.y);
    // The tooltip describes the line or point under the pointer. If there is none, it shows this value, and not the
    // clicked one, until the mouse moves again.
    constexpr double valueBesideHandles = 0;
    UpdateTooltip(valueBesideHandles);
    event.handled = true;
}

// Moves the line or point that OnMouseMove has found.
void WindowHistogram::MoveDragTarget(const glm::vec2& position)
{
    if (dragTarget != ValueLine::None) {
        MoveLine(dragTarget, position.x);
    } else if (const Preset preset = hoveredPreset.Get()) {
        preset->Location = position.x;
        preset->Alpha = position.y;
        UpdateTransferFunction();
    }
}

// Called for each event of a drag and, with `leftDown` false, when the button is released. OnMouseMove has found what
// the drag moves: `dragTarget` is a line, and `hoveredPreset` a point.
void WindowHistogram::OnLeftDrag(MouseEventArgs& event)
{
    const bool hasTarget = dragTarget != ValueLine::None || hoveredPreset.Get();
    if (!hasTarget) {
        isDragging = false;
        Control::OnLeftDrag(event);   // the end of such a drag counts as a click
        return;
    }
    isDragging = true;   // while this is set, all changes apply to the scan on which the drag began
    const glm::dvec2 position = glm::clamp(ToPlot(event), 0.0, 1.0);
    MoveDragTarget(position);
    UpdateTooltip(position.x);

    const bool wasReleased = !event.leftDown;
    if (wasReleased)
        isDragging = false;
    event.handled = true;
}

// Opens the menu of the point under the pointer or, beside all points, the menu of the whole transfer function.
void WindowHistogram::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || !HitTest(event))
        return;
    const auto scan = hoveredScan.Get().lock();
    const bool hasPresets = scan && !scan->GetSortedPresets().empty();
    for (const auto& item : saveItems)
        item->disabled = !hasPresets;

    const Preset preset = hoveredPreset.Get();
    if (preset)
        menuPreset = preset;   // for ChangePresetColor and RemovePreset, the items of this menu
    const auto mainMenu = editMode ? editMenu : normalMenu;
    constexpr bool raise = true;
    (preset ? presetMenu : mainMenu)->Show(raise);
    event.handled = true;
}

}
