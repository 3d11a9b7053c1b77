#include "driver/shadercache/command_queue.h"

#include "platform/played/clock.h"
#include "platform/process.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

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
