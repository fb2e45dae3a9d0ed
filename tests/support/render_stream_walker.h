// Follows a render command's control stream as the GPU would, through links and calls, and keeps the state at each
// draw. Fails on unknown words, and on addresses that the command does not list.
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

/// The state that a draw uses. The control stream contains `items` itself, but only pointers to `records`.
struct RenderStreamState {
    /// The key of the viewport record in `records`: the record's first word without the viewport count.
    static constexpr uint32_t kRasterToken = 0xC00;

    std::map<ZQV::VDM::StateItem, Words> items;
    std::map<uint32_t, Words> records;  ///< Keyed by the first word of each record.

    const Words& recordWords(uint32_t header) const;
    template <class Record>
    Record record() const {
        return fromWords<Record>(recordWords(Record::kHeader));
    }
    /// The address of the state-load program, which sets up the vertex shader's registers.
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
    ZQV::GpuAddress target = 0;                      ///< The address that a jump, call or state pointer contains.
    Words record;                                    ///< The words to which a state pointer points.
    std::shared_ptr<const RenderStreamState> state;  ///< Null unless the step is a draw or a state command.

    bool isDraw() const { return kind == Kind::Draw; }
    template <class Command>
    Command as() const {
        return fromWords<Command>(words);
    }
};

using RenderSteps = std::vector<RenderStep>;

RenderSteps walkRenderStream(const KernelCommand& command, ZQV::GpuAddress start);
RenderSteps walkRenderStream(const KernelCommand& command);

RenderSteps stepsOfKind(const RenderSteps& steps, RenderStep::Kind kind);
inline RenderSteps drawsOf(const KernelCommand& command) {
    return stepsOfKind(walkRenderStream(command), RenderStep::Kind::Draw);
}

void printRenderStream(const WordPrinter& printer, const KernelCommand& command);

}  // namespace nyxel::test
