#pragma once

#include "gui/forms/Form.h"

namespace osmara {

class DicomDirectory;
class ImportDicomStudy;
class Label;
class VerticalControlGroup;

// Lists the studies of a scanned folder, for the user to pick the one that an export joins. Its functions belong to the
// main thread, and so does its signal.
class ExportRTPatientSelectionForm : public Form {
public:
    ExportRTPatientSelectionForm(String name, int top, int left, int width, int height);
    void Connect() override;

    // And shows the form; null empties and hides it.
    void SetDirectory(const std::shared_ptr<DicomDirectory>& directory);
    void SelectItem(const std::weak_ptr<ImportDicomStudy>& study);
    void OnButtonSelect();

    boost::signals2::signal<void(std::weak_ptr<ImportDicomStudy>)> StudySelected;   // also when none was picked

private:
    class PatientItem;

    const std::shared_ptr<VerticalControlGroup> list;
    const std::shared_ptr<Label> destinationInfo, patientInfo, studyInfo;
    std::weak_ptr<ImportDicomStudy> picked;
};

// What both forms of the export are made of: a description, a list, lines that tell the choice, and two buttons.
void SetExportContent(Form& form, const String& description, const std::shared_ptr<Control>& list,
                      const std::vector<std::shared_ptr<Control>>& lines,
                      const std::shared_ptr<PictureButton>& confirm);
std::shared_ptr<Label> MakeInfoLabel(const String& name, int width);

}
