#version 430 compatibility
layout(location = 4) uniform vec4 Color;
out vec4 result;
void main()
{
    result = Color;
}
