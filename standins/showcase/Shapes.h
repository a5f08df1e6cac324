// Helpers that make up meshes and textures from formulas, for demos and tests.
#pragma once

#include <functional>
#include <string>

#include "platform/assets/Texture.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::Demo {

using namespace Platform;

// Makes a curved surface that consists of `columns` x `rows` rectangles. point(u, v) returns the position of
// a point of the surface for u and v from 0 to 1. The surface is only visible from its front, where u
// increases to the right and v upwards.
Asset<Mesh> MakeSurface(const std::string& name, int columns, int rows,
                        const std::function<Vec3(float u, float v)>& point);

// Makes a square texture of size x size pixels. colour(u, v) returns the colour at a texture coordinate.
Asset<Texture2D> MakeTexture(const std::string& name, int size,
                             const std::function<Colour(float u, float v)>& colour);

// Returns a copy of a packaged material, which can then be changed.
Asset<Material> CopyMaterial(const char* name);

// Creates an object that shows the mesh.
Ref<MeshRenderer> AddMesh(const std::string& name, const Ref<SceneObject>& parent, const Vec3& position,
                          const Asset<Mesh>& mesh, const Asset<Material>& material);

// Smooth random values from 0 to 1 that are the same in each run. The unit square contains `waves` x `waves`
// random values. Opposite edges are equal, so that a texture made from them can be repeated.
float Noise(float u, float v, int waves);

}  // namespace Velmora::Demo
