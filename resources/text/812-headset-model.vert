#version 410 compatibility
uniform mat4 matrix;
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 coordinates;
out vec2 place;
void main()
{
    gl_Position = gl_ModelViewProjectionMatrix * matrix * vec4(position.xyz, 1);
    place = coordinates;
}
