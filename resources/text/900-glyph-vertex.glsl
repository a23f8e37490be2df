#version 150 compatibility
#extension GL_ARB_explicit_attrib_location : require
layout(location = 0) in vec4 coords;
out vec2 place;
void main()
{
    gl_Position = gl_ModelViewProjectionMatrix * vec4(coords.xy, 0.0, 1.0);
    place = coords.zw;
}
