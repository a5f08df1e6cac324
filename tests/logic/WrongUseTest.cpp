// Uses the libraries in wrong ways, as an author of a game logic may do in a hurry. The author must learn
// what is wrong, and the game must go on.
#include <gtest/gtest.h>

#include "platform/Frame.h"
#include "platform/scene/SceneObject.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::Platform {
namespace {

struct RunsFrameInStart : Component {
    void Start() override { Frame::Run(0); }
};
struct RunsFrameInUpdate : Component {
    void Update() override { Frame::Run(); }
};
template <class T> void AddToNewObject() { SceneObject::Create()->Add<T>(); }

struct WrongUse {
    const char* Name;
    void (*Do)();
    const char* Lesson;  // the exception or log line; empty if the mistake does no harm

    friend void PrintTo(const WrongUse& use, std::ostream* out) { *out << use.Name; }
};

class WrongUseTest : public testing::TestWithParam<WrongUse> {};

TEST_P(WrongUseTest, TeachesTheAuthorAndDoesNotCrash) {
    const Testing::CaughtLog log;
    std::string lesson;
    try {
        GetParam().Do();
    } catch (const Exception& error) {
        lesson = error.what();
    }
    Frame::Run(0);
    for (const auto& object : Thing::Existing<SceneObject>()) Destroy(object);
    for (int i = 0; i < 2; ++i) Frame::Run(0);
    for (const std::string& line : log.Lines()) lesson += line;
    EXPECT_EQ(lesson, GetParam().Lesson);
}

INSTANTIATE_TEST_SUITE_P(
    All, WrongUseTest,
    testing::Values(WrongUse{"FrameInStart", AddToNewObject<RunsFrameInStart>,
                             "Start: a frame is already running; a coroutine can wait for the next one"},
                    WrongUse{"FrameInUpdate", AddToNewObject<RunsFrameInUpdate>,
                             "Update: a frame is already running; a coroutine can wait for the next one"}),
    [](const auto& use) { return std::string(use.param.Name); });

}  // namespace
}  // namespace Velmora::Platform
