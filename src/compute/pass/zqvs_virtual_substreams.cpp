/*
 * Turns the recorded launches of virtual substreams into one control stream, in rounds that each
 * end with a barrier. While a section is open, launches, barriers and waits are added to its
 * newest lane. close() then runs the Scheduler, which lets a lane write up to its next barrier in
 * each round, once the lanes it waits for have finished in earlier rounds. The caller must reserve
 * reservationBytes() beforehand, because nothing here makes room while writing.
 */
#include "compute/pass/zqvs_virtual_substreams.h"

#include <algorithm>
#include <utility>

namespace ZQV {
namespace {

using CDM::BarrierWord;

constexpr size_t kWordBytes = sizeof(uint32_t);
constexpr size_t kSelectBytes = kWordBytes;
constexpr size_t kResetBytes = 2 * kWordBytes;
constexpr size_t kWaitBytes = kSelectBytes + kWordBytes;
// With two substreams this is 2 * (4 + 4) + 8 = 24 bytes: a select and a barrier for each
// substream, then the reset that endRound() may add.
constexpr size_t kRoundBytes = SubstreamProgress::kSubstreams * (kSelectBytes + kWordBytes) + kResetBytes;

}  // namespace

uint32_t* SubstreamProgress::writeSelect(uint32_t* out, uint32_t substream) {
    if (std::exchange(current, substream) != substream) {
        *out++ = CDM::selectSubstreamWord(substream);
    }
    return out;
}

uint32_t* SubstreamProgress::writeReset(uint32_t* out) {
    *out++ = CDM::selectSubstreamWord(CDM::kNoSubstream);
    *out++ = BarrierWord::kResetProgress;
    current = CDM::kNoSubstream;
    signals = {};
    ++epoch;
    return out;
}

class VirtualSubstreamSection::Scheduler {
public:
    Scheduler(VirtualSubstreamSection& section, uint32_t* out, SubstreamProgress* progress)
        : section_(section), out_(out), progress_(progress) {}

    uint32_t* run() {
        // This ends because waitForLane() accepts only lanes before the current one: the first
        // unfinished lane can therefore proceed in each round.
        for (size_t unfinished = section_.lanes_.size(); unfinished != 0; ++round_) {
            for (VirtualSubstream& lane : section_.lanes_) {
                if (lane.completedRound == kNotYet && passWaits(lane) && emitLaunches(lane)) {
                    complete(lane);
                    --unfinished;
                }
            }
            endRound();
        }
        return out_;
    }

private:
    struct RoundState {
        bool needsFlush = false;
        bool signals = false;
    };

    RoundState& stateOf(const VirtualSubstream& lane) { return states_[progress_ ? lane.hwSubstream : 0]; }

    void select(const VirtualSubstream& lane) {
        if (progress_) {
            out_ = progress_->writeSelect(out_, lane.hwSubstream);
        }
    }

    bool passWaits(VirtualSubstream& lane) {
        for (; lane.waitCount != 0; --lane.waitCount) {
            const VirtualSubstream& awaited = section_.lanes_[section_.waits_[lane.firstWait + lane.waitCount - 1]];
            // Finishing in the current round is not enough, because the barrier that orders the
            // work is only written in endRound().
            if (awaited.completedRound >= round_) {
                return false;
            }
            // Lanes on the same hardware substream are ordered by the barrier between rounds. A
            // lane on the other one needs a wait for the signal, unless a reset has begun a new
            // epoch since.
            if (progress_ && awaited.hwSubstream != lane.hwSubstream && awaited.wave == progress_->epoch) {
                select(lane);
                *out_++ = BarrierWord::wait(awaited.hwSubstream, awaited.signalCount);
            }
        }
        return true;
    }

    // Writes the virtual substream's launches up to its next barrier. Returns whether none are left.
    bool emitLaunches(VirtualSubstream& lane) {
        while (lane.emitted < lane.entryCount) {
            const VirtualSubstreamDispatch& launch = section_.launches_[lane.firstEntry + lane.emitted++];
            select(lane);
            out_ = std::ranges::copy(launch.words, out_).out;
            stateOf(lane).needsFlush |= launch.needsFlush;
            if (launch.endsRound) {
                break;
            }
        }
        // For example, with three launches and a barrier after the second, the first call writes
        // two and returns false, and the next writes the third and returns true. A lane without
        // launches is done at once.
        return lane.emitted == lane.entryCount;
    }

    void complete(VirtualSubstream& lane) {
        lane.completedRound = round_;
        if (progress_) {
            lane.wave = progress_->epoch;
            // The count before endRound() increments it, which is the number that this lane's
            // signal will carry.
            lane.signalCount = progress_->signals[lane.hwSubstream];
            stateOf(lane).signals = true;
        }
    }

    void endRound() {
        const auto states = std::exchange(states_, {});
        if (!progress_) {
            *out_++ = BarrierWord::make(states[0].needsFlush);
            return;
        }
        for (uint32_t substream = 0; substream < states.size(); ++substream) {
            const uint32_t barrier = BarrierWord::make(states[substream].needsFlush);
            progress_->current = substream;
            *out_++ = CDM::selectSubstreamWord(substream);
            *out_++ =
                states[substream].signals ? BarrierWord::withSignal(barrier, progress_->signals[substream]++) : barrier;
        }
        if (std::ranges::max(progress_->signals) >= SubstreamProgress::kMaxSignals) {
            out_ = progress_->writeReset(out_);
        }
    }

    VirtualSubstreamSection& section_;
    uint32_t* out_;
    SubstreamProgress* progress_;
    uint32_t round_ = 0;
    std::array<RoundState, SubstreamProgress::kSubstreams> states_{};
};

void VirtualSubstreamSection::begin() {
    const KeptLane kept = std::exchange(keptLane_, {});
    laneBase_ = kept.number;
    launchBytes_ = 0;
    roundsReserved_ = 1;
    nextLane();
    setHardwareSubstream(kept.hwSubstream);
}

uint32_t VirtualSubstreamSection::nextLane() {
    // Launches and waits are only added to the last lane, so a start index and a count are enough
    // to find each lane's share of the common lists.
    lanes_.push_back({.firstEntry = narrow<uint32_t>(launches_.size()), .firstWait = narrow<uint32_t>(waits_.size())});
    return currentLane();
}

// Numbers from 2 on wrap around, since close() only writes barriers on the first two hardware substreams.
void VirtualSubstreamSection::setHardwareSubstream(uint32_t substream) {
    lanes_.back().hwSubstream = substream % SubstreamProgress::kSubstreams;
}

[[gnu::noinline]] void VirtualSubstreamSection::addLaunch(std::span<const uint32_t> words, bool needsFlush) {
    launches_.push_back({words, false, needsFlush});
    launchBytes_ += kSelectBytes + words.size_bytes();
    ++lanes_.back().entryCount;
}

void VirtualSubstreamSection::addBarrier() {
    if (!launches_.empty()) {
        // If the current lane has no launches yet, this marks an earlier lane's last launch, where
        // emitLaunches() stops anyway.
        launches_.back().endsRound = true;
    }
    ++lanes_.back().barrierCount;
    noteRounds();
}

void VirtualSubstreamSection::waitForLane(uint32_t lane) {
    // Lanes below laneBase_ are not in lanes_, whose indices start from that number: with a base
    // of 3, lane 4 is stored as index 1. Refusing the current and later lanes keeps waits free of
    // cycles.
    if (lane < laneBase_ || lane >= currentLane()) {
        return;
    }
    VirtualSubstream& waiting = lanes_.back();
    waits_.push_back(lane - laneBase_);
    ++waiting.waitCount;
    waiting.waitDepth = std::max(waiting.waitDepth, lanes_[waits_.back()].lastRound());
    noteRounds();
}

void VirtualSubstreamSection::noteRounds() {
    roundsReserved_ = std::max(roundsReserved_, lanes_.back().lastRound());
}

size_t VirtualSubstreamSection::reservationBytes() const {
    // close() writes the launches in rounds, with a barrier after each round. A later call of waitForLane() can move
    // all rounds of `lanes_.back()` behind the rounds of the other lanes. So this adds room for these extra rounds.
    const size_t rounds = roundsReserved_ + (isOpen() ? lanes_.back().barrierCount : 1);
    // Leaves room for one launch and one wait more than are recorded, since
    // reserveLaunchInSection() reserves before addLaunch() counts the launch.
    return launchBytes_ + kSelectBytes + CDM::launchBytes(CDM::LaunchForm::Direct) + (waits_.size() + 1) * kWaitBytes +
           rounds * kRoundBytes + kResetBytes + CDM::kJumpBytes;
}

uint32_t* VirtualSubstreamSection::close(uint32_t* out, SubstreamProgress* progress, GpuAddress returnPoint) {
    out = Scheduler(*this, out, progress).run();
    lanes_.clear();
    launches_.clear();
    waits_.clear();
    // The reset leaves no hardware substream selected, so the caller has to select one at the
    // return point.
    return CDM::writeJump(progress ? progress->writeReset(out) : out, returnPoint);
}

}  // namespace ZQV
