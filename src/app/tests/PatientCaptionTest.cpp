#include "app/tests/ProgramTest.h"
#include "gl/text/TextMetrics.h"
#include "gui/Drawing.h"

namespace osmara {
namespace {

class PatientCaption : public ProgramTest {
protected:
    using Texts = std::vector<String>;

    // The windows in which an orange text is visible.
    Texts FindWarnedWindows()
    {
        Texts warned;
        for (const ToolForm tool : {ToolForm::Key, ToolForm::KeyAlign, ToolForm::Volume, ToolForm::PACSPatient}) {
            const auto form = FindForm(tool);
            form->Show(true);
            Settle();
            screen->Bind();
            document->Render();
            if (FindBox([](const Color& colour) { return colour == Color(255, 160, 0); }).z >= 0)
                warned.push_back(form->name);
            form->Hide();
        }
        return warned;
    }
};

TEST_F(PatientCaption, WarnsOfSeveralPatientsInEachWindow)
{
    Open();
    Import("Anna", ImportMode::Replace);
    EXPECT_EQ(FindWarnedWindows(), Texts());
    Import("Berta", ImportMode::Append);
    EXPECT_EQ(FindWarnedWindows().size(), 4);
}

TEST_F(PatientCaption, NamesThePatientsOfTheVisibleScans)
{
    Settings::ShowPatientName = true;
    Open();
    EXPECT_EQ(Features.describePatients(), Texts()) << "this is the template's own image";
    Import("Anna", ImportMode::Replace);
    EXPECT_EQ(Features.describePatients(), Texts{"Visible: Anna - Anna"}) << "once, for scan and dose";
    Import("Berta", ImportMode::Append);
    EXPECT_EQ(Features.describePatients(), (Texts{"Visible: Berta - Berta", "Scans of Several Patients?"}));
    GoHome();
    EXPECT_EQ(Features.describePatients(), Texts());
    Settings::ShowPatientName = false;
}

TEST_F(PatientCaption, WrapsLongNames)
{
    Open();
    Features.describePatients = [] { return Texts{String(std::string(60, 'w') + " " + std::string(60, 'w'))}; };
    screen->Bind();
    document->Render();
    const glm::ivec4 box = FindBox([](const Color& colour) { return colour == Color(255, 160, 0); });
    EXPECT_GT(box.w - box.y, 2 * GuiMetrics().GetLineHeight());
    EXPECT_LT(box.z, Width / 2) << "a longer line would hide the controls beside it";
}

}

}
