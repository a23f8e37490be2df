#pragma once

#include "testing/TemporaryFolder.h"

#include <fstream>
#include <vector>

namespace osmara {

// Makes the test runtime available for as long as this object exists, and sends it commands: see runtime/World.h.
// Only one such object may exist at a time.
class TestHeadset {
public:
    explicit TestHeadset(const std::string& firstLines = "")
    {
        Say(firstLines);
        setenv("XR_RUNTIME_JSON", TEST_HEADSET_JSON, 1);
        setenv("TEST_HEADSET_SCRIPT", File("script").c_str(), 1);
        setenv("TEST_HEADSET_NOTES", File("notes").c_str(), 1);
    }

    void Say(const std::string& lines) const { std::ofstream(File("script"), std::ios::app) << lines + "\n"; }
    std::string File(const std::string& name) const { return folder.Path() + "/" + name; }

    std::vector<std::string> Notes(const std::string& beginning) const
    {
        std::vector<std::string> notes;
        std::ifstream file(File("notes"));
        for (std::string line; std::getline(file, line);)
            if (line.starts_with(beginning))
                notes.push_back(line);
        return notes;
    }

private:
    const TemporaryFolder folder;
};

}
