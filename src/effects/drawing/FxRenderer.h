// Draws all newer effects. Each frame it records one command buffer, which the main camera runs after the
// transparent objects of the scene: first the meshes of the nodes, then smoke and bubbles, then all particles
// as one mesh.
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

// Main thread only. Blend factors and operations are those of Direct3D 9. Unless Mats::DstAlphaRaw is set,
// the alpha of the destination counts as 1.
class FxRenderer {
  public:
    using MaterialAsset = Platform::Asset<Platform::Material>;
    using MeshAsset = Platform::Asset<Platform::Mesh>;

    FxRenderer();
    ~FxRenderer() { Release(); }
    FxRenderer(const FxRenderer&) = delete;
    FxRenderer& operator=(const FxRenderer&) = delete;

    // ---- Each frame, in this order (FxRenderer.cpp, FxParticles.cpp and FxMeshes.cpp)

    void BeginFrame(Platform::Camera& camera);

    // The meshes and particles of this frame. The caller fills both lists after BeginFrame.
    struct ShownMesh {
        const FxNode* Node;
        MeshAsset Mesh;
    };
    std::vector<ShownMesh> Meshes;
    std::vector<FxNode*> ParticleLayers;  // nodes with emitters (PC game: 54)

    // Updates the particles and writes them into one mesh (PC game: DED75B).
    void FillParticles();
    void DrawMeshes();
    // Draws the mesh of an FxQuads: smoke or bubbles. Pixels are not drawn if their alpha is below
    // alphaReference / 255. They fade in above the plane `ground` (in engine space): their alpha is
    // multiplied with the value of its equation, from 0 to 1.
    void DrawQuads(const MeshAsset& mesh, const Platform::Asset<Platform::Texture>& texture, int source,
                   int destination, float alphaReference, const Platform::Vec4& ground = NoGround);
    // Draws what FillParticles has written (PC game: DEF8C2).
    void DrawParticles();

    FxCam Cam;  // the camera of this frame

    // Removes the command buffer from the camera.
    void Release();

    // ---- For all newer effects

    static constexpr Platform::Vec4 NoGround{0, 0, 0, 1};
    // Bounds so large that no camera culls the mesh.
    static constexpr Platform::Bounds NeverCulled{{}, {50000, 50000, 50000}};
    enum BlendFactor { One = 2, SourceAlpha = 5, InverseSourceAlpha = 6 };
    enum class Cull { Off, Front, Back };

    // Returns a texture without an image if there is no file of that name.
    static const SlicedTexture& Texture(std::string_view name) { return SlicedTexture::Load(name); }

    // ---- Switches for developers

    // Nodes and emitters whose names contain one of these texts are not drawn. "#mesh" and "#part" stand for
    // all meshes and all particles.
    static inline std::vector<std::string> TestSkip;
    static inline float TestTf = -1;  // if not negative, the brightness of all meshes, up to 255
    // Which equal meshes are drawn in one call. 1: those with up to 8 vertices, 2: with 9 to 100, 3: with
    // more, -1: all, other values: none.
    static inline int InstFilter = 1;

  private:
    static constexpr int MostParticles = 8012;  // drawn in a frame

    struct Vertex {
        Platform::Vec3 Position;
        Platform::Colour32 Colour;
        Platform::Vec3 Uvw;
    };
    // Particles that are drawn together.
    struct ParticleDraw {
        MaterialAsset Material;
        int Slices;  // the number of slices in the texture
        bool IsAdditive;
        int FirstQuad, QuadCount;
        std::size_t SubMesh;
    };
    struct MeshDraw {
        MeshAsset Mesh;
        Platform::Mat4 ToWorld;
        MaterialAsset Material;
        Platform::Vec4 Tint;
        float AlphaReference;  // pixels with a lower alpha are not drawn
        Platform::Vec4 UvRowU, UvRowV;
        bool IsAdditive;
    };
    // The shader's inputs for each draw.
    struct Input {
        static inline const Platform::Property MainTexture{"_MainTex"};
        static inline const Platform::Property Tint{"_TF"};          // multiplied with the texture's colour
        static inline const Platform::Property Slices{"_VolDepth"};  // 0 if the texture has only one slice
        static inline const Platform::Property AlphaReference{"_ARef"};
        static inline const Platform::Property Ground{"_Floor"};  // the plane above which pixels fade in
        // The rows of the matrix that transforms texture coordinates.
        static inline const Platform::Property UvRowU{"_UvU"}, UvRowV{"_UvV"};
    };

    // Returns the material for these render states, which all callers share, or null if the packaged material
    // "FxPc" is missing.
    static MaterialAsset StateMaterial(bool blends, int source, int destination, int operation, Cull cull,
                                       bool writesDepth);
    static MaterialAsset TexturedMaterial(const MaterialAsset& state,
                                          const Platform::Asset<Platform::Texture>& texture);
    static bool IsSkipped(std::string_view name);  // whether one of the texts in TestSkip is part of the name
    // Adds a draw to the command buffer, with the inputs that are set in _inputs, and clears these.
    void Record(const MeshAsset& mesh, std::size_t subMesh, const MaterialAsset& material,
                std::span<const Platform::Mat4> toWorld, int slices, float alphaReference);

    ParticleDraw DrawFor(const FxEmitterDef& emitter) const;
    void AddQuad(const FxEmitter::Particle& particle, const FxEmitterDef& emitter, std::uint32_t layerTime);
    void JoinParticleDraws();
    void AddParticleDraw(std::span<const ParticleDraw> group);
    void UploadParticles();

    std::optional<MeshDraw> DrawFor(const FxNode& node, const MeshAsset& mesh) const;
    // Draws nodes with the same mesh and material, in as few calls as InstFilter allows.
    void DrawGroup(std::span<const MeshDraw> group);
    void DrawTogether(std::span<const MeshDraw> draws);  // in one call

    std::shared_ptr<Platform::CommandBuffer> _commands;
    Platform::Ref<Platform::Camera> _camera;
    Platform::PropertyBlock _inputs;

    MeshAsset _particleMesh;
    std::vector<Vertex> _vertices;  // four for each particle
    int _quadCount = 0;
    std::vector<std::uint32_t> _indices;
    std::vector<Platform::SubMesh> _subMeshes;
    std::vector<ParticleDraw> _emitterDraws;   // one for each emitter
    std::vector<ParticleDraw> _particleDraws;  // the draws of _emitterDraws, joined where their order allows

    std::vector<MeshDraw> _meshDraws;
    // The values of the meshes that are drawn together.
    std::vector<Platform::Mat4> _matrices;
    std::vector<Platform::Vec4> _tints, _uvRowsU, _uvRowsV;
};

}  // namespace Velmora::World::FxPcSys
