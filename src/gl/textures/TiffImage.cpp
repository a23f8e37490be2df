#include "gl/textures/TiffImage.h"

#include "foundation/FileReplacement.h"
#include "foundation/Log.h"

#include <tiffio.h>

#include <cstdio>

namespace osmara {
namespace {

void TiffErrorHandler(const char*, const char* format, va_list values)
{
    char text[1024];
    vsnprintf(text, sizeof text, format, values);
    Log(String("MAJOR TIFF ERROR: ") + text);
}

bool WriteStrip(TIFF* file, const uint8_t* pixels, int width, int height, int samplesPerPixel)
{
    const struct {
        uint32_t tag;
        int value;
    } fields[] = {
        {TIFFTAG_IMAGEWIDTH, width},
        {TIFFTAG_IMAGELENGTH, height},
        {TIFFTAG_ROWSPERSTRIP, height},
        {TIFFTAG_SAMPLESPERPIXEL, samplesPerPixel},
        {TIFFTAG_BITSPERSAMPLE, 8},
        {TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT},
        {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
        {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB},
        {TIFFTAG_COMPRESSION, COMPRESSION_JPEG},
    };
    for (const auto& field : fields)
        if (!TIFFSetField(file, field.tag, field.value))
            return false;
    const tmsize_t size = tmsize_t(width) * height * samplesPerPixel;
    return TIFFWriteEncodedStrip(file, 0, const_cast<uint8_t*>(pixels), size) != -1 && TIFFFlush(file);
}

}

bool WriteTiffImage(const String& path, const uint8_t* pixels, int width, int height, int samplesPerPixel)
{
    TIFFSetErrorHandler(TiffErrorHandler);
    FileReplacement replacement(path);
    TIFF* const file = TIFFOpen(replacement.TemporaryPath().c_str(), "w");
    if (!file)
        return false;
    const bool written = WriteStrip(file, pixels, width, height, samplesPerPixel);
    TIFFClose(file);
    return written && replacement.Commit();
}

}
