// Made-up meshes and pictures for the showcase.
#pragma once

#include <functional>
#include <string>

#include "platform/assets/Texture.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::Demo {

using namespace Platform;

// A surface over the unit square, in so many steps along both its sides. The front is where u to the right
// and v up look as they should.
Asset<Mesh> Surface(const std::string& name, int across, int up,
                    const std::function<Vec3(float u, float v)>& point);

// A picture by its colour at each point of the unit square.
Asset<Texture2D> Paint(const std::string& name, int edge,
                       const std::function<Colour(float u, float v)>& colour);

// A copy of a packaged material.
Asset<Material> Look(const char* name);

// A mesh on an object of its own.
Ref<MeshRenderer> Show(const std::string& name, const Ref<SceneObject>& parent, const Vec3& at,
                       const Asset<Mesh>& mesh, const Asset<Material>& look);

// 0 to 1, smooth, with so many waves across the unit square; the same at opposite edges.
float Noise(float u, float v, int waves);

}  // namespace Velmora::Demo
