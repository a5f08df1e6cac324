// Describes objects of the scene as text that a person can read, for recorded results (Recorded.h).
#pragma once

#include <string>

#include "platform/scene/SceneObject.h"

namespace Velmora::Testing {

// The numbers in these texts are rounded to three decimals, and may differ by this much between processors.
constexpr double SceneTolerance = 0.002;

// How to describe several materials with the same shader: each with all its values, or all but the first one
// only with those that are different in the first one.
enum class MaterialList { Complete, OnlyDifferences };

// Describes an object and all below it: where they are, their components, and the meshes and materials that
// they show. What is usual, such as a scale of 1, is left out. A second list describes the materials.
std::string Describe(const Platform::Ref<Platform::SceneObject>& object,
                     MaterialList list = MaterialList::Complete);

}  // namespace Velmora::Testing
