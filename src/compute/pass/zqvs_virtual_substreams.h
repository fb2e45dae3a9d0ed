// A section of virtual substreams: lanes of dispatches that may overlap, except where one lane waits for another.
// While the section is open its launches are only listed; closing it writes them out in rounds between barriers.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"

#include <span>
#include <vector>

namespace ZQV {

/// The state of a pass's two hardware substreams.
struct SubstreamProgress {
    static constexpr uint32_t kSubstreams = 2;
    static constexpr uint32_t kMaxSignals = CDM::BarrierWord::kProgress.max;
    /// The size of the words that join the substreams: a barrier on each, and a reset.
    static constexpr size_t kJoinBytes = (2 * kSubstreams + 2) * sizeof(uint32_t);

    uint32_t current = 0;  ///< the selected substream, or CDM::kNoSubstream
    std::array<uint32_t, kSubstreams> signals{};
    uint32_t epoch = 0;  ///< all signals of earlier epochs have happened

    /// Writes nothing when the substream is selected already.
    uint32_t* writeSelect(uint32_t* out, uint32_t substream);
    /// Two words that join the substreams and start a new epoch. No substream is selected afterwards.
    uint32_t* writeReset(uint32_t* out);
};

class VirtualSubstreamSection {
public:
    bool isOpen() const { return !lanes_.empty(); }

    /// Opens the section with one lane. Its number is 0, unless `keepLane` was called in the section before.
    void begin();
    /// For a pass restart: the current lane goes on as the first of the next section, under the same number and on the
    /// same hardware substream.
    void keepLane() { keptLane_ = {currentLane(), lanes_.back().hwSubstream}; }

    uint32_t currentLane() const { return laneBase_ + narrow<uint32_t>(lanes_.size()) - 1; }
    uint32_t nextLane();
    void setHardwareSubstream(uint32_t substream);
    /// Adds a launch, whose words must stay where they are until the section is closed. `needsFlush` says whether the
    /// barrier behind it must flush compressed textures.
    void addLaunch(std::span<const uint32_t> words, bool needsFlush = false);
    void addBarrier();
    /// Makes the whole current lane wait for `lane`. Does nothing unless that is an earlier lane of this section.
    void waitForLane(uint32_t lane);

    /// Room for all that `close` writes, even after one more launch, barrier, lane or wait.
    size_t reservationBytes() const;

    /// Writes the schedule and a jump to `returnPoint`. `progress` is null for a pass without hardware substreams.
    uint32_t* close(uint32_t* out, SubstreamProgress* progress, GpuAddress returnPoint);

private:
    static constexpr uint32_t kNotYet = UINT32_MAX;

    struct VirtualSubstreamDispatch {
        std::span<const uint32_t> words;
        bool endsRound = false;
        bool needsFlush = false;
    };

    /// A lane's launches and waits are runs of the section's lists, which keep their capacity between sections.
    struct VirtualSubstream {
        uint32_t firstEntry = 0;
        uint32_t firstWait = 0;
        uint32_t entryCount = 0;
        uint32_t waitCount = 0;
        uint32_t hwSubstream = 0;
        uint32_t barrierCount = 1;  ///< the most rounds that the lane's own launches take
        uint32_t waitDepth = 0;     ///< the most rounds that pass before the lane starts

        uint32_t emitted = 0;
        uint32_t completedRound = kNotYet;
        uint32_t wave = kNotYet;         ///< the epoch in which the lane completed
        uint32_t signalCount = kNotYet;  ///< signals on its hardware substream before the lane's own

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
    std::vector<uint32_t> waits_;  ///< the lanes that other lanes wait for, as indexes into lanes_
    size_t launchBytes_ = 0;
    uint32_t roundsReserved_ = 0;
    uint32_t laneBase_ = 0;
    KeptLane keptLane_;
};

}  // namespace ZQV
