#version 430 compatibility
out vec2 place;
void main()
{
    gl_Position = gl_ModelViewProjectionMatrix * gl_Vertex;
    place = gl_Vertex.xz;
}
