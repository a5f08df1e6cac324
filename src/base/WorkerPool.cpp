#include "base/WorkerPool.h"

#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>

#include "base/Errors.h"
#include "base/Forever.h"

namespace Velmora {

// Gives this thread a third of the processor time that the frame's thread gets where they share a core.
static void YieldToOthers() {
#ifdef __APPLE__
    pthread_set_qos_class_self_np(QOS_CLASS_UTILITY, 0);
#else
    setpriority(PRIO_PROCESS, 0, 5);  // of the thread alone, against the letter of POSIX
#endif
}

WorkerPool::WorkerPool(unsigned threads) : _helpers(static_cast<int>(threads)) {
    for (unsigned i = 0; i < threads; ++i)
        _threads.push_back(StartThread("Worker", [this](const std::stop_token& stop) {
            YieldToOthers();
            Work(stop);
        }));
}

void WorkerPool::Stop() {
    std::deque<std::function<void()>> dropped;  // goes after the lock, with what it holds
    {
        std::scoped_lock lock(_gate);
        _stopped = true;
        dropped.swap(_waiting);
    }
    for (std::jthread& thread : _threads) thread.request_stop();
    _threads.clear();
}

WorkerPool& WorkerPool::Shared() {
    static WorkerPool& pool = Forever<WorkerPool>(std::max(2u, std::thread::hardware_concurrency()));
    static const struct End {
        ~End() { pool.Stop(); }
    } end;
    return pool;
}

void WorkerPool::Post(std::function<void()> work) {
    {
        std::scoped_lock lock(_gate);
        if (_stopped) return;
        _waiting.push_back(std::move(work));
    }
    _more.notify_one();
}

void WorkerPool::Work(const std::stop_token& stop) {
    std::unique_lock lock(_gate);
    while (_more.wait(lock, stop, [this] { return !_waiting.empty(); })) {
        auto work = std::move(_waiting.front());
        _waiting.pop_front();
        lock.unlock();
        work();
        work = nullptr;  // what it holds goes outside the lock
        lock.lock();
    }
}

void WorkerPool::ForEach(int count, const std::function<void(int)>& work) {
    struct Round {
        std::atomic<int> Next = 0;
        std::atomic<int> Left;
        std::mutex Gate;
        std::exception_ptr Error;
    };
    auto round = std::make_shared<Round>();
    round->Left = count;
    // A helper that comes late finds no number left and never touches `work`, which is the caller's.
    auto take = [round, count, &work] {
        for (int i; (i = round->Next++) < count;) {
            try {
                work(i);
            } catch (...) {
                std::scoped_lock lock(round->Gate);
                if (!round->Error) round->Error = std::current_exception();
            }
            if (--round->Left == 0) round->Left.notify_all();
        }
    };
    for (int i = 0; i < std::min(count - 1, _helpers); ++i) Post(take);
    take();
    for (int left; (left = round->Left) > 0;) round->Left.wait(left);
    if (round->Error) std::rethrow_exception(round->Error);
}

static thread_local bool isBesideFrames = false;

bool IsBesideFrames() { return isBesideFrames; }

std::jthread StartThread(const std::string& name, std::function<void(std::stop_token)> work) {
    return std::jthread([name = name.substr(0, 15), work = std::move(work)](std::stop_token stop) {
        isBesideFrames = true;
        pthread_setname_np(pthread_self(), name.c_str());
        work(std::move(stop));
    });
}

void RunOnThreads(const std::vector<ThreadWork>& works) {
    std::mutex gate;
    std::exception_ptr first;
    {
        std::vector<std::jthread> threads;
        for (const auto& [prefix, count, work] : works)
            for (int i = 0; i < count; ++i)
                threads.push_back(StartThread(prefix + std::to_string(i), [&](const std::stop_token&) {
                    try {
                        work();
                    } catch (...) {
                        std::scoped_lock lock(gate);
                        if (!first) first = std::current_exception();
                    }
                }));
    }
    if (first) std::rethrow_exception(first);
}

void ThrowIfStopped(const std::stop_token& stop) {
    if (stop.stop_requested()) throw IoException("stopped");
}

bool SleepUnlessStopped(const std::stop_token& stop, std::chrono::milliseconds time) {
    std::mutex gate;
    std::condition_variable_any wake;
    std::unique_lock lock(gate);
    wake.wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

}  // namespace Velmora
