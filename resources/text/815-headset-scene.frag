#version 410
uniform sampler2D mytexture;
in vec2 place;
out vec4 result;
void main()
{
    result = texture(mytexture, place);
}
