#pragma once

#include "foundation/ResolvedFolder.h"

namespace osmara {

// While a study's new tree takes the place of its old one, the patient's folder holds both, and only the index tells
// which counts. The other must not stay, with an ID that the user believes gone. So a hidden note lies in the archive
// for that time, by which the next start finishes a change that was cut short.
class TreeChange {
public:
    TreeChange(ResolvedFolder archive, String key, String tree);

    // Puts the tree that lies ready at a real path into the patient's folder, then its index into the archive, and
    // deletes what these replace. When a step fails it throws, and the archive is as it was.
    void Make(const std::string& newTree, const String& index) const;

    void Begin() const;   // writes the note

    // Completes or undoes the change that this entry of the archive's folder is the note of, if it is one.
    static void Settle(const String& folder, const String& entry);

private:
    void Complete() const;           // the index names the new tree: whatever else the patient's folder holds goes
    void Undo(bool isThere) const;   // it does not: the new tree goes, if it is there

    const ResolvedFolder archive;
    const String key, tree;
    const std::string note, patientFolder, indexPath;   // real paths
};

}
