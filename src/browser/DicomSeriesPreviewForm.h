#pragma once

#include "gui/forms/Form.h"

namespace osmara {

class ImagesView;
class ImportDicomSeries;
class Label;

// A separate window for one series. Main thread.
class DicomSeriesPreviewForm : public Form {
public:
    // The forms are numbered from 1. Each opens a little below and to the right of the previous one.
    explicit DicomSeriesPreviewForm(int number);
    void Connect() override;

    void SetSeries(std::shared_ptr<ImportDicomSeries> series);   // null empties the form

    void OnUpdate() override;

private:
    // Shows whose series this is, because the window behind this one may show another patient.
    const std::shared_ptr<Label> patientLabel;
    const std::shared_ptr<ImagesView> view;
};

}
