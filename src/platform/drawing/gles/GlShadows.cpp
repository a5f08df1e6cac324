// Draws the sun's shadow maps: one layer of a texture for each cascade. A cascade is a part of the view that
// reaches 2.5 times as far as the one before. The last one ends at a plane, so that the whole image has
// shadows up to the same depth. The others end at a distance from the camera: this needs smaller maps, which
// are sharper.
#include <algorithm>
#include <cmath>

#include "platform/drawing/Quality.h"
#include "platform/drawing/SceneEnvironment.h"
#include "platform/drawing/gles/GlDrawing.h"

namespace Velmora::Platform {

namespace {

// Returns the width and height of a shadow map in texels. Four maps with the highest resolution would need
// 268 MB of graphics memory and look hardly better, so there is a limit if there are several.
int SizeOf(Quality::Resolution resolution, int cascades) {
    const int size = 1024 << static_cast<int>(resolution);
    return cascades > 1 ? std::min(size, 2048) : size;
}

// Converts clip space, from -1 to 1, to texture coordinates and depths from 0 to 1.
constexpr Mat4 clipToTexture{{0.5f, 0, 0, 0, 0, 0.5f, 0, 0, 0, 0, 0.5f, 0, 0.5f, 0.5f, 0.5f, 1}};

// A sphere around a point straight in front of the camera.
struct Sphere {
    float Depth;  // the distance of its centre from the camera
    float Radius;
};

// Returns the smallest sphere that contains a cascade. Its size depends on the field of view and on the shape
// of the image, but not on where the camera looks: the resolution of shadows must not change when the camera
// turns.
Sphere SphereAround(const Camera& camera, float end, bool isLast) {
    // How far the corners of the view are from its axis: in metres, or for each metre of depth if there is
    // perspective. Rounded up, so that a gradual change of the field of view does not change the resolution
    // in every frame.
    constexpr float steps = 16;
    const Mat4 projection = camera.Projection();
    const float corner =
        std::ceil(steps * std::hypot(1 / projection.At(0, 0), 1 / projection.At(1, 1))) / steps;
    if (camera.IsOrthographic) return {end / 2, std::hypot(end / 2, corner)};
    // The depth of the cascade's far corners, and their distance from the axis.
    const float depth = isLast ? end : end / std::hypot(1.0f, corner);
    const float side = depth * corner;
    // The sphere touches the camera and these corners. In a wide view, it only needs to touch the corners.
    const float centre = std::min(depth, (depth * depth + side * side) / (2 * depth));
    return {centre, std::max(centre, side)};
}

// Moves the middle of a shadow map along one of its axes, by less than a texel, so that the texels always
// cover the same places in world space. Otherwise, the edges of shadows would flicker when the camera moves.
// `middle` is relative to the camera. Positions in world space need doubles here, because far from its origin
// the steps between two floats are as large as a texel.
float ToWholeTexels(float middle, float texel, const Vec3& eye, const Vec3& axis) {
    const double toEye = double{eye.X} * axis.X + double{eye.Y} * axis.Y + double{eye.Z} * axis.Z;
    return static_cast<float>(std::floor((toEye + middle) / texel) * texel - toEye);
}

}  // namespace

void GlDrawing::DrawShadows(const Camera& camera, std::span<const MeshDraw> casters) {
    // Programs always need a shadow map. Until there is a shadow, it has a single pixel.
    const int cascades = casters.empty() ? 0 : std::clamp(Quality::ShadowCascades, 1, 4);
    const int size = casters.empty() ? 1 : SizeOf(Quality::ShadowResolution, cascades);
    const int layers = std::max(1, cascades);
    glActiveTexture(GL_TEXTURE0 + GlPrograms::ShadowUnit);
    if (!_shadowMap || (!casters.empty() && (size != _shadowMapSize || layers != _shadowMapLayers))) {
        glDeleteTextures(1, &_shadowMap);
        glGenTextures(1, &_shadowMap);
        glBindTexture(GL_TEXTURE_2D_ARRAY, _shadowMap);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_DEPTH_COMPONENT24, size, size, layers);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        _shadowMapSize = size;
        _shadowMapLayers = layers;
    }
    glBindTexture(GL_TEXTURE_2D_ARRAY, _shadowMap);
    if (casters.empty()) return;

    const Sun& sun = *Sun::OfScene;
    const GlScene cameraScene = _scene;  // shadow maps need other values, so restore these at the end
    float ends[4]{};
    float end = Quality::ShadowDistance;
    for (int i = cascades; i-- > 0; end /= 2.5f) ends[i] = end;
    Mat4 toShadow[4];
    // A texture must not be bound for reading while it is drawn to.
    glBindTexture(GL_TEXTURE_2D_ARRAY, 0);
    glBindFramebuffer(GL_FRAMEBUFFER, _shadowFramebuffer);
    glViewport(0, 0, size, size);
    glEnable(GL_DEPTH_TEST);
    glDisable(GL_SCISSOR_TEST);
    glEnable(GL_POLYGON_OFFSET_FILL);
    glPolygonOffset(1 + 2 * sun.ShadowNormalBias, 1);
    const Ref<SceneObject> eye = camera.Object();
    const Mat4 toSun = Inverse(Mat4::Placement({}, sun.Object()->Rotation(), Vec3::One()));
    for (int i = 0; i < cascades; ++i) {
        const auto [depth, radius] = SphereAround(camera, ends[i], i + 1 == cascades);
        const float texel = 2 * radius / static_cast<float>(size);
        Vec3 middle = toSun.TransformVector(eye->Forward() * depth);  // relative to the camera
        middle.X = ToWholeTexels(middle.X, texel, eye->Position(), sun.Object()->Right());
        middle.Y = ToWholeTexels(middle.Y, texel, eye->Position(), sun.Object()->Up());
        // Objects outside of the sphere cast shadows, too, if they are at most this distance closer to the
        // sun. The shadow of a tower of 40 m is as long if the sun is 2 degrees above the horizon.
        constexpr float towardsSun = 1000;
        const Mat4 project =
            Mat4::Orthographic(middle.X - radius, middle.X + radius, middle.Y - radius, middle.Y + radius,
                               middle.Z - radius - towardsSun, middle.Z + radius) *
            toSun;
        Mat4 bias;
        bias.M[14] = -2 * sun.ShadowBias / (2 * radius + towardsSun);
        toShadow[i] = clipToTexture * bias * project;
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, _shadowMap, 0, i);
        Apply({});
        glClear(GL_DEPTH_BUFFER_BIT);
        _scene = {};
        _scene.Eye = cameraScene.Eye;
        _scene.ViewProjection = project;
        _scene.CameraRight = ToVec4(sun.Object()->Right());
        _scene.CameraUp = ToVec4(sun.Object()->Up());
        UploadScene();
        DrawMeshes(casters);
    }
    glDisable(GL_POLYGON_OFFSET_FILL);
    glActiveTexture(GL_TEXTURE0 + GlPrograms::ShadowUnit);
    glBindTexture(GL_TEXTURE_2D_ARRAY, _shadowMap);

    _scene = cameraScene;
    std::ranges::copy(toShadow, _scene.ToShadow);
    _scene.ShadowEnds = {ends[0], ends[1], ends[2], ends[3]};
    _scene.ShadowSettings = {sun.ShadowStrength, static_cast<float>(cascades),
                             sun.Shadows == ShadowKind::Soft ? 1.0f : 0.0f, 0};
}

}  // namespace Velmora::Platform
