// Lets a small made-up person move, and compares the vertices with recorded ones.
#include "world/people/Person.h"

#include <fmt/format.h>

#include "base/Numbers.h"
#include "platform/Frame.h"
#include "platform/assets/Bitmap.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/SceneEnvironment.h"
#include "standins/files/StreamWriter.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/SceneText.h"
#include "tests/world/WorldTest.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace Testing;

// Writes a person with two bones and short animations to files, plays them frame by frame, and
// checks the vertices of the resulting mesh. Animation turns poses into the bytes of an animation
// file, and WriteMan writes these next to the model, the texture and the list of persons. The
// first test compares the motion with a recorded text. The second compares a person with a twin
// that a camera always sees, to find out when the mesh may stand still. The time comes only from
// Frame::Run, so the order and length of the frames decide which pose is seen.
struct Pose {
    float AngleAboutX;  // in degrees
    Vec3 Position;
};

// Returns an animation of two bones. The first only moves, the second also turns. A pose takes 100 ms.
ByteBuffer Animation(const std::vector<Pose>& poses) {
    StreamWriter w;
    // Each value is written with the width of its type, so the types are part of the format. The
    // number of poses is cast because size_t would take more bytes than an int.
    w.Zeros(8)(std::uint16_t{2}, std::uint16_t{0}, 0, 100, static_cast<int>(poses.size()));
    // One rotation for each pose of the first bone, with w first. This one means no turn.
    for (std::size_t i = 0; i < poses.size(); ++i) w(1.0f, 0.0f, 0.0f, 0.0f);
    for (const Pose& pose : poses) {
        // A quaternion holds half the angle: 90 degrees give cos 45° and sin 45°, both about
        // 0.707. The sine stands in x, so the bone turns about its own x axis.
        const float half = Radians(pose.AngleAboutX) / 2;
        w(std::cos(half), std::sin(half), 0.0f, 0.0f);
    }
    // All positions of the first bone come before those of the second. The first bone stays on the
    // ground, so its height is 0, whatever the pose says.
    for (const Pose& pose : poses) w(pose.Position.X, pose.Position.Y, 0.0f);
    for (const Pose& pose : poses) w(pose.Position.X, pose.Position.Y, pose.Position.Z);
    return w.Bytes;
}

class PersonTest : public WorldTest {
  protected:
    // Writes the files of the person 7.
    void WriteMan() {
        // The list writes Man, Suit and OFFICE with capitals, but the files below have small
        // letters, so finding them must not depend on the case.
        Write("person/person.xml",
              "<person id='7' model='Man' tex='Suit' ani='OFFICE' sex='m' age='40'/>"
              "<person id='8' model='Man'>");
        Write("person/tex/suit.png", EncodePng({1, 1, {{10, 20, 30, 255}}}));
        // A foot, a shoulder, a hand that only the second bone moves, and an elbow that both bones move. The
        // second bone is at the shoulder, 2 m above the ground, and its x axis points to y. The last triangle
        // names a vertex that does not exist.
        Write("person/models/man.json", R"({
            "v": [0,0,0, 0,0,2, 1,0,2, 0.5,0.25,2], "uv": [0,0, 0.25,0.5, 1,0.75, 0.5,0.125],
            "vw": [0,65535,1,0, 0,65535,1,0, 1,65535,1,0, 0,1,0.25,0.75], "i": [0,1,2, 1,3,2, 1,2,4],
            "bones": [{"a": [1,0,0,0, 0,1,0,0, 0,0,1,0]}, {"a": [0,1,0,0, -1,0,0,0, 0,0,1,-2]}]})");
        // Three poses last 300 ms. The second bone turns by 90 degrees and back, and in the last
        // pose the body has also moved by -1 along y.
        Write("person/ani/office_greet.0m", Animation({{0, {0, 0, 2}}, {90, {0, 0, 2}}, {0, {0, -1, 2}}}));
        // Starts away from the origin and ends at another place and height, so the start and the
        // end of the root can be told apart.
        Write("person/ani/office_bow.0m", Animation({{30, {0.5f, 0.75f, 2}}, {60, {1, 0.25f, 1}}}));
    }
};

std::string Text(const Vec3& v) {
    return fmt::format(" {} {} {}", ShortFixed(v.X, 3), ShortFixed(v.Y, 3), ShortFixed(v.Z, 3));
}

// Needs a fresh process, because the app reads the list of persons only once.
TEST_F(PersonTest, MovesAsTheAnimationsSay) {
    InFreshProcess([this] {
        WriteMan();

        // After this, showing the person needs no file.
        for (const int person : {7, 99}) Person::Prepare(person, {"greet", "bow"}).wait();
        Files::DeleteTree(_folder / "person");
        EXPECT_FALSE(People::Find(8));  // its element has an end of its own

        const auto person = Person::Make(7, SceneObject::Create("street"));
        const auto shown = person->Object()->GetAll<MeshRenderer>().at(0);
        Frame::Run(0.1);
        const People::Entry& entry = *People::Find(7);
        std::string text = fmt::format("model {}, texture {}, animations {}, sex {}, age {}\n\n", entry.Model,
                                       entry.Tex, entry.Ani, entry.Sex, entry.Age);
        text += Describe(person->Object(), 4);
        // There is no file for dance, which records the length that a missing action gets.
        text += fmt::format("\ngreet takes {} s, bow {} s, dance {} s\n", person->LengthOf("greet"),
                            person->LengthOf("bow"), person->LengthOf("dance"));
        text += fmt::format("bow moves from {} {} to {} {}\n", person->RootAt("bow", false).X,
                            person->RootAt("bow", false).Z, person->RootAt("bow", true).X,
                            person->RootAt("bow", true).Z);
        EXPECT_EQ(person->RootAt("dance", true), Vec3());
        const auto describe = [&](const std::string& title) {
            text += fmt::format("\n{}{}\n  from{} to{}\n", title, person->Done() ? ", done" : "",
                                Text(shown->Shape->Box.Min()), Text(shown->Shape->Box.Max()));
            text += DescribeVertices(*shown->Shape);
        };

        person->Play("greet", true);
        // Moves to the middle between two poses, so each description below shows a blend of two
        // poses and not a stored one.
        Frame::Run(0.05);
        // The animation repeats after 300 ms, so 350 ms is the same moment as 50 ms.
        for (const int time : {50, 150, 250, 350}) {  // the last is again 50 ms
            describe(fmt::format("greet after {} ms", time));
            Frame::Run(0.1);
        }
        // Time goes on while the person is hidden: 450 ms before this, 550 ms after the frame. No
        // frame runs between Show and the description, so the mesh must be up to date at once.
        person->Show(false);
        Frame::Run(0.1);
        person->Show(true);
        describe("greet after 550 ms, hidden until now");
        // The loop below expects bow, greet and bow again, so dance is skipped because it has no
        // animation.
        person->Idle({"bow", "dance", "greet"});
        for (const char* action : {"bow", "greet", "bow"}) {
            Frame::Run(0.05);
            describe(fmt::format("idle, {} after 50 ms", action));
            // Together with the 50 ms above, this ends 10 ms after the end of the action. For bow,
            // 0.05 s + 0.16 s is just more than its 0.2 s.
            Frame::Run(person->Length() - 0.04);  // begins the next action
        }
        // Clears the list of idle actions first, so that it does not go on after the bow.
        person->Idle({});
        person->Play("bow", false);
        // Longer than the 200 ms of bow, which does not repeat, so this describes a person whose
        // action is over.
        Frame::Run(0.3);
        describe("bow after 300 ms");
        person->Alpha(0.25f);
        const std::string all = Describe(person->Object());
        // Keeps only the part from the first material on, because the alpha is what changed. If
        // there were no such part, substr would throw and the test would fail.
        text += all.substr(all.find("\nmaterial 0"));
        EXPECT_TRUE(IsAsRecorded("world/Person.txt", text, SceneTolerance));
    });
}

// Turns a camera after all updates of the frame, as games do.
struct TurnsToTarget : Component {
    Vec3 Target;
    // The camera turns only after the Update methods of the same frame, so during these it still
    // looks in its old direction.
    void LateUpdate() override { Object()->SetRotation(Quat::LookRotation(Target - Object()->Position())); }
};

TEST_F(PersonTest, MovesOnlyIfACameraSeesThePersonOrTheShadow) {
    InFreshProcess([this] {
        WriteMan();
        // Walks 25 m forwards in 100 ms.
        Write("person/ani/office_walk.0m", Animation({{0, {0, 0, 2}}, {90, {0, 25, 2}}}));
        const auto add = [](const Vec3& position) {
            const auto person = Person::Make(7, {});
            person->Object()->SetPosition(position);
            person->Play("greet", true);
            return person;
        };
        const auto addCamera = [](const Vec3& position, const Vec3& target) {
            const auto camera = SceneObject::Create("eye")->Add<Camera>();
            camera->Object()->SetPosition(position);
            const auto turn = camera->Object()->Add<TurnsToTarget>();
            turn->Target = target;
            return turn;
        };
        const auto vertices = [](const Ref<Person>& person) {
            return person->Object()->GetAll<MeshRenderer>().at(0)->Shape->Positions();
        };
        const auto person = add({0, 0, 0});
        // Another person does the same, and is always seen by another camera.
        const Vec3 farAway{0, 1, -1000};
        // The twin stands behind the player's camera at z = -10, as seen from the person. Cameras
        // that look at farAway therefore see the twin but not the person. Positions in the mesh
        // are relative to the object, so both can be compared directly.
        const auto example = add({0, 0, -30});
        addCamera({0, 1, -20}, farAway);
        const auto player = addCamera({0, 1, -10}, farAway);
        Camera::SetMain(player->Object()->Get<Camera>());

        // If the person should move, its vertices must equal those of the twin in each frame,
        // including the first. Otherwise they must stay exactly as they were.
        const auto expectToMove = [&](bool moves, const char* when) {
            for (int i = 0; i < 4; ++i) {
                const auto before = vertices(person);
                Frame::Run(0.04);
                EXPECT_EQ(vertices(person), moves ? vertices(example) : before) << when;
                const Bounds& box = person->Object()->GetAll<MeshRenderer>().at(0)->Shape->Box;
                // The box must contain the current pose even while the mesh stands still, because
                // the box decides whether the person is in view. Joining it with a vertex may
                // therefore not make it larger.
                for (const Vec3& vertex : vertices(example))
                    EXPECT_LT(Length(Joined(box, {vertex, {}}).Half - box.Half), 1e-4f)
                        << when << ": the person would disappear at the edge of the view";
            }
            Frame::Run(0.04);
        };
        const auto lookAway = [&] {
            player->Target = farAway;
            // The first frame turns the camera, which happens late in the frame. The second one
            // runs with the person out of view from the start.
            for (int i = 0; i < 2; ++i) Frame::Run(0.04);
        };
        lookAway();
        expectToMove(false, "behind the player's camera");
        // No frame runs between the new target and the check, so the person must already be right
        // in the frame in which the camera turns.
        player->Target = {0, 1, 0};
        expectToMove(true, "the camera turns");
        lookAway();
        // Only this second camera sees the person, as the player's camera still looks away.
        const auto mirror = addCamera({5, 1, 0}, {0, 1, 0});
        expectToMove(true, "in a mirror");
        Destroy(mirror->Object());
        lookAway();
        const auto body = person->Object()->GetAll<MeshRenderer>().at(0);
        const auto reflection = SceneObject::Create("reflection");
        // Stands where the player's camera looks. The person itself stays out of view, but its
        // mesh is visible through this object.
        reflection->SetPosition({0, 0, -30});
        reflection->Add<MeshRenderer>(body->Shape, body->MainMaterial());
        expectToMove(true, "another object shows the same mesh");
        Destroy(reflection);
        lookAway();
        // Here no object in view uses the mesh. Only the commands of the camera draw it, so they
        // must count as well.
        const auto commands = std::make_shared<CommandBuffer>();
        commands->Draw(body->Shape, 0, body->MainMaterial(), 0, Mat4());
        player->Object()->Get<Camera>()->AfterBlended = {commands};
        expectToMove(true, "a command buffer draws the mesh");
        player->Object()->Get<Camera>()->AfterBlended.clear();
        lookAway();
        Sun::OfScene = SceneObject::Create("sun")->Add<Sun>();
        Sun::OfScene->Shadows = ShadowKind::Soft;
        // The light falls towards -z and sinks 1 m in 10 m. A hand 2 m above the ground thus
        // throws its shadow to about z = -20, in front of the camera at z = -10, while the body
        // stays behind it.
        Sun::OfScene->Object()->SetRotation(Quat::LookRotation({0, -0.1f, -1}));
        expectToMove(true, "only the shadow is in view");
        Destroy(Sun::OfScene->Object());
        lookAway();
        // Both start the walk together so that they stay comparable. Halfway, after 50 ms, the
        // person has gone about 12.5 m and so passed the camera 10 m away. A check of the old box
        // alone would leave the mesh at the start.
        for (const auto& walker : {person, example}) walker->Play("walk", false);
        Frame::Run(0.05);
        EXPECT_EQ(vertices(person), vertices(example)) << "the animation leads into the view";
    });
}

}  // namespace
}  // namespace Velmora::World
