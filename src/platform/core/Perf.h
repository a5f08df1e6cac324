// Where the game's time goes: totals of a few kinds of work, and samples of single components for whoever has
// installed the hooks. What the frame itself measures, stage by stage, stands in Profiler. For the main
// thread.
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
    // ---- Milliseconds of this frame by kind

    enum : int { Phys, Ticks, Stream, Fx, Cam, Load, Ui, Npc, Count };
    static void Add(int what, double ms);
    static std::array<double, Count> Now, Last;  // this frame's, and the last one's with any
    static double T();                           // on a clock that runs through the frame

    // Adds the time until its end.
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

    // ---- Named samples. Without hooks they cost next to nothing

    static std::function<int(const std::string& name)> NamedId;
    static std::function<void(int id, double ms, std::int64_t heapBytes)> NamedAdd;

    struct NMark {
        double T = 0;
        std::int64_t Heap = 0;
    };
    static NMark NBegin();
    // The id stays with the caller: -1 until the name has one.
    static void NEnd(int& id, std::string_view name, const NMark& mark);

    // A component's step, from here to the end of the block:
    //     static int id = -1;
    //     const Perf::Sample sample(id, "SkyDome", Profiler::LateSuffix);
    class Sample {
      public:
        Sample(int& id, std::string_view component, std::string_view step)
            : _id(id), _component(component), _step(step), _mark(NBegin()) {}
        ~Sample() noexcept(false);  // passes on what a hook throws, unless another error is on its way
        Sample(const Sample&) = delete;
        Sample& operator=(const Sample&) = delete;

      private:
        int& _id;
        std::string_view _component, _step;
        int _errors = std::uncaught_exceptions();
        NMark _mark;
    };

    // ---- Texts for developers

    static void CountFrame();  // once a frame
    static std::string LastText();
    static std::string MemoryText(float seconds);  // since the last call
    static std::string Engine();                   // stages of more than 2 ms; the first call starts to look
};

}  // namespace Velmora::World
