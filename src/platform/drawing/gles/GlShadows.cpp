// The shadow maps of the sun: one layer for each cascade, which cover the view farther and farther away.
#include <algorithm>

#include "platform/drawing/Quality.h"
#include "platform/drawing/SceneEnvironment.h"
#include "platform/drawing/gles/GlDrawing.h"

namespace Velmora::Platform {

namespace {

int EdgeOf(Quality::Resolution resolution) { return 1024 << static_cast<int>(resolution); }

// From -1 to 1 to 0 to 1.
constexpr Mat4 halved{{0.5f, 0, 0, 0, 0, 0.5f, 0, 0, 0, 0, 0.5f, 0, 0.5f, 0.5f, 0.5f, 1}};

}  // namespace

void GlDrawing::DrawShadows(const Camera& camera, std::span<const MeshDraw> casters) {
    const int cascades = casters.empty() ? 0 : std::clamp(Quality::ShadowCascades, 1, 4);
    const PixelSize size{casters.empty() ? 1 : EdgeOf(Quality::ShadowResolution), std::max(1, cascades)};
    glActiveTexture(GL_TEXTURE0 + GlPrograms::ShadowUnit);
    if (!_shadowMap || (!casters.empty() && size != _shadowSize)) {
        glDeleteTextures(1, &_shadowMap);
        glGenTextures(1, &_shadowMap);
        glBindTexture(GL_TEXTURE_2D_ARRAY, _shadowMap);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_DEPTH_COMPONENT24, size.Width, size.Width, size.Height);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        _shadowSize = size;
    }
    glBindTexture(GL_TEXTURE_2D_ARRAY, _shadowMap);
    if (casters.empty()) return;

    const Sun& sun = *Sun::OfScene;
    const GlFrame view = _frame;  // what the shadows are for
    float ends[4]{}, reach = Quality::ShadowDistance;
    for (int i = cascades; i-- > 0; reach /= 2.5f) ends[i] = reach;
    Mat4 toShadow[4];
    // While the map is drawn nothing may read it.
    glBindTexture(GL_TEXTURE_2D_ARRAY, 0);
    glBindFramebuffer(GL_FRAMEBUFFER, _shadowFrame);
    glViewport(0, 0, size.Width, size.Width);
    glEnable(GL_DEPTH_TEST);
    glDisable(GL_SCISSOR_TEST);
    glEnable(GL_POLYGON_OFFSET_FILL);
    glPolygonOffset(1 + 2 * sun.ShadowNormalBias, 1);
    const Ref<SceneObject> eye = camera.Object();
    for (int i = 0; i < cascades; ++i) {
        // A ball around what this cascade covers: it keeps its size when the camera turns.
        const float radius = ends[i] * 0.75f;
        const Vec3 centre = eye->Position() + eye->Forward() * (ends[i] * 0.5f);
        const Mat4 toSun = Inverse(Mat4::Placement({}, sun.Object()->Rotation(), Vec3::One()));
        // In whole texels, so that edges stand still while the camera moves.
        const float texel = 2 * radius / static_cast<float>(size.Width);
        Vec3 middle = toSun.TransformPoint(centre);
        middle.X = std::floor(middle.X / texel) * texel, middle.Y = std::floor(middle.Y / texel) * texel;
        constexpr float behind = 300;  // what stands far towards the sun throws shadows, too
        const Mat4 project =
            Mat4::Orthographic(middle.X - radius, middle.X + radius, middle.Y - radius, middle.Y + radius,
                               middle.Z - radius - behind, middle.Z + radius) *
            toSun;
        Mat4 lift;
        lift.M[14] = -2 * sun.ShadowBias / (2 * radius + behind);
        toShadow[i] = halved * lift * project;
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, _shadowMap, 0, i);
        Set({});
        glClear(GL_DEPTH_BUFFER_BIT);
        _frame = {};
        _frame.ViewProjection = project;
        _frame.CameraRight = With(sun.Object()->Right()), _frame.CameraUp = With(sun.Object()->Up());
        SendFrame();
        DrawMeshes(casters);
    }
    glDisable(GL_POLYGON_OFFSET_FILL);
    glActiveTexture(GL_TEXTURE0 + GlPrograms::ShadowUnit);
    glBindTexture(GL_TEXTURE_2D_ARRAY, _shadowMap);

    _frame = view;
    std::ranges::copy(toShadow, _frame.ToShadow);
    _frame.ShadowEnds = {ends[0], ends[1], ends[2], ends[3]};
    _frame.ShadowLook = {sun.ShadowStrength, static_cast<float>(cascades),
                         sun.Shadows == ShadowKind::Soft ? 1.0f : 0.0f, 0};
}

}  // namespace Velmora::Platform
