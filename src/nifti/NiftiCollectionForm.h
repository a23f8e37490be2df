#pragma once

#include "gui/forms/Form.h"
#include "gui/layouts/ListRow.h"

namespace osmara {

class NiftiCollection;
class NiftiVisibleCollectionsForm;

class NiftiSummaryRow : public ListRow {
public:
    NiftiSummaryRow(String name, std::shared_ptr<NiftiCollection> collection);

protected:
    const std::shared_ptr<NiftiCollection> collection;
};

// The files of one folder: a line with "Import All", and a preview of each.
class NiftiCollectionForm : public Form {
public:
    NiftiCollectionForm(String name, int top, int left, int width, int height);
    void Connect() override;

    // Call this on the main thread. Without a collection the window is emptied and hidden.
    void SetCollection(const std::shared_ptr<NiftiCollection>& collection);

private:
    void RemoveFromScreen();

    const std::shared_ptr<NiftiVisibleCollectionsForm> panel;
};

}
