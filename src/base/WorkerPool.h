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
    // Ends what runs and drops what still waits; its futures then report a broken promise.
    ~WorkerPool();
    WorkerPool(const WorkerPool&) = delete;
    WorkerPool& operator=(const WorkerPool&) = delete;

    // The process's own pool, one thread a core.
    static WorkerPool& Shared();

    void Post(std::function<void()> work);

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
    void Work(const std::stop_token& stop);

    std::mutex _gate;
    std::condition_variable_any _more;
    std::deque<std::function<void()>> _waiting;
    std::vector<std::jthread> _threads;  // last: joined before the rest goes
};

// A thread that ends when its handle does: it is asked to stop, and joined.
std::jthread StartThread(const std::string& name, std::function<void(std::stop_token)> work);

// Sleeps, but not past a stop; false when stopped.
bool SleepUnlessStopped(const std::stop_token& stop, std::chrono::milliseconds time);

}  // namespace Velmora
