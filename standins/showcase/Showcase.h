// A small scene that shows what the platform layer can do: a lit car on a road, trees, smoke and fog, a menu,
// and the sound of an engine.
#pragma once

namespace Velmora::Demo {

// Creates the objects of the scene and its main camera.
void BuildShowcase();

}  // namespace Velmora::Demo
