#include "driver/shadercache/command_queue.h"

#include "platform/played/clock.h"
#include "platform/process.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <stdexcept>
#include <vector>

namespace {

std::atomic<bool> areThreadsRefused = false;

}  // namespace

// Comes before the system's own.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*start)(void*),
                              void* argument) noexcept {
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return areThreadsRefused ? EAGAIN : create(thread, attributes, start, argument);
}

namespace {

using namespace std::chrono_literals;
using ShaderCache::CommandQueue;

class CacheCommands : public testing::Test {
protected:
    CacheCommands() { platform::FreezeClock(); }
    ~CacheCommands() override { platform::ReleaseClock(); }

    std::unique_ptr<CommandQueue> queue = std::make_unique<CommandQueue>();
};

TEST_F(CacheCommands, AFullQueueAndAFailingCommandAnswerFalse) {
    std::promise<void> gate;
    auto first = queue->Add([open = gate.get_future().share()] { return open.wait(), true; });
    auto failing = queue->Add([]() -> bool { throw std::runtime_error("no"); });
    std::future<bool> last;
    for (size_t added = 2; added < CommandQueue::kCapacity; ++added) last = queue->Add([] { return true; });
    EXPECT_FALSE(queue->Add([] { return true; }).get());
    gate.set_value();
    EXPECT_TRUE(first.get() && last.get());
    EXPECT_FALSE(failing.get());
}

TEST_F(CacheCommands, TheThreadEndsWhenIdleAndComesBack) {
    uint32_t thread = 0;
    const auto run = [&] { return queue->Add([&] { return thread = platform::ThreadId(), true; }).get(); };
    ASSERT_TRUE(run());
    const uint32_t first = thread;
    while (thread == first) {
        platform::AdvanceClock(CommandQueue::kIdleTime);
        std::this_thread::sleep_for(2ms);
        ASSERT_TRUE(run());
    }
}

TEST_F(CacheCommands, NothingStaysWhereThereIsNoThreadForIt) {
    bool hasRun = false;
    areThreadsRefused = true;
    EXPECT_THROW(queue->Add([&] { return hasRun = true; }), std::system_error);
    areThreadsRefused = false;
    EXPECT_TRUE(queue->Add([] { return true; }).get());
    EXPECT_FALSE(hasRun);
}

TEST_F(CacheCommands, ShutdownTakesItsTimeAndNoMore) {
    std::vector<std::future<bool>> results;
    while (results.size() < 1000) {
        results.push_back(queue->Add([] {
            std::this_thread::sleep_for(1ms);
            platform::AdvanceClock(500ms);
            return true;
        }));
    }
    queue.reset();
    EXPECT_TRUE(results.front().get());
    EXPECT_FALSE(results.back().get());
}

}  // namespace
