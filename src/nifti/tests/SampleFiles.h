#pragma once

#include "foundation/FileReplacement.h"

#include <nifti1.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>

namespace osmara {

// The header of a sample with 2 x 3 x 4 voxels, which are 1, 2 and 3 mm apart. SampleVoxels gives each voxel a
// different value, so that a test notices one in the wrong place.
inline nifti_1_header SampleHeader()
{
    nifti_1_header header{};
    header.sizeof_hdr = 348;
    std::ranges::copy(std::array<short, 4>{3, 2, 3, 4}, header.dim);
    std::ranges::copy(std::array<float, 4>{1, 1, 2, 3}, header.pixdim);
    header.datatype = DT_UINT8;
    header.vox_offset = 352;
    std::strcpy(header.magic, "n+1");
    return header;
}

inline void SetSForm(nifti_1_header& header, const std::array<float, 12>& rows)
{
    header.sform_code = 2;
    std::copy_n(&rows[0], 4, header.srow_x);
    std::copy_n(&rows[4], 4, header.srow_y);
    std::copy_n(&rows[8], 4, header.srow_z);
}

inline std::string SampleVoxels()
{
    std::string voxels;
    for (char value = 0; value < 24; ++value)
        voxels += value;
    return voxels;
}

inline std::string NiftiBytes(const nifti_1_header& header, const std::string& voxels = SampleVoxels())
{
    return std::string(reinterpret_cast<const char*>(&header), sizeof header) + std::string(4, '\0') + voxels;
}

inline void WritePacked(const char* name, const std::string& bytes)
{
    const gzFile file = gzopen(name, "wb0");
    gzwrite(file, bytes.data(), unsigned(bytes.size()));
    gzclose(file);
}

}
