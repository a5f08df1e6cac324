// What the game data says of pedestrians: who there is, their models, and how they move. Any thread may ask.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

class People {
  public:
    struct Entry {
        std::string Model, Tex, Ani;  // in lower case; the last one is a set of animations
        std::string Sex;
        int Age = 0;
    };
    struct ModelData {
        std::vector<Platform::Vec3> V;
        std::vector<Platform::Vec2> Uv;
        // Which two bones move a vertex, and how much.
        struct Skin {
            int First, Second;  // 65535 for none
            float FirstWeight, SecondWeight;
        };
        std::vector<Skin> Vw;
        std::vector<std::uint32_t> I;       // wound for the engine's space
        std::vector<Platform::Mat4> Bones;  // from the model at rest into the bone's own space
    };
    struct Anim {
        int Bones = 0, Frames = 0, Step = 0;  // milliseconds a frame
        // By bone, and then by frame.
        std::vector<Platform::Quat> Q;
        std::vector<Platform::Vec3> T;

        float Length() const { return static_cast<float>(Frames) * static_cast<float>(Step) / 1000; }
    };

    // None for what there is not, or cannot be read.
    static const Entry* Find(int id);
    static const ModelData* Model(const std::string& name);
    static const Anim* Animation(const std::string& name);
};

}  // namespace Velmora::World
