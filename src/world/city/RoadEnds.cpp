/*
 * Draws upright textured strips at the road ends listed in a tile's ".roadends" file. Prepare
 * loads the bytes of that file and requests the images its records need; Apply later decodes the
 * same bytes into meshes and renderers under the tile's root. The materials are shared between
 * tiles, so Update animates the glow of all strips of a kind by changing one material. Update also
 * shows or hides each strip by its distance from the camera, using the list that Apply extends.
 */
#include "world/city/RoadEnds.h"

#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <set>
#include <vector>

#include "base/ByteReader.h"
#include "base/Forever.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/MeshRenderer.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// A kind of strip. Tiles name a kind by its index in `kinds`.
struct Kind {
    const char* Texture;
    float Height;
};
// The order is part of the file format, because records store the index. Inserting or moving an
// entry would change what existing tiles show.
constexpr Kind kinds[] = {{"roadend_level", 5},
                          {"roadend_dead", 5},
                          {"roadend_dir", 10},
                          {"roadend_finishline", 5},
                          {"roadend_corner", 5}};
constexpr int levelKind = 0;  // the index of "roadend_level", which only players below a certain level see

// Each strip is drawn twice: with the base material and with the glow material. A material is null if its
// texture is missing.
struct Materials {
    Asset<Material> Base, Glow;
};
// The corners are kept in world space, as they were when the strip was made, so that Update can
// measure distances without the tile's root.
struct Strip {
    Ref<MeshRenderer> Renderer;
    Vec3 From, To;  // the lower corners in engine space
};
struct State {
    std::array<Materials, std::size(kinds)> MaterialsByKind;
    std::vector<Strip> Strips;  // one entry for each renderer, so two for a strip with both materials
    Ref<RoadEnds> Animator;
};
State& Shared() {
    static auto& state = Forever<State>();
    return state;
}

std::string ImagePath(std::size_t kind, bool isGlow) {
    return std::string("effect/") + kinds[kind].Texture + (isGlow ? "_glow" : "") + ".png";
}

Asset<Material> MakeMaterial(std::size_t kind, bool isGlow) {
    const auto texture = GameData::Png(ImagePath(kind, isGlow));
    if (!texture) return nullptr;
    // Needed because the texture coordinates exceed 1 on long strips, and because Update scrolls
    // the glow.
    texture->Wrap = WrapMode::Repeat;
    const auto material = isGlow ? Mats::FxAdd() : Mats::FxAlpha();
    material->SetMainTexture(texture);
    material->Set("_TintColor", Colour{0.5f, 0.5f, 0.5f, 0.5f});
    material->Order = 3000;
    return material;
}

// Creates the materials on first use. A null one is tried again on the next call, so an image that
// was missing before can still appear.
const Materials& MaterialsOf(std::size_t kind) {
    Materials& materials = Shared().MaterialsByKind[kind];
    if (!materials.Base) materials.Base = MakeMaterial(kind, false);
    if (!materials.Glow) materials.Glow = MakeMaterial(kind, true);
    return materials;
}

}  // namespace

RoadEnds::Prepared RoadEnds::Prepare(const std::string& area, const std::string& tile) {
    const std::string path = "field/" + area + "/" + tile + ".roadends";
    if (!GameData::Exists(path)) return {};
    ByteBuffer file = GameData::Bytes(path);
    // The file contains the number of its road ends, then one record for each, which begins with the kind.
    constexpr std::size_t countSize = 4, recordSize = 27;
    // A set, so that each image is requested once, however many records name its kind.
    std::set<std::size_t> named;
    for (std::size_t offset = countSize; offset < file.size(); offset += recordSize)
        named.insert(file[offset]);
    for (const std::size_t kind : named)
        if (kind < std::size(kinds))
            for (const bool isGlow : {false, true}) GameData::FetchPng(ImagePath(kind, isGlow));
    return file;
}

void RoadEnds::Apply(const Ref<SceneObject>& root, const Prepared& prepared) {
    if (!prepared) return;
    ByteReader in(*prepared);
    // A count of zero or less adds nothing. All fields of a record, 1 + 2 + 24 bytes, must be read
    // before any `continue`, or the next record would start at the wrong byte.
    for (std::int32_t count = in.I32(); count > 0; --count) {
        const std::size_t kindIndex = in.U8();
        const int level = in.U16();
        const auto ends = in.Read<std::array<float, 6>>();
        if (kindIndex >= std::size(kinds)) continue;
        if (kindIndex == levelKind && FieldTriangles::PlayerLevel() >= level) continue;
        const Kind& kind = kinds[kindIndex];
        constexpr float heightAboveGround = 0.5f;
        const Vec3 from = GameData::ToEngine(ends[0], ends[1], ends[2] + heightAboveGround);
        const Vec3 to = GameData::ToEngine(ends[3], ends[4], ends[5] + heightAboveGround);
        const Vec3 up{0, kind.Height, 0};
        // One repeat is twice as wide as the strip is high: a strip of height 5 and length 40 gets
        // 40 / 10 = 4 repeats. Only the horizontal length counts, not the slope.
        const float repeats = std::hypot(ends[3] - ends[0], ends[4] - ends[1]) / (2 * kind.Height);

        const auto mesh = Make<Mesh>("roadend");
        mesh->SetPositions(std::array{from + up, to + up, to, from});
        mesh->SetUv0(std::array<Vec2, 4>{{{0, 1}, {repeats, 1}, {repeats, 0}, {0, 0}}});
        mesh->SetTriangles(std::array<std::uint32_t, 12>{0, 1, 2, 0, 2, 3, 0, 2, 1, 0, 3, 2});  // both sides
        mesh->ComputeBounds();
        const Materials& materials = MaterialsOf(kindIndex);
        for (const auto& material : {materials.Base, materials.Glow}) {
            if (!material) continue;
            const char* layer = material == materials.Base ? " base" : " glow";
            const auto object = SceneObject::Create(std::string("roadend ") + kind.Texture + layer, root);
            object->Layer = 2;
            const auto renderer = object->Add<MeshRenderer>(mesh, material);
            renderer->CastsShadow = renderer->ReceivesShadow = false;
            renderer->SetEnabled(false);  // until Update has found out whether the camera is near
            Shared().Strips.push_back({renderer, root->PointToWorld(from), root->PointToWorld(to)});
        }
    }
    // One animator serves the strips of all tiles.
    if (!Shared().Animator) Shared().Animator = SceneObject::Create("RoadEnds")->Add<RoadEnds>();
}

void RoadEnds::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "RoadEnds", Profiler::UpdateSuffix);
    const double now = Time::Now();
    // Rises from 0 to 1 and falls back within each second. At now = 12.5 it is 1, which makes the
    // alpha below 0.5; at whole seconds the alpha is 0.2. The remainder is taken in double, before
    // the conversion to float, so that the motion stays smooth when the clock is large.
    const auto pulse = static_cast<float>(std::sin(std::fmod(now, 1) * std::numbers::pi));
    for (const auto& [base, glow] : Shared().MaterialsByKind) {
        if (!glow) continue;
        // Scrolls by one whole repeat in 10 seconds, so the jump back to 0 cannot be seen.
        glow->MainOffset = {static_cast<float>(std::fmod(now, 10) / 10), 0};
        glow->Set("_TintColor", Colour{0.5f, 0.5f, 0.5f, (0.6f * pulse + 0.4f) * 0.5f});
    }
    // Distances are checked once a second, so a new strip can stay hidden for up to about a
    // second.
    if (now < _cullAt) return;
    _cullAt = now + 1;
    const auto camera = Camera::Main();
    if (!camera) return;
    const Vec3 eye = camera->Object()->Position();
    const auto isNear = [&eye](const Vec3& point) {
        constexpr float farthest = 500;
        return Dot(point - eye, point - eye) <= farthest * farthest;
    };
    // Renderers disappear with their tiles, so their entries must go before the loop below uses
    // them.
    std::erase_if(Shared().Strips, [](const Strip& strip) { return !strip.Renderer; });
    for (const Strip& strip : Shared().Strips)
        strip.Renderer->SetEnabled(isNear(strip.From) || isNear(strip.To));
}

}  // namespace Velmora::World
