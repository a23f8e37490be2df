#include "app/Capabilities.h"

#include "foundation/Log.h"

#include <GL/glew.h>

namespace osmara {

struct Capability {
    const char* name;
    bool available;
};

static void LogExtension(const Capability& extension)
{
    Log(String("\t") + extension.name + ": " + (extension.available ? "true" : "false"));
}

// Logs a limit that consists of a smallest and a largest value.
static void LogRange(const char* name, GLenum limit)
{
    GLint smallestAndLargest[2] = {};
    glGetIntegerv(limit, smallestAndLargest);
    Log(String(name) + smallestAndLargest[0] + " to " + smallestAndLargest[1]);
}

static void LogVersions()
{
    const Capability versions[] = {
        {"1.2", GLEW_VERSION_1_2 != 0}, {"1.3", GLEW_VERSION_1_3 != 0}, {"1.4", GLEW_VERSION_1_4 != 0},
        {"1.5", GLEW_VERSION_1_5 != 0}, {"2.0", GLEW_VERSION_2_0 != 0}, {"2.1", GLEW_VERSION_2_1 != 0},
        {"3.0", GLEW_VERSION_3_0 != 0}, {"3.1", GLEW_VERSION_3_1 != 0}, {"3.2", GLEW_VERSION_3_2 != 0},
        {"3.3", GLEW_VERSION_3_3 != 0}, {"4.0", GLEW_VERSION_4_0 != 0}, {"4.1", GLEW_VERSION_4_1 != 0},
        {"4.2", GLEW_VERSION_4_2 != 0}, {"4.3", GLEW_VERSION_4_3 != 0}, {"4.4", GLEW_VERSION_4_4 != 0},
        {"4.5", GLEW_VERSION_4_5 != 0},
    };
    for (const Capability& version : versions)
        Log(String("OpenGL Version ") + version.name + ": " + version.available);
}

static void LogExtensions()
{
    const Capability required[] = {
        {"EXT_texture3D", GLEW_EXT_texture3D != 0},
        {"EXT_framebuffer_object", GLEW_EXT_framebuffer_object != 0},
        {"EXT_packed_depth_stencil", GLEW_EXT_packed_depth_stencil != 0},
        {"ARB_texture_non_power_of_two", GLEW_ARB_texture_non_power_of_two != 0},
        {"ARB_texture_rectangle", GLEW_ARB_texture_rectangle != 0},
        {"ARB_occlusion_query", GLEW_ARB_occlusion_query != 0},
        {"ARB_vertex_buffer_object", GLEW_ARB_vertex_buffer_object != 0},
        {"ARB_draw_buffers", GLEW_ARB_draw_buffers != 0},
        {"ARB_shader_objects", GLEW_ARB_shader_objects != 0},
        {"ARB_fragment_program", GLEW_ARB_fragment_program != 0},
        {"ARB_fragment_shader", GLEW_ARB_fragment_shader != 0},
        {"ARB_vertex_program", GLEW_ARB_vertex_program != 0},
        {"ARB_vertex_shader", GLEW_ARB_vertex_shader != 0},
        {"ARB_vertex_array_object", GLEW_ARB_vertex_array_object != 0},
        {"EXT_blend_equation_separate", GLEW_EXT_blend_equation_separate != 0},
        {"EXT_stencil_two_side", GLEW_EXT_stencil_two_side != 0},
        {"NV_vertex_program2_option", GLEW_NV_vertex_program2_option != 0},
        {"NV_vertex_program3", GLEW_NV_vertex_program3 != 0},
        {"ARB_depth_buffer_float", GLEW_ARB_depth_buffer_float != 0},
        {"ARB_compute_shader", GLEW_ARB_compute_shader != 0},
        {"ARB_geometry_shader4", GLEW_ARB_geometry_shader4 != 0},
        {"EXT_geometry_shader4", GLEW_EXT_geometry_shader4 != 0},
    };
    Log("Required: ");
    for (const Capability& extension : required)
        LogExtension(extension);
    Log("Not required: ");
    LogExtension({"EXT_direct_state_access", GLEW_EXT_direct_state_access != 0});
}

// Only for the log: the program also starts if the driver lacks an extension that is called required here.
void LogOpenGLCapabilities()
{
    LogVersions();
    LogExtensions();
    LogRange("Aliased Line Width Range: ", GL_ALIASED_LINE_WIDTH_RANGE);
    LogRange("Smoothed Line Width Range: ", GL_SMOOTH_LINE_WIDTH_RANGE);
}

}
