#pragma once

#include "foundation/ResolvedFolder.h"

namespace osmara {

// While a study's new tree takes the place of its old one, the patient's folder holds both, and only the index tells
// which counts. The other must not stay, with an ID that the user believes gone. So a hidden note lies in the archive
// for that time, by which the next start finishes a change that was cut short.
class TreeChange {
public:
    TreeChange(ResolvedFolder archive, String key, String tree);

    bool Begin() const;      // writes the note, and makes the patient's folder
    void Complete() const;   // the index names the new tree: whatever else the patient's folder holds goes
    void Undo() const;       // it does not: the new tree goes

    // Completes or undoes the change that this entry of the archive's folder is the note of, if it is one.
    static void Settle(const String& folder, const String& entry);

private:
    std::string NotePath() const;

    const ResolvedFolder archive;
    const String key, tree;
};

}
