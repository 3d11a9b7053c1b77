// What the driver takes for done because the batch being written does it. When the kernel driver refuses the batch,
// nothing of that has happened, and whatever stands here is taken back.
#pragma once

#include "driver/common/ring_place.h"

namespace CORE {

// Stands in the journal from its note to the end of the batch, or of its own life.
class BatchEffect : public RingPlace {
public:
    virtual void Keep() {}
    virtual void TakeBack() = 0;

protected:
    BatchEffect() = default;
    ~BatchEffect() { Leave(); }
};

class BatchJournal {
public:
    void Note(BatchEffect& effect) { effect.EnterBefore(effects_); }

    // The batch is on its way, or never will be.
    void Keep() { End(&BatchEffect::Keep); }
    void TakeBack() { End(&BatchEffect::TakeBack); }

private:
    void End(void (BatchEffect::*how)()) {
        while (!effects_.IsAlone()) {
            auto& effect = static_cast<BatchEffect&>(*effects_.next);
            effect.Leave();
            (effect.*how)();
        }
    }

    RingPlace effects_;
};

// What the GPU's memory or registers hold, as far as the driver knows. Nobody can change it and forget the journal.
template <class Value>
class Journaled final : BatchEffect {
public:
    template <class... Arguments>
    explicit Journaled(const Arguments&... arguments) : now_(arguments...), before_(now_) {}

    const Value& operator*() const { return now_; }
    const Value* operator->() const { return &now_; }

    // For what the batch changes. The commands that do it must go into the same one: room for them comes first.
    Value& Change(BatchJournal& journal) {
        if (IsAlone()) {
            before_ = now_;
            journal.Note(*this);
        }
        return now_;
    }

    // For what is so whatever becomes of the batch: change(value) has to suit the value before it, too.
    template <class Function>
    void ChangeForGood(Function change) {
        change(now_);
        if (!IsAlone()) change(before_);
    }

private:
    void TakeBack() override { now_ = before_; }

    Value now_;
    Value before_;  // this batch, while that is in the journal
};

}  // namespace CORE
