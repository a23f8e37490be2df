#include "structures/StructureKnowledge.h"

#include "foundation/Mutex.h"

namespace osmara {

static Mutex knowledgeLock;   // guards known
static std::shared_ptr<const StructureKnowledge> known = std::make_shared<const StructureKnowledge>();

void SetStructureKnowledge(StructureKnowledge knowledge)
{
    auto replaced = std::make_shared<const StructureKnowledge>(std::move(knowledge));
    MutexLock guard(knowledgeLock);
    known.swap(replaced);
}

std::shared_ptr<const StructureKnowledge> GetStructureKnowledge()
{
    MutexLock guard(knowledgeLock);
    return known;
}

}
