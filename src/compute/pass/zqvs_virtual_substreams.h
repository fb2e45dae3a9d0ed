// Virtual substreams, or lanes: sequences of dispatches that may overlap each other, unless one lane waits for another.
// A section gathers the launches of its lanes. When the section closes, it writes the launches to the control stream,
// in rounds between barriers.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"

#include <span>
#include <vector>

namespace ZQV {

/// The state of a pass's two hardware substreams.
struct SubstreamProgress {
    static constexpr uint32_t kSubstreams = 2;
    static constexpr uint32_t kMaxSignals = CDM::BarrierWord::kProgress.max;
    /// The size of the words that join the substreams. Each substream takes two words: one selects the substream, and
    /// one is a barrier. The two words of writeReset() follow.
    static constexpr size_t kJoinBytes = (2 * kSubstreams + 2) * sizeof(uint32_t);

    uint32_t current = 0;  ///< the selected substream, or CDM::kNoSubstream
    std::array<uint32_t, kSubstreams> signals{};
    uint32_t epoch = 0;  ///< how often writeReset() has reset the signals

    /// Writes nothing when the substream is selected already.
    uint32_t* writeSelect(uint32_t* out, uint32_t substream);
    /// Writes two words that wait for the signals of both substreams and reset them. Leaves no substream selected.
    uint32_t* writeReset(uint32_t* out);
};

class VirtualSubstreamSection {
public:
    bool isOpen() const { return !lanes_.empty(); }

    /// Opens the section with one virtual substream: number 0, or the one that keepLane() has kept.
    void begin();
    /// For restarts of the pass: makes the next begin() continue the current virtual substream, with its number.
    void keepLane() { keptLane_ = {currentLane(), lanes_.back().hwSubstream}; }

    uint32_t currentLane() const { return laneBase_ + narrow<uint32_t>(lanes_.size()) - 1; }
    uint32_t nextLane();
    void setHardwareSubstream(uint32_t substream);
    /// Adds a launch, whose words must stay where they are until close(). `needsFlush` says whether the barrier behind
    /// it must flush compressed textures.
    void addLaunch(std::span<const uint32_t> words, bool needsFlush = false);
    void addBarrier();
    /// Makes the whole current virtual substream wait for virtual substream `lane`. Does nothing unless `lane` is an
    /// earlier one in the same section.
    void waitForLane(uint32_t lane);

    /// Room for all that close() writes, even after one more launch, barrier, virtual substream or wait.
    size_t reservationBytes() const;

    /// Writes all launches and barriers, then a jump to `returnPoint`. Without hardware substreams, `progress` is null.
    uint32_t* close(uint32_t* out, SubstreamProgress* progress, GpuAddress returnPoint);

private:
    static constexpr uint32_t kNotYet = UINT32_MAX;

    struct VirtualSubstreamDispatch {
        std::span<const uint32_t> words;
        bool endsRound = false;
        bool needsFlush = false;
    };

    /// A lane. Its launches are a range of `launches_`, and its waits are a range of `waits_`.
    struct VirtualSubstream {
        uint32_t firstEntry = 0;
        uint32_t firstWait = 0;
        uint32_t entryCount = 0;
        uint32_t waitCount = 0;
        uint32_t hwSubstream = 0;
        uint32_t barrierCount = 1;  ///< between its launches, and one at the end
        uint32_t waitDepth = 0;     ///< how many barriers can precede its first launch, as it waits for others

        uint32_t emitted = 0;
        uint32_t completedRound = kNotYet;
        uint32_t wave = kNotYet;         ///< SubstreamProgress::epoch when its last launch was written
        uint32_t signalCount = kNotYet;  ///< how many signals precede its own on its hardware substream

        uint32_t lastRound() const { return waitDepth + barrierCount; }
    };

    struct KeptLane {
        uint32_t number = 0;
        uint32_t hwSubstream = 0;
    };

    class Scheduler;

    void noteRounds();

    std::vector<VirtualSubstream> lanes_;
    std::vector<VirtualSubstreamDispatch> launches_;
    std::vector<uint32_t> waits_;  ///< the virtual substreams that others wait for, as indexes into lanes_
    size_t launchBytes_ = 0;
    uint32_t roundsReserved_ = 0;
    uint32_t laneBase_ = 0;
    KeptLane keptLane_;
};

}  // namespace ZQV
