// State reaches the GPU when a draw needs it, as far as it has changed, and programs are made to fit it. Whatever an
// application sets and draws, and in whatever order, the pictures are those of a device that gets everything again for
// every draw, and has one program for each shader.
#include "tests/core/draw/random_application.h"
#include "tests/random_seed.h"

namespace CORE {
namespace {

class SUITE(LazyBinding) : public testing::Test {};

TEST_F(SUITE(LazyBinding), ChangesNoPicture) {
    constexpr int kSteps = 400, kStepsToLook = 20;
    const uint32_t seed = RandomSeed();
    for (const AdapterKind& kind : kAdapterKinds) {
        SCOPED_TRACE(testing::Message() << kind.name << ", seed " << seed);
        RandomApplication lazy(kind, seed, Sends::AsNeeded);
        RandomApplication eager(kind, seed, Sends::AgainForEachDraw);
        RandomApplication forgetful(kind, seed, Sends::InNewBatchForEachDraw);
        forgetful.KeepOwnPrograms();
        for (int step = 0; step < kSteps && !HasFailure(); ++step) {
            for (RandomApplication* const application : {&lazy, &eager, &forgetful}) application->Step();
            if (step % kStepsToLook != 0) continue;
            SCOPED_TRACE(testing::Message() << "step " << step);
            const std::vector<Pixels> expected = forgetful.Pictures();
            EXPECT_EQ(lazy.Pictures(), expected);
            EXPECT_EQ(eager.Pictures(), expected);
        }
    }
}

}  // namespace
}  // namespace CORE
