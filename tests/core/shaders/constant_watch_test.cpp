// Which constants are found to be worth a program.
#include "driver/core/shaders/constant_watch.h"
#include "tests/core/core_test.h"

namespace CORE {
namespace {

using Values = std::vector<uint32_t>;

// The only constant's value at each look of a frame.
Values Frame(uint32_t looks, const std::function<uint32_t(uint32_t look)>& valueAt) {
    Values values(looks);
    for (uint32_t look = 0; look < looks; ++look) values[look] = valueAt(look);
    return values;
}

TEST(SUITE(ConstantWatch), KeepsValuesThatStay) {
    struct Row {
        const char* what;
        std::function<Values(uint32_t frame)> frame;
        Values kept;  // of 0 to 9
    };
    // The value goes back and forth between 0 and 1 and starts from 0 in each frame.
    const auto changingAfter = [](uint32_t looks, uint32_t each) {
        return [=](uint32_t) { return Frame(looks, [=](uint32_t look) { return look / each % 2; }); };
    };
    // In the third row frames 2 and 5 see 1 and the other six see 0, so 0 alone is kept. Five
    // values with 20 looks each all stay, but a sixth with as many makes the watch give up on all
    // of them.
    const Row rows[] = {
        {"one value", [](uint32_t) { return Values{7}; }, {7}},
        {"another one in each frame", [](uint32_t frame) { return Values{frame}; }, {}},
        {"another one in some frames", [](uint32_t frame) { return Values{frame % 3 == 2}; }, {0}},
        {"five values in each frame",
         [](uint32_t) { return Frame(100, [](uint32_t i) { return i / 20; }); },
         {0, 1, 2, 3, 4}},
        {"six of them", [](uint32_t) { return Frame(120, [](uint32_t i) { return i / 20; }); }, {}},
        {"a change in two looks", changingAfter(2, 1), {0, 1}},
        {"changes all the time", changingAfter(4, 1), {}},
        {"two changes in 20 looks", changingAfter(20, 7), {0, 1}},
        {"two changes in 21", changingAfter(21, 7), {}},
    };
    constexpr WatchedConstant kConstant{2, 5, 20};
    for (const Row& row : rows) {
        SCOPED_TRACE(row.what);
        ConstantWatch watch({.leastSaving = 20}, {&kConstant, 1});
        EXPECT_EQ(watch.Slots(), 1u << kConstant.buffer);
        const auto look = [&](uint32_t frame, uint32_t value) {
            return watch.Look(frame, [&](uint32_t, uint32_t) { return std::optional(value); });
        };
        // The first eight frames only gather values, so each look returns nothing. The first look
        // of frame 8 brings the decision.
        for (uint32_t frame = 0; frame < 8; ++frame)
            for (const uint32_t value : row.frame(frame)) EXPECT_TRUE(look(frame, value).empty());
        Values kept;
        // Offers each candidate once: a kept value comes back as a known constant, another yields
        // nothing.
        for (uint32_t value = 0; value < 10; ++value)
            for (const KnownConstant& known : look(8, value)) kept.push_back(known.value);
        EXPECT_EQ(kept, row.kept);
        EXPECT_EQ(watch.Slots() != 0, !row.kept.empty());
    }
}

TEST(SUITE(ConstantWatch), EndsWhereItGainsNothing) {
    // The third saves 19, one less than the 20 asked for below, so at most two constants come
    // back.
    constexpr WatchedConstant kConstants[] = {{0, 0, 20}, {0, 1, 40}, {1, 0, 19}};
    EXPECT_EQ(ConstantWatch({}, kConstants).Slots(), 0u);

    constexpr uint32_t kValues = 4;
    const auto lookAt = [](ConstantWatch& watch, uint32_t frame, uint32_t combination) {
        // One number stands for both values: combination 6 gives dword 0 the value 2 and dword 1
        // the value 1.
        return watch.Look(frame, [=](uint32_t, uint32_t dword) -> std::optional<uint32_t> {
            return dword ? combination / kValues : combination % kValues;
        });
    };
    const auto watchAll = [&](const ConstantRules& rules) {
        ConstantWatch watch(rules, kConstants);
        // The combinations are 0, 5, 10 and 15, so each constant shows each of its four values 100
        // times a frame, but both constants always show the same one.
        for (uint32_t frame = 0; frame < rules.frames; ++frame)
            for (uint32_t i = 0; i < 100 * kValues; ++i) lookAt(watch, frame, i / 100 * (kValues + 1));
        return watch;
    };
    ConstantWatch ofMany = watchAll({.leastSaving = 20});
    // Twelve different pairs are allowed. Asking for pair 0 again adds none, but pair 12 is the
    // thirteenth and ends the watch, although its values 0 and 3 were both seen often enough.
    for (uint32_t i = 0; i < 12; ++i) EXPECT_EQ(lookAt(ofMany, 8, i).size(), 2u);
    EXPECT_EQ(lookAt(ofMany, 8, 0).size(), 2u);
    EXPECT_TRUE(lookAt(ofMany, 8, 12).empty()) << "programs for all of them are too many";
    EXPECT_EQ(ofMany.Slots(), 0u);

    ConstantWatch ofBusy = watchAll({.mostLooks = 3, .leastSaving = 20});
    // Two looks a frame stay below mostLooks, and the count starts over in frame 9, whose third
    // look ends the watch. The 400 looks in each frame before the decision did no harm.
    for (const uint32_t frame : {8, 9}) {
        EXPECT_EQ(lookAt(ofBusy, frame, 0).size(), 2u);
        EXPECT_EQ(lookAt(ofBusy, frame, 0).size(), 2u);
    }
    EXPECT_TRUE(lookAt(ofBusy, 9, 0).empty());
    EXPECT_EQ(ofBusy.Slots(), 0u);
}

// What the CPU can't know is neither watched nor compiled in.
TEST(SUITE(ConstantWatch), LeavesOutWhatIsUnknown) {
    constexpr WatchedConstant kConstants[] = {{0, 0, 20}, {1, 0, 20}};
    ConstantWatch watch({.leastSaving = 20}, kConstants);
    const auto look = [&](uint32_t frame, std::optional<uint32_t> second) {
        return watch.Look(frame, [&](uint32_t buffer, uint32_t) { return buffer ? second : 3; }).size();
    };
    // The second constant is known in four of the eight frames, the first in all of them.
    for (uint32_t frame = 0; frame < 8; ++frame) look(frame, frame < 4 ? std::nullopt : std::optional(3));
    EXPECT_EQ(look(8, 3), 1u) << "it was known for too few frames";
}

}  // namespace
}  // namespace CORE
