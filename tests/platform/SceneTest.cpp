// Tests of scene objects and components: the order of callbacks in a frame, even if these throw, create or
// destroy something; coroutines, copies, positions, and loading scenes.
#include "platform/scene/SceneObject.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/Frame.h"
#include "platform/core/Time.h"
#include "platform/scene/Scene.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"

namespace Velmora::Platform {
namespace {

// The log that all witnesses share. Its order is what most tests compare, so the fixture clears it
// before each test.
std::string events;

// Notes every callback as `Name` and one letter, and then calls a function that a test has set.
struct Witness : Component {
    std::string Name;
    std::function<void(char)> Then = [](char) {};

    // The event is written before Then runs, so it is in the log even if Then throws or destroys
    // this witness.
    void Note(char what) {
        events += Name + what + ' ';
        Then(what);
    }
    void OnFirstActive() override { Note('f'); }
    void OnEnabled() override { Note('e'); }
    void OnDisabled() override { Note('d'); }
    void Start() override { Note('s'); }
    void Update() override { Note('u'); }
    void LateUpdate() override { Note('l'); }
    void OnDestroyed() override { Note('x'); }
};

struct Last : Component {
    // Puts this component's LateUpdate behind that of components with the default order, even if
    // it was added before them.
    static constexpr int LateOrder = 5000;
    void LateUpdate() override { events += "last "; }
    void DrawGui() override { events += "gui "; }
};

// Forgets to set a reference.
template <class T> struct Needs : Component {
    Ref<T> Needed;
    // Needed is still empty here, so the access throws, and the message names the missing type.
    void Update() override { Needed->Id(); }
};

struct SceneTest : testing::Test {
    SceneTest() {
        MainThread::Claim();
        events.clear();
    }
    // Some tests have destroyed their objects already, so Destroy has to accept references to
    // things that are gone. The frame finishes work that was put off until then. After it, a
    // remaining object, component or coroutine is a leak.
    ~SceneTest() override {
        for (const auto& object : _made) Destroy(object);
        Frame::Run(0);
        EXPECT_EQ(Thing::Count<SceneObject>() + Thing::Count<Component>() + Thing::Count<RunningCoroutine>(),
                  0);
    }

    Ref<SceneObject> Make(const std::string& name, const Ref<SceneObject>& parent = {}) {
        _made.push_back(SceneObject::Create(name, parent));
        return _made.back();
    }
    Ref<Witness> Watch(const Ref<SceneObject>& object, const std::string& name) {
        // OnFirstActive and OnEnabled are called inside Add, when the witness has no name yet.
        const auto witness = object->Add<Witness>();
        witness->Name = name;
        return witness;
    }
    // Returns the callbacks since the last call.
    static std::string TakeEvents() { return std::exchange(events, ""); }

    // Only objects from Make are listed. A copy or other object that a test creates directly needs
    // a listed parent, or must be gone by the end of the test.
    std::vector<Ref<SceneObject>> _made;
};

TEST_F(SceneTest, CallsCallbacksInOrder) {
    const auto car = Make("car");
    car->Add<Last>();
    const auto a = Watch(car, "a");
    EXPECT_EQ(TakeEvents(), "f e ");
    Frame::Run(0.1);
    // Start waits for the first frame after Add and comes before the first Update. LateUpdate
    // follows the updates.
    EXPECT_EQ(TakeEvents(), "as au al last gui ");

    car->SetActive(false);
    const auto wheel = Make("wheel", car);
    Watch(wheel, "b");
    Frame::Run(0.1);
    EXPECT_EQ(TakeEvents(), "ad ");  // nothing for b, because its object is inactive
    car->SetActive(true);
    // The parent comes before its child. OnFirstActive happens once per component, so a only gets
    // OnEnabled, while b, added under an inactive object, gets both now.
    EXPECT_EQ(TakeEvents(), "ae bf be ");
    a->SetEnabled(false);
    Frame::Run(0.1);
    EXPECT_EQ(TakeEvents(), "ad bs bu bl last gui ");
}

TEST_F(SceneTest, DestroyedObjectsAreGoneImmediately) {
    const auto car = Make("car");
    const auto wheel = Make("wheel", car);
    const auto a = Watch(car, "a");
    const auto b = Watch(wheel, "b");
    Frame::Run(0.1);
    TakeEvents();
    // The component destroys the whole tree in its Update, and another object in its OnDestroyed.
    const auto other = Make("other");
    // This function is part of the component that it destroys, and it is still running then. The
    // memory of the component therefore has to outlast the call.
    a->Then = [&](char what) {
        if (what == 'u') Destroy(car);
        if (what == 'x') Destroy(other);
    };
    Frame::Run(0.1);
    // Each component gets OnDisabled and then OnDestroyed, parents first. Neither a nor b gets
    // another callback in this frame, not even the pending Update of b.
    EXPECT_EQ(TakeEvents(), "au ad ax bd bx ");
    EXPECT_FALSE(car || wheel || a || b || other);
    EXPECT_THROW((void)wheel->Name.size(), GoneException);
    EXPECT_EQ(SceneObject::Find("wheel"), nullptr);
    EXPECT_EQ(Thing::Count<SceneObject>(), 0);
}

TEST_F(SceneTest, AnExceptionDoesNotStopOtherComponents) {
    Frame::Run(11);  // so that the same errors of an earlier run are too old to count
    Testing::CaughtLog log;
    const auto car = Make("car");
    const auto a = Watch(car, "a");
    Watch(car, "b");
    a->Then = [](char what) {
        if (what == 'u') throw std::runtime_error("flat tyre");
    };
    TakeEvents();
    Frame::Run(0.1);
    Frame::Run(0.1);
    // The exception of a costs it neither its own LateUpdate nor any callback of b.
    EXPECT_EQ(TakeEvents(), "as bs au bu al bl au bu al bl ");
    EXPECT_EQ(log.Take(), std::vector<std::string>{"Witness.Update: flat tyre"});
    // The repetitions come 0.1, 5.1 and 10.2 seconds after the first error and are summed up in
    // one message. The one at 10.3 seconds is no longer part of that count.
    for (const double seconds : {5.0, 5.1, 0.1}) Frame::Run(seconds);
    EXPECT_EQ(log.Take(), std::vector<std::string>{"Witness.Update: flat tyre, 3 times more"});
    Frame::Run(11);  // so long after the last error, it counts as a new one
    EXPECT_EQ(log.Take(), std::vector<std::string>{"Witness.Update: flat tyre"});
    // An int is not a std::exception and has no message, but it must not escape from the frame
    // either.
    a->Then = [](char) { throw 7; };
    Frame::Run(0.1);
    EXPECT_EQ(log.Take(), (std::vector<std::string>{"Witness.Update: unknown error",
                                                    "Witness.LateUpdate: unknown error"}));
    a->Then = [](char) {};
    // Errors of different components do not count as repetitions.
    car->Add<Needs<SceneObject>>();
    car->Add<Needs<Witness>>();
    Frame::Run(0.1);
    EXPECT_EQ(log.Take(),
              (std::vector<std::string>{
                  "Needs<Velmora::Platform::SceneObject>.Update: there is no SceneObject",
                  "Needs<Velmora::Platform::(anonymous namespace)::Witness>.Update: there is no Witness"}));
}

TEST_F(SceneTest, ListsObjectsAndComponentsInTheOrderOfTheTree) {
    const auto car = Make("car");
    const auto door = Make("door", car);
    const auto lamp = Make("lamp", car);
    const auto glass = Make("glass", door);
    for (const auto& object : {car, door, lamp, glass}) Watch(object, object->Name);
    const auto names = [&](bool inactiveToo = true) {
        std::string all;
        for (const auto& witness : car->GetAll<Witness>(inactiveToo)) all += witness->Name + ' ';
        return all;
    };
    // A parent comes before its children, and a child's whole subtree before the next sibling.
    EXPECT_EQ(names(), "car door glass lamp ");
    lamp->SetSiblingIndex(0);
    EXPECT_EQ(names(), "car lamp door glass ");
    EXPECT_EQ(car->Child(0), lamp);
    EXPECT_EQ(car->Child("door"), door);
    EXPECT_FALSE(car->Child("glass"));  // not a direct child
    EXPECT_EQ(SceneObject::Find("glass"), glass);
    door->SetActive(false);
    EXPECT_EQ(names(false), "car lamp ");
    EXPECT_FALSE(SceneObject::Find("glass"));
    // IsActive tells only the object's own flag. The inactive door still hides glass from Find and
    // from a search for active components.
    EXPECT_TRUE(glass->IsActive());
    // An index beyond the end means the last place.
    lamp->SetSiblingIndex(9);
    EXPECT_EQ(names(), "car door glass lamp ");
    // The new child goes to the end of the list. Out of the inactive door, it counts as active
    // again.
    glass->SetParent(car);
    EXPECT_EQ(names(false), "car lamp glass ");

    Watch(glass, "second");
    int count = 0;
    glass->ForEachComponent<Witness>([&](Witness&) { ++count; });
    EXPECT_EQ(count, 2);
    EXPECT_EQ(glass->Get<Witness>()->Name, "glass");
    EXPECT_FALSE(glass->Get<Last>());
}

TEST_F(SceneTest, CoroutinesPauseAndEndWithTheirComponent) {
    const auto car = Make("car");
    const auto a = Watch(car, "a");
    TakeEvents();
    auto countUp = [](int& count) -> Coroutine {
        for (;;) {
            ++count;
            co_await Seconds(0.25);
            ++count;
            co_await NextFrame();
        }
    };
    const auto finished = a->RunCoroutine([]() -> Coroutine { co_await NextFrame(); });
    // The weak pointer shows when the endless coroutine is really freed, because its parameter is
    // then the only owner of the number.
    auto held = std::make_shared<int>();
    const std::weak_ptr<int> isHeld = held;
    // The lambda is a temporary that is gone after this statement. The coroutine must not use
    // captures, but parameters are moved into its own state and live as long as it does.
    a->RunCoroutine([](std::shared_ptr<int>) -> Coroutine {
        for (;;) co_await NextFrame();
    }(std::move(held)));
    int count = 0, stopped = 0;
    a->RunCoroutine(countUp(count));
    const auto second = a->RunCoroutine(countUp(stopped));
    // A coroutine runs up to its first co_await inside RunCoroutine, without waiting for a frame.
    EXPECT_EQ(count, 1);
    Destroy(second);
    EXPECT_TRUE(finished);
    for (int i = 0; i < 3; ++i) Frame::Run(0.1);
    EXPECT_FALSE(finished);
    // The wait of 0.25 seconds is over in the third frame, at 0.3. The fourth frame then continues
    // after NextFrame and counts to 3.
    EXPECT_EQ(count, 2);
    Frame::Run(0.1);
    EXPECT_EQ(count, 3);
    a->SetEnabled(false);
    // These frames last longer than the wait, but a disabled component's coroutines stand still.
    for (int i = 0; i < 5; ++i) Frame::Run(0.1);
    EXPECT_EQ(count, 3);
    a->SetEnabled(true);
    EXPECT_FALSE(isHeld.expired());
    Destroy(a);
    for (int i = 0; i < 5; ++i) Frame::Run(0.1);
    EXPECT_TRUE(isHeld.expired());
    EXPECT_EQ(count, 3);
    EXPECT_EQ(stopped, 1);
}

TEST_F(SceneTest, ACoroutineMayRunFramesAndDestroyItsComponent) {
    const auto a = Watch(Make("car"), "a");
    int frames = 0;
    a->RunCoroutine([](Ref<Component> own, int& count) -> Coroutine {
        co_await NextFrame();
        // These frames run inside the frame that resumed the coroutine. They must not resume it
        // again while it is running, and its state must survive the destruction of its component
        // until it returns.
        for (; count < 3; ++count) Frame::Run(0.1);
        Destroy(own);
        Frame::Run(0.1);
        ++count;
    }(a, frames));
    Frame::Run(0.1);
    EXPECT_EQ(frames, 4);
}

TEST_F(SceneTest, ACoroutineContinuesOnceInEachFrame) {
    const auto a = Watch(Make("car"), "a");
    int rounds = 0;
    a->Then = [&](char what) {
        if (what != 's') return;
        // Started during a frame, the coroutine counts once immediately. If the same frame also
        // resumed it, rounds would be 2 after the first frame.
        a->RunCoroutine([&rounds]() -> Coroutine {
            for (;; co_await NextFrame()) ++rounds;
        });
    };
    for (int frame = 1; frame <= 3; ++frame) {
        Frame::Run(0.1);
        EXPECT_EQ(rounds, frame);
    }
}

TEST_F(SceneTest, CallbacksMayCreateDisableAndDestroyComponents) {
    const auto car = Make("car");
    const auto trailer = Make("trailer", car);
    const auto lamp = Make("lamp", car);
    const auto a = Watch(car, "a");
    const auto b = Watch(trailer, "b");
    Watch(lamp, "c");
    Frame::Run(0.1);
    TakeEvents();
    // A component that is created in an Update gets Start and LateUpdate in this frame, and Update from the
    // next one on.
    a->Then = [&](char what) {
        if (what != 'u') return;
        Watch(Make("dust", car), "n");
        b->SetEnabled(false);
        a->SetEnabled(false);
    };
    Frame::Run(0.1);
    // The nameless f and e belong to the new component. Although b was due after a, it is disabled
    // before its turn and gets no Update.
    EXPECT_EQ(TakeEvents(), "au f e bd ad cu ns cl nl ");
    Frame::Run(0.1);
    EXPECT_EQ(TakeEvents(), "cu nu cl nl ");

    // While the whole tree becomes active, a callback destroys a part of it.
    b->SetEnabled(true);
    car->SetActive(false);
    TakeEvents();
    b->Then = [&](char) { Destroy(trailer); };
    car->SetActive(true);
    // The destruction takes effect, but bd and bx are held back while the tree is being activated.
    // They follow in the next frame, where b gets no Update any more.
    EXPECT_EQ(TakeEvents(), "be ce ne ");
    EXPECT_TRUE(lamp->IsActiveInTree());
    Frame::Run(0);
    EXPECT_EQ(TakeEvents(), "cu nu cl nl bd bx ");
    // A component that disables itself in OnFirstActive does not get OnEnabled.
    struct DisablesItself : Component {
        void OnFirstActive() override { SetEnabled(false); }
        void OnEnabled() override { events += "on "; }
    };
    EXPECT_FALSE(car->Add<DisablesItself>()->IsOn());
    EXPECT_EQ(TakeEvents(), "");
}

struct Follower : Component {
    Ref<SceneObject> Target;
    Ref<Witness> Friend;
    // Redirect replaces a reference to something inside the copied tree by its counterpart in the
    // copy. A reference to something outside, such as road, stays as it is.
    void Retarget(const CopyMap& map) override {
        map.Redirect(Target);
        map.Redirect(Friend);
    }
};

TEST_F(SceneTest, CopiesTreesAndRedirectsReferencesInsideThem) {
    const auto car = Make("car");
    const auto wheel = Make("wheel", car);
    const auto road = Make("road");
    car->Add<Follower>()->Target = wheel;
    wheel->Add<Follower>()->Target = road;
    wheel->SetLocalPosition({1, 2, 3});
    wheel->SetLocalRotation(Quat::AngleAxis(90, Vec3::Up()));
    wheel->SetLocalScale({4, 5, 6});
    wheel->Layer = 7;
    Make("lamp", car)->SetActive(false);
    Watch(wheel, "a")->SetEnabled(false);
    car->Get<Follower>()->Friend = Watch(wheel, "b");
    Frame::Run(0.1);
    TakeEvents();
    // The copy is placed under road, so the fixture destroys it together with road.
    const auto copy = car->Copy(road);
    const auto newWheel = copy->Child("wheel");
    EXPECT_EQ(copy->Parent(), road);
    EXPECT_EQ(newWheel->Parent(), copy);
    EXPECT_EQ(copy->Get<Follower>()->Target, newWheel);
    EXPECT_EQ(copy->Get<Follower>()->Friend->Object(), newWheel);
    EXPECT_EQ(newWheel->Get<Follower>()->Target, road);
    EXPECT_NE(newWheel, wheel);
    EXPECT_EQ(newWheel->LocalPosition(), wheel->LocalPosition());
    EXPECT_EQ(newWheel->LocalRotation(), wheel->LocalRotation());
    EXPECT_EQ(newWheel->LocalScale(), wheel->LocalScale());
    EXPECT_EQ(newWheel->Layer, 7);
    EXPECT_FALSE(copy->Child("lamp")->IsActive());
    Frame::Run(0.1);
    // The copied witnesses have their names before their first callback, unlike those from Watch.
    // The copy of a is disabled and only gets OnFirstActive. Of each pair at the end, one call
    // belongs to the original.
    EXPECT_EQ(TakeEvents(), "af bf be bs bu bu bl bl ");
}

TEST_F(SceneTest, ACopyThatFailsLeavesNothingBehind) {
    struct NotCopyable : Component {
        NotCopyable() = default;
        NotCopyable(const NotCopyable&) = delete;
    };
    const auto car = Make("car");
    const auto wheel = Make("wheel", car);
    Watch(car, "a");
    // The failing component sits in a child, so the copy can fail when parts of the tree are
    // already copied. These must disappear without getting a callback in a later frame.
    wheel->Add<NotCopyable>();
    EXPECT_THROW(car->Copy({}), NotSupportedException);
    TakeEvents();
    Frame::Run(0.1);
    EXPECT_EQ(TakeEvents(), "as au al ");
    EXPECT_EQ(Thing::Count<Witness>(), 1);
}

TEST_F(SceneTest, ADestroyedObjectCannotBeAParent) {
    const auto car = Make("car");
    const auto lamp = Make("lamp");
    Destroy(car);
    // An empty parent means the top level, but a destroyed one is an error. Otherwise the new
    // object would silently end up at the top level.
    EXPECT_THROW(SceneObject::Create("wheel", car), GoneException);
    EXPECT_THROW(lamp->SetParent(car), GoneException);
    EXPECT_THROW(lamp->Copy(car), GoneException);
    EXPECT_EQ(Thing::Count<SceneObject>(), 1);
}

TEST_F(SceneTest, ADestroyedObjectRefusesChangesUntilItIsReleased) {
    // Plain references avoid the check that a Ref makes on access. The memory is valid until a
    // later frame releases it, so the methods themselves have to refuse.
    SceneObject& lamp = *Make("lamp");
    Component& witness = *lamp.Add<Witness>();
    Destroy(&lamp);
    EXPECT_THROW(witness.SetEnabled(false), GoneException);
    EXPECT_THROW(lamp.Add<Witness>(), GoneException);
}

TEST_F(SceneTest, AConstructorThatFailsLeavesNothingBehind) {
    struct Fails : Component {
        Fails() {
            // The coroutine belongs to a component that never gets finished, so it has to go too.
            // The fixture's destructor counts the coroutines that are left.
            RunCoroutine([]() -> Coroutine {
                for (;;) co_await NextFrame();
            });
            Destroy(this);  // not possible yet
        }
    };
    const auto car = Make("car");
    EXPECT_THROW(car->Add<Fails>(), InvalidOperationException);
    Frame::Run(0.1);
    EXPECT_EQ(Thing::Count<Component>(), 0);
}

TEST_F(SceneTest, ConvertsBetweenLocalAndWorldSpace) {
    const auto car = Make("car");
    const auto wheel = Make("wheel", car);
    car->SetLocalPosition({10, 0, 0});
    car->SetLocalRotation(Quat::AngleAxis(90, Vec3::Up()));
    car->SetLocalScale({2, 2, 2});
    wheel->SetLocalPosition({0, 0, 1});
    auto expectNear = [](const Vec3& a, const Vec3& b) {
        EXPECT_LT(Length(a - b), 1e-5f) << a.X << ' ' << a.Y << ' ' << a.Z;
    };
    // The offset of 1 along z is doubled by the car's scale, turned towards x and added to 10.
    expectNear(wheel->Position(), {12, 0, 0});  // the car's z axis points to x
    expectNear(wheel->Forward(), {1, 0, 0});
    expectNear(wheel->PointToLocal(wheel->PointToWorld({1, 2, 3})), {1, 2, 3});
    // A vector is scaled by the parent and has length 2 here, whereas a direction is only rotated.
    expectNear(wheel->VectorToWorld({0, 0, 1}), {2, 0, 0});
    expectNear(wheel->DirectionToWorld({0, 0, 1}), {1, 0, 0});
    expectNear(wheel->DirectionToLocal({1, 0, 0}), {0, 0, 1});
    wheel->SetLocalScale({1, -1, 3});
    expectNear(wheel->WorldScale(), {2, -2, 6});
    // This sets the rotation in the world, so wheel no longer shares the turn of its parent.
    wheel->SetRotation({});
    expectNear(wheel->Right(), {1, 0, 0});
    expectNear(car->Right(), {0, 0, -1});
    wheel->SetLocalScale(Vec3::One());
    car->SetLocalRotation({});
    // Changes to the car must show in the world position of the wheel, even after that position
    // has been read before.
    expectNear(wheel->Position(), {10, 0, 2});
    car->SetLocalScale({1, 1, 5});
    expectNear(wheel->Position(), {10, 0, 5});
    car->SetLocalRotation(Quat::AngleAxis(90, Vec3::Up()));
    car->SetLocalScale({2, 2, 2});
    // Relative to the car this is (0, 4, 0), and its scale of 2 halves that to (0, 2, 0).
    wheel->SetPosition({10, 4, 0});
    expectNear(wheel->LocalPosition(), {0, 2, 0});
    expectNear(wheel->Position(), {10, 4, 0});
    wheel->SetParent({});
    // A change of parent keeps the local position, so the place in the world jumps.
    expectNear(wheel->Position(), {0, 2, 0});
    EXPECT_THROW(car->SetParent(car), InvalidOperationException);
    expectNear(Quat::LookRotation({0, 0, -1}) * Vec3::Forward(), {0, 0, -1});
    expectNear(Quat::FromTo({1, 0, 0}, {0, 1, 0}) * Vec3::Right(), {0, 1, 0});
    // The cross product of opposite directions is zero and gives no axis, so a perpendicular one
    // has to be found in another way.
    for (const Vec3& direction : {Vec3{1, 0, 0}, Vec3{0, 0, 1}, Vec3{0.6f, 0.8f, 0}})
        expectNear(Quat::FromTo(direction, -direction) * direction, -direction);
}

TEST_F(SceneTest, OnFirstActiveMayWaitUntilItsObjectIsReleased) {
    struct Waits : Component {
        void OnFirstActive() override {
            Destroy(Object());
            // The frame releases the component while Add, Copy or SetActive is still at work on
            // it. These must not touch it afterwards, and the first two return an empty reference.
            Frame::Run(0.1);
        }
    };
    EXPECT_FALSE(Make("car")->Add<Waits>());
    const auto garage = Make("garage");
    garage->SetActive(false);
    const auto car = Make("car", garage);
    // The inactive garage delays the callback, so the component is still there. The copy in the
    // next check is made at the top level, where it becomes active and destroys itself
    // immediately.
    EXPECT_TRUE(car->Add<Waits>());
    EXPECT_FALSE(car->Copy({}));
    garage->SetActive(true);
    EXPECT_FALSE(car);
}

// Without a correction, the rounding errors of many rotations also change the size.
TEST_F(SceneTest, RotatingAnObjectForHoursKeepsItsSize) {
    const auto wheel = Make("wheel");
    // Even a relative error of 1e-8 per step would add up to 0.01 over a million steps, ten times
    // what the check below allows.
    for (int frame = 0; frame < 1'000'000; ++frame)
        wheel->Rotate(Quat::AngleAxis(40 + 0.01f * static_cast<float>(frame % 7), Vec3::Right()));
    EXPECT_NEAR(Length(wheel->PointToWorld(Vec3::Up())), 1, 0.001f);
}

TEST_F(SceneTest, LoadingASceneKeepsObjectsThatSurviveLoads) {
    const auto old = Make("old");
    Watch(old, "a");
    const auto kept = Make("kept", Make("middle", old));
    Watch(kept, "b");
    // The object is two levels below old, and must survive although both of its ancestors are
    // destroyed.
    kept->SurviveLoads();
    const int number = Scenes::Add([this] { Watch(Make("new"), "c"); });
    Frame::Run(0.1);
    TakeEvents();
    // Load only notes the request. The old scene still completes its updates in the next frame
    // before it is replaced.
    Scenes::Load(number);
    EXPECT_TRUE(old);
    Frame::Run(0.1);
    EXPECT_EQ(TakeEvents(), "au bu al bl ad ax f e ");  // The old scene ends before the new one begins.
    EXPECT_FALSE(old);
    EXPECT_TRUE(kept);
    EXPECT_TRUE(SceneObject::Find("new"));
    EXPECT_EQ(Scenes::Active(), number);
    EXPECT_THROW(Scenes::Load(number + 1), IndexException);
}

TEST_F(SceneTest, TheEndOfTheAppDestroysEverything) {
    const auto kept = Make("kept");
    kept->SurviveLoads();
    Watch(kept, "a")->Then = [this](char what) {
        if (what == 'x') Watch(Make("late"), "b");
    };
    TakeEvents();
    Scene::Get().DestroyAll();
    // SurviveLoads does not protect from DestroyAll, and the object created during the last
    // callback of a is destroyed as well.
    EXPECT_EQ(TakeEvents(), "ad ax f e bd bx ");
    EXPECT_EQ(Thing::Count<SceneObject>(), 0);
}

// Destroys another object when it is released itself, as the city does with its tiles.
struct Owner : Component {
    // Owned may already be gone at this point, or be the very object whose component is being
    // released. Destroy has to cope with both, even while the process is ending.
    ~Owner() override { Destroy(Owned); }
    Ref<SceneObject> Owned;
};

TEST_F(SceneTest, ComponentsMayDestroyObjectsAtTheEndOfTheProcess) {
    // The call of std::exit would end the whole test run, so it needs a process of its own.
    Testing::InFreshProcess([] {
        const auto owner = SceneObject::Create("owner")->Add<Owner>();
        owner->Owned = SceneObject::Create("owned", owner->Object());
        const auto ownerOfItself = SceneObject::Create("owner of itself")->Add<Owner>();
        ownerOfItself->Owned = ownerOfItself->Object();
        // Two objects wait for their release, so that the C library notices a third one in freed memory.
        for (const char* name : {"first", "second"}) Destroy(SceneObject::Create(name));
        std::exit(0);
    });
}

TEST_F(SceneTest, OnlyTheMainThreadMayUseTheScene) {
    const auto car = Make("car");
    bool ran = false;
    std::thread([&] {
        const std::function<void()> uses[] = {
            [&] { car->SetActive(false); },   [&] { Destroy(car); },   [] { SceneObject::Create("other"); },
            [] { SceneObject::Find("car"); }, [] { Scenes::Load(0); }, [] { Frame::Run(0); },
        };
        for (const auto& use : uses) EXPECT_THROW(use(), WrongThreadException);
        EXPECT_TRUE(car) << "Any thread may check whether a thing exists.";
        // Post is the way for another thread to reach the scene: the function waits for the next
        // frame on the main thread. It also shows that the refused SetActive changed nothing.
        Frame::Post([&] { ran = car->IsActive(); });
    }).join();
    // After join, the posting thread has ended, so ran can be read without a race. It is still
    // false because no frame has run yet.
    EXPECT_FALSE(ran);
    Frame::Run(0.1);
    EXPECT_TRUE(ran);
}

}  // namespace
}  // namespace Velmora::Platform
