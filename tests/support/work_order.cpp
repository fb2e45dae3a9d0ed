/*
 * Tracks, per stream, which work must be finished before other work starts. New work collects in
 * `given` until a barrier moves it to `past`, and start() and pass() record a copy of `past` for
 * each piece of work.
 */
#include "tests/support/work_order.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace nyxel::test {

void WorkSet::add(size_t work) {
    words_.resize(std::max(words_.size(), work / 64 + 1));
    // Work 70 is bit 6 of word 1.
    words_[work / 64] |= uint64_t{1} << work % 64;
}

WorkSet& WorkSet::operator|=(const WorkSet& other) {
    // Grows first, so that the result fits and the words that only this set has are kept.
    words_.resize(std::max(words_.size(), other.words_.size()));
    std::ranges::transform(other.words_, words_, words_.begin(), std::bit_or());
    return *this;
}

WorkSet& WorkSet::operator&=(const WorkSet& other) {
    // Words missing from either set count as zero, so they are dropped.
    words_.resize(std::min(words_.size(), other.words_.size()));
    std::ranges::transform(words_, other.words_, words_.begin(), std::bit_and());
    return *this;
}

WorkSet& WorkSet::operator-=(const WorkSet& other) {
    // Stops at the shorter set, which leaves further words unchanged.
    std::ranges::transform(words_, other.words_, words_.begin(), [](uint64_t own, uint64_t out) { return own & ~out; });
    return *this;
}

std::optional<size_t> WorkSet::first() const {
    const auto word = std::ranges::find_if(words_, [](uint64_t each) { return each != 0; });
    if (word == words_.end()) {
        return {};
    }
    return static_cast<size_t>(word - words_.begin()) * 64 + static_cast<size_t>(std::countr_zero(*word));
}

Past& Past::operator|=(const Past& other) {
    finished |= other.finished;
    flushed |= other.flushed;
    return *this;
}

Past& Past::operator&=(const Past& other) {
    finished &= other.finished;
    flushed &= other.flushed;
    return *this;
}

void WorkOrder::start(uint32_t stream, size_t work) {
    // Comes first, so that the work is not recorded as preceding itself.
    pass(stream, work);
    at(stream).given.add(work);
}

void WorkOrder::barrier(uint32_t stream, bool flushes) {
    Past& past = at(stream).past;
    past.finished |= std::exchange(at(stream).given, {});
    if (flushes) {
        // Also covers work that the stream learned of through wait().
        past.flushed |= past.finished;
    }
}

Past WorkOrder::signal(uint32_t stream) {
    Past promised = at(stream).past;
    // Only the promise includes unfinished work; the stream's own later work may still overlap it.
    promised.finished |= at(stream).given;
    at(stream).signalled |= promised;
    return promised;
}

void WorkOrder::meet() {
    // Gathers from all streams before updating any, so the order of streams doesn't matter.
    for (const auto& [number, stream] : streams_) {
        common_ |= stream.past;
        common_ |= stream.signalled;
    }
    for (auto& [number, stream] : streams_) {
        stream.past = common_;
    }
}

void WorkOrder::finish() {
    for (auto& [number, stream] : streams_) {
        barrier(number, /*flushes=*/true);
    }
    meet();
}

}  // namespace nyxel::test
