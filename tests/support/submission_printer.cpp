/*
 * Writes a submission as indented lines of text, one line for each record found. Control runs from
 * printSubmission through printCommand, which picks a printer by command type, to printSegment,
 * which picks the body printer from a table by segment kind. Each level passes a nested
 * WordPrinter down. That is a small value with a reference to the same stream and a depth one
 * higher, so nothing has to be restored on return and the text appears in call order. Types and
 * kinds that are not listed end in failDecoding instead of being left out of the output.
 */
#include "tests/support/submission_printer.h"

#include "platform/system/log.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/fast_render_decoder.h"
#include "tests/support/render_stream_walker.h"

namespace nyxel::test {
namespace {

using namespace ZQV;

// A table row that ties a segment kind to its printed name and its body decoder.
struct SegmentPrinter {
    SegmentKind kind;
    const char* name;
    /// Prints the part of a segment that depends on its kind. Null if there is no decoder for this kind.
    void (*printBody)(const WordPrinter&, const KernelCommand&);
};

// Rows are found by their kind, not by position, so their order is free. A new kind needs a row
// here, or printSegment reports it as unknown. With a null printer, as for machine learning, only
// the header line, barriers and side records appear.
constexpr SegmentPrinter kSegmentPrinters[] = {
    {SegmentKind::Render, "render", printRenderStream},
    {SegmentKind::FastRender, "fast render", printFastRenderCommand},
    {SegmentKind::Compute, "compute", printComputeCommand},
    {SegmentKind::MachineLearning, "machine learning", nullptr},
};

// Prints nothing for an empty barrier, so callers need no check of their own.
void printBarrier(const WordPrinter& printer, std::string_view name, StageBarrier barrier) {
    if (!barrier.empty()) {
        printer.line(name, {{"source", barrier.source}, {"destination", barrier.destination}});
    }
}

void printSideRecords(const WordPrinter& printer, const KernelCommand& segment) {
    constexpr const char* kFenceLists[] = {"wait", "fragment wait", "update", "fragment update"};
    const auto fences = segment.fences();
    const auto timestamps = segment.timestamps();
    // One index selects both the fences and the timestamps of a list, so the two must run in
    // parallel, and fences() may not have more lists than kFenceLists has names. Timestamps show
    // the index itself: list 2 belongs to "update".
    for (size_t list = 0; list < fences.size(); ++list) {
        for (const uint16_t fence : fences[list]) {
            printer.line(kFenceLists[list], {{"fence", fence}});
        }
        for (const auto [resourceID, sampleIndex] : timestamps[list]) {
            printer.line("timestamp", {{"list", list}, {"resource", resourceID}, {"sample", sampleIndex}});
        }
    }
    for (const uint16_t group : segment.resourceGroups()) {
        printer.line("uses", {{"group", group}});
    }
    for (const ZQVResourceGroupWriteRange& range : segment.writeRanges()) {
        // The size counts units of kUnit bytes. It is widened to 64 bits before the
        // multiplication, so the product can't wrap in a narrower type.
        printer.line("writes", {{"address", range.address},
                                {"bytes", uint64_t{range.size} * ZQVResourceGroupWriteRange::kUnit},
                                {"percent", range.share}});
    }
}

void printSegment(const WordPrinter& printer, const KernelCommand& segment) {
    const ZQVStreamHardwareCommandRec head = segment.head();
    const SegmentPrinter* row = std::ranges::find(kSegmentPrinters, head.kind, &SegmentPrinter::kind);
    // The lines below dereference `row`, so they rely on failDecoding not returning.
    if (row == std::end(kSegmentPrinters)) {
        failDecoding("unknown segment kind %u", toUnderlying(head.kind));
    }
    // The label brings its own leading space and quotes, so an unlabelled segment leaves no gap. A
    // skipped render segment labelled blur prints as: render segment "blur" (skipped).
    const std::string label = segment.label().empty() ? "" : " \"" + segment.label() + '"';
    printer.line(sys::format("%s segment%s%s", row->name, label.c_str(), head.skip ? " (skipped)" : ""),
                 {{"bytes", segment.bytes().size()}, {"resources", segment.resources().size()}});

    const WordPrinter inner = printer.nested();
    printBarrier(inner, "back-facing barrier", head.backFacingBarrier);
    printBarrier(inner, "front-facing barrier", head.frontFacingBarrier);
    printSideRecords(inner, segment);
    // A skipped segment still shows its barriers, fences and resources, but its body is not
    // decoded.
    if (row->printBody && !head.skip) {
        row->printBody(inner, segment);
    }
}

// Both signal types and both wait types are read through EventCommand, so they must share the
// layout of its arguments.
void printEvent(const WordPrinter& printer, std::string_view name, const KernelCommand& command) {
    const EventCommandArgs args = command.as<EventCommand>().args;
    printer.line(name, {{"event", args.eventName}, {"value", args.value}});
}

// Updates and copies are both read as SparseMappingCommand. Only the number of runs is printed,
// not the runs themselves.
void printMappings(const WordPrinter& printer, std::string_view name, const KernelCommand& command) {
    const auto head = command.as<SparseMappingCommand>();
    printer.line(name,
                 {{"from", head.sourceResourceID}, {"to", head.destinationResourceID}, {"runs", head.entryCount}});
}

}  // namespace

WordPrinter::Field::Field(std::string_view name, uint64_t value) : name(name) {
    constexpr uint64_t kLargestDecimal = 65536;
    // The limit itself is still decimal: 65536 prints as 65536, but 65537 prints as 0x10001.
    text = sys::format(value <= kLargestDecimal ? "%lu" : "0x%lx", value);
}

WordPrinter::Field::Field(std::string_view name, uint64_t value, std::initializer_list<std::string_view> names)
    : Field(name, value) {
    // The delegated constructor has already stored the number, which stays if the value is past
    // the end of the list or its name is empty. An empty name can therefore mark a gap: with {"a",
    // "", "c"}, value 1 prints as 1 and value 2 as c.
    if (value < names.size() && !names.begin()[value].empty()) {
        text = names.begin()[value];
    }
}

std::string flagNames(std::initializer_list<std::pair<std::string_view, bool>> flags) {
    std::string text;
    for (const auto& [name, isSet] : flags) {
        if (isSet) {
            text.append(text.empty() ? "" : "+").append(name);
        }
    }
    return text.empty() ? "none" : text;
}

void WordPrinter::line(std::string_view name, std::initializer_list<Field> fields) const {
    // Indents by two spaces per level, so a field printed at depth 1 gives "  uses  group=3".
    out_ << std::string(2 * depth_, ' ') << name;
    for (const auto& [field, text] : fields) {
        out_ << "  " << field << '=' << text;
    }
    out_ << '\n';
}

void printCounterSamples(const WordPrinter& printer, std::string_view side, const CounterSampleRec& samples) {
    // The element type of the list is deduced from the first entry, which is why only that one
    // spells out std::pair.
    for (const auto& [moment, index] : {std::pair("start", samples.startIndex), {"end", samples.endIndex}}) {
        // Start and end are tested separately, so a command that samples at one moment only gets
        // one line.
        if (index != CounterSampleRec::kNone) {
            printer.line("timestamp", {{"at", side.empty() ? moment : std::string(side) + ' ' + moment},
                                       {"resource", samples.bufferId},
                                       {"sample", index}});
        }
    }
}

void printCommand(const WordPrinter& printer, const KernelCommand& command) {
    // There is no default case: each listed type returns, and any other value falls through to
    // failDecoding below.
    switch (command.type()) {
        using enum KernelCommandType;
        case Segment: return printSegment(printer, command);
        case SignalEvent:
        case SignalEventAgent: return printEvent(printer, "signal", command);
        case WaitEvent: return printEvent(printer, "wait", command);
        case WaitLateEvalEvent: return printEvent(printer, "late-evaluated wait", command);
        case UpdateSparseMappings: return printMappings(printer, "update mappings", command);
        case CopySparseMappings: return printMappings(printer, "copy mappings", command);
        case EndSparseMappings: return printer.line("end of mappings");
        case DropResourceGroup: return printer.line("drop", {{"group", command.as<DropResourceGroupCommand>().group}});
        case FinalizeDashboard: return printer.line("finalize dashboard");
    }
    failDecoding("unknown command type 0x%x", toUnderlying(command.type()));
}

void printSubmission(const WordPrinter& printer, const TravikSubmission& submission) {
    printer.line("submission", {{"bytes", submission.kernelCommands.size()}});
    for (const KernelCommand& command : commandsOf(submission)) {
        printCommand(printer.nested(), command);
    }
}

}  // namespace nyxel::test
