#pragma once

#include <vector>

namespace osmara::content {

// A rule of the analytical simulations. Its id is one of the elements' numbers, and has an element that bears its
// title.
struct SampleRule {
    int id;
    const char *title, *text;    // rules know nothing of sides, so no text names one
    std::vector<int> involved;   // structures, or other rules
    bool needsAll = false;
};
const std::vector<SampleRule>& SampleRules();

}
