#pragma once

#include "nifti/reading/StoredVolume.h"

namespace osmara {

// The header of a MetaImage: lines of "Key = value", the last of which tells where the voxels are. ITK reads these
// lines, but not the voxels, since it would take a file that is cut off, or a pipe.
inline constexpr size_t MostMetaHeaderBytes = 1 << 20;

bool MayBeMetaHeader(const String& start);   // by a few bytes
bool IsMetaHeader(const String& text);       // by the file's beginning, as far as a header may go
StoredVolume ReadMetaHeader(const String& path, const String& text);   // throws a Refusal

}
