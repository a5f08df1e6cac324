// Describes what the renderer gets as text that a person can read, for recorded runs (Recorded.h).
#pragma once

#include <string>

#include "platform/drawing/CommandBuffer.h"

namespace Velmora::Testing {

// The numbers in these texts are rounded to three decimals, of which the last one may differ between
// processors.
constexpr double DrawTolerance = 0.0011;

// Describes a mesh with its material: the values that the shader gets, unless they are its default, and the
// triangles. Particles and other squares have a line each: the centre, the two sides at the first corner, the
// colour, and the texture coordinates of the first and the opposite corner.
std::string Describe(const Platform::Mesh& mesh, const Platform::Material& material);

// Describes draw calls in the same way, and where the meshes are drawn. Leaves out the triangles if the
// previous call has drawn the same mesh.
std::string Describe(const Platform::CommandBuffer& commands);

}  // namespace Velmora::Testing
