#version 430 compatibility

layout(binding = 0) uniform sampler2DMS u_framebufferTexture;
layout(location = 1) uniform int Samples = 4;
layout(location = 2) uniform bool use_gamma = false;
layout(location = 3) uniform float u_exposure = 1.0;
layout(location = 4) uniform float u_gamma = 2.2;

in vec2 v_texCoord;
out vec4 fragColor;

void main()
{
    ivec2 texel = ivec2(vec2(textureSize(u_framebufferTexture)) * v_texCoord);
    vec4 color = vec4(0.0);
    for (int i = 0; i < Samples; ++i)
        color += texelFetch(u_framebufferTexture, texel, i);
    color /= float(Samples);
    if (color.a == 0.0)
        discard;
    if (use_gamma)
        color.rgb = pow(1.0 - exp2(-color.rgb * u_exposure), vec3(1.0 / u_gamma));
    fragColor = color;
}
