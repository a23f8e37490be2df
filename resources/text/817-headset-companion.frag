#version 410 core
uniform sampler2D mytexture;
noperspective in vec2 place;
out vec4 result;
void main()
{
    result = texture(mytexture, place);
}
