#pragma once

#include "foundation/Guarded.h"
#include "foundation/Relaxed.h"
#include "gl/textures/GLTexture.h"
#include "gl/textures/TransferFunction.h"
#include "structures/ScanMark.h"
#include "volume/SetFile.h"
#include "volume/VolumePlacement.h"

#include <vtkBoundingBox.h>
#include <vtkSmartPointer.h>

#include <glm/mat4x4.hpp>

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

class vtkImageData;

namespace osmara {

class BlockMaxima;
class Camera;
class Element;
class ElementGroup;
class FrameBufferObject;
class VolumeOctree;
class VolumeTexture;

// Which program draws a volume as slices.
enum VolumeKind { ScanVolume = 0, ObjectVolume = 1, ColourVolume = 2, DoseVolume = 3, DeformationVolume = 4 };

// One volume of the scene (a scan, a dose, a template's slices, a filter's result): voxels, their place in millimetres,
// their values, and how they are coloured. Always held by a shared pointer.
//
// The fields that come from SetFileHeader (name, dimensions, spacing, value range, OpenGL formats …) and the voxels are
// filled by a loader before anybody else sees the volume. What follows them works on any thread, unless it says
// otherwise.
class BasicVolumeTexture : public std::enable_shared_from_this<BasicVolumeTexture>,
                           public SetFileHeader,
                           public UseTransferFunction {
public:
    explicit BasicVolumeTexture(const String& name);
    virtual ~BasicVolumeTexture();

    // x fastest, then y, then z, with all channels of a voxel together. Normalised: 0 stands for the minimum, 1 for the
    // maximum.
    std::vector<float> voxels;
    void AllocateVoxels();   // one float a voxel; new ones are 0
    // For voxels that a caller wrote: stretches them to 0..1 and uploads, now or with the next frame.
    void UpdateFromVoxels();
    glm::vec2 valuesInside{0, 1};   // the smallest and the largest, of one that keeps the scale of what it was cut from
    float ToRawValue(float normalized) const;
    float ToNormalizedValue(float raw) const;
    String TellValue(float normalized) const;   // the raw one, as a text
    String GetDataHash();   // of the voxels as they were at the first call, or when the file was written

    struct VoxelBox {
        glm::ivec3 first, last;
    };
    VoxelBox FindVisibleVoxels() const;   // around all that are above the threshold; the whole grid without any

    // The scan that it is, or that it was made from; never null. Its loader fills it in, or sets another.
    std::shared_ptr<ScanMark> mark;
    Relaxed<bool> isDerived{false};   // computed from the scan, and not the scan itself
    Relaxed<bool> isBlank{false};     // a grid that bends nothing: it stays when a deformation is taken back
    String GetTitle() const;   // for lists: its name, and when or whence its scan came where others are called alike
    void SettleMark();         // by name and voxels, unless the loader has told them; when it joins a set

    static bool SaveSetFile(const String& path, const std::shared_ptr<BasicVolumeTexture>& volume);
    static bool LoadSetFile(const String& path, const std::shared_ptr<BasicVolumeTexture>& volume);   // does not upload

    // How it is drawn. Sliders and check boxes write these in place.
    Relaxed<bool> hidden{false};
    Relaxed<float> threshold{0.01f};       // values up to it are transparent
    Relaxed<bool> isWindowByHand{false};   // of one that joins: chosen since its scan's window was kept
    Relaxed<float> band{0};                // how far below the surface rays begin, 0 to 1
    Relaxed<int> shaderKind{ScanVolume};   // below 0: without a program
    void Show() { hidden = false; }
    void Hide() { hidden = true; }
    void SelectShader(int kind);   // one that does not exist changes nothing

    void UpdateTransferFunction() { UpdateTexture(); }   // after changes of window or presets
    // Presets in the volume's own units, as a file that fits other scans too. Loading changes nothing when it fails.
    bool SaveTransferFunction(const String& path);
    bool LoadTransferFunction(const String& path);

    // Place. The model matrix maps the scene to the volume's own box, from (0, 0, 0) to its extent. Voxel i has its
    // middle at (i + 0.5) x spacing there, while the placement tells where the first voxel's middle is, as scanners do.
    Guarded<VolumePlacement> placement;
    void SetImageMatrix(const glm::dmat4& matrix) { imageMatrix.Set(matrix); }   // scene directions to scanner's axes
    glm::dmat4 GetImageMatrix() const { return imageMatrix.Get(); }
    glm::dmat4 GetLocalMatrix() const;   // undoes the placement
    glm::dmat4 GetModelMatrix() const;
    glm::dmat4 GetInverseModelMatrix() const;
    // From the patient's millimetres, as the images tell them, to the box: the model matrix that the volume was loaded
    // with, wherever it has been moved since. A loader calls KeepScannerMatrix when it has placed the volume.
    glm::dmat4 GetScannerMatrix() const;
    void KeepScannerMatrix() { scannerMatrix.Set(GetModelMatrix()); }
    glm::dvec3 GetExtentMm() const;   // (1, 1, 1) without dimensions
    glm::dvec4 GetHalfExtent() const;
    vtkBoundingBox GetWorldBounds() const;
    void ResetTransform();
    // Becomes one that was made from the other: takes its mark and place, not its values or colours.
    void CopySettingsFrom(const std::shared_ptr<BasicVolumeTexture>& other);

    // The set that it belongs to.
    std::shared_ptr<VolumeTexture> GetParent() const { return parent.Get().lock(); }
    void SetParent(const std::weak_ptr<VolumeTexture>& set) { parent.Set(set); }

    // Looks through the voxels, so that the upload need not: call it when they are complete, where time is.
    void Prepare();
    // One entry a bin, one component a channel: the count's share of the largest, to the power of 0.2.
    std::vector<glm::vec4> histogram;
    int GetChannelCount() const;

    // Everything from here on needs a current OpenGL context.
    bool Upload();   // once; later calls return true at once
    bool IsUploaded() const { return uploaded; }
    void DrawWholeVoxels();   // from now on: no value between those of two neighbours
    GLTexture volumeTexture;
    void ComputeHistogram();                   // of the texture, for instance after a filter wrote it
    std::vector<glm::vec4> CountHistogram();   // the same, but it leaves `histogram` alone; empty when it fails

    // An empty volume of the same geometry, named after this one, for a filter to write into; 0 keeps the format.
    std::shared_ptr<BasicVolumeTexture> CreateScratch(const String& suffix, unsigned newInternalFormat = 0);
    // Becomes an empty volume of the other's grid and format, in its own place. False, and no change, without room for
    // it.
    bool TakeGridOf(const BasicVolumeTexture& other);
    // Refers to the voxels: keep the volume alive while it is used. Null without voxels.
    vtkSmartPointer<vtkImageData> ExportVtkImage();

    // Tools that are attached to the volume, such as its box. As sections into a view, or whole with the program in
    // use.
    const std::shared_ptr<ElementGroup> toolGroup;
    void DrawTools(const std::shared_ptr<FrameBufferObject>& view);
    virtual void DrawToolsPlain();

    // Bracket the drawing of polygons whose texture coordinates are positions that the matrix maps into the scene.
    // Where it is false there is nothing to draw with, and nothing to end. The midline is a plane among those
    // positions: the right opacity holds above it, the left one everywhere else.
    bool BeginDraw(double opacity, const glm::dmat4& matrix, float leftOpacity, float rightOpacity,
                   const glm::dvec4& midline = {});
    void EndDraw();
    void DrawSlices(const std::shared_ptr<Camera>& camera, double opacity);   // through the set that it belongs to
    void DrawObliquePlane(const glm::dmat4& matrix, double opacity, const glm::dvec3& point, const glm::dvec3& normal,
                          float leftOpacity, float rightOpacity, const glm::dvec4& midline = {});

    // The boxes that hold something to see, for the ray caster. False when there are none yet.
    bool DrawVisibleBoxes();
    unsigned GetBlockMaxima();   // the texture by which its rays leap; once it is uploaded
    // By a filter: the voxels no longer tell what is clear, nor which values there are.
    void TextureWasWritten() { areBlocksOutdated = isHistogramOutdated = true; }

private:
    friend class VolumeTexture;
    void DrawPlane(const glm::dmat4& matrix, double opacity, const glm::dvec3& point, const glm::dvec3& normal,
                   float leftOpacity, float rightOpacity, const glm::dvec4& midline);   // hidden or not
    int HistogramBinCount() const;
    void SetHistogram(std::vector<glm::vec4> bins);
    void MakeBoundingBox();
    bool Attach();   // when it joins a set: uploads it, and counts the values that a filter has written

    mutable Mutex textureLock;   // guards voxels and upload: held for long, so drawing must not need it
    Guarded<glm::dmat4> imageMatrix{glm::dmat4(1)};
    Guarded<std::optional<glm::dmat4>> scannerMatrix;   // none for what no scanner has placed
    Guarded<std::weak_ptr<VolumeTexture>> parent;
    std::atomic<bool> uploaded = false;   // once it is true, texture and octree may be used

    std::atomic<bool> hasBoundingBox = false;
    std::unique_ptr<VolumeOctree> octree;
    std::unique_ptr<BlockMaxima> blockMaxima;   // made anew with the octree
    std::atomic<bool> areBlocksOutdated = false, isHistogramOutdated = false;   // since a filter wrote the texture
    BufferName boxBuffer;   // the boxes between the two values, as quads
    int boxVertexCount = 0;
    float boxLowest = 0, boxHighest = -1;
};

}
