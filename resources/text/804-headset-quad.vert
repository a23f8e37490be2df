#version 430 compatibility
layout(location = 0) uniform vec4 vertices[4];
const vec2 places[4] = vec2[](vec2(0, 1), vec2(1, 1), vec2(0, 0), vec2(1, 0));
out vec2 place;
void main()
{
    gl_Position = gl_ModelViewProjectionMatrix * vertices[gl_VertexID];
    place = places[gl_VertexID];
}
