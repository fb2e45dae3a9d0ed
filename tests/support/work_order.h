// Calculates from an application's calls or a control stream which GPU work must have finished when other work starts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace nyxel::test {

/// A set of dispatches, copies and other GPU work, each identified by a number.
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
    /// The work in `finished` whose writes to compressed textures have been flushed, so that other work can read them.
    WorkSet flushed;

    Past& operator|=(const Past& other);
    Past& operator&=(const Past& other);
};

class WorkOrder {
public:
    /// Adds work to a stream. Without a barrier(), it can overlap the stream's earlier work.
    void start(uint32_t stream, size_t work);
    /// Adds work for which no later work needs to wait, such as a conditional jump.
    void pass(uint32_t stream, size_t work) { starts_[work] = at(stream).past; }
    const Past& before(size_t work) const { return starts_.at(work); }
    Past& before(size_t work) { return starts_.at(work); }

    /// Lets the stream's later work wait for all its earlier work.
    void barrier(uint32_t stream, bool flushes);
    /// Signals when the stream's earlier work is finished. Returns what wait() needs for a stream that waits for this.
    Past signal(uint32_t stream);
    void wait(uint32_t stream, const Past& past) { at(stream).past |= past; }
    /// Lets every stream wait for what the others have waited for or signalled.
    void meet();
    /// Lets every stream wait for all earlier work.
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
    Past common_;  ///< What every stream waits for, even a new one.
};

}  // namespace nyxel::test
