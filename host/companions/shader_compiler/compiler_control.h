// How tests make the compiler library misbehave, and see what it did. The library exports one for the whole process.
#pragma once

#include "platform/module.h"

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <new>
#include <string>

namespace host {

class CompilerControl {
public:
    // Compiles that start from now on don't end until Continue.
    void Hold() {
        const std::lock_guard lock(mutex_);
        isHeld_ = true;
    }
    void Continue() {
        {
            const std::lock_guard lock(mutex_);
            isHeld_ = false;
        }
        changed_.notify_all();
    }
    // The next compiles answer false, or throw.
    void FailNext(uint32_t count) { Set(failing_, count); }
    void ThrowNext(uint32_t count) { Set(throwing_, count); }

    uint32_t Compiles() const { return Get(compiles_); }  // that were started
    uint32_t Held() const { return Get(held_); }          // that wait now
    std::string LastRefusal() const { return Get(refusal_); }
    uint32_t LastRequest() const { return Get(request_); }  // the first word that an application gave for a shader

    // For the library: called by every compile. False: it is to fail.
    bool BeginCompile() {
        std::unique_lock lock(mutex_);
        ++compiles_;
        ++held_;
        changed_.wait(lock, [&] { return !isHeld_; });
        --held_;
        if (throwing_) {
            --throwing_;
            throw std::bad_alloc();
        }
        if (!failing_) return true;
        --failing_;
        return false;
    }
    void Refuse(const std::string& why) { Set(refusal_, why); }
    void NoteRequest(uint32_t word) { Set(request_, word); }

private:
    template <class Value>
    void Set(Value& value, const Value& to) {
        const std::lock_guard lock(mutex_);
        value = to;
    }
    template <class Value>
    Value Get(const Value& value) const {
        const std::lock_guard lock(mutex_);
        return value;
    }

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    bool isHeld_ = false;
    uint32_t compiles_ = 0, held_ = 0, failing_ = 0, throwing_ = 0, request_ = 0;
    std::string refusal_;
};

inline constexpr char kCompilerControl[] = "CompilerControlOfProcess";

inline CompilerControl& ControlOf(const platform::Module& compiler) {
    return *compiler.Find<CompilerControl* (*)()>(kCompilerControl)();
}

}  // namespace host
