#include "knowledge/TumorStages.h"

#include "foundation/Instance.h"
#include "foundation/KnowledgeFile.h"
#include "foundation/Paths.h"
#include "structures/ElementManager.h"

#include <set>

namespace osmara {

static Instance<const TumorStageTable> publishedStages;
static Instance<const CellTypeTable> publishedCellTypes;

std::shared_ptr<const TumorStageTable> TumorStages()
{
    const auto table = publishedStages.Get();
    return table ? table : std::make_shared<const TumorStageTable>();
}

std::shared_ptr<const CellTypeTable> TumorCellTypes()
{
    const auto table = publishedCellTypes.Get();
    return table ? table : std::make_shared<const CellTypeTable>();
}

TumorStage FindTumorStage(int32_t key)
{
    const auto stages = TumorStages();
    const auto found = stages->find(key);
    return found == stages->end() ? TumorStage() : found->second;
}

String CellTypeName(int32_t id)
{
    const auto names = TumorCellTypes();
    const auto found = names->find(id);
    return found == names->end() ? String() : found->second;
}

String GetTumorStagesPath()
{
    return GetBaseDirectory() + "\\Viewer\\Data\\TumorStages.tss";
}

static std::pair<int32_t, String> ReadCellType(KnowledgeReader& reader)
{
    const int32_t id = reader.ReadUInt32();
    return {id, reader.ReadString()};
}

// Reads the values in the order of the file.
static TumorStage::Structure ReadTumorStructure(KnowledgeReader& reader)
{
    TumorStage::Structure structure;
    structure.elementId = reader.ReadUInt32();
    structure.onTumourSide = reader.ReadByte() != 0;
    structure.onOtherSide = reader.ReadByte() != 0;
    return structure;
}

// Returns a stage and the key by which it is found. The values are in the order of the file.
static std::pair<int32_t, TumorStage> ReadTumorStage(KnowledgeReader& reader)
{
    const int32_t key = reader.ReadUInt32();
    TumorStage stage;
    stage.forMale = reader.ReadByte() != 0;
    stage.forFemale = reader.ReadByte() != 0;
    stage.bodyArea = reader.ReadUInt32();
    stage.site = reader.ReadString();
    stage.cellType = reader.ReadUInt32();
    stage.tStage = reader.ReadString();
    stage.nStage = reader.ReadString();
    stage.riskKey = reader.ReadUInt32();        // of the stage whose structures are shown for this one
    stage.targetId = reader.ReadUInt32();       // the element that marks the tumour's site
    stage.canBeInMidline = reader.ReadByte();   // not a bool: only 1 fits the answer "Midline" in TumorStaging
    stage.canBeLateral = reader.ReadByte() != 0;
    reader.Repeat([&] { stage.elements.push_back(ReadTumorStructure(reader)); });
    return {key, std::move(stage)};
}

// Called on a worker thread at start-up. If the file is missing or damaged, the tables stay empty.
void LoadTumorStages()
{
    auto cellTypes = std::make_shared<CellTypeTable>();
    auto stages = std::make_shared<TumorStageTable>();
    const auto readTables = [&](KnowledgeReader& reader) {   // in the order of the file
        reader.ReadTable(*cellTypes, [&] { return ReadCellType(reader); });
        reader.ReadTable(*stages, [&] { return ReadTumorStage(reader); });
    };
    const bool isIntact = ReadKnowledgeFile(GetTumorStagesPath(), dataFileSecrets.tumourStages, readTables);
    if (!isIntact)
        return;
    publishedCellTypes.Set(cellTypes);   // first, so that whoever finds a stage also finds the name of its cell type
    publishedStages.Set(stages);
}

// Returns a text such as "Thalamus Glioma T2 N0".
String DescribeTumorStage(const TumorStage& stage)
{
    const auto withLetter = [](char letter, const String& value) {   // the table may leave the letter out
        return value.starts_with(letter) ? value : letter + value;
    };
    return stage.site + " " + CellTypeName(stage.cellType) + " " + withLetter('T', stage.tStage) + " " +
           withLetter('N', stage.nStage);
}

// Shows the element on these halves of the screen, and hides it on the others.
static void ShowOnScreenHalves(int32_t elementId, const ShownHalves& halves)
{
    constexpr bool createIfMissing = true, setLeft = true, setRight = true, notify = true;
    const auto element = ElementManager::GetElement(elementId, createIfMissing);
    ElementManager::SetVisible(element, setLeft, setRight, halves.showLeft, halves.showRight, notify);
}

void ShowTumourTarget(int32_t elementId, int side)
{
    constexpr bool onSameSide = true, onOtherSide = false;
    ShowOnScreenHalves(elementId, FindTumourHalves(side, onSameSide, onOtherSide));
}

// Shows the element that marks the tumour's site (the target), and the structures that matter for the tumour. `side` is
// where the tumour is in the patient: 0 for left, 1 for right, 2 for the midline. If it is unknown, the target is
// hidden, and the structures stay as they are. An unknown key changes nothing.
void ShowTumourSite(int32_t key, int side)
{
    const auto stages = TumorStages();
    const auto found = stages->find(key);
    if (found == stages->end())
        return;
    const TumorStage& stage = found->second;
    ShowTumourTarget(stage.targetId, side);
    constexpr int left = 0, midline = 2;
    const bool isSideKnown = side >= left && side <= midline;
    if (!isSideKnown)
        return;
    for (const TumorStage::Structure& structure : stage.elements)
        ShowOnScreenHalves(structure.elementId, FindTumourHalves(side, structure.onTumourSide, structure.onOtherSide));
}

// Hides what ShowTumourSite(key) and ShowTumourTarget(targetId) have shown, on both halves of the screen. `key` is the
// riskKey of the stage that the user has chosen. It may belong to another stage, with another target than `targetId`.
void HideTumour(int32_t key, int32_t targetId)
{
    const TumorStage stage = FindTumorStage(key);   // an empty one if the key is unknown
    std::set<int32_t> ids{stage.targetId, targetId};
    for (const TumorStage::Structure& structure : stage.elements)
        ids.insert(structure.elementId);

    constexpr bool createIfMissing = false, isVisible = false;
    for (const int32_t id : ids)
        if (const auto element = ElementManager::GetElement(id, createIfMissing))
            ElementManager::SetVisible(element, isVisible);
}

}
