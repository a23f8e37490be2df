#pragma once

#include "foundation/String.h"

#include <functional>
#include <map>
#include <memory>

namespace osmara {

class BasicVolumeTexture;

// One row of the filter form.
struct FilterParameter {
    enum Type {
        SliderType = 1,   // the options are its two ends; sends its position, from 0 to 1
        TextType,
        CheckType,    // sends "1" or "0"
        ChoiceType,   // one of the options
        VolumeType,   // the name of a volume of the scene
        ColourType    // hex digits
    };

    String name, description;
    int type = TextType;
    String value = {};   // with which the row begins
    std::vector<String> options = {};
};

// What the user has entered, by the parameters' names.
struct FilterValues : std::map<String, String> {
    // The chosen ones themselves: several may have one name.
    std::map<String, std::weak_ptr<BasicVolumeTexture>> volumes;
};

struct FilterDefinition {
    String name = "Undefined";
    std::function<void(const FilterValues&)> run;   // on the OpenGL worker; tells the user itself what went wrong
    std::vector<FilterParameter> parameters;
};

// The filters that the user can choose from. For any thread.
namespace FilterRegistry {

void Add(const FilterDefinition& definition);   // under its name
FilterDefinition FindOrInsert(const String& name);
std::vector<String> GetNames();   // sorted

}

}
