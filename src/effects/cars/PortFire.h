// The flames out of a car's exhaust pipes while it boosts: small sprites that stay with the pipes.
//
//     const auto fire = PortFire::Attach(car);
//     fire->SetBoostType(3);
//     fire->On = true;
#pragma once

#include <future>
#include <vector>

#include "effects/IFxCar.h"
#include "effects/drawing/FxQuads.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::Drive {

class PortFire : public Platform::Component {
  public:
    // On an object of its own, which the caller destroys in the end.
    static Platform::Ref<PortFire> Attach(const KnownCar& car);
    explicit PortFire(KnownCar car);

    bool On = false;

    int BoostType() const { return _type; }
    void SetBoostType(int type);
    // The name of its texture; none for a boost without flames.
    static const char* Sheet(int boostType);
    // Reads in the background what such a fire shows; without, a frame waits for the disk.
    static std::future<void> Prepare(int boostType);

    // Looks for the pipes of the car's model; by itself, it does so for each new model.
    void FindPorts();

    void LateUpdate() override;

  private:
    struct Port {
        Platform::Ref<Platform::SceneObject> Pipe;
        float Scale;
        double Last;  // until when it has emitted, in ms; -1 while it doesn't
    };
    struct P {
        std::size_t Port;
        double Born;
        Platform::Vec3 Vel;  // in the pipe's frame, units a second
        float Size;          // half an edge
    };

    void Emit(double now);
    void Draw(double now);
    void Trace() const;

    KnownCar _car;
    Platform::Ref<Platform::SceneObject> _model;  // whose pipes are known
    std::vector<Port> _ports;
    std::vector<P> _live;  // the oldest first
    bool _idle = false;
    double _onSince = -1;
    int _type = 0;

    Platform::Asset<Platform::Mesh> _mesh;
    Platform::Asset<Platform::Material> _mat;
    World::FxPcSys::FxQuads _quads;
};

}  // namespace Velmora::Drive
