// A pool of threads for heavy work, and functions that start other threads.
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

    // The pool that the whole app uses. It has one thread per core, but at least two. The program stops it
    // before it ends, because tasks may use static objects, which are destroyed then.
    static WorkerPool& Shared();

    int ThreadCount() const { return _threadCount; }

    // Waits until the running tasks have ended. Tasks that have not started yet, or that are added later,
    // never run: their futures throw std::future_error (broken_promise). Throws an InvalidOperationException
    // if a task of this pool calls it. A task that destroys the pool ends the process with this exception.
    void Stop();

    // Calls task() on a thread of the pool, and returns immediately. Destroying the future neither waits for
    // the task nor cancels it.
    template <class F> auto Run(F task) -> std::future<std::invoke_result_t<F>> {
        auto packaged = std::make_shared<std::packaged_task<std::invoke_result_t<F>()>>(std::move(task));
        auto result = packaged->get_future();
        Post([packaged] { (*packaged)(); });
        return result;
    }

    // Calls work(0) to work(count - 1), in parallel, and returns when all calls have ended. The calling
    // thread does part of the work, so this function may also be called by a task of the pool. If some calls
    // throw, the first exception is thrown again at the end.
    void ForEach(int count, const std::function<void(int)>& work);

  private:
    void Post(std::function<void()> task);
    void RunTasks(const std::stop_token& stop);

    std::mutex _mutex;
    std::condition_variable_any _taskAdded;
    std::deque<std::function<void()>> _tasks;  // tasks that have not started yet
    bool _stopped = false;
    const int _threadCount;
    std::vector<std::jthread> _threads;
};

// Starts a thread and calls work(stopToken) on it. Destroying the returned object requests a stop and waits
// for the thread. Only the first 15 characters of the name are used.
std::jthread StartThread(const std::string& name, std::function<void(std::stop_token)> work);
// Whether the calling thread was started by StartThread. Such a thread may wait without delaying a frame.
bool IsBackgroundThread();

struct ThreadWork {
    const char* Prefix;  // the names of the threads are this prefix and a number
    int Threads;         // how many threads call Work at the same time
    std::function<void()> Work;
};
// Does several kinds of work at the same time, each on threads of its own, and waits until all threads have
// ended. If some of them threw exceptions, throws the first one again.
void RunOnThreads(const std::vector<ThreadWork>& works);

// Throws an IoException if a stop was requested. Call it after a wait that a stop request may have ended
// early.
void ThrowIfStopped(const std::stop_token& stop);
// Sleeps until the time has passed or a stop is requested. Returns false if a stop was requested.
bool SleepUnlessStopped(const std::stop_token& stop, std::chrono::milliseconds time);

}  // namespace Velmora
