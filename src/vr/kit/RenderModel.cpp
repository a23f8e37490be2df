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
};

// A solid of revolution about the ray, entirely behind the ray's origin. The shader has no lighting. Instead, the upper
// side gets the bright end of the texture, and the lower side the dark one.
RenderModel::Mesh RenderModel::MakeHandle()
{
    constexpr struct {
        float z, radius;      // metres
        float normalsSlope;   // the normals' z, if their part perpendicular to the ray is 1 long
    } rings[] = {{0, 0, -9},
                 {0.002f, 0.009f, -2},
                 {0.012f, 0.02f, -0.6f},
                 {0.03f, 0.023f, 0},
                 {0.055f, 0.017f, 0.2f},
                 {0.13f, 0.015f, 0.1f},
                 {0.14f, 0.009f, 1.5f},
                 {0.142f, 0, 9}};
    constexpr int ringCount = int(std::size(rings)), sides = 20;

    Mesh mesh;
    for (const auto& ring : rings)
        for (int side = 0; side < sides; ++side) {
            const float angle = glm::two_pi<float>() * float(side) / sides;
            const glm::vec2 outward(std::cos(angle), std::sin(angle));
            const glm::vec3 normal = glm::normalize(glm::vec3(outward, ring.normalsSlope));
            const glm::vec2 textureCoordinates(0.5f + 0.25f * normal.y, 0.5f);
            mesh.vertices.push_back({{outward * ring.radius, ring.z}, normal, textureCoordinates});
        }

    // Two triangles connect each side with the next ring.
    for (int ring = 0; ring + 1 < ringCount; ++ring)
        for (int side = 0; side < sides; ++side) {
            const int current = ring * sides + side, neighbour = ring * sides + (side + 1) % sides;
            const int currentBehind = current + sides, neighbourBehind = neighbour + sides;
            for (const int index : {current, neighbour, neighbourBehind, neighbourBehind, currentBehind, current})
                mesh.indices.push_back(uint16_t(index));
        }
    return mesh;
}

// If the program can't be built, the model is never drawn.
RenderModel::RenderModel()
{
    constexpr uint16_t vertexShader = 812, fragmentShader = 813;   // numbers of files in resources/text
    program = CompileVRProgram("render model", LoadTextResource(vertexShader), LoadTextResource(fragmentShader));
    if (program)
        matrixLocation = glGetUniformLocation(program, "matrix");
    if (matrixLocation == -1)
        VRLog("Unable to find matrix uniform in render model shader\n");
    Upload(MakeHandle());

    constexpr int width = 2, height = 1;
    const Color darkToBright[width] = {{50, 50, 50}, {190, 190, 190}};
    texture.Upload2D(darkToBright, width, height, GL_UNSIGNED_BYTE, GL_RGBA, GL_RGBA8, GL_CLAMP_TO_EDGE);
}

// Copies the mesh to the graphics card. The vertex array stores the layout of the vertices, and the index buffer.
void RenderModel::Upload(const Mesh& mesh)
{
    using Vertex = Mesh::Vertex;
    vertexArray.Create();
    glBindVertexArray(vertexArray);
    vertexBuffer.Create();
    glBindBuffer(GL_ARRAY_BUFFER, vertexBuffer);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(mesh.vertices.size() * sizeof(Vertex)), mesh.vertices.data(),
                 GL_STATIC_DRAW);

    // In the order of their locations in the vertex shader.
    const struct {
        int components;
        size_t offset;
    } attributes[] = {
        {3, offsetof(Vertex, position)}, {3, offsetof(Vertex, normal)}, {2, offsetof(Vertex, coordinates)}};
    for (unsigned location = 0; location < std::size(attributes); ++location) {
        const auto& [components, offset] = attributes[location];
        glEnableVertexAttribArray(location);
        glVertexAttribPointer(location, components, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                              reinterpret_cast<void*>(offset));
    }

    indexBuffer.Create();
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indexBuffer);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(mesh.indices.size() * sizeof(uint16_t)), mesh.indices.data(),
                 GL_STATIC_DRAW);
    indexCount = int(mesh.indices.size());

    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

// `pose` is the controller's matrix in the room. The current model-view and projection matrices apply, too.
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
