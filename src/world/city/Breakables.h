// Pieces of props that break off when something hits them. They are built with their tile; what happens to
// them is up to the game logic, which finds here how each lies, and its hull and weight.
#pragma once

#include <string>
#include <vector>

#include "world/city/Props.h"

namespace Velmora::World {

class Breakables {
  public:
    struct Piece {
        Platform::Ref<Platform::SceneObject> Go;
        std::string Name;  // of the prop
        // In game space; the axes have the length 1.
        Platform::Vec3 Origin, AxisX, AxisY, AxisZ;
        std::vector<float> Hull;  // three a point, along the axes
        std::vector<std::uint16_t> Tris;
        float Mass = 0, Bounce = 0.01f, Friction = 1;
        bool BounceUse = true, FrictionUse = false;
        bool Fallen = false;  // left to the game logic
        Props::Placement Placement{};
        Platform::Vec3 EngineAt;

        Platform::Vec3 Center() const { return Go ? Go->Position() : Platform::Vec3{}; }
    };
    static std::vector<Piece>& All();
    // Forgets the pieces whose objects are gone.
    static void Prune();

    static void Add(const Platform::Ref<Platform::SceneObject>& tileRoot, const std::string& name,
                    const EffectScene::Node& node, const EffectScene::XrefPart& part,
                    const Props::Placement& f, const Platform::Asset<Platform::Material>& mat);
};

}  // namespace Velmora::World
