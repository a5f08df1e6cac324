// The scenes of the older effects: read from a file once, then shown as scene objects wherever they are
// needed.
//
//     if (const auto scene = EffectScene::LoadFile("skydome/day/skydome.0m", "skydome/day"))
//         const auto player = scene->Spawn(parent, {}, 1, true);
//
// For the main thread, but for what loads and fetches. Only what was fetched before shows without a wait for
// its files.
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
    std::string Name;                               // the path of its file
    std::map<std::string, Platform::Vec3> Cameras;  // those that were built, by the nodes' names
    float Length = 0;                               // seconds

    // None for a file that is missing or damaged. Kept as ReadOnce does it, with the texture folder of the
    // first call.
    static std::shared_ptr<EffectScene> LoadFile(const std::string& rel, const std::string& texDir = "");
    // By the effect's name alone.
    static std::shared_ptr<EffectScene> Load(const std::string& name);
    // On a worker, ahead of LoadFile and Spawn: reads the file and its pictures.
    static void Fetch(const std::string& rel, const std::string& texDir = "");

    // The nodes of a file that holds many, by name without regard to case; empty for a missing one. Throws
    // for a damaged one. Any thread may ask.
    using Library = std::map<std::string, std::shared_ptr<const Node>, LessIgnoringCase>;
    static Library LoadLibrary(const std::string& rel);

    // A white one for what is missing. Looks into the folder first, then where all effects have theirs.
    static Platform::Asset<Platform::Texture2D> TextureIn(const std::string& name,
                                                          const std::string& dir = "");
    static void FetchTexture(const std::string& name, const std::string& dir = "");  // on a worker

    // Puts it under the parent, and starts with the next frame.
    Platform::Ref<EffectPlayer> Spawn(const Platform::Ref<Platform::SceneObject>& parent,
                                      const Platform::Vec3& offsetGame, float scale, bool loop);
    static Platform::Asset<Platform::Mesh> BuildMesh(const Node& node);

    // ---- What there is, for developers

    static int SceneCount();
    static int TextureCount();
    // Names of all textures of a mesh that BuildMesh made.
    static std::vector<std::string> MeshTextures(const Platform::Asset<Platform::Mesh>& mesh);

    // ---- Into engine space

    struct Turn {
        Platform::Quat Rotation;
        bool IsMirror;  // which a rotation cannot express
    };
    static Turn Rot(const Platform::Vec3& x, const Platform::Vec3& y, const Platform::Vec3& z);
    static Platform::Quat QuatToEngine(const Platform::Quat& q) { return {-q.X, -q.Z, -q.Y, q.W}; }

  private:
    void Build(const std::shared_ptr<const Node>& node, const Platform::Ref<Platform::SceneObject>& parent,
               EffectPlayer& player);
    void Show(const Node& node, EffectPlayer::Part& part) const;

    std::string _texDir;
};

}  // namespace Velmora::World
