#pragma once

#include "gl/GLName.h"
#include "gl/shaders/glComputeShader.h"

#include <glm/vec3.hpp>

namespace osmara {

// Small operations on textures by their names in OpenGL, for the filters that run on the graphics card. All of them
// need a current context.

std::shared_ptr<glComputeShader> MakeComputeProgram(const String& source, const String& name);

// Once its images and textures are unbound: none is in use then. Drivers may keep the last program's until another one
// runs, though they were deleted, and of a large scan these are gigabytes.
void LeaveComputeProgram();

glm::ivec3 GetTextureDimensions(unsigned texture);
unsigned GetTextureTarget(unsigned texture);
unsigned GetTextureFormat(unsigned texture);   // the internal one
int GetTextureChannelCount(unsigned texture);
void ClearTexture(unsigned texture);

// An empty texture with the filters and borders of another one. A format of 0 and a size without content keep those of
// the source; a size one voxel deep makes a picture out of a volume.
TextureName CreateTextureLike(unsigned source, unsigned internalFormat = 0, const glm::ivec3& size = glm::ivec3(0));

std::vector<float> ReadTexture(unsigned texture);   // x fastest, with all channels of a texel together

// The sum over all texels and channels, as they are stored; 0 for a format that it can't read.
double SumTexture(unsigned texture);

}
