// One small scene that shows every feature of the platform layer at work: a lit car on a road with trees and
// effects in the fog.
#pragma once

namespace Velmora::Demo {

// Builds it, with its main camera.
void BuildShowcase();

}  // namespace Velmora::Demo
