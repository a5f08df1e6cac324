#include "base/WorkerPool.h"

#include <pthread.h>
#include <sys/resource.h>
#ifdef __APPLE__
#include <pthread/qos.h>
#endif

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>

#include "base/Errors.h"
#include "base/Forever.h"

namespace Velmora {

// Lowers the priority of the calling thread. If it shares a core with the main thread, it gets about a third
// of that thread's processor time.
static void LowerPriority() {
#ifdef __APPLE__
    pthread_set_qos_class_self_np(QOS_CLASS_UTILITY, 0);
#else
    setpriority(PRIO_PROCESS, 0, 5);  // Linux applies this to the calling thread only
#endif
}

WorkerPool::WorkerPool(unsigned threads) : _threadCount(static_cast<int>(threads)) {
    for (unsigned i = 0; i < threads; ++i)
        _threads.push_back(StartThread("Worker", [this](const std::stop_token& stop) {
            LowerPriority();
            RunTasks(stop);
        }));
}

void WorkerPool::Stop() {
    if (std::ranges::find(_threads, std::this_thread::get_id(), &std::jthread::get_id) != _threads.end())
        throw InvalidOperationException("a worker pool can't be stopped by its own task");
    // Destroyed after the lock is released, because destructors of the tasks' captures may use this pool.
    std::deque<std::function<void()>> dropped;
    {
        std::scoped_lock lock(_mutex);
        _stopped = true;
        dropped.swap(_tasks);
    }
    for (std::jthread& thread : _threads) thread.request_stop();
    _threads.clear();
}

WorkerPool& WorkerPool::Shared() {
    static WorkerPool& pool = Forever<WorkerPool>(std::max(2u, std::thread::hardware_concurrency()));
    static const struct StopAtExit {
        ~StopAtExit() { pool.Stop(); }
    } stopAtExit;
    return pool;
}

void WorkerPool::Post(std::function<void()> task) {
    {
        std::scoped_lock lock(_mutex);
        if (_stopped) return;
        _tasks.push_back(std::move(task));
    }
    _taskAdded.notify_one();
}

void WorkerPool::RunTasks(const std::stop_token& stop) {
    std::unique_lock lock(_mutex);
    while (_taskAdded.wait(lock, stop, [this] { return !_tasks.empty(); })) {
        auto task = std::move(_tasks.front());
        _tasks.pop_front();
        lock.unlock();
        task();
        task = nullptr;  // destroys the task's captures while the pool is not locked
        lock.lock();
    }
}

void WorkerPool::ForEach(int count, const std::function<void(int)>& work) {
    struct Progress {
        std::atomic<int> NextIndex = 0;
        std::atomic<int> UnfinishedCalls;
        std::mutex Mutex;  // guards FirstError
        std::exception_ptr FirstError;
    };
    auto progress = std::make_shared<Progress>();
    progress->UnfinishedCalls = count;
    // A pool thread may start this after ForEach has returned, when `work` may not exist any more. By then,
    // no index is left, so it does not call `work`.
    auto doWork = [progress, count, &work] {
        for (int i; (i = progress->NextIndex++) < count;) {
            try {
                work(i);
            } catch (...) {
                const std::scoped_lock lock(progress->Mutex);
                if (!progress->FirstError) progress->FirstError = std::current_exception();
            }
            if (--progress->UnfinishedCalls == 0) progress->UnfinishedCalls.notify_all();
        }
    };
    for (int i = 0; i < std::min(count - 1, _threadCount); ++i) Post(doWork);
    doWork();
    for (int unfinished; (unfinished = progress->UnfinishedCalls) > 0;)
        progress->UnfinishedCalls.wait(unfinished);
    if (progress->FirstError) std::rethrow_exception(progress->FirstError);
}

static thread_local bool isBackgroundThread = false;

bool IsBackgroundThread() { return isBackgroundThread; }

std::jthread StartThread(const std::string& name, std::function<void(std::stop_token)> work) {
    return std::jthread([name = name.substr(0, 15), work = std::move(work)](std::stop_token stop) {
        isBackgroundThread = true;
#ifdef __APPLE__
        pthread_setname_np(name.c_str());
#else
        pthread_setname_np(pthread_self(), name.c_str());
#endif
        work(std::move(stop));
    });
}

void RunOnThreads(const std::vector<ThreadWork>& works) {
    std::mutex mutex;  // guards firstError
    std::exception_ptr firstError;
    {
        std::vector<std::jthread> threads;
        for (const auto& [prefix, count, work] : works)
            for (int i = 0; i < count; ++i)
                threads.push_back(StartThread(prefix + std::to_string(i), [&](const std::stop_token&) {
                    try {
                        work();
                    } catch (...) {
                        const std::scoped_lock lock(mutex);
                        if (!firstError) firstError = std::current_exception();
                    }
                }));
    }
    if (firstError) std::rethrow_exception(firstError);
}

void ThrowIfStopped(const std::stop_token& stop) {
    if (stop.stop_requested()) throw IoException("stopped");
}

bool SleepUnlessStopped(const std::stop_token& stop, std::chrono::milliseconds time) {
    std::mutex mutex;
    std::condition_variable_any neverNotified;
    std::unique_lock lock(mutex);
    neverNotified.wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

}  // namespace Velmora
