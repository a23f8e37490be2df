#pragma once

#include "tools/presentation/PresentationSetting.h"

#include <deque>

namespace osmara {

// The presets in the order of their making. Unless there are none, one of them is the current one.
class PresetList {
public:
    static constexpr int FirstHotkey = 112, HotkeyCount = 12;   // F1 to F12

    size_t Count() const { return presets.size(); }
    size_t CurrentIndex() const { return current; }
    PresentationSetting* Current() { return presets.empty() ? nullptr : &presets[current]; }

    // Becomes the current one. The first twelve that are made get a hotkey each, whatever was deleted in between.
    PresentationSetting& Add(PresentationSetting preset);
    void RemoveCurrent();   // the one before it becomes current; before the first comes the last
    void Step(int steps);   // around the ends
    bool GoToHotkey(int key);
    void SetCurrentHotkey(int key);   // and no other keeps it

private:
    std::deque<PresentationSetting> presets;
    size_t current = 0;
    int hotkeysGiven = 0;   // since the list was last empty
};

// A line of a ".QA" file: it asks for one structure on one slice.
struct PresetLine {
    int bodyArea, elementId, slice;
    String caption;   // "5007101 on slice 80", with the numbers as they were written
};
// The lines that are three integers between single blanks. None of a text that has only one line.
std::vector<PresetLine> ReadPresetLines(const String& text);

}
