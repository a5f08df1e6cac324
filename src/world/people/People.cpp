/*
 * Turns the game's XML list of persons, JSON models and binary animations into structures that
 * Person can use without further checks of their indices. Each reader validates its file and
 * converts it once; Find and Load keep the results by path and hand out pointers into that store.
 * Callers therefore share the data and must not delete it.
 */
#include "world/people/People.h"

#include <algorithm>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>

#include "base/ByteReader.h"
#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Numbers.h"
#include "base/ReadOnce.h"
#include "base/Scan.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

namespace {

std::map<int, People::Entry> ReadTable() {
    std::map<int, People::Entry> table;
    const std::string text = GameData::Text("person/person.xml");
    for (std::size_t offset = 0; const auto row = Scan(text, offset, "<person *>");) {
        // The row is the text between "<person " and ">", so this accepts only elements that close
        // themselves with "/>".
        if (!(*row)[0].ends_with('/')) continue;
        const auto attribute = [&row](const std::string& name) {
            const auto found = Scan((*row)[0], name + "~=~'*'");
            return std::string(found ? (*found)[0] : "");
        };
        // A row without a numeric id is left out. If an id occurs twice, the later row replaces
        // the earlier one.
        if (const auto id = ToNumber<int>(attribute("id")))
            table[*id] = {ToLower(attribute("model")), ToLower(attribute("tex")), ToLower(attribute("ani")),
                          attribute("sex"), ToNumber<int>(attribute("age")).value_or(0)};
    }
    return table;
}

// ---- Models

// Returns an array of a JSON object, or an empty one if it is missing or null.
template <class T> std::vector<T> Array(const nlohmann::json& record, const char* name) {
    const auto member = record.find(name);
    return member == record.end() || member->is_null() ? std::vector<T>{} : member->get<std::vector<T>>();
}

// Needs one entry in Vw for each vertex. Reach is measured in the space of the bone, where the
// bone is the origin. A pose only turns and moves bones, so the distance holds in every pose, and
// Person::BoxAroundPose can rely on it.
void Measure(People::ModelData& model) {
    for (std::size_t i = 0; i < model.V.size(); ++i) {
        const Vec3& v = model.V[i];
        const Bounds point{GameData::ToEngine(v), {}};
        // The first vertex replaces the default box, which would otherwise add a point that is not
        // part of the model.
        model.Box = i == 0 ? point : Joined(model.Box, point);
        for (const int bone : {model.Vw[i].First, model.Vw[i].Second})
            if (bone >= 0 && static_cast<std::size_t>(bone) < model.Bones.size())
                model.Reach = std::max(model.Reach,
                                       Length(model.Bones[static_cast<std::size_t>(bone)].TransformPoint(v)));
    }
}

std::unique_ptr<People::ModelData> ReadModel(const std::string& path) {
    std::string text = GameData::Text(path);
    // The parser refuses invalid UTF-8. Only the names of bones can contain it, and nothing uses them.
    std::ranges::replace_if(
        text, [](char c) { return static_cast<unsigned char>(c) >= 0x80; }, '?');
    const auto json = nlohmann::json::parse(text);
    auto model = std::make_unique<People::ModelData>();
    const auto v = Array<float>(json, "v");
    const auto uv = Array<float>(json, "uv");
    const auto vw = Array<float>(json, "vw");
    for (std::size_t i = 0; i + 2 < v.size(); i += 3) model->V.push_back({v[i], v[i + 1], v[i + 2]});
    // Uv always gets one entry for each vertex. If the file has too few coordinates, all of them
    // stay at their default. The second coordinate is flipped, so 0.25 becomes 0.75.
    model->Uv.resize(model->V.size());
    if (uv.size() >= 2 * model->V.size())
        for (std::size_t i = 0; i < model->V.size(); ++i) model->Uv[i] = {uv[2 * i], 1 - uv[2 * i + 1]};
    // Each vertex takes four numbers: two bone indices and two weights. This check keeps the loop
    // within the array and gives Vw as many entries as V, which Measure and Person::ComputePose
    // need.
    if (vw.size() < 4 * model->V.size()) throw InvalidDataException("vertices without bones");
    for (std::size_t i = 0; i < 4 * model->V.size(); i += 4)
        model->Vw.push_back({static_cast<int>(vw[i]), static_cast<int>(vw[i + 1]), vw[i + 2], vw[i + 3]});
    const auto corners = Array<std::uint32_t>(json, "i");
    // A triangle with an index beyond the vertices is dropped, because Person::UpdateMesh uses the
    // indices unchecked. The last two corners change places, so 0, 1, 2 becomes 0, 2, 1: the
    // conversion to engine space mirrors the model, which reverses the direction of its triangles.
    for (std::size_t i = 0; i + 2 < corners.size(); i += 3)
        if (std::max({corners[i], corners[i + 1], corners[i + 2]}) < model->V.size())
            model->I.insert(model->I.end(), {corners[i], corners[i + 2], corners[i + 1]});
    for (const auto& bone : json.value("bones", nlohmann::json::array())) {
        const auto a = Array<float>(bone, "a");
        if (a.size() < 12) throw InvalidDataException("a bone without its place");
        // The file has three rows of four numbers, one row after the other, while M is stored by
        // columns. For example, a[3], the shift along x, goes to M[12]. The loops leave the fourth
        // row at its default.
        Mat4 toBone;
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 4; ++column)
                toBone.M[static_cast<std::size_t>(4 * column + row)] =
                    a[static_cast<std::size_t>(4 * row + column)];
        model->Bones.push_back(toBone);
    }
    Measure(*model);
    return model;
}

// ---- Animations

std::unique_ptr<People::Anim> ReadAnimation(const std::string& path) {
    const ByteBuffer file = GameData::Bytes(path);
    ByteReader in(file);
    in.Skip(8);
    auto anim = std::make_unique<People::Anim>();
    anim->Bones = in.U16();
    if (in.U16() != 0) return nullptr;
    in.Skip(4);
    anim->Step = in.I32();
    const std::uint32_t frames = in.U32();
    // The product is computed in 64 bits, so it cannot overflow. Comparing it with the remaining
    // bytes before the loops stops a damaged count early: 20 bones with 30 frames make 600 poses
    // of 28 bytes, so 16800 bytes must remain.
    const std::uint64_t poses = std::uint64_t{frames} * static_cast<unsigned>(anim->Bones);
    if (poses > in.Remaining() / (sizeof(Quat) + sizeof(Vec3))) throw EndOfDataException("cut off");
    anim->Frames = static_cast<int>(frames);
    for (std::uint64_t i = 0; i < poses; ++i) {
        const auto q = in.Read<std::array<float, 4>>();
        // The file puts first the number that Quat has last: 1, 0, 0, 0 becomes 0, 0, 0, 1.
        anim->Q.push_back({q[1], q[2], q[3], q[0]});
    }
    for (std::uint64_t i = 0; i < poses; ++i) anim->T.push_back(in.Read<Vec3>());
    // Callers can rely on at least one frame; Person::CurrentPose computes Frames - 1, and
    // BoxAroundPose advances by Frames.
    return anim->Frames > 0 ? std::move(anim) : nullptr;
}

// Returns the model or animation in a file, and keeps it. Returns nullptr if the file is missing or damaged.
template <class T, class F> const T* Load(const std::string& path, F read) {
    // Each combination of T and F has its own store, so models and animations do not mix.
    static auto& files = Forever<ReadOnce<std::unique_ptr<T>>>();
    return files.Get(path, [&] { return GameData::Exists(path) ? read(path) : nullptr; }).get();
}

}  // namespace

const People::Entry* People::Find(int id) {
    static auto& tables = Forever<ReadOnce<std::map<int, Entry>>>();
    const auto& table = tables.Get("person/person.xml", ReadTable);
    const auto row = table.find(id);
    return row == table.end() ? nullptr : &row->second;
}

const People::ModelData* People::Model(const std::string& name) {
    return Load<ModelData>("person/models/" + name + ".json", ReadModel);
}

const People::Anim* People::Animation(const std::string& name) {
    return Load<Anim>("person/ani/" + name + ".0m", ReadAnimation);
}

}  // namespace Velmora::World
