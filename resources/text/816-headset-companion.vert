#version 410 core
layout(location = 0) in vec4 position;
layout(location = 1) in vec2 coordinates;
noperspective out vec2 place;
void main()
{
    gl_Position = position;
    place = coordinates;
}
