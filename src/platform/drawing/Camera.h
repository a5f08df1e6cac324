// Cameras, and effects that change the image of a camera before it is shown.
#pragma once

#include <array>
#include <limits>
#include <memory>
#include <vector>

#include "base/Event.h"
#include "platform/device/Screen.h"
#include "platform/drawing/CommandBuffer.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

// Draws the scene as it looks from its object, along the object's forward direction.
class Camera final : public Component {
  public:
    // The camera through which the player looks. Empty if none was set, or if it is off.
    static Ref<Camera> Main();
    static void SetMain(const Ref<Camera>& camera);

    float FieldOfView = 60;                // the vertical angle in degrees, for cameras with perspective
    bool IsOrthographic = false;           // draws without perspective
    float OrthographicHalfHeight = 5;      // half of the visible height, for cameras without perspective
    float Near = 0.3f, Far = 1000;         // the visible range of distances
    Colour ClearColour = Colour::Black();  // the background
    // Bit n shows the objects of layer n. Hidden objects still cast shadows.
    unsigned LayerMask = std::numeric_limits<unsigned>::max();
    int Depth = 0;                    // cameras with lower numbers draw first
    Asset<RenderTexture> Target;      // the texture to draw to; without one, the camera draws to the screen
    bool IsHdr = false;               // post-effects get an image of half floats, if the device supports them
    bool AllowsMultisampling = true;  // uses as many samples as Quality::Samples says

    // Command buffers that run in every frame, after all meshes of the scene have been drawn.
    std::vector<std::shared_ptr<CommandBuffer>> AfterBlended;

    PixelSize TargetSize() const;  // the size of the image that the camera draws
    // Returns the matrix that converts a position to the camera's own space: x points right, y up, z forward.
    // If `origin` is given, the matrix expects positions relative to it. Use the camera's position as
    // `origin`, because a product of large coordinates is imprecise: a city may be 65 km away from the origin
    // of its map.
    Mat4 WorldToView(const Vec3& origin = {}) const;
    Mat4 Projection() const;
    // The planes around the visible space: left, right, bottom, top, near, far. Their normals point inwards.
    std::array<Plane, 6> FrustumPlanes() const;

    // Raised in each frame before a camera looks for visible objects.
    static Event<Camera&>& PreCull();
    // Raised in each frame after a camera has drawn and its post-effects have been applied.
    static Event<Camera&>& PostRender();

    void OnEnabled() override;
    void OnDisabled() override;
};

// A component for the object of a camera, which changes the image that the camera has drawn. Several effects
// run in the order in which they were added.
class PostEffect : public Component {
  public:
    // Draws the changed image with Drawing::Copy. This must fill the whole target, or the screen if `target`
    // is empty. If Apply throws, the image is shown without this effect.
    virtual void Apply(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target) = 0;
};

}  // namespace Velmora::Platform
