/*
 * Remembers which thread is the main one, and gives each thing an id and a record of whether it
 * exists.
 */
#include "platform/Thing.h"

#include <thread>

namespace Velmora::Platform {

namespace {

std::atomic<std::thread::id> mainThread;

}  // namespace

void MainThread::Claim() { mainThread = std::this_thread::get_id(); }

bool MainThread::IsThis() {
    const auto known = mainThread.load(std::memory_order_relaxed);
    // A default id means that no thread has claimed the role yet.
    if (known != std::thread::id()) return known == std::this_thread::get_id();
    Claim();
    return true;
}

void MainThread::Fail() { throw WrongThreadException("only the main thread may do this"); }

Thing::Thing() {
    static std::atomic<std::uint64_t> lastId = 0;
    // The first id is 1, so 0 can stand for no thing in Ref::Id.
    _life = std::make_shared<Life>(++lastId);
}

Thing::~Thing() { _life->Exists = false; }

}  // namespace Velmora::Platform
