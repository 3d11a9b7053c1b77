/*
 * Watches constants in two phases. Until the rules' number of frames has passed, each look only
 * notes values, and the change of frame number closes the statistics of the frame before. Then the
 * constants that aren't worth it are erased for good, and each look returns those whose present
 * value is among the kept ones. Too many looks in a frame or too many combinations of values end
 * the watching altogether.
 */
#include "driver/core/shaders/constant_watch.h"

#include "driver/core/shaders/shader_object.h"

namespace CORE {
namespace {

// How often a constant may change from one look to the next, for the frame to count as calm.
double CalmRate(uint32_t looks) {
    if (looks <= 1) return 1;
    if (looks <= 4) return 0.5;
    return looks <= 20 ? 0.1 : 0.05;
}

}  // namespace

// --- one constant ----------------------------------------------------------------------------------------------------

void ConstantWatch::Watched::Note(uint32_t value, uint32_t frame) {
    // The first value in a frame is compared with nothing, because EndFrame resets hasValue. A
    // change between two frames therefore doesn't count.
    if (hasValue && value != lastValue) ++changes;
    lastValue = value;
    hasValue = true;
    // There is room for five values. A sixth raises the count to 6 without being stored, which
    // marks the constant as having too many, and from then on nothing more is recorded.
    if (valueCount > values.size()) return;
    const auto known = std::span(values).first(valueCount);
    const auto found = std::ranges::find(known, value, &Value::value);
    if (found == known.end()) {
        if (valueCount < values.size()) values[valueCount] = {value, frame, 1};
        ++valueCount;
    } else if (std::exchange(found->lastFrame, frame) != frame) {
        // Counts frames, not draws: a value seen again in the same frame adds nothing.
        ++found->frames;
    }
}

void ConstantWatch::Watched::EndFrame(uint32_t looks) {
    // A frame in which the CPU never knew the value doesn't count as calm.
    if (!std::exchange(hasValue, false)) return;
    // With 10 looks the rate is 0.1, so one change is still calm and two are not. With 4 looks two
    // changes pass.
    if (std::exchange(changes, 0) <= CalmRate(looks) * looks) ++calmFrames;
}

// Keeps the values that are worth it, and says whether there are any.
bool ConstantWatch::Watched::Decide(const ConstantRules& rules) {
    if (valueCount > values.size() || calmFrames < rules.calmFrames) return false;
    const auto isRare = [&](const Value& one) { return one.frames < rules.framesWithValue; };
    const auto kept = std::span(values).first(valueCount);
    // The kept values move to the front and the returned tail is what falls away: of five values
    // with two rare ones, the count becomes 3, and Values() shows just those.
    valueCount -= std::ranges::remove_if(kept, isRare).size();
    return valueCount != 0;
}

// --- all of them -----------------------------------------------------------------------------------------------------

ConstantWatch::ConstantWatch(const ConstantRules& rules, std::span<const WatchedConstant> constants) : rules_(rules) {
    for (const WatchedConstant& constant : constants)
        if (constant.saves >= rules.leastSaving) watched_.push_back({constant.buffer, constant.dword});
    // A look adds at most one entry per watched constant, and Finish gives up before the
    // combinations outgrow their limit, so neither list has to grow while drawing.
    known_.reserve(watched_.size());
    combinations_.reserve(rules.mostCombinations);
}

uint32_t ConstantWatch::Slots() const {
    uint32_t slots = 0;
    // Buffer numbers have to be below 32 for the shift.
    for (const Watched& watched : watched_) slots |= 1u << watched.buffer;
    return slots;
}

void ConstantWatch::Begin(uint32_t frame) {
    // The span that the last look returned points into this list, so it holds only until the next
    // look.
    known_.clear();
    if (frame != frame_) EndFrame();
    frame_ = frame;
    ++looks_;
}

void ConstantWatch::EndFrame() {
    const uint32_t looks = std::exchange(looks_, 0);
    // Frames without looks don't bring the decision nearer. The very first Begin also ends here,
    // since no frame came before it.
    if (isDecided_ || looks == 0) return;
    for (Watched& watched : watched_) watched.EndFrame(looks);
    isDecided_ = ++frames_ >= rules_.frames;
    if (isDecided_) std::erase_if(watched_, [&](Watched& watched) { return !watched.Decide(rules_); });
}

std::span<const KnownConstant> ConstantWatch::Finish() {
    if (!isDecided_) return {};
    const uint64_t combination = HashOfList(std::span<const KnownConstant>(known_));
    const bool isNew = combination != 0 && std::ranges::count(combinations_, combination) == 0;
    // The present look is already counted. With a limit of 12 combinations the twelfth is still
    // remembered and the thirteenth gives up, after which Slots() is 0.
    if (looks_ >= rules_.mostLooks || (isNew && combinations_.size() == rules_.mostCombinations)) {
        GiveUp();
        return {};
    }
    if (isNew) combinations_.push_back(combination);
    return known_;
}

}  // namespace CORE
