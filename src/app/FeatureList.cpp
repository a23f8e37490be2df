#include "app/FeatureList.h"

#include "app/Features.h"

namespace osmara {

void FillFeatureTable()
{
}

}
