#include "browser/DicomSeriesPreviewForm.h"

#include "browser/ImagesView.h"
#include "browser/SeriesCaption.h"
#include "gl/text/TextMetrics.h"
#include "gui/Drawing.h"
#include "gui/WindowGeometry.h"
#include "gui/layouts/Layouts.h"
#include "gui/widgets/Button.h"

namespace osmara {

namespace {

// Where the next form opens, relative to the place that it asks for. Main thread.
int topOffset = 0, leftOffset = 0;

int Advance(int offset, int room)
{
    const int next = offset + GuiMetrics().GetLineHeight();
    return next > room ? 0 : next;
}

}

DicomSeriesPreviewForm::DicomSeriesPreviewForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top + topOffset, left + leftOffset, width, height, true),
      view(MakeControl<ImagesView>("ImagePreview", 0, 0, width - 20, height - 20, false))
{
    leftOffset = Advance(leftOffset, GuiWidth() - width);
    topOffset = Advance(topOffset, GuiHeight() - height);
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
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(MakeControl<StretchFullLayout>(view));
    SetContent(layout);
}

int DicomSeriesPreviewForm::NextNumber()
{
    static int number = 0;
    return ++number;
}

void DicomSeriesPreviewForm::SetSeries(std::shared_ptr<ImportDicomSeries> series)
{
    view->SetSeries(std::move(series));
}

void DicomSeriesPreviewForm::OnUpdate()
{
    Form::OnUpdate();
    const auto series = view->GetSeries();
    if (!series)
        return;
    // Another patient's study may be open below it.
    const String title = PatientCaption(*series) + "\n" + SeriesCaption(*series, series->GetShownImage());
    if (title != GetText())
        SetText(title);
}

}
