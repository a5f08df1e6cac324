// Reads the data of pedestrians: the list of all persons, their 3D models and their animations. Each file is
// read when it is first needed, and kept. Any thread may call these functions.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

class People {
  public:
    // A person in "person/person.xml". The names of the model, the texture and the set of animations are in
    // lower case.
    struct Entry {
        std::string Model, Tex, Ani;
        std::string Sex;
        int Age = 0;
    };
    // A model with a skeleton, in game space. The fields have the names of the model's JSON file.
    struct ModelData {
        std::vector<Platform::Vec3> V;   // the vertices
        std::vector<Platform::Vec2> Uv;  // the texture coordinates of the vertices
        // The one or two bones that move a vertex, and how strongly. The index 65535 means that there is no
        // such bone.
        struct Skin {
            int First, Second;
            float FirstWeight, SecondWeight;
        };
        std::vector<Skin> Vw;  // the bones of each vertex
        // Three vertex indices for each triangle, in the order that engine space needs.
        std::vector<std::uint32_t> I;
        std::vector<Platform::Mat4> Bones;  // each converts from the model's space to that of the bone

        // ---- Computed from the fields above

        // No vertex is farther away than this from the position of a bone that moves it.
        float Reach = 0;
        Platform::Bounds Box;  // around the vertices, in engine space
    };
    struct Anim {
        int Bones = 0;
        int Frames = 0;  // number of poses
        int Step = 0;    // milliseconds from one pose to the next
        // The rotation and the position of each bone in each pose: first all poses of bone 0, then those of
        // bone 1, ...
        std::vector<Platform::Quat> Q;
        std::vector<Platform::Vec3> T;

        // The duration in seconds.
        float Length() const { return static_cast<float>(Frames) * static_cast<float>(Step) / 1000; }
    };

    // Returns the person with this id, or nullptr if there is none.
    static const Entry* Find(int id);
    // Returns the model with this name, or nullptr if its file is missing or damaged.
    static const ModelData* Model(const std::string& name);
    // Returns an animation, or nullptr if its file is missing or damaged. The name consists of a set, "_" and
    // an action, such as "figure_walk".
    static const Anim* Animation(const std::string& name);
};

}  // namespace Velmora::World
