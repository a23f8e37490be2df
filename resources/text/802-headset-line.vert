#version 430 compatibility
layout(location = 0) uniform vec4 Points[2];
void main()
{
    gl_Position = gl_ModelViewProjectionMatrix * Points[gl_VertexID];
}
