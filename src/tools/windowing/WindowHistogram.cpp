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

// Makes the menu for the whole transfer function. The menu for a single point is `presetMenu`.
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
// computes the colours, and saves the value window, once for all calls since the last frame. Any thread.
void WindowHistogram::UpdateTransferFunction()
{
    if (!DataSynkInstance.Get())
        return;
    PostToGuiThreadUnique("Update Transfer Function", [changedScan = std::weak_ptr(GetEditedScan())] {
        if (const auto scan = changedScan.lock())
            scan->UpdateTransferFunction();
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

// Removes all points, so that the value window applies again. Also called when a body area is opened. Unlike
// WindowHistogram::UpdateTransferFunction, this updates the colours at once, and doesn't save the alignment.
void WindowHistogram::ClearTransferFunction()
{
    if (const auto scan = GetSelectedVolume()) {
        scan->SetPresets({});
        scan->UpdateTransferFunction();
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

struct WindowHistogram::ColorEdit {
    Preset preset;
    std::weak_ptr<BasicVolumeTexture> scan;
};

// Opens the colour form for the point whose menu was opened. That form holds the only lasting pointer to `edit`, in its
// callback. So `colorEdit` expires when the form is closed or used for something else.
void WindowHistogram::ChangePresetColor()
{
    const auto form = ColorFormInstance.Get();
    if (!form || !menuPreset)
        return;
    const auto edit = std::make_shared<ColorEdit>(menuPreset, GetSelectedVolume());
    colorEdit = edit;
    const auto showColour = [edit, weak = std::weak_ptr(SharedFromThisAs<WindowHistogram>())](Color colour) {
        if (const auto self = weak.lock())
            self->ShowPresetColor(*edit, colour);
    };
    form->Edit(menuPreset->Colour, showColour);
}

// Called for each colour that the user tries in the colour form. In the meantime, another scan may have been selected:
// then the first update is for the scan of the point, and the second one for the selected scan.
void WindowHistogram::ShowPresetColor(const ColorEdit& edit, const Color& color)
{
    edit.preset->Colour = color;
    if (const auto scanOfPoint = edit.scan.lock())
        scanOfPoint->UpdateTransferFunction();
    UpdateTransferFunction();
}

// Removes the point whose menu was opened, and closes the colour form if it shows the colour of that point.
void WindowHistogram::RemovePreset()
{
    const auto scan = GetSelectedVolume();
    if (!scan || !menuPreset)
        return;
    const auto form = ColorFormInstance.Get();
    const auto edit = colorEdit.lock();
    const bool isColorShown = edit && edit->preset == menuPreset;
    if (form && isColorShown)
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

// Describes what a drag would move: the line or point that OnMouseMove has found. If there is none, describes the value
// `x`, from 0 to 1. The shape of the cursor also depends on this.
void WindowHistogram::UpdateTooltip(double x)
{
    const auto scan = GetEditedScan();
    if (!scan)
        return;
    const ValueLine line = dragTarget;
    const Preset preset = hoveredPreset.Get();
    if (preset && line == ValueLine::None) {
        SetCursorShape(SizeAllCursor);
        SetTooltip(ToHex(preset->Colour) + " at " + scan->FormatRawValue(float(preset->Location)) + " with " +
                   String(preset->Alpha * 100.0) + "% opacity");
        return;
    }
    SetCursorShape(line == ValueLine::None ? CrossCursor : SizeWECursor);
    const double value = ValueOfLine(*scan, line, x);
    SetTooltip("At " + scan->FormatRawValue(float(value)) + " (" + String(value * 100) + "%)");
}

// The bounds of the value window can't be dragged in edit mode, nor when the points of the transfer function replace
// them.
ValueLine WindowHistogram::FindLineAt(BasicVolumeTexture& scan, double x) const
{
    const bool hasValueWindow = scan.GetSortedPresets().size() < 2 && !editMode;
    return HitTestWindow({scan.GetLower(), scan.GetUpper(), scan.threshold, hasValueWindow}, x, width);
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
    const ValueLine line = scan ? FindLineAt(*scan, position.x) : ValueLine::None;
    const bool canHoverPoint = scan && line == ValueLine::None;   // lines take precedence
    hoveredScan.Set(scan);
    dragTarget = line;
    hoveredPreset.Set(canHoverPoint ? FindPresetAt(scan->GetSortedPresets(), position, {int(width), int(height)})
                                    : nullptr);

    if (!scan)
        SetTooltip("");
    UpdateTooltip(position.x);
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
    constexpr double lowestValue = 0;
    UpdateTooltip(lowestValue);   // until the mouse moves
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

// Called for each event of a drag and, with `leftDown` false, when the button is released.
void WindowHistogram::OnLeftDrag(MouseEventArgs& event)
{
    const bool hasTarget = dragTarget != ValueLine::None || hoveredPreset.Get();
    isDragging = hasTarget;   // from now on, GetEditedScan returns the scan on which the drag began
    if (!hasTarget) {
        Control::OnLeftDrag(event);   // the end of such a drag counts as a click
        return;
    }
    MoveDragTarget(glm::clamp(ToPlot(event), 0.0, 1.0));
    constexpr double unusedPosition = 0;   // the tooltip describes the line or point
    UpdateTooltip(unusedPosition);
    isDragging = event.leftDown;   // only now, because the calls above still need that scan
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
