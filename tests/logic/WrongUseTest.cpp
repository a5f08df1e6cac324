// Uses the libraries in wrong ways, as an author of a game logic may do in a hurry. The author must learn
// what is wrong, and the game must go on.
#include <gtest/gtest.h>

#include <limits>

#include "base/WorkerPool.h"
#include "net/client/GameClient.h"
#include "physics/car/CarPhysics.h"
#include "platform/Frame.h"
#include "platform/scene/SceneObject.h"
#include "standins/files/CarImages.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::Platform {
namespace {

using Protocol::GameServer::GameClient;

// Adding the component is not enough to cause the mistake. Start runs within the frame that the
// test runs afterwards, so this call is a frame inside a frame.
struct RunsFrameInStart : Component {
    void Start() override { Frame::Run(0); }
};
struct RunsFrameInUpdate : Component {
    void Update() override { Frame::Run(); }
};
// Destroy is called before Add has a finished component to return.
struct DestroysItselfInConstructor : Component {
    DestroysItselfInConstructor() { Destroy(this); }
};

// This never ends by itself, so it is still waiting when its component goes away.
Coroutine WaitForever() {
    for (;;) co_await NextFrame();
}
// The coroutine is already running when the constructor fails, so it belongs to a component that
// never comes into being. The exception must still reach the caller, and later frames must not
// trip over the coroutine.
struct StartsCoroutineInFailingConstructor : Component {
    StartsCoroutineInFailingConstructor() {
        RunCoroutine(WaitForever());
        throw IoException("no such file");
    }
};
// The destructor runs when the test destroys all objects. The frames after that show whether the
// new coroutine does harm without its component.
struct StartsCoroutineInDestructor : Component {
    ~StartsCoroutineInDestructor() override { RunCoroutine(WaitForever()); }
};

// Turns each component type into a plain function without parameters, as WrongUse::Do needs.
template <class T> void AddToNewObject() { SceneObject::Create()->Add<T>(); }

struct DestroysSiblings : Component {
    std::vector<Ref<SceneObject>> Siblings;
    void OnEnabled() override {
        for (const auto& sibling : Siblings) Destroy(sibling);
    }
};

// While a scene is loaded, the last child becomes active, because it leaves its inactive parent.
void DestroySiblingsDuringLoad() {
    const auto parent = SceneObject::Create();
    // The parent must be inactive before the component is added. Otherwise OnEnabled would run
    // during Add, while the list of siblings is still empty.
    parent->SetActive(false);
    const std::vector siblings{SceneObject::Create("", parent), SceneObject::Create("", parent)};
    const auto survivor = SceneObject::Create("", parent);
    survivor->SurviveLoads();
    survivor->Add<DestroysSiblings>()->Siblings = siblings;
    // The new scene is empty, because only the change of scenes matters: it takes the survivor
    // away from its parent while the siblings are being removed.
    Scenes::Load(Scenes::Add([] {}));
}

void DriveWithNan() {
    const Demo::CarImages images = Demo::MakeCarImages();
    Exact::FieldGrid ground;
    Demo::AddGround(ground, false);
    Exact::CarPhysics car(images.World, images.Pages, ground);
    car.Apply(Demo::MakeCarSpec());
    const auto drive = [&](float steer, float throttle, float brake) {
        car.SetSteer(steer);
        car.SetThrottle(throttle);
        car.SetBrake(brake);
        for (int i = 0; i < 100; ++i) car.Tick();
    };
    constexpr float nan = std::numeric_limits<float>::quiet_NaN();
    // The car first drives normally, then gets NaN for each control in turn while the other two
    // stay valid.
    drive(0, 1, 0);
    drive(nan, 1, 0);
    drive(0, nan, 0);
    drive(0, 1, nan);
    const float before = car.Position(1);
    drive(0, 1, 0);
    // Driving forwards makes this coordinate smaller. If a NaN had got into the car's state, the
    // comparison would be false and the test would fail.
    EXPECT_LT(car.Position(1), before - 1) << "The car does not drive any more.";
}

struct WrongUse {
    const char* Name;
    void (*Do)();
    const char* Lesson;  // the exception or log line; empty if the mistake does no harm

    // Without this, GoogleTest would print the bytes of the struct instead of the name.
    friend void PrintTo(const WrongUse& use, std::ostream* out) { *out << use.Name; }
};

class WrongUseTest : public testing::TestWithParam<WrongUse> {};

// Whatever the mistake causes, an exception or lines in the log, is joined into one text and
// compared exactly. So an unexpected extra line fails the test just as a missing one does.
TEST_P(WrongUseTest, TeachesTheAuthorAndDoesNotCrash) {
    const Testing::CaughtLog log;
    std::string lesson;
    try {
        GetParam().Do();
    } catch (const Exception& error) {
        lesson = error.what();
    }
    // The mistakes in Start and Update only happen in this frame. The objects go right after it,
    // so that a component which complains in each Update does so once.
    Frame::Run(0);
    for (const auto& object : Thing::Existing<SceneObject>()) Destroy(object);
    // These frames give coroutines that were left behind the chance to run while the log is still
    // being caught.
    for (int i = 0; i < 2; ++i) Frame::Run(0);
    for (const std::string& line : log.Lines()) lesson += line;
    EXPECT_EQ(lesson, GetParam().Lesson);
}

// The last argument names the tests, and GoogleTest accepts only letters, digits and underscores
// there, so each Name must be unique and without spaces.
INSTANTIATE_TEST_SUITE_P(
    All, WrongUseTest,
    testing::Values(WrongUse{"FrameInStart", AddToNewObject<RunsFrameInStart>,
                             "RunsFrameInStart.Start: "
                             "a frame is already running; a coroutine can wait for the next one"},
                    WrongUse{"FrameInUpdate", AddToNewObject<RunsFrameInUpdate>,
                             "RunsFrameInUpdate.Update: "
                             "a frame is already running; a coroutine can wait for the next one"},
                    WrongUse{"NanForTheCar", DriveWithNan, ""},
                    WrongUse{"DestroyInConstructor", AddToNewObject<DestroysItselfInConstructor>,
                             "a component can't be destroyed in its constructor"},
                    WrongUse{"CoroutineInFailingConstructor",
                             AddToNewObject<StartsCoroutineInFailingConstructor>, "no such file"},
                    WrongUse{"CoroutineInDestructor", AddToNewObject<StartsCoroutineInDestructor>, ""},
                    WrongUse{"DestroyDuringLoad", DestroySiblingsDuringLoad, ""},
                    WrongUse{"SendNull", [] { GameClient().Send(nullptr); }, "the message to send is null"},
                    WrongUse{"SendGameNull", [] { GameClient().SendGame(nullptr); },
                             "the message to send is null"},
                    WrongUse{"StopPoolInItsTask",
                             [] {
                                 WorkerPool pool(1);
                                 // The task runs on the only worker, so Stop would have to wait
                                 // for the very task that calls it. The call to get brings the
                                 // exception from the worker to the test's thread, where it is
                                 // caught.
                                 pool.Run([&pool] { pool.Stop(); }).get();
                             },
                             "a worker pool can't be stopped by its own task"}),
    [](const auto& use) { return std::string(use.param.Name); });

}  // namespace
}  // namespace Velmora::Platform
