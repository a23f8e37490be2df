#pragma once

#include <memory>

namespace osmara {

class NiftiCollection;
class NiftiFile;
class SeriesVolume;

// Brings files into the scene. They are held weakly all the way: what the user has cleared meanwhile is not imported.
namespace NiftiImport {

// Any thread. Both tell the user when no body area is open.
void PromptImportMode(
    const std::weak_ptr<NiftiFile>& file);           // asks whether it joins the scene's images or replaces them
void ImportAll(const NiftiCollection& collection);   // replaces them

// Not uploaded yet; the file's image stays as it is. Null when it cannot be made.
std::shared_ptr<SeriesVolume> MakeVolume(const NiftiFile& file);

}

}
