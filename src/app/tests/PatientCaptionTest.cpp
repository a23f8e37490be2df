#include "app/tests/ProgramTest.h"

namespace osmara {
namespace {

class PatientCaption : public ProgramTest {
protected:
    using Texts = std::vector<String>;

    // The windows in which an orange text is visible.
    Texts FindWarnedWindows()
    {
        Texts warned;
        for (const ToolForm tool : {ToolForm::Key, ToolForm::QuadView, ToolForm::Volume, ToolForm::Import}) {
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
    GoHome();
    EXPECT_FALSE(Features.hasSeveralPatients());
}

}

}
