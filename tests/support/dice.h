// The only source of randomness in a random test, so that a seed reproduces it.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <initializer_list>
#include <iterator>
#include <random>

namespace nyxel::test {

class Dice {
public:
    explicit Dice(uint64_t seed) : engine_(seed) {}

    uint32_t below(uint64_t count) { return static_cast<uint32_t>(engine_() % count); }
    /// Returns a number from `first` to `last`, both included.
    uint32_t between(uint64_t first, uint64_t last) { return static_cast<uint32_t>(first + below(last - first + 1)); }
    /// Returns a number from 1 to `most`. Small ones are more likely.
    uint32_t upTo(uint64_t most) { return between(1, between(1, most)); }
    bool oneIn(uint32_t count) { return below(count) == 0; }
    bool flip() { return oneIn(2); }

    template <class Enum>
    Enum upToValue(Enum last) {
        return static_cast<Enum>(below(static_cast<uint64_t>(last) + 1));
    }
    template <class T>
    T pick(std::initializer_list<T> values) {
        return values.begin()[below(values.size())];
    }
    auto& pickFrom(auto& range) { return range[below(std::size(range))]; }

    void choose(auto&&... actions) {
        uint32_t left = below(sizeof...(actions));
        (void)((left-- == 0 && (actions(), true)) || ...);
    }

private:
    std::mt19937_64 engine_;
};

}  // namespace nyxel::test
