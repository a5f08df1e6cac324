// Measures where the time of a frame goes. It adds up the time of eight kinds of work. It also measures
// single components, and passes the results to hooks that the game logic installs. (Profiler measures the
// stages of the frame itself.) Main thread only.
#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <functional>
#include <string>
#include <string_view>

#include "platform/core/Profiler.h"

namespace Velmora::World {

class Perf {
  public:
    // ---- Time for each kind of work. The client adds to Stream (tiles of the city), Load (cars and effects)
    // and Npc (people). The others are for the game logic. LastText calls Cam "main".

    enum : int { Phys, Ticks, Stream, Fx, Cam, Load, Ui, Npc, Count };
    static void Add(int what, double ms);  // ignores unknown kinds
    // Milliseconds for each kind of work: of the current frame, and of the frame before it. Frames in which
    // nothing was added do not count.
    static std::array<double, Count> Now, Last;
    // Milliseconds since the first call. Unlike Time::Real, this clock also runs during Frame::Run(seconds).
    static double T();

    // Measures the time from its construction to its destruction, and adds it to one kind of work:
    // `const Perf::Span span(Perf::Fx);`
    class Span {
      public:
        explicit Span(int what) : _what(what), _start(T()) {}
        ~Span() { Add(_what, T() - _start); }
        Span(const Span&) = delete;
        Span& operator=(const Span&) = delete;

      private:
        int _what;
        double _start;
    };

    // ---- Named samples. They cost next to nothing until the game logic installs both hooks.

    // Hook: returns the id for the name of a sample, such as "SkyDome.Late".
    static std::function<int(const std::string& name)> NamedId;
    // Hook: receives the duration of a sample and the number of bytes by which the heap has grown.
    static std::function<void(int id, double ms, std::int64_t heapBytes)> NamedAdd;

    // The start of a sample: T() and the bytes in use on the heap. Zeros if there is no hook.
    struct NMark {
        double T = 0;
        std::int64_t Heap = 0;
    };
    static NMark NBegin();
    // Reports a sample. The caller keeps the id in a static variable, at first -1, so that the name is looked
    // up only once.
    static void NEnd(int& id, std::string_view name, const NMark& mark);

    // Measures a component's work until the end of the block:
    //     static int id = -1;
    //     const Perf::Sample sample(id, "SkyDome", Profiler::LateSuffix);
    class Sample {
      public:
        Sample(int& id, std::string_view component, std::string_view step)
            : _id(id), _component(component), _step(step), _mark(NBegin()) {}
        // Throws what a hook throws, unless another exception has ended the block.
        ~Sample() noexcept(false);
        Sample(const Sample&) = delete;
        Sample& operator=(const Sample&) = delete;

      private:
        int& _id;
        std::string_view _component, _step;
        int _exceptionsAtStart = std::uncaught_exceptions();
        NMark _mark;
    };

    // ---- Texts for developers

    // Notes how much the heap has grown. Call it once in each frame.
    static void CountFrame();
    // The times in Last, such as " phys=0 ticks=0 stream=2.5 ...".
    static std::string LastText();
    // How fast the heap has grown since the last call. `seconds` is the time since then.
    static std::string MemoryText(float seconds);
    // The stages of the last frame that took more than 2 ms, except Release, such as " Updates=3". The first
    // call returns "".
    static std::string Engine();
};

}  // namespace Velmora::World
