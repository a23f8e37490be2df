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
        float z, radius, slope;
    } rings[] = {{0, 0, -9},
                 {0.002f, 0.009f, -2},
                 {0.012f, 0.02f, -0.6f},
                 {0.03f, 0.023f, 0},
                 {0.055f, 0.017f, 0.2f},
                 {0.13f, 0.015f, 0.1f},
                 {0.14f, 0.009f, 1.5f},
                 {0.142f, 0, 9}};
    constexpr int sides = 20;

    Mesh mesh;
    for (const auto& ring : rings)
        for (int side = 0; side < sides; ++side) {
            const float angle = glm::two_pi<float>() * float(side) / sides;
            const glm::vec2 outward(std::cos(angle), std::sin(angle));
            const glm::vec3 normal = glm::normalize(glm::vec3(outward, ring.slope));
            mesh.vertices.push_back({{outward * ring.radius, ring.z}, normal, {0.5f + 0.25f * normal.y, 0.5f}});
        }
    for (int here = 0; here + sides < int(mesh.vertices.size()); ++here) {
        const int next = here - here % sides + (here + 1) % sides;
        for (const int index : {here, next, next + sides, next + sides, here + sides, here})
            mesh.indices.push_back(uint16_t(index));
    }
    return mesh;
}

RenderModel::RenderModel() : program(CompileVRProgram("render model", LoadTextResource(812), LoadTextResource(813)))
{
    if (program)
        matrixLocation = glGetUniformLocation(program, "matrix");
    if (matrixLocation == -1)
        VRLog("Unable to find matrix uniform in render model shader\n");
    Upload(MakeHandle());
    const Color shades[] = {{50, 50, 50}, {190, 190, 190}};
    texture.Upload2D(shades, 2, 1, GL_UNSIGNED_BYTE, GL_RGBA, GL_RGBA8, GL_CLAMP_TO_EDGE);
}

void RenderModel::Upload(const Mesh& mesh)
{
    using Vertex = Mesh::Vertex;
    vertexArray.Create();
    glBindVertexArray(vertexArray);
    vertexBuffer.Create();
    glBindBuffer(GL_ARRAY_BUFFER, vertexBuffer);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(mesh.vertices.size() * sizeof(Vertex)), mesh.vertices.data(),
                 GL_STATIC_DRAW);
    const std::pair<int, size_t> attributes[] = {
        {3, offsetof(Vertex, position)}, {3, offsetof(Vertex, normal)}, {2, offsetof(Vertex, coordinates)}};
    for (unsigned i = 0; i < std::size(attributes); ++i) {
        glEnableVertexAttribArray(i);
        glVertexAttribPointer(i, attributes[i].first, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                              reinterpret_cast<void*>(attributes[i].second));
    }
    indexBuffer.Create();
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indexBuffer);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(mesh.indices.size() * sizeof(uint16_t)), mesh.indices.data(),
                 GL_STATIC_DRAW);
    indexCount = int(mesh.indices.size());
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void RenderModel::Draw(const glm::mat4& pose)
{
    if (matrixLocation == -1)
        return;
    UseProgram(program);
    glUniformMatrix4fv(matrixLocation, 1, GL_FALSE, glm::value_ptr(pose));
    texture.Bind(0);
    glBindVertexArray(vertexArray);
    glDrawElements(GL_TRIANGLES, indexCount, GL_UNSIGNED_SHORT, nullptr);
    glBindVertexArray(0);
    UnbindTextureUnit(0);
    UseProgram(0);
}

std::shared_ptr<RenderModel> LoadRenderModel()
{
    return SharedInstance<RenderModel>();
}

}
