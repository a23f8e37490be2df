#version 430
layout(local_size_x = 8, local_size_y = 8, local_size_z = 4) in;
layout(binding = 0, rgba16f) writeonly uniform image3D OutputTexture;

void main()
{
    imageStore(OutputTexture, ivec3(gl_GlobalInvocationID), vec4(0.0));
}
