#version 430 compatibility
layout(location = 20) uniform bool Invert = false;
const vec2 corners[4] = vec2[](vec2(0, 0), vec2(1, 0), vec2(0, 1), vec2(1, 1));
out vec2 place;
void main()
{
    vec2 corner = corners[gl_VertexID];
    gl_Position = vec4(2.0 * corner - 1.0, 0, 1);
    place = Invert ? corner : vec2(corner.x, 1.0 - corner.y);
}
