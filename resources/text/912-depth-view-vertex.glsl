#version 430 compatibility

out vec2 UV;

void main()
{
    UV = gl_MultiTexCoord0.xy;
    gl_Position = gl_ModelViewProjectionMatrix * gl_Vertex;
}
