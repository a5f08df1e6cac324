// Threads that heavy work runs on, and threads with a name and an end.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <type_traits>
#include <vector>

namespace Velmora {

class WorkerPool {
  public:
    explicit WorkerPool(unsigned threads);
    ~WorkerPool() { Stop(); }
    WorkerPool(const WorkerPool&) = delete;
    WorkerPool& operator=(const WorkerPool&) = delete;

    // The process's own pool, one thread a core, which leaves the frame its time. Whoever ends the program
    // stops it, since static objects that the work uses may go before the threads do.
    static WorkerPool& Shared();

    // Returns when what runs has ended. What waits or comes later is dropped; its futures report a broken
    // promise.
    void Stop();

    // Dropping the future neither waits nor cancels.
    template <class F> auto Run(F work) -> std::future<std::invoke_result_t<F>> {
        auto task = std::make_shared<std::packaged_task<std::invoke_result_t<F>()>>(std::move(work));
        auto result = task->get_future();
        Post([task] { (*task)(); });
        return result;
    }

    // Calls work(0) to work(count - 1) side by side and returns when all are done. The caller takes part, so
    // it may itself be a worker. The first error is thrown once the others have ended.
    void ForEach(int count, const std::function<void(int)>& work);

  private:
    void Post(std::function<void()> work);
    void Work(const std::stop_token& stop);

    std::mutex _gate;
    std::condition_variable_any _more;
    std::deque<std::function<void()>> _waiting;
    bool _stopped = false;
    const int _helpers;  // as many as there are threads
    std::vector<std::jthread> _threads;
};

// A thread that ends when its handle does: it is asked to stop, and joined.
std::jthread StartThread(const std::string& name, std::function<void(std::stop_token)> work);
// Whether this thread was started so, and holds up no frame when it waits.
bool IsBesideFrames();

// Runs works side by side, each on so many threads that are named by the prefix and their number, and waits
// for all. Throws the first error.
struct ThreadWork {
    const char* Prefix;
    int Threads;
    std::function<void()> Work;
};
void RunOnThreads(const std::vector<ThreadWork>& works);

// For whoever goes on after a wait that a stop may have ended.
void ThrowIfStopped(const std::stop_token& stop);
// Sleeps, but not past a stop; false when stopped.
bool SleepUnlessStopped(const std::stop_token& stop, std::chrono::milliseconds time);

}  // namespace Velmora
