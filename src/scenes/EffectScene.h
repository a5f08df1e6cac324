// The scenes of the older effects. A file is read once. After that, its scene can be shown as scene objects
// any number of times.
//
//     if (const auto scene = EffectScene::LoadFile("skydome/day/skydome.0m", "skydome/day"))
//         const auto player = scene->Spawn(parent, {}, 1, true);
//
// Main thread only, except functions whose comment says otherwise. Call Fetch or FetchTexture on a worker
// thread first, so that no frame waits for the disk.
#pragma once

#include <map>
#include <string>

#include "base/Text.h"
#include "scenes/EffectNode.h"
#include "scenes/EffectPlayer.h"

namespace Velmora::World {

class EffectScene {
  public:
    using Keys = EffectKeys;
    using FxCurve = World::FxCurve;
    using FxColorCurve = World::FxColorCurve;
    using Node = EffectNode;
    using FxEmitter = World::FxEmitter;
    using XrefPart = World::XrefPart;
    using AreaNode = World::AreaNode;

    std::shared_ptr<const Node> Root;
    std::string Name;  // the path of its file
    // EffectNode::CamVals of the camera nodes, by the names of the nodes. Spawn fills this map.
    std::map<std::string, Platform::Vec3> Cameras;
    float Length = 0;  // in seconds, at least 0.3

    // ---- Loading scenes (EffectScene.cpp)

    // Returns the scene of a file of the game data, or nullptr if the file is missing or damaged. The scene
    // takes its textures from `texDir` if they are there. Only the first call for a file can choose `texDir`,
    // because ReadOnce keeps the scene. Any thread may call this.
    static std::shared_ptr<EffectScene> LoadFile(const std::string& rel, const std::string& texDir = "");
    // Loads an effect by its name, without folder and ending. Any thread may call this.
    static std::shared_ptr<EffectScene> Load(const std::string& name);
    // Reads a scene's file and its textures, so that LoadFile and Spawn need not. Call it on a worker thread.
    static void Fetch(const std::string& rel, const std::string& texDir = "");

    // Returns the nodes of a file that contains many models, by their names without regard to case. The map
    // is empty if there is no such file. Throws if the file is damaged. Any thread may call this.
    using Library = std::map<std::string, std::shared_ptr<const Node>, LessIgnoringCase>;
    static Library LoadLibrary(const std::string& rel);

    // ---- Textures (EffectScene.cpp)

    // Returns a texture from `dir` or from the folders that all effects share, or a white texture if there is
    // none.
    static Platform::Asset<Platform::Texture2D> TextureIn(const std::string& name,
                                                          const std::string& dir = "");
    // Reads the file of a texture, so that TextureIn need not. Call it on a worker thread.
    static void FetchTexture(const std::string& name, const std::string& dir = "");

    // ---- Showing scenes (SceneBuilding.cpp)

    // Creates the objects of the scene below `parent`. The scene starts to play when the player is updated
    // for the first time. `loop` says whether it starts again at its end, or destroys its objects.
    Platform::Ref<EffectPlayer> Spawn(const Platform::Ref<Platform::SceneObject>& parent,
                                      const Platform::Vec3& offsetGame, float scale, bool loop);
    // Makes a mesh of the triangles of a node, in engine space.
    static Platform::Asset<Platform::Mesh> BuildMesh(const Node& node);

    // ---- Information for developers

    static int SceneCount();    // the number of files that LoadFile was asked for, including missing ones
    static int TextureCount();  // the number of textures that TextureIn was asked for, including missing ones
    // Returns the names of all textures of the node from which BuildMesh made this mesh.
    static std::vector<std::string> MeshTextures(const Platform::Asset<Platform::Mesh>& mesh);

    // ---- Rotations from game space to engine space (EffectKeys.cpp)

    struct Orientation {
        Platform::Quat Rotation;
        bool IsMirror;  // whether the axes are also mirrored, which a rotation cannot express
    };
    // Converts a rotation matrix, whose rows are the arguments. EffectFlags::Cols says whether the rotated
    // axes are its columns or its rows.
    static Orientation Rot(const Platform::Vec3& x, const Platform::Vec3& y, const Platform::Vec3& z);
    static Platform::Quat QuatToEngine(const Platform::Quat& q) { return {-q.X, -q.Z, -q.Y, q.W}; }

  private:
    // Creates the object of a node and of all nodes below it, and adds them to the player's parts.
    void Build(const std::shared_ptr<const Node>& node, const Platform::Ref<Platform::SceneObject>& parent,
               EffectPlayer& player);
    // Gives the object of a node its mesh, its material and a renderer.
    void AddRenderer(const Node& node, EffectPlayer::Part& part) const;

    std::string _texDir;
};

}  // namespace Velmora::World
