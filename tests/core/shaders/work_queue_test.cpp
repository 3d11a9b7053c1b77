// Which job a free thread gets.
#include "tests/core/core_test.h"
#include "tests/shaders.h"

#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/shader_object.h"

#include <algorithm>
#include <thread>

using testing::ElementsAre;

namespace CORE {
namespace {

// A job that does nothing, since the queue only orders jobs. It is told apart by its address.
struct NamedJob final : CompileJob {
    bool LookUp() override { return false; }
    HRESULT Compile(Device&) override { return S_OK; }
};

// Jobs by their numbers, in the order in which they come out.
std::vector<ptrdiff_t> OrderOf(WorkQueue::Order order, const std::vector<uint32_t>& priorities) {
    // Made at full size at once: the queue refers to the jobs where they lie, and their numbers
    // are computed from their addresses.
    std::vector<NamedJob> jobs(priorities.size());
    WorkQueue queue(order);
    for (size_t i = 0; i < jobs.size(); ++i) queue.Push(jobs[i], priorities[i]);
    // Job 1 is taken out of the middle and can't be taken out twice. The priorities need at least
    // two entries for this.
    EXPECT_TRUE(queue.Remove(jobs[1]));
    EXPECT_FALSE(queue.Remove(jobs[1]));
    std::vector<ptrdiff_t> result;
    while (CompileJob* job = queue.Pop()) result.push_back(static_cast<NamedJob*>(job) - jobs.data());
    return result;
}

TEST(SUITE(WorkQueue), TheMostUrgentComeFirstAndEqualOnesAsTheyCame) {
    const std::vector<uint32_t> priorities = {1, 7, 2, 0, 5, WorkQueue::kFront, 5, WorkQueue::kFront};
    // Of the two at kFront the later one, 7, comes first. The equal fives, 4 and 6, keep their
    // order.
    EXPECT_THAT(OrderOf(WorkQueue::Order::ByPriority, priorities), ElementsAre(7, 5, 4, 6, 2, 0, 3));
    // Between the front and the rest, 2, 4 and 6 come as they were pushed although 2 is less
    // urgent. Priorities 1 and 0 are left for the end.
    EXPECT_THAT(OrderOf(WorkQueue::Order::TwoClasses, priorities), ElementsAre(7, 5, 2, 4, 6, 0, 3));
}

TEST(SUITE(CompilePriorities), EarlierBatchesComeLast) {
    constexpr uint32_t kFirst = WorkQueue::kFront;
    CompilePriorities priorities;
    const auto three = [&] { return std::vector{priorities.Next(), priorities.Next(), priorities.Next()}; };
    EXPECT_THAT(three(), ElementsAre(kFirst, kFirst, kFirst));
    priorities.Roll();
    priorities.Roll();  // an empty batch changes nothing
    // After a batch of three the values fall one by one, and stop three below the first.
    EXPECT_THAT(three(), ElementsAre(kFirst, kFirst - 1, kFirst - 2));
    EXPECT_EQ(priorities.Next(), kFirst - 3);
    EXPECT_EQ(priorities.Next(), kFirst - 3);
    priorities.Roll();
    // Eight requests came before this batch, 3 and 5, and its ninth value is eight below the
    // first. The comma operator makes all nine calls and keeps the last three values.
    EXPECT_EQ((three(), three(), three()).back(), kFirst - 8);
}

class SUITE(CompileOrder) : public CoreTest {};

TEST_F(SUITE(CompileOrder), IsThatOfTheCreations) {
    for (const WorkQueue::Order order : {WorkQueue::Order::ByPriority, WorkQueue::Order::TwoClasses}) {
        // A single thread, so that the compiles run one after another and their order can be seen.
        core.compiler->scheduler.emplace(core, 1, order);
        TheCompiler().Hold();
        std::array<const ShaderVariant*, 4> programs;
        for (ShaderVariant const*& program : programs) {
            program = ShaderFrom(device.Create(ShaderFromText(kShaderOfStage[4])))->program.get();
            while (TheCompiler().Held() == 0) std::this_thread::yield();
        }
        // The first compile is already held and is still one of the two that fail. The failures
        // thus mark the two that ran first, which have to be the two created first.
        TheCompiler().FailNext(2);
        TheCompiler().Continue();
        while (std::ranges::any_of(programs, &CompileJob::IsPending)) std::this_thread::yield();
        std::array<bool, 4> areDone;
        std::ranges::transform(programs, areDone.begin(), &CompileJob::IsDone);
        EXPECT_THAT(areDone, ElementsAre(false, false, true, true));
    }
}

}  // namespace
}  // namespace CORE
