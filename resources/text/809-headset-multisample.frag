#version 430 compatibility
layout(binding = 0) uniform sampler2DMS picture;
layout(location = 1) uniform int Samples = 4;
layout(location = 2) uniform bool use_gamma = false;
layout(location = 3) uniform float u_exposure = 1.0;
layout(location = 4) uniform float u_gamma = 2.2;
in vec2 place;
out vec4 result;
void main()
{
    ivec2 texel = ivec2(vec2(textureSize(picture)) * place);
    result = vec4(0);
    for (int i = 0; i < Samples; ++i)
        result += texelFetch(picture, texel, i) / float(Samples);
    if (result.a == 0.0)
        result = vec4(0, 0, 0, 1);
    if (use_gamma)
        result.rgb = pow(1.0 - exp2(-result.rgb * u_exposure), vec3(1.0 / u_gamma));
}
