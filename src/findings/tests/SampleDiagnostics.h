#pragma once

#include "knowledge/DiagnosticInformation.h"
#include "template/tests/SampleArea.h"

#include <gtest/gtest.h>

namespace osmara {

// Three headings, of which the default tab shows the first two. The tables can be loaded only once in a process.
struct SampleDiagnostics {
    static constexpr int Organs = 1, Vessels = 2, Unlisted = 3, Tab = 7;
    static constexpr int Lobe = 42, Artery = 43, Wall = 44, SecondLobe = 45, Skin = 46, Nerve = 47, Nameless = 48,
                         OtherNameless = 49;

    static void Load()
    {
        if (!HasDiagnosticInformation()) {
            Write();
            LoadDiagnosticInformation();
        }
        ASSERT_TRUE(HasDiagnosticInformation());
        for (auto& [id, header] : Diagnostics().headers) {
            header.enabled = true;
            header.priority = 100 * id;
        }
    }

private:
    static void Write()
    {
        EncryptedFileWriter file(MadePath(GetDiagnosticInformationPath()),
                                 MakeDataFileKey(dataFileSecrets.diagnosticInformation));
        const auto put = [&](std::initializer_list<int> numbers) {
            for (const int number : numbers)
                file.WriteUInt32(uint32_t(number));
        };
        put({0, 2, Tab, Organs, Tab, Vessels});
        const struct {
            int id, heading;
            const char* text;
            uint8_t kind;
        } entries[] = {{Lobe, Organs, "the %LeftRightUpDownSideways lobe", 0},
                       {SecondLobe, Organs, "the %LeftRightUpDownSideways lobe", 0},
                       {Artery, Vessels, "the %LeftRightUpDownSideways artery", 0},
                       {Wall, Organs, "(a wall)", 0},
                       {Skin, Organs, "the skin", 1},
                       {Nerve, Unlisted, "the nerve", 0},
                       {Nameless, Organs, "", 0},
                       {OtherNameless, Organs, "", 0}};
        put({int(std::size(entries))});
        for (const auto& entry : entries) {
            put({entry.id, entry.id, entry.heading});
            file.WriteString(entry.text);
            file.WriteByte(entry.kind);
        }
        put({3});
        for (const auto& [id, name] :
             {std::pair(Organs, "Organs"), std::pair(Vessels, "Vessels"), std::pair(Unlisted, "Nerves")}) {
            put({id, id});
            file.WriteString(name);
            put({0, 0});
        }
        put({1, Tab, Tab});
        file.WriteString("All");
        file.WriteString("");
        put({0});
        file.WriteByte(1);
        file.Close();
    }
};

}
