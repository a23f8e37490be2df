#include "knowledge/TumorStages.h"

#include "foundation/Instance.h"
#include "foundation/KnowledgeFile.h"
#include "foundation/Paths.h"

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
    const int32_t id = reader.Number();
    return {id, reader.Text()};
}

static std::pair<int32_t, TumorStage> ReadTumorStage(KnowledgeReader& reader)
{
    const int32_t key = reader.Number();
    TumorStage stage;
    stage.forMale = reader.Byte() != 0;
    stage.forFemale = reader.Byte() != 0;
    stage.bodyArea = reader.Number();
    stage.site = reader.Text();
    stage.cellType = reader.Number();
    stage.tStage = reader.Text();
    stage.nStage = reader.Text();
    stage.riskKey = reader.Number();
    stage.targetId = reader.Number();
    stage.midline = reader.Byte();
    stage.lateral = reader.Byte() != 0;
    reader.Repeat([&] {
        TumorStage::Structure structure;
        structure.elementId = reader.Number();
        structure.sameSide = reader.Byte() != 0;
        structure.otherSide = reader.Byte() != 0;
        stage.elements.push_back(structure);
    });
    return {key, std::move(stage)};
}

void LoadTumorStages()
{
    auto cellTypes = std::make_shared<CellTypeTable>();
    auto stages = std::make_shared<TumorStageTable>();
    if (!ReadKnowledgeFile(GetTumorStagesPath(), dataFileTexts.tumourStages, [&](KnowledgeReader& reader) {
            reader.ReadTable(*cellTypes, [&] { return ReadCellType(reader); });
            reader.ReadTable(*stages, [&] { return ReadTumorStage(reader); });
        }))
        return;
    publishedCellTypes.Set(cellTypes);
    publishedStages.Set(stages);
}

}
