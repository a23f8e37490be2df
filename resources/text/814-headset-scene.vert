#version 410
uniform mat4 matrix;
layout(location = 0) in vec4 position;
layout(location = 1) in vec2 coordinates;
layout(location = 2) in vec3 normal;
out vec2 place;
void main()
{
    gl_Position = matrix * position;
    place = coordinates;
}
