#version 430 compatibility
layout(location = 0) uniform vec4 Corners[4];
layout(location = 4) uniform vec4 Colors[4];
const vec2 places[4] = vec2[](vec2(0, 0), vec2(1, 0), vec2(1, 1), vec2(0, 1));
out vec4 colour;
out vec2 place;
void main()
{
    gl_Position = gl_ModelViewProjectionMatrix * Corners[gl_VertexID];
    colour = Colors[gl_VertexID];
    place = places[gl_VertexID];
}
