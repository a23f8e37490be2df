#!/bin/bash
# One patient from the scanner to the archive, in the real program and by real input.
#     road.sh WATCHED_VIEWER ANATOMY_FOLDER RT_SAMPLE      run it with with-display.sh
. "$(dirname "$0")/hand.sh"
rt_sample=$(realpath "$3")
move_in "$(realpath "$1")" "$(realpath "$2")"
expect() { "${@:2}" || fail "$1"; }   # expect WHAT COMMAND...
has() { grep -qaE -- "$1" "${@:2}" 2>/dev/null; }

pin() {   # pin PANEL: it stays out from now on
    point 640 200
    await comes_to_rest "$1.ToggleAutoHideBox"
    click "$x" "$y"
    await comes_to_rest "$1.$2"
}
is_aligned() { has "<Template [^>]*Translate=\"$1.00000.$2.00000.0.00000" Alignments/*; }   # is_aligned X Y
row() { echo "InfoForm.*LabelText	$1"; }
open_the_chest() {
    press Accept
    press ButtonMale
    press ButtonChest
    press ButtonFinish
    await shown InfoForm
}
view_the_study() {   # view_the_study TAB
    toolbar PACSPreviewButton
    press "$1"
    press ButtonView
    await ready "PACSStudyForm_[0-9]+	.*Images: $(ls plan | wc -l)"
}
import_the_plan() {
    press ButtonImportAll
    press "Load Images, Structures, and Doses"
    press "StructureSetting_Spinal cord.ToggleImport"   # body and target are ticked already
    press RTStructSelectionForm.ButtonAccept
}
close_the_browser() {
    press "PACSStudyForm_[0-9]+.CloseBox"
    press PACSPreviewForm.CloseBox
    await not shown PACSPreviewForm
}

"$rt_sample" plan >/dev/null || fail "no sample plan"
start "1280 1024 100 0"
open_the_chest

# --- The study arrives, is archived and imported
await storescu -aec TEST +sd 127.0.0.1 "$port" plan
view_the_study TogglePACS
press ButtonSaveStudy
press ButtonArchive
await logged "Study Archived"
press Button_OK
expect "the archive has every file" [ "$(find Archive -type f ! -name '*.xml' | wc -l)" = "$(ls plan | wc -l)" ]
import_the_plan
close_the_browser
pin InfoForm ButtonClear
await ready "$(row PTV)"

# --- The template is aligned
toolbar EnableAlignButton
press AlignModeButton
await comes_to_rest KeyAxialAlign
drag 300 200 302 200 330 215 360 230
await is_aligned 10 5
press KeyAlignForm.ButtonClose

# --- The target's dose
press "$(row PTV)" 3
press "Calculate DVH..."
await ready "LabelMeanDoseValue	(59|60)[.][0-9]+ Gy"
answer "$PWD/dose.json"
press VolumeStatisticsForm.ButtonSave
await has '"name": "PTV"' dose.json
expect "the file tells the mean dose" has '"mean": "(59|60)[."]' dose.json
press VolumeStatisticsForm.CloseBox

# --- The heart goes to the planning system
press "$(row Heart)" 3
press "Export RTSTRUCTs..."
press RTExportConfigForm.SaveButton
await logged "RT Export Sucess"
press Button_OK
dcmdump Viewer/Tess/SaveFiles/RS.*.dcm >exported.txt
for line in 'SAMPLE-RT.*PatientID' 'Left ventricle.*ROIName' 'ContourData'; do
    expect "the exported file has $line" has "$line" exported.txt
done

# --- A loop in the heart, and its report
pin OpacityForm ButtonAOI
click "$x" "$y"
await comes_to_rest AreaOfInterestForm.CloseBox
drag 620 420 622 420 680 420 680 480 620 480 620 424
reports() { clipboard | grep -qxF "	$1"; }
await reports "The left ventricle"
expect "the report names the heart" reports "The heart"
expect "the report names no lung" not reports "The right lung"
quit

# --- The next day: archive and alignment are there
start "1280 1024 100 0"
open_the_chest
view_the_study ToggleArchive
import_the_plan
close_the_browser
await shown "$(row PTV)"
toolbar EnableAlignButton
press AlignModeButton
await comes_to_rest KeyAxialAlign
drag 300 200 302 200 330 200 360 200
await is_aligned 20 5
press KeyAlignForm.ButtonClose
quit
echo "all well"
