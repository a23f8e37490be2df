#include "browser/DicomSeriesPreviewForm.h"

#include "browser/ImagesView.h"
#include "browser/SeriesCaption.h"
#include "gl/text/TextMetrics.h"
#include "gui/Drawing.h"
#include "gui/WindowGeometry.h"
#include "gui/layouts/Arrange.h"
#include "gui/layouts/Layouts.h"
#include "gui/tasks/OnGuiThread.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/Label.h"

#include <algorithm>

namespace osmara {

constexpr bool withPreviewCommand = false;   // in the view's menu: it is already in a preview window
constexpr int formSize = 550, leftOfFirstForm = 300;

// How far the form is moved down or to the right, so that it doesn't cover the previous one: a line further for each
// form. Begins again at 0 when a form would not fit into the window, in which it can be moved by `maxOffset`.
static int OffsetOf(int number, int maxOffset)
{
    const int lineHeight = GuiMetrics().GetLineHeight();
    const int positions = std::max(maxOffset, 0) / lineHeight + 1;
    return (number - 1) % positions * lineHeight;
}

DicomSeriesPreviewForm::DicomSeriesPreviewForm(int number)
    : Form("DicomSeriesPreviewForm" + String(number), OffsetOf(number, GuiHeight() - formSize),
           leftOfFirstForm + OffsetOf(number, GuiWidth() - formSize), formSize, formSize, WithCloseBox),
      patientLabel(MakeControl<Label>("LabelPatient", 0, 0, 0, "", Label::Left)),
      view(MakeControl<ImagesView>("ImagePreview", 0, 0, formSize - 2 * margin, formSize - 2 * margin,
                                   withPreviewCommand))
{
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

void DicomSeriesPreviewForm::Connect()
{
    Form::Connect();
    Listen(closeBox->clicked,
           OnGuiThread("DicomSeriesPreviewForm::SetSeries", this, &DicomSeriesPreviewForm::SetSeries, nullptr));
    SetContent(Column({Stretched(patientLabel), MakeControl<StretchFullLayout>(view)}));
}

void DicomSeriesPreviewForm::SetSeries(std::shared_ptr<ImportDicomSeries> series)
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
