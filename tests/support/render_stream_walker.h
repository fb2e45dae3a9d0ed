// Walks a render command's control stream as the GPU would, through its links and calls, to the end word, and keeps the
// state that is in force at each draw. It fails on an unknown word and on an address that the command does not list.
#pragma once

#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "tests/support/submission_printer.h"

#include <map>

namespace nyxel::test {

using Words = std::vector<uint32_t>;

template <class Command>
Words wordsIn(const Command& command) {
    Words words(sizeof command / sizeof(uint32_t));
    std::memcpy(words.data(), &command, sizeof command);
    return words;
}

template <class Command>
Command fromWords(const Words& words) {
    return readAt<Command>({reinterpret_cast<const uint8_t*>(words.data()), words.size() * sizeof(uint32_t)}, 0);
}

/// The last value of every state item and of every kind of state record.
struct RenderStreamState {
    /// The key of the raster token, whose first word also counts its viewports.
    static constexpr uint32_t kRasterToken = 0xC00;

    std::map<ZQV::VDM::StateItem, Words> items;
    std::map<uint32_t, Words> records;  ///< By first word.

    const Words& recordWords(uint32_t header) const;
    template <class Record>
    Record record() const {
        return fromWords<Record>(recordWords(Record::kHeader));
    }
    /// The state-load programs.
    ZQV::GpuAddress vertexProgram() const;
    ZQV::GpuAddress objectProgram() const;
    ZQV::GpuAddress meshProgram() const;
    ZQV::GpuAddress fragmentProgram() const { return record<ZQV::FragmentStateWords>().program.address(); }
};

struct RenderStep {
    enum class Kind { StatePointer, State, Draw, Barrier, Jump, Call, Return, End };

    Kind kind = Kind::End;
    ZQV::GpuAddress address = 0;
    Words words;
    ZQV::GpuAddress target = 0;  ///< Of links and state pointers.
    Words record;                ///< What a state pointer names.
    /// Of a draw. Draws without a change between them share it.
    std::shared_ptr<const RenderStreamState> state;

    bool isDraw() const { return kind == Kind::Draw; }
    template <class Command>
    Command as() const {
        return fromWords<Command>(words);
    }
};

using RenderSteps = std::vector<RenderStep>;

RenderSteps walkRenderStream(const KernelCommand& command, ZQV::GpuAddress start);
/// From where the command's record says.
RenderSteps walkRenderStream(const KernelCommand& command);

RenderSteps stepsOfKind(const RenderSteps& steps, RenderStep::Kind kind);
inline RenderSteps drawsOf(const KernelCommand& command) {
    return stepsOfKind(walkRenderStream(command), RenderStep::Kind::Draw);
}

void printRenderStream(const WordPrinter& printer, const KernelCommand& command);

}  // namespace nyxel::test
