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
    stage.riskKey = reader.ReadUInt32();
    stage.targetId = reader.ReadUInt32();
    stage.midline = reader.ReadByte();
    stage.lateral = reader.ReadByte() != 0;
    reader.Repeat([&] {
        TumorStage::Structure structure;
        structure.elementId = reader.ReadUInt32();
        structure.sameSide = reader.ReadByte() != 0;
        structure.otherSide = reader.ReadByte() != 0;
        stage.elements.push_back(structure);
    });
    return {key, std::move(stage)};
}

void LoadTumorStages()
{
    auto cellTypes = std::make_shared<CellTypeTable>();
    auto stages = std::make_shared<TumorStageTable>();
    if (!ReadKnowledgeFile(GetTumorStagesPath(), dataFileSecrets.tumourStages, [&](KnowledgeReader& reader) {
            reader.ReadTable(*cellTypes, [&] { return ReadCellType(reader); });
            reader.ReadTable(*stages, [&] { return ReadTumorStage(reader); });
        }))
        return;
    publishedCellTypes.Set(cellTypes);
    publishedStages.Set(stages);
}

String DescribeTumorStage(const TumorStage& stage)
{
    const auto lettered = [](char letter, const String& value) {
        return value.starts_with(letter) ? value : letter + value;
    };
    return stage.site + " " + CellTypeName(stage.cellType) + " " + lettered('T', stage.tStage) + " " +
           lettered('N', stage.nStage);
}

static void Show(int32_t elementId, const ShownHalves& sides)
{
    ElementManager::SetVisible(ElementManager::GetElement(elementId, true), true, true, sides.showLeft, sides.showRight,
                               true);
}

void ShowTumourTarget(int32_t elementId, int side)
{
    Show(elementId, FindTumourHalves(side, true, false));
}

void ShowTumourSite(int32_t key, int side)
{
    const auto stages = TumorStages();
    const auto found = stages->find(key);
    if (found == stages->end())
        return;
    const TumorStage& stage = found->second;
    ShowTumourTarget(stage.targetId, side);
    if (side < 0 || side > 2)
        return;
    for (const TumorStage::Structure& structure : stage.elements)
        Show(structure.elementId, FindTumourHalves(side, structure.sameSide, structure.otherSide));
}

void HideTumour(int32_t key, int32_t targetId)
{
    const TumorStage stage = FindTumorStage(key);
    std::set<int32_t> ids{stage.targetId, targetId};
    for (const TumorStage::Structure& structure : stage.elements)
        ids.insert(structure.elementId);
    for (const int32_t id : ids)
        if (const auto element = ElementManager::GetElement(id, false))
            ElementManager::SetVisible(element, true, true, false, false, true);
}

}
