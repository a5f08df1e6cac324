// Draws all newer effects by one command buffer, which runs on the main camera after the blended draws of the
// scene: first the meshes of their nodes, then smoke and bubbles, then all particles as one mesh.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "effects/FxCam.h"
#include "effects/playing/FxNode.h"
#include "platform/drawing/CommandBuffer.h"
#include "scenes/SlicedTexture.h"

namespace Velmora::World::FxPcSys {

// For the main thread. Blend factors and operations are those of Direct3D 9; Mats::DstAlphaRaw says what the
// alpha of what is there counts for.
class FxRenderer {
  public:
    using MaterialAsset = Platform::Asset<Platform::Material>;
    using MeshAsset = Platform::Asset<Platform::Mesh>;

    FxRenderer();
    ~FxRenderer() { Release(); }
    FxRenderer(const FxRenderer&) = delete;
    FxRenderer& operator=(const FxRenderer&) = delete;

    // ---- A frame, in this order. In between its caller fills the lists, and adds its own draws after
    // DrawMeshes

    void BeginFrame(Platform::Camera& camera);
    void FillDED75B();
    void DrawMeshes();
    void DrawBuiltin(const MeshAsset& mesh, const Platform::Asset<Platform::Texture>& texture, int src,
                     int dst, float alphaReference, const Platform::Vec4& floor = NoFloor);
    void PassDEF8C2();

    struct ShownMesh {
        const FxNode* Node;
        MeshAsset Mesh;
    };
    std::vector<FxNode*> List54;  // layers with particles to show
    std::vector<ShownMesh> Meshes;
    FxCam Cam;

    // Takes its draws from the camera.
    void Release();

    static constexpr int Ring = 8012;  // particles that a frame can show
    // A plane in engine space; what is drawn fades in from it to where it gives 1.
    static constexpr Platform::Vec4 NoFloor{0, 0, 0, 1};
    // The box of a mesh that cameras must not leave out by themselves.
    static constexpr Platform::Bounds Everywhere{{}, {50000, 50000, 50000}};

    // ---- Shared by all

    static const SlicedTexture& Texture(std::string_view name) { return SlicedTexture::Of(name); }

    enum class Cull { Off, Front, Back };
    static MaterialAsset Mat(bool blendOn, int src, int dst, int op, Cull cull, bool writesDepth);
    static int D3dOp(int o);

    // ---- Switches for developers

    static inline std::vector<std::string> TestSkip;  // leaves out what has one of these in its name
    static inline float TestTf = -1;                  // brightness of all meshes, of 255
    // Meshes of which many are drawn at once: 1 small, 2 middling, 3 large ones, -1 all.
    static inline int InstFilter = 1;
    static bool Skipped(std::string_view name);

  private:
    struct Vtx {
        Platform::Vec3 P;
        Platform::Colour32 C;
        Platform::Vec3 Uvw;
    };
    // Particles that are drawn together.
    struct PDraw {
        MaterialAsset Mat;
        int Depth;
        bool Add;  // by adding, in any order
        int Quad0, Quads;
        std::size_t SubMesh;
    };
    struct MeshDraw {
        MeshAsset M;
        Platform::Mat4 W;
        MaterialAsset Mat;
        Platform::Vec4 Tint;
        float AlphaReference;
        Platform::Vec4 U, V;
        bool Add;
    };
    // What the shader takes for each draw: the colour that all is multiplied with, the slices of the texture
    // or 0, the alpha below which nothing is drawn, and the rows that transform texture coordinates.
    static inline const Platform::Property MainTex{"_MainTex"}, TF{"_TF"}, VolDepth{"_VolDepth"},
        ARef{"_ARef"}, Floor{"_Floor"}, UvU{"_UvU"}, UvV{"_UvV"};

    static MaterialAsset MatTex(const MaterialAsset& state,
                                const Platform::Asset<Platform::Texture>& texture);

    PDraw MakeDraw(const FxEmitterDef& emitter) const;
    void AddQuad(const FxP& p, const FxEmitterDef& emitter, std::uint32_t layerTime);
    void MergeRanges();
    void Output(std::span<const PDraw> ranges);
    void Upload();

    std::optional<MeshDraw> DrawOf(const FxNode& node, const MeshAsset& mesh) const;
    void DrawCollected();
    void DrawGroup(std::span<const MeshDraw> group);
    void Inst(std::span<const MeshDraw> group);
    static bool InstOk(int vertexCount);

    void Record(const MeshAsset& mesh, std::size_t subMesh, const MaterialAsset& material,
                std::span<const Platform::Mat4> places, int depth, float alphaReference);

    std::shared_ptr<Platform::CommandBuffer> _cb;
    Platform::Ref<Platform::Camera> _cam;
    Platform::PropertyBlock _mpb;

    MeshAsset _mesh;
    std::vector<Vtx> _v;  // four for each particle
    int _quads = 0;
    std::vector<std::uint32_t> _idx;
    std::vector<Platform::SubMesh> _subs;
    std::vector<PDraw> _ranges, _pdraw;

    std::vector<MeshDraw> _draw;
    std::vector<Platform::Mat4> _im;
    std::vector<Platform::Vec4> _itf, _iu, _iv;
};

}  // namespace Velmora::World::FxPcSys
