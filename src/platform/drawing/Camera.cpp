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

Mat4 Camera::WorldToView() const {
    const Ref<SceneObject> object = Object();
    return Inverse(Mat4::Placement(object->Position(), object->Rotation(), Vec3::One()));
}

Mat4 Camera::Projection() const {
    const PixelSize size = TargetSize();
    const float aspect = static_cast<float>(size.Width) / static_cast<float>(std::max(size.Height, 1));
    if (!IsOrthographic) return Mat4::Perspective(FieldOfView, aspect, Near, Far);
    const float h = OrthographicHalfHeight, w = h * aspect;
    return Mat4::Orthographic(-w, w, -h, h, Near, Far);
}

// A point is inside where -w <= x, y, z <= w, each of which is one plane.
std::array<Plane, 6> Camera::FrustumPlanes() const {
    const Mat4 m = Projection() * WorldToView();
    std::array<Plane, 6> planes;
    for (int i = 0; i < 6; ++i) {
        const int row = i / 2;
        const float sign = i % 2 ? -1.0f : 1.0f;
        auto at = [&](int column) { return m.At(3, column) + sign * m.At(row, column); };
        const Vec3 normal{at(0), at(1), at(2)};
        const float length = Length(normal);
        planes[static_cast<std::size_t>(i)] = {normal * (1 / length), at(3) / length};
    }
    return planes;
}

}  // namespace Velmora::Platform
