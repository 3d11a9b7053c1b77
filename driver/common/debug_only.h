// A value that only debug builds keep, for their checks. Elsewhere it takes no memory, and setting it no instructions.
#pragma once

template <class Value>
class DebugOnly {
public:
#ifdef NDEBUG
    static constexpr bool kIsKept = false;
    constexpr DebugOnly(Value) {}
    void Set(Value) {}
#else
    static constexpr bool kIsKept = true;
    constexpr DebugOnly(Value value) : value_(value) {}
    void Set(Value value) { value_ = value; }
    Value Get() const { return value_; }

private:
    Value value_;
#endif
};
