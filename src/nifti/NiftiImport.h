#pragma once

#include "nifti/reading/VolumeFile.h"

#include <memory>

namespace osmara {

class NiftiCollection;
class NiftiFile;
class SeriesVolume;

// Brings files into the scene.
namespace NiftiImport {

// Any thread. Both tell the user when no body area is open.
void PromptImportMode(
    const std::weak_ptr<NiftiFile>& file);           // asks whether it joins the scene's images or replaces them
void ImportAll(const NiftiCollection& collection);   // replaces them

// Of a file's name and all its voxels. Not uploaded yet. Null without an image.
std::shared_ptr<SeriesVolume> MakeVolume(const String& name, FloatImage::Pointer image);

}

}
