/*
 * Decodes a render command's control stream into a list of steps and prints such steps as text.
 * The walker takes the first word of a command, picks a decoder by its block type, and lets that
 * decoder take the remaining words, check them and move the read position. Draw and state steps
 * share the walker's state object, which is copied before its next change, so each step keeps the
 * state of its moment. The printers index into words by fixed positions and rely on the walker
 * having accepted them first.
 */
#include "tests/support/render_stream_walker.h"

#include "hardware/raster/zqvs_pass_info.h"
#include "hardware/raster/zqvs_raster_token.h"

namespace nyxel::test {
namespace {

using namespace ZQV;

// Viewport records differ in their first word by the count they carry, so the count is cleared
// before the comparison. They then share the key 0xC00, and a later viewport record replaces an
// earlier one even if the counts differ. Any other header is its own key.
uint32_t stateRecordKey(uint32_t header) {
    return StateRecordHeader::ViewportCount.with(header, 0) == RenderStreamState::kRasterToken
               ? RenderStreamState::kRasterToken
               : header;
}

class RenderStreamWalker {
public:
    RenderStreamWalker(const KernelCommand& command, GpuAddress start) : command_(command), next_(start) {}

    // Decodes one command per pass until the end word. The limit is tested before each decode,
    // because a stream whose jumps form a loop would otherwise fill the list without end.
    RenderSteps walk() {
        constexpr size_t kLongestStream = 4'000'000;
        RenderSteps steps;
        do {
            if (steps.size() == kLongestStream) {
                failDecoding("the render stream does not end");
            }
            // The last step was moved into the list, so all fields are set afresh; the decoders
            // count on `words` being empty before the first take().
            step_ = {};
            step_.address = next_;
            step_.kind = decodeCommand();
            steps.push_back(std::move(step_));
        } while (steps.back().kind != Step::End);
        return steps;
    }

private:
    using Step = RenderStep::Kind;

    uint32_t take() {
        const auto word = command_.read<uint32_t>(next_);
        next_ += sizeof word;
        return step_.words.emplace_back(word);
    }

    // Reads only the words still missing: after the header, an 8-byte command needs one more. A
    // second call for the same command reads nothing and converts the words again, which the
    // indexed indirect draw relies on.
    template <class Command>
    Command takeRestOf() {
        while (step_.words.size() < sizeof(Command) / sizeof(uint32_t)) {
            take();
        }
        return step_.as<Command>();
    }

    void require(bool known) const {
        if (!known) {
            failDecoding("unknown word 0x%08x at 0x%lx", step_.words[0], step_.address);
        }
    }

    void requireListed(GpuAddress address) const {
        if (!command_.canReach(address)) {
            failDecoding("the word at 0x%lx names 0x%lx, which its command does not list", step_.address, address);
        }
    }

    // Gives the state for writing, and copies it first if a step still shares it. Three state
    // pointers after a draw cause one copy: the first finds the draw's reference, the other two
    // find the walker as sole owner.
    RenderStreamState& changeState() {
        if (state_.use_count() > 1) {
            state_ = std::make_shared<RenderStreamState>(*state_);
        }
        return *state_;
    }

    // Takes the header itself, so the decoders start with one word in `words`. A stream may end
    // only outside a call, hence the test for an empty return stack. Draws leave the switch to
    // pick up the state in force.
    Step decodeCommand() {
        const uint32_t word = take();
        switch (VDM::kBlock.get<VDM::Block>(word)) {
            using enum VDM::Block;
            case StatePointer: return followStatePointer();
            case State: return decodeState(word);
            case Barrier: return decodeBarrier(word);
            case Link: return followLink(word);
            case Draw: decodeDraw(word); break;
            case PatchDraw: decodePatchDraw(word); break;
            default: require(word == VDM::kEndWord && returnPoints_.empty()); return Step::End;
        }
        step_.state = state_;
        return Step::Draw;
    }

    // Files the record under its key, where it replaces the one in force. The count must not be
    // zero, because the record's first word is read as its header.
    Step followStatePointer() {
        const auto pointer = takeRestOf<uint64_t>();
        const uint32_t count = StateRecordPointer::kWordCount.get(pointer);
        step_.target = StateRecordPointer::address(pointer);
        // Packing the address and size again must give the same 64 bits, which rejects a pointer
        // with bits that these fields do not explain. The count is in words but make() takes
        // bytes, so 5 words are passed as 20.
        require(count != 0 && pointer == StateRecordPointer::make(step_.target, count * sizeof(uint32_t)));
        step_.record = readArrayAt<uint32_t>(command_.memoryFrom(step_.target), 0, count);
        if (step_.record[0] == FragmentStateWords::kHeader) {
            requireListed(fromWords<FragmentStateWords>(step_.record).program.address());
        }
        changeState().records[stateRecordKey(step_.record[0])] = step_.record;
        return Step::StatePointer;
    }

    // The low bits of the header tell which items follow, and kStateItemWords gives the length of
    // each. Building the header again from those bits rejects a word with anything else set.
    Step decodeState(uint32_t header) {
        const auto items = static_cast<uint32_t>(header & lowBits(VDM::kStateItemWords.size()));
        require(items != 0 && header == VDM::stateHeader(items));
        for (const unsigned item : SetBits(items)) {
            Words& words = changeState().items[static_cast<VDM::StateItem>(bit(item))];
            words.resize(VDM::kStateItemWords[item]);
            std::ranges::generate(words, [&] { return take(); });
        }
        if (items & VDM::kVertexProgram) {
            requireListed(state_->vertexProgram());
        }
        if (items & VDM::kMeshPrograms) {
            requireListed(state_->objectProgram());
            requireListed(state_->meshProgram());
        }
        // These items are lists of addresses, two words each, so their word counts must be even.
        // The test of `items` comes before the map lookup because operator[] would add an empty
        // entry for an item that was never set.
        for (const auto item : {VDM::kVertexProgramAddress, VDM::kMeshProgramAddresses}) {
            for (size_t word = 0; (items & item) && word < state_->items[item].size(); word += 2) {
                requireListed(StageProgramWords{state_->items[item][word], state_->items[item][word + 1]}.address());
            }
        }
        step_.state = state_;
        return Step::State;
    }

    Step decodeBarrier(uint32_t word) {
        using VDM::BarrierWord;
        if (word != VDM::kReturnWord) {
            constexpr uint32_t kKnownBits = BarrierWord::kAliasedEncoderStages;
            require((word & ~kKnownBits) == 0);
            return Step::Barrier;
        }
        require(!returnPoints_.empty());
        next_ = returnPoints_.back();
        returnPoints_.pop_back();
        // The indirect commands that end here may change any state, so all of it must be set again for later draws.
        state_ = std::make_shared<RenderStreamState>();
        return Step::Return;
    }

    // The rest of the link is taken first, which leaves next_ where a call must resume: if the
    // last word is at 0x1004, 0x1008 is pushed. The header must equal the one built from the
    // target for either a call or a jump.
    Step followLink(uint32_t word) {
        step_.target = takeRestOf<VDM::Link>().target();
        const bool isCall = word == VDM::Link::call(step_.target).header;
        require(isCall || word == VDM::Link::to(step_.target).header);
        if (isCall) {
            returnPoints_.push_back(next_);
        }
        next_ = step_.target;
        return isCall ? Step::Call : Step::Jump;
    }

    template <class Command>
    void takeIndirectDraw() {
        requireListed(takeRestOf<Command>().arguments.address());
    }

    // Needs a restart index set since the stream began or since the last return, which empties the
    // state. An index bound of UINT32_MAX skips the check of the index address.
    template <class Command>
    void takeIndexedDraw() {
        const auto draw = takeRestOf<Command>();
        require(state_->items.contains(VDM::kRestartIndex));
        if (draw.indexBound != UINT32_MAX) {
            requireListed(VDM::addressInDraw(draw.header, draw.indicesLow, draw.indicesHigh));
        }
    }

    void decodeDraw(uint32_t word) {
        using VDM::DrawWord;
        // Only the bits from kHasIndexBound upwards choose the form; the lower ones may vary. The
        // indexed forms need both flags.
        constexpr uint32_t kIndexed = DrawWord::kHasIndices(1) | DrawWord::kHasIndexBound(1);
        switch (word & ~lowBits(DrawWord::kHasIndexBound.shift)) {
            case DrawWord::kDirectForm: takeRestOf<VDM::Draw>(); break;
            case DrawWord::kIndirectForm: takeIndirectDraw<VDM::IndirectDraw>(); break;
            case DrawWord::kDirectForm | kIndexed: takeIndexedDraw<VDM::IndexedDraw>(); break;
            case DrawWord::kIndirectForm | kIndexed:
                // The first call takes all the words and checks the index address; the second
                // takes none and checks the arguments.
                takeIndexedDraw<VDM::IndexedIndirectDraw>();
                takeIndirectDraw<VDM::IndexedIndirectDraw>();
                break;
            case VDM::MeshDraw::kForm: takeRestOf<VDM::MeshDraw>(); break;
            case VDM::IndirectMeshDraw::kForm: takeIndirectDraw<VDM::IndirectMeshDraw>(); break;
            default: require(false);
        }
    }

    void decodePatchDraw(uint32_t word) {
        const uint32_t form = VDM::kAddressByte4.with(word, 0);
        if (form == VDM::PatchDraw::kForm) {
            takeRestOf<VDM::PatchDraw>();
        } else {
            require(form == VDM::IndirectPatchDraw::kForm);
            takeIndirectDraw<VDM::IndirectPatchDraw>();
        }
    }

    const KernelCommand& command_;
    GpuAddress next_;
    RenderStep step_;
    std::vector<GpuAddress> returnPoints_;
    // Shared with the steps that show it, so change it through changeState() or replace it whole;
    // a direct edit would alter earlier steps.
    std::shared_ptr<RenderStreamState> state_ = std::make_shared<RenderStreamState>();
};

void printDepthAndStencil(const WordPrinter& printer, const ISPMainRecord& record) {
    using Depth = DepthStencilISPBits;
    printer.line("tests",
                 {{"depth",
                   Depth::Dcmpmode.get(record.frontFace),
                   {"never", "less", "equal", "less-or-equal", "greater", "not-equal", "greater-or-equal", "always"}},
                  {"enabled", flagNames({{"depth-write", !Depth::Dwritedisable.get(record.frontFace)},
                                         {"stencil", Depth::FaceStencilPres.get(record.control)},
                                         {"scissor", ISPControlWord::Scenable.get(record.control)},
                                         {"depth-bias", ISPControlWord::Dbenable.get(record.control)},
                                         {"visibility", ISPControlWord::Vistest.get(record.control)}})}});
}

void printViewports(const WordPrinter& printer, const Words& words) {
    const auto tiles = [](uint32_t word) {
        return std::to_string(TileClipWords::kFirstTile.get(word)) + ".." +
               std::to_string(TileClipWords::kLastTile.get(word));
    };
    // The header holds the number of viewports less one, hence `<=`. Each viewport has two words
    // after the header, so the second one uses words 3 and 4.
    for (uint32_t viewport = 0; viewport <= StateRecordHeader::ViewportCount.get(words[0]); ++viewport) {
        printer.line("viewport",
                     {{"tile columns", tiles(words[1 + 2 * viewport])}, {"tile rows", tiles(words[2 + 2 * viewport])}});
    }
}

// Switches on the key instead of the raw header, so that viewport records of any count reach one
// case.
void printStateRecord(const WordPrinter& printer, const Words& words) {
    switch (stateRecordKey(words[0])) {
        case VertexOutputRecord::kHeader:
            return printer.line(
                "vertex outputs",
                {{"words", OutputSizesWord::kOutputWords.get(fromWords<VertexOutputRecord>(words).outputSizes)}});
        case ISPMainRecord::kHeader: return printDepthAndStencil(printer, fromWords<ISPMainRecord>(words));
        case ISPFragmentRecord::kHeader: {
            const auto record = fromWords<ISPFragmentRecord>(words);
            return printer.line("fragments", {{"pass type",
                                               FragmentControlBits::kPasstype.get(record.control),
                                               {"opaque", "translucent", "feedback", "translucent-feedback"}},
                                              {"pass mask", record.passMask}});
        }
        case FragmentStateWords::kHeader:
            return printer.line("fragment program",
                                {{"state load", fromWords<FragmentStateWords>(words).program.address()}});
        case RenderStreamState::kRasterToken: return printViewports(printer, words);
        case PipelineRasterRecord::kHeader:
            return printer.line(
                "rasteriser",
                {{"primitives",
                  PipelineRasterRecord::RasterizerDiscard.get(fromWords<PipelineRasterRecord>(words).control),
                  {"drawn", "discarded"}}});
        case WindingRecord::kHeader:
            return printer.line(
                "faces", {{"front", WindingRecord::FrontFaceDir.get(words[1]), {"clockwise", "counter-clockwise"}},
                          {"culled", WindingRecord::Cullmode.get(words[1]), {"none", "front", "back"}}});
        case TableIndexRecord::kHeader: {
            const auto indices = fromWords<TableIndexRecord>(words);
            return printer.line("table indices", {{"scissor", indices.scissor}, {"depth bias", indices.depthBias}});
        }
        case VaryingStateRecord{}.header:
            return printer.line("varyings", {{"counts", words[1]}, {"second list", words[2]}});
        default: return printer.line("state record", {{"header", words[0]}, {"words", words.size()}});
    }
}

// Prints one line, for the first item that matches in the order below. Program addresses come from
// the step's state, which already includes this command.
void printStateCommand(const WordPrinter& printer, const RenderStep& step) {
    const uint32_t header = step.words[0];
    if (header & VDM::kVertexProgram) {
        printer.line("vertex program", {{"state load", step.state->vertexProgram()}});
    } else if (header & VDM::kMeshPrograms) {
        printer.line("mesh programs", {{"object", step.state->objectProgram()}, {"mesh", step.state->meshProgram()}});
    } else if (header & VDM::kTessellationControl) {
        printer.line("tessellation", {{"control", step.words[1]}, {"scale", step.words[2]}});
    } else {
        printer.line(header & VDM::kRestartIndex ? "restart index" : "state", {{"value", step.words[1]}});
    }
}

void printDrawCommand(const WordPrinter& printer, const Words& words) {
    using VDM::DrawWord;
    // The value indexes the names, so 3 is line-strip and 9 is triangle-strip. Empty names hold
    // the places of values without one; removing them would shift the rest.
    const WordPrinter::Field primitive{
        "primitive",
        DrawWord::kPrimitive.get(words[0]),
        {"point", "line", "", "line-strip", "", "line-loop", "triangle", "", "", "triangle-strip", "", "triangle-fan",
         "patch", "tile-dispatch", "quad", "quad-strip"}};
    // Patch draws are told by their block before any DrawWord flag is read. Mesh is tested before
    // indirect, so a draw with both flags prints as a mesh draw.
    if (VDM::kBlock.get<VDM::Block>(words[0]) == VDM::Block::PatchDraw) {
        printer.line("draw patches", {{"header", words[0]}});
    } else if (DrawWord::kMesh.get(words[0])) {
        printer.line("draw mesh", {primitive});
    } else if (DrawWord::kIndirect.get(words[0])) {
        printer.line(DrawWord::kHasIndices.get(words[0]) ? "draw indexed indirect" : "draw indirect", {primitive});
    } else if (DrawWord::kHasIndices.get(words[0])) {
        printer.line("draw indexed", {primitive, {"indices", words[2]}, {"instances", words[3]}, {"base", words[4]}});
    } else {
        printer.line("draw", {primitive, {"vertices", words[1]}, {"instances", words[2]}, {"start", words[3]}});
    }
}

}  // namespace

// Takes the key, so viewport records are found only under kRasterToken. The reference points into
// the map and is valid while this state keeps the record.
const Words& RenderStreamState::recordWords(uint32_t header) const {
    const auto found = records.find(header);
    if (found == records.end()) {
        failDecoding("no state record 0x%08x is in force", header);
    }
    return found->second;
}

// Throws std::out_of_range, from at(), if no vertex program has been set.
GpuAddress RenderStreamState::vertexProgram() const {
    const Words& words = items.at(VDM::kVertexProgram);
    return StageProgramWords{words[1], words[2]}.address();
}

GpuAddress RenderStreamState::objectProgram() const {
    const Words& words = items.at(VDM::kMeshPrograms);
    return StageProgramWords{words[1], words[2]}.address();
}

GpuAddress RenderStreamState::meshProgram() const {
    const Words& words = items.at(VDM::kMeshPrograms);
    return StageProgramWords{words[3], words[4]}.address();
}

// The steps own their words and share ownership of their states, so they stay valid after the
// walker is gone.
RenderSteps walkRenderStream(const KernelCommand& command, GpuAddress start) {
    return RenderStreamWalker(command, start).walk();
}

RenderSteps walkRenderStream(const KernelCommand& command) {
    return walkRenderStream(command, command.record<GpuAddress>());
}

RenderSteps stepsOfKind(const RenderSteps& steps, RenderStep::Kind kind) {
    RenderSteps found;
    std::ranges::copy_if(steps, std::back_inserter(found), [&](const RenderStep& step) { return step.kind == kind; });
    return found;
}

void printRenderStream(const WordPrinter& printer, const KernelCommand& command) {
    const auto record = command.record<ZQVRenderCommandRec>();
    printCounterSamples(printer, "vertex", record.tiling.counters);
    printCounterSamples(printer, "fragment", record.render.common.counters);
    // The walk finishes before the first step is printed, so a stream that fails to decode prints
    // no steps.
    for (const RenderStep& step : walkRenderStream(command)) {
        switch (step.kind) {
            using enum RenderStep::Kind;
            case StatePointer: printStateRecord(printer, step.record); break;
            case State: printStateCommand(printer, step); break;
            case Draw: printDrawCommand(printer, step.words); break;
            case Barrier: printer.line("barrier", {{"word", step.words[0]}}); break;
            case Jump: printer.line("jump", {{"target", step.target}}); break;
            case Call: printer.line("call", {{"target", step.target}}); break;
            case Return: printer.line("return"); break;
            case End: printer.line("end of stream"); break;
        }
    }
}

}  // namespace nyxel::test
