// The plans of four patients are loaded and removed in random order, and each result is compared with a simple list of
// what belongs to whom.
#include "rt/tests/PlanTest.h"
#include "rt/tests/WrittenStudy.h"

#include "dicom/list/ImportDicomPatient.h"
#include "dicom/list/ImportDicomSeries.h"
#include "rt/export/RTExportConfigForm.h"

#include <random>

using namespace osmara;

namespace {

struct Patient {
    const char *letter, *id, *name, *birthDate, *frame;
};

// The last two differ from the first in only one attribute each, and a careless anonymiser gave all three the same
// frame of reference.
constexpr Patient Patients[] = {{"A", "1", "Smith^Ann", "19500607", "frame"},
                                {"B", "2", "Smith^Ann", "19500607", "B frame"},
                                {"C", "1", "Jones^Ann", "19500607", "frame"},
                                {"D", "1", "Smith^Ann", "19720103", "frame"}};

String LetterOf(const String& name)
{
    return name.Substring(0, 1);
}

class RandomSessions : public PlanTest {
protected:
    // Writes for each patient a planning CT with its plan, a second plan in a study of its own, and a later CT.
    void WritePatients()
    {
        const std::string folder = temporary.Path() + "/patients";
        files.emplace(Write(MakeSmallPhantom()), folder, true, false);
        double gray = 10;
        for (const auto& [letter, id, name, birthDate, frame] : Patients) {
            const std::string by = std::string(letter) + " ";
            const auto begin = [&, &id = id, &name = name, &birthDate = birthDate](const char* study) {
                studies.push_back(files->Uid(by + study));
                files->owner = {{DCM_StudyInstanceUID, studies.back()},
                                {DCM_PatientID, id},
                                {DCM_PatientName, name},
                                {DCM_PatientBirthDate, birthDate}};
            };
            const auto addPlan = [&, &letter = letter, &frame = frame](const std::string& plan) {
                owners[files->Uid(by + plan + " contours") + ".1"] = letter;
                files->AddStructures(by + plan + " contours", by + "ct", "20240101");
                files->AddPlan(by + plan, by + plan + " contours");
                files->AddDose(by + plan + " dose", {by + plan}, frame, gray += 5);
            };
            begin("planning");
            files->AddScan(by + "ct", frame);
            addPlan("first");
            begin("replanning");
            addPlan("second");
            begin("follow-up");
            files->AddScan(by + "next ct", by + "next frame");
        }
        list = Read(folder)->GetParent()->GetParent();
    }

    std::shared_ptr<ImportDicomStudy> FindStudy(const std::string& uid) const
    {
        for (const auto& patient : list->GetPatients())
            if (const auto study = patient->FindStudy(uid))
                return study;
        return nullptr;
    }

    void DoSomething(std::mt19937& random)
    {
        const auto set = scene->GetVolumeTexture();
        const auto pick = [&](size_t count) { return size_t(random() % count); };
        const size_t deed = pick(10), volume = set->Count() > 0 ? pick(set->Count()) : 0;
        if (deed < 5 || set->Count() == 0)
            ImportWholePlan(FindStudy(studies[pick(studies.size())]), deed == 0);
        else if (deed < 8)
            Volume(volume)->hidden = !Volume(volume)->hidden;
        else
            set->RemoveTexture(Volume(volume));
        FinishTasks();
        RTStructSelectionFormInstance.Get()->OnButtonCancel();
        while (!TakeMessage().empty()) {
        }
    }

    // Expects the dose of the structure's own plan, or else a visible one, or else any dose of the scan's patient.
    void ExpectDose(const std::shared_ptr<Element>& structure, const BasicVolumeTexture& scan)
    {
        std::vector<String> possible;
        int best = 0;
        for (const auto& volume : scene->GetVolumeTexture()->GetTextures()) {
            if (volume->shaderKind != DoseVolume || LetterOf(volume->name) != LetterOf(scan.name))
                continue;
            const bool isOwn = structure->scanIdentity &&
                               volume->scanIdentity->structureSetUids == structure->scanIdentity->structureSetUids;
            const int rank = 1 + 2 * isOwn + !volume->hidden;
            if (rank > best)
                possible.clear();
            best = std::max(best, rank);
            if (rank == best)
                possible.push_back(volume->name);
        }
        const auto histograms = Calculate({structure});
        const String message = TakeMessage();
        ASSERT_EQ(histograms.size(), possible.empty() ? 0 : 1) << scan.name << ": " << message;
        for (const auto& histogram : histograms)
            EXPECT_EQ(std::ranges::count(possible, histogram->doseName), 1)
                << scan.name << " got " << histogram->doseName;
    }

    void ExpectPatientOfExport(const std::shared_ptr<Element>& structure, const BasicVolumeTexture& scan)
    {
        const auto form = RTExportConfigFormInstance.Get();
        form->Open({structure});
        RunGuiTasks();
        EXPECT_EQ(FindControls<Label>(form, "LabelStudyInfo").at(0)->GetFullText(), scan.scanIdentity->studyUid);
        form->Hide();
    }

    std::optional<WrittenStudy> files;
    std::vector<std::string> studies;
    std::map<String, String> owners;   // the patient ("A" to "D") to whom each structure set belongs
    std::shared_ptr<DicomDirectory> list;
};

}

TEST_F(RandomSessions, EachStructureKeepsItsPatient)
{
    WritePatients();
    // SITTINGS=7 in the environment runs 100 sessions, beginning with number 7. Without it, only the first 5 run.
    const char* const told = std::getenv("SITTINGS");
    const unsigned first = told ? unsigned(std::atoi(told)) : 1, count = told ? 100 : 5;
    for (unsigned seed = first; seed < first + count; ++seed) {
        std::mt19937 random(seed);
        scene->GetVolumeTexture()->ClearTextures();
        FinishTasks();
        for (int deed = 0; deed < 12 && !HasFailure(); ++deed) {
            SCOPED_TRACE("session " + std::to_string(seed) + ", step " + std::to_string(deed));
            DoSomething(random);
            for (const auto& scan : scene->GetVolumeTexture()->GetTextures())
                for (const auto& structure : scan->elementGroup->GetElements()) {
                    if (!structure->scanIdentity || !structure->name.starts_with("PTV"))
                        continue;
                    EXPECT_EQ(scan->name, owners.at(structure->scanIdentity->structureSetUids.at(0)) + " ct");
                    ExpectDose(structure, *scan);
                    ExpectPatientOfExport(structure, *scan);
                }
            const auto scan = scene->FindScanUnderTemplate();
            // If all scans were removed, `scan` may be a dose.
            if (scan && scan->scanIdentity->IsFromScanner() && !scan->scanIdentity->planningScan) {
                const auto ball = PutBallAt(*scan, {0, 0, 0});
                ExpectDose(ball, *scan);
                ExpectPatientOfExport(ball, *scan);
            }
        }
        if (HasFailure())
            break;
    }
}
