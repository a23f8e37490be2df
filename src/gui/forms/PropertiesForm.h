#pragma once

#include "gui/ControlGroup.h"
#include "gui/forms/Form.h"
#include "gui/layouts/Panel.h"

namespace osmara {

// A row: the name at the right end of its column, the value wrapped in its own.
class Property : public Panel {
public:
    Property(String name, String key, String value);
    void Connect() override;
    void SetBounds(int top, int left, int width, int height) override;   // as large as its texts
};

// Names and values below a heading.
class PropertiesGrid : public VerticalControlGroup {
public:
    PropertiesGrid(String name, int top, int left, int width, int height);
    void Connect() override;

    void Reset();   // to the heading alone
    void AddProperty(String key, String value);

private:
    std::atomic<int> rows{0};
};

// Shows what is known about a thing. Its owner makes a new one for each thing.
class PropertiesForm : public Form {
public:
    PropertiesForm(String name, int top, int left);
    void Connect() override;

    void AddProperty(String key, String value);
    void Show(bool raise) override;   // always in front

    const std::shared_ptr<PropertiesGrid> grid;

private:
    std::unique_ptr<ControlGroup::Batch> filling;   // until the form is shown: nothing is laid out row by row
};

}
