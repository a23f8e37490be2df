#version 410 compatibility
uniform sampler2D diffuse;
in vec2 place;
out vec4 result;
void main()
{
    result = texture(diffuse, place);
}
