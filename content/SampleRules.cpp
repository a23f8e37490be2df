#include "SampleRules.h"

#include "Structures.h"

namespace osmara::content {

static std::vector<int> Ids(std::initializer_list<const char*> names)
{
    std::vector<int> ids;
    for (const char* name : names)
        ids.push_back(FindStructure(name).id);
    return ids;
}

// The ids must differ from those of all structures, because the viewer keeps both in one list.
const std::vector<SampleRule>& SampleRules()
{
    constexpr int memory = 5900003, deepNuclei = 5900004;   // another rule refers to these
    constexpr bool needsAll = true;                         // otherwise, one of the involved structures is enough
    static const std::vector<SampleRule> rules = {
        {5900001, "Movement", "an area that serves movement is involved.",
         Ids({"Precentral gyrus", "Supplementary motor area", "Paracentral lobule"})},
        {5900002, "Sight", "an area that serves sight is involved.",
         Ids({"Calcarine cortex", "Cuneus", "Lingual gyrus"})},
        {memory, "Memory", "a structure that serves memory is involved.", Ids({"Hippocampus", "Amygdala"})},
        {deepNuclei, "Deep nuclei", "one of the deep nuclei is involved.",
         Ids({"Caudate nucleus", "Putamen", "Pallidum", "Thalamus"})},
        {5900005,
         "Memory and deep nuclei",
         "both memory and the deep nuclei are involved.",
         {memory, deepNuclei},
         needsAll},
        {5900006, "Airway", "the upper airway is involved.", Ids({"Larynx", "Pharynx"})},
        {5900007, "Circulation", "the heart or one of its great vessels is involved.",
         Ids({"Heart", "Pulmonary arteries", "Superior vena cava"})},
        {5900008, "Male pelvic organs", "the prostate or a seminal vesicle is involved.",
         Ids({"Prostate", "Seminal vesicle"})},
        {5900009, "Female pelvic organs", "the uterus or an ovary is involved.", Ids({"Uterus", "Ovary"})},
    };
    return rules;
}

}
