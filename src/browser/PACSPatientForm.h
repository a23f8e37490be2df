#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

#include <functional>
#include <vector>

namespace osmara {

class AutoLayout;
class ToggleButton;
struct FeatureTable;

// Where patients are found: a tab for each source.
class PACSPatientForm : public Form {
public:
    PACSPatientForm(String name, int top, int left, int width, int height);
    void Connect() override;

    // The title counts the records that the program holds, or is the text of the shown panel, if that has one.
    void OnUpdate() override;

    // Opens a window that shows what a row holds. Such windows lie over the browser, and would bury the scan or the
    // next form when it has gone: so they are hidden with it, and come back with it, behind it. Main thread.
    static void OpenWindow(const std::shared_ptr<Control>& window);
    void Hide() override;
    void Show(bool raise) override;
    void ForgetHiddenWindows();   // for the next patient: one click there would import the former one's scan

    // Sources that features bring, after the browser's own. Filled at start, before there are other threads.
    struct FurtherTab {
        const char *name, *text;
        std::function<std::shared_ptr<Control>()> makePanel;
    };
    static inline std::vector<FurtherTab> FurtherTabs;

private:
    void AddTab(const char* name, const char* text, const std::shared_ptr<Control>& panel);
    void ShowTab(size_t chosen);   // main thread

    struct Tab {
        std::shared_ptr<ToggleButton> button;
        std::shared_ptr<AutoLayout> layout;
        std::shared_ptr<Control> panel;
    };
    std::vector<Tab> tabs;
    std::shared_ptr<AutoLayout> tabRow;   // shared by all tabs, like the label above it
    std::shared_ptr<Control> explanation, shownPanel;

    using Windows = std::vector<std::weak_ptr<Control>>;
    Mutex windowsLock;   // guards both
    Windows windows, hiddenWithIt;
};

inline Instance<PACSPatientForm> PACSPatientFormInstance;

void AddPatientBrowser(FeatureTable& table);

}
