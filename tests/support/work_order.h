// Which work has finished for certain when other work starts, on streams of work that overlap. An application's calls
// tell it of the order that they ask for, and a control stream of the order that the GPU keeps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace nyxel::test {

/// Works by their numbers.
class WorkSet {
public:
    void add(size_t work);
    WorkSet& operator|=(const WorkSet& other);
    WorkSet& operator&=(const WorkSet& other);
    WorkSet& operator-=(const WorkSet& other);
    bool contains(size_t work) const { return work / 64 < words_.size() && (words_[work / 64] >> work % 64 & 1) != 0; }
    std::optional<size_t> first() const;

private:
    std::vector<uint64_t> words_;
};

struct Past {
    WorkSet finished;
    /// Of those, the works whose compressed textures may be read.
    WorkSet flushed;

    Past& operator|=(const Past& other);
    Past& operator&=(const Past& other);
};

class WorkOrder {
public:
    /// The next work of a stream. A stream exists once it is named, and begins behind all that every stream waited for.
    void start(uint32_t stream, size_t work);
    /// For work that is over at once, as when a jump reads its condition.
    void pass(uint32_t stream, size_t work) { starts_[work] = at(stream).past; }
    const Past& before(size_t work) const { return starts_.at(work); }
    Past& before(size_t work) { return starts_.at(work); }

    /// What the stream gives from now on waits for what it has given.
    void barrier(uint32_t stream, bool flushes);
    /// What a signal behind the stream's work promises to whoever waits for it.
    Past signal(uint32_t stream);
    void wait(uint32_t stream, const Past& past) { at(stream).past |= past; }
    /// Every stream waits for what the others have waited for or signalled.
    void meet();
    /// Every stream waits for all that has been given.
    void finish();

private:
    struct Stream {
        Past past;
        Past signalled;
        WorkSet given;
    };

    Stream& at(uint32_t stream) { return streams_.try_emplace(stream, Stream{common_, {}, {}}).first->second; }

    std::map<uint32_t, Stream> streams_;
    std::map<size_t, Past> starts_;
    Past common_;
};

}  // namespace nyxel::test
