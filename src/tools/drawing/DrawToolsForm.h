#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "views/SettingsBindings.h"

namespace osmara {

class ColorExample;

// Pen, colour and eraser for drawing on the slices, and the drawing's ".draw" files.
class DrawToolsForm : public Form {
public:
    DrawToolsForm(String name, int top, int left, int width, int height);
    void Connect() override;
    void OnUpdate() override;

    // Whether the file was written or read. They may wait for the server: not for the main thread.
    bool OnSaveDrawFile(String path);
    bool OnAppendDrawFile(const String& path) { return Load(path, true); }
    bool OnReplaceDrawFile(const String& path) { return Load(path, false); }

private:
    void RegisterFileType();
    void OnColorClicked();
    void OnResetClicked();
    bool Load(const String& path, bool append);

    const std::shared_ptr<ColorExample> swatch;
    SettingsBindings bindings;
};

inline Instance<DrawToolsForm> DrawToolsFormInstance;

}
