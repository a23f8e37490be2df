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

// The dialogs get a callback each time they are opened.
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

void WindowHistogram::Connect()
{
    Control::Connect();
    using Item = std::pair<const char*, void (WindowHistogram::*)()>;
    const auto makeMenu = [this](std::vector<Item> items) {
        const auto menu = MakeControl<Menu>();
        for (const auto& [text, action] : items) {
            const auto item = menu->AddItem(text, BindWeak(this, action));
            if (action == &WindowHistogram::OnSavePresets)
                saveItems.push_back(item);   // OnRightClick disables these while there are no points
        }
        return menu;
    };
    const auto makeMainMenu = [&](const char* toggleText, const char* clearText) {
        return makeMenu({{toggleText, &WindowHistogram::ToggleEditMode},
                         {"Create Heatmap", &WindowHistogram::CreateHeatmap},
                         {"Save Transfer Function Presets", &WindowHistogram::OnSavePresets},
                         {"Load Transfer Function Presets", &WindowHistogram::OnLoadPresets},
                         {clearText, &WindowHistogram::ClearTransferFunction}});
    };
    normalMenu = makeMainMenu("Edit Transfer Function", "Clear Transfer Function");
    editMenu = makeMainMenu("Save Transfer Function", "Reset Transfer Function");
    presetMenu = makeMenu(
        {{"Change Color", &WindowHistogram::ChangePresetColor}, {"Remove Preset", &WindowHistogram::RemovePreset}});
    Listen(PatientClosed, [this] { editMode = false; });
}

// --- Changes

std::shared_ptr<BasicVolumeTexture> WindowHistogram::GetEditedScan() const
{
    return isDragging ? hoveredScan.Get().lock() : GetSelectedVolume();
}

// Any thread. However often this is called between two frames, the scan's colours are computed once.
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

void WindowHistogram::CreateHeatmap()
{
    constexpr float opacity = 0.1f;
    if (const auto scan = GetSelectedVolume()) {
        scan->SetDefaultPresets(opacity);
        UpdateTransferFunction();
    }
}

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

// Opens the colour form for the point whose menu was opened. That form keeps the callback, and `edit` with it, until it
// is closed or used for something else. So `colorEdit` expires then.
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

void WindowHistogram::ShowPresetColor(const ColorEdit& edit, const Color& color)
{
    edit.preset->Colour = color;
    if (const auto scan = edit.scan.lock())   // in the meantime, another scan may have been selected
        scan->UpdateTransferFunction();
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
    if (form && edit && edit->preset == menuPreset)
        form->Hide();
    scan->RemovePreset(menuPreset);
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

// Describes the point or line under the pointer, or else the value `x` at the pointer.
void WindowHistogram::UpdateTooltip(double x)
{
    const auto scan = GetEditedScan();
    if (!scan)
        return;
    const auto toRawText = [&](double value) { return scan->FormatRawValue(float(value)); };
    const ValueLine line = dragTarget;
    if (const Preset preset = hoveredPreset.Get(); preset && line == ValueLine::None) {
        SetCursorShape(SizeAllCursor);
        SetTooltip(ToHex(preset->Colour) + " at " + toRawText(preset->Location) + " with " +
                   String(preset->Alpha * 100.0) + "% opacity");
        return;
    }

    SetCursorShape(line == ValueLine::None ? CrossCursor : SizeWECursor);
    double value = x;
    if (line == ValueLine::Lower)
        value = scan->GetLower();
    else if (line == ValueLine::Upper)
        value = scan->GetUpper();
    else if (line == ValueLine::Threshold)
        value = scan->threshold;
    SetTooltip("At " + toRawText(value) + " (" + String(value * 100) + "%)");
}

// Finds the line or point under the pointer. If a drag follows, it moves what was found here. During a drag, the mouse
// sends no such events.
void WindowHistogram::OnMouseMove(MouseEventArgs& event)
{
    if (event.handled || !DataSynkInstance.Get())
        return;
    isDragging = false;
    const auto scan = GetSelectedVolume();
    hoveredScan.Set(scan);

    const glm::dvec2 position = ToPlot(event);
    ValueLine line = ValueLine::None;
    Preset preset;
    if (scan) {
        const auto presets = scan->GetSortedPresets();
        const bool hasValueWindow = presets.size() < 2 && !editMode;
        line = HitTestWindow({scan->GetLower(), scan->GetUpper(), scan->threshold, hasValueWindow}, position.x, width);
        if (line == ValueLine::None)
            preset = FindPresetAt(presets, position, {int(width), int(height)});
    } else {
        SetTooltip("");
    }
    dragTarget = line;
    hoveredPreset.Set(preset);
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
    UpdateTooltip(0);   // until the mouse moves, the tooltip describes the lowest value
    event.handled = true;
}

// Moves the line or point that OnMouseMove has found. Called for each event of the drag and, with `leftDown` false,
// when the button is released.
void WindowHistogram::OnLeftDrag(MouseEventArgs& event)
{
    const glm::vec2 position = glm::clamp(ToPlot(event), 0.0, 1.0);
    isDragging = true;   // so that the functions below change the scan on which the drag began
    if (dragTarget != ValueLine::None) {
        MoveLine(dragTarget, position.x);
    } else if (const Preset preset = hoveredPreset.Get()) {
        preset->Location = position.x;
        preset->Alpha = position.y;
        UpdateTransferFunction();
    } else {
        isDragging = false;
        Control::OnLeftDrag(event);   // the end of such a drag counts as a click
        return;
    }
    constexpr double unusedPosition = 0;   // the tooltip describes the line or point
    UpdateTooltip(unusedPosition);
    isDragging = event.leftDown;
    event.handled = true;
}

void WindowHistogram::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || !HitTest(event))
        return;
    const auto scan = hoveredScan.Get().lock();
    const bool hasPresets = scan && !scan->GetSortedPresets().empty();
    for (const auto& item : saveItems)
        item->disabled = !hasPresets;

    auto menu = editMode ? editMenu : normalMenu;
    if (const Preset preset = hoveredPreset.Get()) {
        menuPreset = preset;
        menu = presetMenu;
    }
    constexpr bool raise = true;
    menu->Show(raise);
    event.handled = true;
}

}
