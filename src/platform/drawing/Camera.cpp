#include "platform/drawing/Camera.h"

#include "platform/drawing/SceneDrawing.h"

namespace Velmora::Platform {

Ref<Camera> Camera::Main() {
    const Ref<Camera>& main = SceneDrawing::Get().Main;
    return main && main->IsOn() ? main : nullptr;
}

void Camera::SetMain(const Ref<Camera>& camera) { SceneDrawing::Get().Main = camera; }

void Camera::OnEnabled() { SceneDrawing::Get().Cameras.push_back(this); }
void Camera::OnDisabled() { std::erase(SceneDrawing::Get().Cameras, this); }

Event<Camera&>& Camera::PreCull() {
    static Event<Camera&> event;
    return event;
}

Event<Camera&>& Camera::PostRender() {
    static Event<Camera&> event;
    return event;
}

PixelSize Camera::TargetSize() const {
    return Target ? PixelSize{Target->Width(), Target->Height()} : Screen::Size();
}

Mat4 Camera::WorldToView(const Vec3& origin) const {
    const Ref<SceneObject> object = Object();
    return Inverse(Mat4::Placement(object->Position() - origin, object->Rotation(), Vec3::One()));
}

Mat4 Camera::Projection() const {
    const PixelSize size = TargetSize();
    const float aspect = static_cast<float>(size.Width) / static_cast<float>(std::max(size.Height, 1));
    if (!IsOrthographic) return Mat4::Perspective(FieldOfView, aspect, Near, Far);
    const float halfHeight = OrthographicHalfHeight;
    const float halfWidth = halfHeight * aspect;
    return Mat4::Orthographic(-halfWidth, halfWidth, -halfHeight, halfHeight, Near, Far);
}

// In clip space, a point (x, y, z, w) is visible if x, y and z are between -w and w. Each of these six limits
// is a plane. Its distance is calculated from the camera, and then from the origin of world space.
std::array<Plane, 6> Camera::FrustumPlanes() const {
    const Vec3 eye = Object()->Position();
    const Mat4 toClip = Projection() * WorldToView(eye);
    std::array<Plane, 6> planes;
    for (int i = 0; i < 6; ++i) {
        const int row = i / 2;
        const float sign = i % 2 ? -1.0f : 1.0f;
        const auto coefficient = [&](int column) {
            return toClip.At(3, column) + sign * toClip.At(row, column);
        };
        const Vec3 scaled{coefficient(0), coefficient(1), coefficient(2)};
        const float length = Length(scaled);
        const Vec3 normal = scaled * (1 / length);
        planes[static_cast<std::size_t>(i)] = {normal, coefficient(3) / length - Dot(normal, eye)};
    }
    return planes;
}

}  // namespace Velmora::Platform
