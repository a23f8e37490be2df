#include "browser/DicomSeriesPreviewForm.h"

#include "browser/ImagesView.h"
#include "browser/SeriesCaption.h"
#include "gl/text/TextMetrics.h"
#include "gui/Drawing.h"
#include "gui/WindowGeometry.h"
#include "gui/layouts/Arrange.h"
#include "gui/layouts/Layouts.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/Label.h"

namespace osmara {

namespace {

constexpr bool withPreviewCommand = false;   // in the view's menu: it is already in a preview window

// How far the next form will be moved down and to the right of its requested position. Main thread.
int nextTopOffset = 0, nextLeftOffset = 0;

// Returns the offset of the form after that: a line further on, or 0 if that form would not fit into the window.
int OffsetAfter(int offset, int maxOffset)
{
    const int next = offset + GuiMetrics().GetLineHeight();
    return next > maxOffset ? 0 : next;
}

// Call this when a form of this size was made, so that the next one doesn't cover it.
void MoveNextForm(int width, int height)
{
    nextLeftOffset = OffsetAfter(nextLeftOffset, GuiWidth() - width);
    nextTopOffset = OffsetAfter(nextTopOffset, GuiHeight() - height);
}

}

// Each of these forms appears a little below and to the right of the previous one.
DicomSeriesPreviewForm::DicomSeriesPreviewForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top + nextTopOffset, left + nextLeftOffset, width, height, WithCloseBox),
      patientLabel(MakeControl<Label>("LabelPatient", 0, 0, 0, "", Label::Left)),
      view(MakeControl<ImagesView>("ImagePreview", 0, 0, width - 2 * margin, height - 2 * margin, withPreviewCommand))
{
    MoveNextForm(width, height);
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

DicomSeriesPreviewForm::~DicomSeriesPreviewForm()
{
    ClearSeries();
}

void DicomSeriesPreviewForm::Connect()
{
    Form::Connect();
    Listen(closeBox->clicked, [this](auto) { ClearSeries(); });
    SetContent(Column({Stretched(patientLabel), MakeControl<StretchFullLayout>(view)}));
}

int DicomSeriesPreviewForm::NextNumber()
{
    static int number = 0;
    return ++number;
}

void DicomSeriesPreviewForm::SetSeries(std::shared_ptr<ImportDicomSeries> series)   // null empties the form
{
    patientLabel->SetText(series ? PatientCaption(*series) : String());
    view->SetSeries(std::move(series));
}

// The title names the image to which the user has paged.
void DicomSeriesPreviewForm::OnUpdate()
{
    Form::OnUpdate();
    const auto series = view->GetSeries();
    if (!series)
        return;
    const String title = SeriesCaption(*series, series->GetShownIndex());
    if (title != GetText())
        SetText(title);
}

}
