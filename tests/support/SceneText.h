// Describes objects of the scene as text that a person can read, for recorded results (Recorded.h).
#pragma once

#include <string>

#include "platform/assets/Mesh.h"
#include "platform/assets/Texture.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Testing {

// The numbers in these texts are rounded to three decimals, and may differ by this much between processors.
constexpr double SceneTolerance = 0.002;

// Describes an object and all below it: where they are, their components, and the meshes and materials that
// they show. What is usual, such as a scale of 1, is left out. Meshes with at most `listedVertices` vertices
// are described vertex by vertex, and larger ones by means. A second list describes the materials. If several
// have the same shader, only the first one is listed with all its values.
std::string Describe(const Platform::Ref<Platform::SceneObject>& object, int listedVertices = 0);
// Describes only the place of the object: its name, and its pose relative to its parent.
std::string DescribePlace(const Platform::SceneObject& object);
// Describes a texture: its name, size and format, and its mean colour.
std::string DescribeTexture(const Platform::Texture& texture);
// Describes each vertex of a mesh, and lists the corners of its triangles.
std::string DescribeVertices(const Platform::Mesh& mesh, const std::string& indent = "  ");

}  // namespace Velmora::Testing
