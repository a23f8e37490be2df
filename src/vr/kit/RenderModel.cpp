#include "vr/kit/RenderModel.h"

#include "foundation/SharedInstance.h"
#include "gl/shaders/CurrentProgram.h"
#include "vr/VRProgram.h"

#include <GL/glew.h>
#include <glm/gtc/constants.hpp>
#include <glm/gtc/type_ptr.hpp>

namespace osmara {

struct RenderModel::Mesh {
    struct Vertex {
        glm::vec3 position, normal;
        glm::vec2 coordinates;
    };
    std::vector<Vertex> vertices;
    std::vector<uint16_t> indices;

    // For solids of revolution about the z axis. First add all rings, then connect them.
    static constexpr int sides = 20;
    void AddRing(float z, float radius, float normalsSlope);
    void ConnectRings();
    static void SetVertexLayout();
};

// Adds a vertex for each side. `normalsSlope` is the normals' z, if their part perpendicular to the axis is 1 long. The
// shader has no lighting. Instead, the upper side gets the bright end of the texture, and the lower side the dark one.
void RenderModel::Mesh::AddRing(float z, float radius, float normalsSlope)
{
    for (int side = 0; side < sides; ++side) {
        const float angle = glm::two_pi<float>() * float(side) / sides;
        const glm::vec2 outward(std::cos(angle), std::sin(angle));
        const glm::vec3 normal = glm::normalize(glm::vec3(outward, normalsSlope));
        const glm::vec2 textureCoordinates(0.5f + 0.25f * normal.y, 0.5f);
        vertices.push_back({{outward * radius, z}, normal, textureCoordinates});
    }
}

// Connects each side of a ring with the next ring by two triangles.
void RenderModel::Mesh::ConnectRings()
{
    const int ringCount = int(vertices.size()) / sides;
    for (int ring = 0; ring + 1 < ringCount; ++ring)
        for (int side = 0; side < sides; ++side) {
            const int current = ring * sides + side, neighbour = ring * sides + (side + 1) % sides;
            const int currentBehind = current + sides, neighbourBehind = neighbour + sides;
            for (const int index : {current, neighbour, neighbourBehind, neighbourBehind, currentBehind, current})
                indices.push_back(uint16_t(index));
        }
}

// A rounded handle about the ray, entirely behind the ray's origin.
RenderModel::Mesh RenderModel::MakeHandle()
{
    constexpr struct {
        float z, radius;      // metres
        float normalsSlope;   // see AddRing
    } rings[] = {{0, 0, -9},
                 {0.002f, 0.009f, -2},
                 {0.012f, 0.02f, -0.6f},
                 {0.03f, 0.023f, 0},
                 {0.055f, 0.017f, 0.2f},
                 {0.13f, 0.015f, 0.1f},
                 {0.14f, 0.009f, 1.5f},
                 {0.142f, 0, 9}};
    Mesh mesh;
    for (const auto& ring : rings)
        mesh.AddRing(ring.z, ring.radius, ring.normalsSlope);
    mesh.ConnectRings();
    return mesh;
}

// Creates all that Draw needs. If the program can't be built, Draw does nothing.
RenderModel::RenderModel()
{
    constexpr uint16_t vertexShader = 812, fragmentShader = 813;   // numbers of files in resources/text
    program = CompileVRProgram("render model", vertexShader, fragmentShader);
    if (program)
        matrixLocation = glGetUniformLocation(program, "matrix");
    if (matrixLocation == -1)
        VRLog("Unable to find matrix uniform in render model shader\n");
    Upload(MakeHandle());

    constexpr int width = 2, height = 1;
    const Color darkToBright[width] = {{50, 50, 50}, {190, 190, 190}};   // the handle's shades: see AddRing
    texture.Upload2D(darkToBright, width, height, GL_UNSIGNED_BYTE, GL_RGBA, GL_RGBA8, GL_CLAMP_TO_EDGE);
}

// Describes the vertices in the bound buffer to the bound vertex array. The locations are those in
// 812-headset-model.vert.
void RenderModel::Mesh::SetVertexLayout()
{
    const struct {
        unsigned location;
        int components;
        size_t offset;
    } attributes[] = {
        {0, 3, offsetof(Vertex, position)}, {1, 3, offsetof(Vertex, normal)}, {2, 2, offsetof(Vertex, coordinates)}};
    for (const auto& [location, components, offset] : attributes) {
        glEnableVertexAttribArray(location);
        glVertexAttribPointer(location, components, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                              reinterpret_cast<void*>(offset));
    }
}

// Copies the values to the graphics card. The buffer stays bound.
template <class Value>
static void CreateBuffer(BufferName& buffer, unsigned target, const std::vector<Value>& values)
{
    buffer.Create();
    glBindBuffer(target, buffer);
    glBufferData(target, GLsizeiptr(values.size() * sizeof(Value)), values.data(), GL_STATIC_DRAW);
}

// Copies the mesh to the graphics card. While the vertex array is bound, it records the layout of the vertices and the
// index buffer, so Draw only has to bind the vertex array.
void RenderModel::Upload(const Mesh& mesh)
{
    vertexArray.Create();
    glBindVertexArray(vertexArray);
    CreateBuffer(vertexBuffer, GL_ARRAY_BUFFER, mesh.vertices);
    Mesh::SetVertexLayout();
    CreateBuffer(indexBuffer, GL_ELEMENT_ARRAY_BUFFER, mesh.indices);
    indexCount = int(mesh.indices.size());

    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

// `pose` is the controller's matrix in the room. The current model-view and projection matrices apply, too. Does
// nothing if the program could not be built.
void RenderModel::Draw(const glm::mat4& pose)
{
    const bool isProgramUsable = matrixLocation != -1;
    if (!isProgramUsable)
        return;
    constexpr unsigned textureUnit = 0;
    const void* const fromFirstIndex = nullptr;
    UseProgram(program);
    glUniformMatrix4fv(matrixLocation, 1, GL_FALSE, glm::value_ptr(pose));
    texture.Bind(textureUnit);
    glBindVertexArray(vertexArray);
    glDrawElements(GL_TRIANGLES, indexCount, GL_UNSIGNED_SHORT, fromFirstIndex);
    glBindVertexArray(0);
    UnbindTextureUnit(textureUnit);
    UseProgram(0);
}

std::shared_ptr<RenderModel> LoadRenderModel()
{
    return SharedInstance<RenderModel>();
}

}
