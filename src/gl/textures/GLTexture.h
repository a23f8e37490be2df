#pragma once

#include "foundation/Color.h"
#include "foundation/String.h"
#include "gl/GLName.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace osmara {

// One texture: a picture, a table or a volume.
//
// The Load functions and GetResourceTexture work on any thread: they decode the picture and set its size; the first
// Bind, Draw or Texture uploads it. Everything else needs a current context.
class GLTexture {
public:
    GLTexture() = default;
    GLTexture(const GLTexture& other) { *this = other; }
    GLTexture& operator=(const GLTexture& other);   // as CopyFrom
    GLTexture(GLTexture&&) noexcept = default;
    GLTexture& operator=(GLTexture&&) noexcept = default;

    // The data may be null: room without contents. Where size and internal format stay, only the contents are replaced.
    // False for an empty or too large size; a texture that could not be allocated is deleted.
    bool Upload1D(const void* data, int newWidth, unsigned type, unsigned format, unsigned internalFormat, int wrap);
    bool Upload2D(const void* data, int newWidth, int newHeight, unsigned type, unsigned format,
                  unsigned internalFormat, int wrap);
    bool Upload3D(const void* data, int newWidth, int newHeight, int newDepth, unsigned type, unsigned format,
                  unsigned internalFormat, int filter, int wrap);

    // Pictures are kept bottom row first, with their colours multiplied by alpha.
    bool LoadFile(const String& path, bool rowsAsStored = false);
    bool LoadBytes(std::span<const uint8_t> file);
    bool LoadResource(int id);
    // The rows are turned over, the top one becomes the last. 1 channel shows grey, 2 grey with alpha.
    bool CreateFromPixels(const uint8_t* pixels, int newWidth, int newHeight, int channels,
                          bool swapRedAndBlue = false);
    bool CopyFrom(const GLTexture& other);       // size, format, texels and swizzle
    void CreateSolidColor(const Color& color);   // does nothing when there is a texture already

    void Bind(unsigned unit);
    void SetSwizzle(int red, int green, int blue, int alpha);
    void Delete();
    // Upright in GUI pixels, where y grows downwards.
    void Draw(double x, double y, double drawnWidth, double drawnHeight, int alpha = 255);

    unsigned Texture();   // OpenGL's name of it, 0 for none
    int Width() const { return width; }
    int Height() const { return height; }
    int Depth() const { return depth; }

    bool flip = false;   // Draw shows the first stored row at the top
    String name;

private:
    struct Picture {
        int width = 0, height = 0;
        std::vector<uint8_t> rgba;
    };
    struct Storage {
        unsigned target = 0, format = 0;
        int width = 0, height = 0, depth = 0;
        bool operator==(const Storage&) const = default;
    };
    static std::shared_ptr<const Picture> Decode(const uint8_t* bytes, size_t length, bool rowsAsStored);
    bool KeepWaiting(std::shared_ptr<const Picture> picture);
    void UploadWaiting();
    bool IsStoredAs(const Storage& wanted) const { return texture && !waiting && storage == wanted; }
    bool Allocate(const Storage& wanted);                 // a new texture; false when the driver has no room for it
    bool AllocateOnce(const Storage& wanted, int wrap);   // keeps one that fits
    void SetFilterAndWrap(int filter, int wrap);

    TextureName texture;
    Storage storage;                          // what the texture was made with
    std::shared_ptr<const Picture> waiting;   // decoded, not yet uploaded
    int width = 0, height = 0, depth = 1;
};

void UnbindTextureUnit(unsigned unit);

// The embedded picture of that number, decoded once. The pointer stays good until the program ends; a picture that is
// missing or damaged is an empty texture.
GLTexture* GetResourceTexture(int id);
void ReleaseResourceTextures();   // all of them become empty

}
