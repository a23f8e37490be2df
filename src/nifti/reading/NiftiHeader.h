#pragma once

#include "nifti/reading/StoredVolume.h"

namespace osmara {

// The header of NIfTI-1 and of Analyze, its forerunner. `start` holds the file's first bytes, unpacked.
//
// The format's own library is not asked to read: it prefers the qform, looks for the voxels by name, and misses the end
// of a file that is cut off.
inline constexpr size_t NiftiHeaderBytes = 348;

bool IsNiftiHeader(const String& path, const String& start);   // also one of NIfTI-2, which is then refused
// Throws a Refusal.
StoredVolume ReadNiftiHeader(const String& path, const String& start, ByteStream::Packing packing);

}
