#include "gl/textures/TiffImage.h"

#include "foundation/FileReplacement.h"
#include "foundation/Log.h"

#include <tiffio.h>

#include <cstdio>

namespace osmara {
namespace {

void LogTiffError(const char*, const char* format, va_list values)
{
    char text[1024];
    vsnprintf(text, sizeof text, format, values);
    Log(String("MAJOR TIFF ERROR: ") + text);
}

// Writes the fields of the header, and then the whole picture as a single strip. `pixels` contains one byte per sample.
bool WritePicture(TIFF* file, const uint8_t* pixels, int width, int height, int samplesPerPixel)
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

    constexpr uint32_t firstStrip = 0;
    constexpr tmsize_t failed = -1;
    const tmsize_t size = tmsize_t(width) * height * samplesPerPixel;
    const auto unchangedPixels =
        const_cast<uint8_t*>(pixels);   // with one byte per sample, the library only reads them
    return TIFFWriteEncodedStrip(file, firstStrip, unchangedPixels, size) != failed && TIFFFlush(file);
}

}

bool WriteTiffImage(const String& path, const uint8_t* pixels, int width, int height, int samplesPerPixel)
{
    TIFFSetErrorHandler(LogTiffError);
    FileReplacement replacement(path);   // deletes its temporary file, unless Commit is reached
    TIFF* const file = TIFFOpen(replacement.TemporaryPath().c_str(), "w");
    if (!file)
        return false;
    const bool isWritten = WritePicture(file, pixels, width, height, samplesPerPixel);
    TIFFClose(file);
    return isWritten && replacement.Commit();
}

}
