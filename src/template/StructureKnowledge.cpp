#include "template/StructureKnowledge.h"

#include "foundation/Instance.h"

namespace osmara {

namespace {

Instance<const StructureKnowledge> Knowledge;

}

void SetStructureKnowledge(StructureKnowledge knowledge)
{
    Knowledge.Set(std::make_shared<const StructureKnowledge>(std::move(knowledge)));
}

StructureKnowledge GetStructureKnowledge()
{
    const auto knowledge = Knowledge.Get();
    return knowledge ? *knowledge : StructureKnowledge();
}

}
