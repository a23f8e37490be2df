#version 430 compatibility

// One quad over the whole window, without any vertex data.
out vec2 v_texCoord;

void main()
{
    v_texCoord = vec2(gl_VertexID & 1, gl_VertexID >> 1);
    gl_Position = vec4(v_texCoord * 2.0 - 1.0, 0.0, 1.0);
}
