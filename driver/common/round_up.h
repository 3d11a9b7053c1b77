#pragma once

// To the next multiple of the step.
template <class Integer>
constexpr Integer RoundUp(Integer value, Integer step) {
    return (value + step - 1) / step * step;
}
