// Measures typing into a long text, and filling a long list of properties.
#include "bench/Bench.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gui/forms/PropertiesForm.h"
#include "gui/widgets/TextBox.h"

#include <malloc.h>

using namespace osmara;

static String LongText()
{
    String text;
    while (text.size() < 1 << 20)
        text += "A line of a log that has grown for a long time, or of a large shader.\n";
    return text;
}

static void MeasureTyping()
{
    const String text = LongText();
    const double copying = Seconds([&] { const std::vector<char> copy(text.begin(), text.end()); }, 200);

    const auto box = MakeControl<TextBox>("text", 0, 0, 600, true, true, 0);
    box->SetText(text);
    box->End();
    for (int line = 0; line < 7000; ++line)   // to the middle of the text
        box->Up();
    const size_t before = mallinfo2().uordblks;
    constexpr int keystrokes = 1000;   // Seconds returns the time of the fastest one
    const double typing = Seconds([&] { box->OnKey('x'); }, keystrokes);
    Report("a keystroke in a text of 1 MB, against a copy of it", typing / copying, 10);
    const size_t usedBytes = mallinfo2().uordblks - before;
    Report("memory for 1,000 of them, in MB", double(usedBytes) / (1 << 20), 4);
}

static double SecondsToFill(int properties)
{
    return Seconds(
        [&] {
            const auto form = MakeControl<PropertiesForm>("properties", 0, 0);
            for (int i = 0; i < properties; ++i)
                form->AddProperty("Attribute " + String(i), "Value");
            form->Show(true);
        },
        3);
}

int main()
{
    StartOffscreenGL();
    LoadOffscreenFonts();
    MeasureTyping();
    // If each new row caused a layout of the whole form, this ratio would be 100.
    Report("2,000 properties, against 200", SecondsToFill(2000) / SecondsToFill(200), 25);
}
