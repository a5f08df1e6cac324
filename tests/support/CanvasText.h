// Describes screens as text that a person can read, for recorded results (Recorded.h).
#pragma once

#include <string>

#include "platform/scene/SceneObject.h"

namespace Velmora::Testing {

// The numbers in these texts are rounded to two decimals, and may differ by this much between processors.
constexpr double CanvasTolerance = 0.02;

// Describes a canvas and everything on it, from the lowest to the topmost rectangle: position and size in
// pixels from the lower left corner of the screen, colours from 0 to 255, texts, and the numbers of textures.
// What is usual, such as a white colour, is left out. A second list describes the textures. For those that
// were painted in code, it contains the mean alpha of 4 x 4 parts, from the upper left to the lower right
// one.
std::string DescribeCanvas(const Platform::Ref<Platform::SceneObject>& canvas);
// Describes what the immediate-mode GUI has drawn in the last frame, counted from the upper left corner.
std::string DescribeGui();

}  // namespace Velmora::Testing
