// The flames from a car's exhaust pipes while it boosts: small squares that move with the pipes.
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
    // Creates the flames of a car, with a scene object of their own. The caller destroys this object when the
    // car is gone.
    static Platform::Ref<PortFire> Attach(const KnownCar& car);
    explicit PortFire(KnownCar car);  // use Attach instead

    bool On = false;  // whether the car boosts

    // The kind of boost, which decides how the flames look.
    int BoostType() const { return _type; }
    void SetBoostType(int type);
    // Returns the name of the flames' texture, or null for a boost without flames.
    static const char* Sheet(int boostType);
    // Loads the textures for a boost type on a worker thread. Without this, Attach and SetBoostType wait for
    // the disk.
    static std::future<void> Prepare(int boostType);

    // Finds the exhaust pipes of the car's model. This happens automatically when the car gets another model.
    void FindPorts();

    void LateUpdate() override;

  private:
    // Times are in milliseconds of the game's clock.
    struct Pipe {
        Platform::Ref<Platform::SceneObject> Object;
        float Scale;
        double EmittedUntil;  // -1 if the pipe does not burn
    };
    struct Flame {
        std::size_t PipeIndex;
        double BornAt;
        Platform::Vec3 Velocity;  // units per second in the space of the pipe
        float HalfSize;
    };

    void Emit(double now);
    void BuildMesh(double now);
    void Trace() const;

    KnownCar _car;
    Platform::Ref<Platform::SceneObject> _model;  // the model to which _pipes belong
    std::vector<Pipe> _pipes;
    std::vector<Flame> _flames;
    bool _isIdle = false;  // whether nothing burns and the mesh is empty
    double _onSince = -1;
    int _type = 0;

    Platform::Asset<Platform::Mesh> _mesh;
    Platform::Asset<Platform::Material> _material;
    World::FxPcSys::FxQuads _quads;
};

}  // namespace Velmora::Drive
