// Parts of props that can break off when something hits them, such as the lamp of a lamp post. They appear
// and disappear with their tile. The game logic simulates them: it finds the position, the hull and the
// weight of each part here.
#pragma once

#include <string>
#include <vector>

#include "world/city/Props.h"

namespace Velmora::World {

class Breakables {
  public:
    struct Piece {
        Platform::Ref<Platform::SceneObject> Go;  // null once the object or its tile has been destroyed
        std::string Name;                         // name of the prop in the library
        // The pose in game space: the position, and three axes of length 1.
        Platform::Vec3 Origin, AxisX, AxisY, AxisZ;
        // The hull for collisions. Hull contains three coordinates for each point, measured from Origin along
        // the three axes. Tris contains three point indices for each triangle.
        std::vector<float> Hull;
        std::vector<std::uint16_t> Tris;
        float Mass = 0, Bounce = 0.01f, Friction = 1;
        bool BounceUse = true, FrictionUse = false;  // whether Bounce and Friction count for this part
        bool Fallen = false;                         // only used by the game logic
        Props::Placement Placement{};                // the placement of the whole prop
        Platform::Vec3 EngineAt;                     // Origin in engine space

        // The position of the scene object in engine space. It is zero until the game logic moves the object,
        // because the vertices of the mesh already contain the position of the piece.
        Platform::Vec3 Center() const { return Go ? Go->Position() : Platform::Vec3{}; }
    };
    // The pieces of all tiles. Those of removed tiles stay in the list until Prune is called.
    static std::vector<Piece>& All();
    // Removes the pieces from All() whose scene objects no longer exist. Call this regularly, for example in
    // a handler of CityStreamer::TileReady, even if the game does not use the pieces. Otherwise the list
    // grows with each tile that is loaded, also in streets that the player already knows.
    static void Prune();

    // Creates the scene object of one part of a prop, and adds it to All(). Does nothing if the part has no
    // triangles.
    static void Add(const Platform::Ref<Platform::SceneObject>& tileRoot, const std::string& name,
                    const EffectScene::Node& node, const EffectScene::XrefPart& part,
                    const Props::Placement& placement, const Platform::Asset<Platform::Material>& material);
};

}  // namespace Velmora::World
