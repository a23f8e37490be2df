#include "Preview.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <png.h>
#include <vtkCellArray.h>
#include <vtkCutter.h>
#include <vtkPlane.h>
#include <vtkPolyData.h>

namespace osmara::content {

namespace {

constexpr int pixelsPerMm = 3;

struct Bitmap {
    int width, height;
    std::vector<uint8_t> pixels;

    Bitmap(int width, int height) : width(width), height(height), pixels(size_t(width) * size_t(height) * 3) {}
    void Set(int x, int y, const Color& color)
    {
        if (x < 0 || y < 0 || x >= width || y >= height)
            return;
        uint8_t* pixel = &pixels[(size_t(y) * size_t(width) + size_t(x)) * 3];
        pixel[0] = color.r, pixel[1] = color.g, pixel[2] = color.b;
    }
};

// A slice across one axis: `across` runs to the right of the picture, `down` downwards.
struct View {
    int axis, across, down;
    bool fromBelow;   // the picture's top is the high end
};
constexpr View views[] = {{2, 0, 1, false}, {1, 0, 2, true}, {0, 1, 2, true}};

void DrawSlice(Bitmap& bitmap, int left, const AreaModel& model, const View& view, double depthMm)
{
    const Grid& grid = model.grid;
    const glm::dvec3 extent = grid.ExtentMm();
    const int width = int(extent[view.across] * pixelsPerMm), height = int(extent[view.down] * pixelsPerMm);
    glm::ivec3 voxel;
    voxel[view.axis] = std::clamp(int(depthMm / grid.spacingMm[view.axis]), 0, grid.size[view.axis] - 1);
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) {
            const double down = (row + 0.5) / pixelsPerMm;
            voxel[view.across] =
                std::min(int((column + 0.5) / pixelsPerMm / grid.spacingMm[view.across]), grid.size[view.across] - 1);
            voxel[view.down] =
                std::min(int((view.fromBelow ? extent[view.down] - down : down) / grid.spacingMm[view.down]),
                         grid.size[view.down] - 1);
            const uint8_t grey = model.picture[grid.Index(voxel.x, voxel.y, voxel.z)];
            bitmap.Set(left + column, row, {grey, grey, grey});
        }

    vtkNew<vtkPlane> plane;
    glm::dvec3 origin(0), normal(0);
    origin[view.axis] = depthMm;
    normal[view.axis] = 1;
    plane->SetOrigin(&origin.x);
    plane->SetNormal(&normal.x);
    for (const Mesh& mesh : model.meshes) {
        vtkNew<vtkCutter> cutter;
        cutter->SetCutFunction(plane);
        cutter->SetInputData(mesh.surface);
        cutter->Update();
        vtkPolyData* cut = cutter->GetOutput();
        vtkIdType count = 0;
        const vtkIdType* ends = nullptr;
        for (cut->GetLines()->InitTraversal(); cut->GetLines()->GetNextCell(count, ends);) {
            glm::dvec3 a, b;
            cut->GetPoint(ends[0], &a.x);
            cut->GetPoint(ends[1], &b.x);
            const int steps = 1 + int(glm::distance(a, b) * pixelsPerMm * 2);
            for (int i = 0; i <= steps; ++i) {
                const glm::dvec3 p = glm::mix(a, b, double(i) / steps);
                const double down = view.fromBelow ? extent[view.down] - p[view.down] : p[view.down];
                bitmap.Set(left + int(p[view.across] * pixelsPerMm), int(down * pixelsPerMm), mesh.structure->color);
            }
        }
    }
}

}

bool WritePreview(const AreaModel& model, const std::string& path, const glm::dvec3& place)
{
    const glm::dvec3 extent = model.grid.ExtentMm();
    int width = 0;
    for (const View& view : views)
        width += int(extent[view.across] * pixelsPerMm);
    Bitmap bitmap(width, int(std::max(extent.y, extent.z) * pixelsPerMm));
    int left = 0;
    for (const View& view : views) {
        DrawSlice(bitmap, left, model, view, extent[view.axis] * place[view.axis]);
        left += int(extent[view.across] * pixelsPerMm);
    }

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = png_uint_32(bitmap.width);
    image.height = png_uint_32(bitmap.height);
    image.format = PNG_FORMAT_RGB;
    return png_image_write_to_file(&image, path.c_str(), 0, bitmap.pixels.data(), 0, nullptr) != 0;
}

}
