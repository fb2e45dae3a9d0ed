// Links any compiler reply, and binds resources to its program. No access may leave the reply's tables and sections.
#include "compiler/linker/zqvs_dynamic_loader.h"
#include "compiler/remap/zqvs_binding_remap.h"
#include "compiler/reply/zqvs_program_binding_lists.h"
#include "fuzz/fuzz_support.h"
#include "tests/support/device_fixture.h"
#include "tests/support/every_variant.h"
#include "tests/support/placed_image.h"
#include "tests/support/test_image.h"

using namespace ZQV;
using namespace ZQV::DynamicLoader;

namespace {

// Builds the remap in all six combinations of style and extra metadata, and discards the results:
// the code only has to get through without a bad access.
void remap(const ZQKDeserializedReply& reply) {
    static const std::vector<uint32_t> offsets(1 << 14);
    for (const RemapStyle style : {RemapStyle::Direct, RemapStyle::ExecuteIndirect, RemapStyle::Intersection}) {
        for (const bool extra : {false, true}) {
            ProgramBindingRemap(reply, ProgramType::Compute,
                                {.useExtraMetadata = extra, .style = style, .driverOffsets = offsets});
        }
    }
    ProgramBindingRemap::isShaderExecuteIndirectCompatible(reply, false);
    for (const bool deferred : {false, true}) {
        std::ignore = ProgramBindingsAndDMAList(reply, deferred);
    }
    VisibleFunctionsMap().populate(reply, 0);
}

// Takes one placed copy of the reply through linking in order: internal relocations, constants for
// the exported symbols, two loads, and last the reversal of the relocations, on the same sections
// that they were applied to.
void link(Device& device, const ZQKDeserializedReply& reply) {
    test::PlacedImage placed(reply, device, "input", uint64_t{1} << 36);
    placed.linkInfo.applyInternalRelocations(placed.sections, ImageRole::Callee);
    constexpr std::array<uint8_t, 8> kValue{1};
    for (const auto& [name, symbol] : placed.linkInfo.exportedSymbols) {
        placed.linkInfo.applySPIConstantRelocation(name, kValue, placed.sections);
    }

    RuntimeState first, second;
    const DylibBuiltinState::MainBuiltinPsoState builtin;
    const ModuleInfo modules[] = {{&placed.linkInfo, placed.sections}};
    // The first load names one state twice, the second names two different states. `first` is not
    // reset in between.
    for (const EntryPointInfo& entry : {EntryPointInfo{&first, &first}, EntryPointInfo{&second, &first}}) {
        // Discarded, because a link error is a valid answer to a damaged reply.
        std::string error;
        load(
            device,
            {.modules = modules, .modulesToLink = modules, .entryPoints = {&entry, 1}, .mainBuiltinPsoState = &builtin},
            &error);
    }
    placed.linkInfo.revertInternalRelocations(placed.sections);
}

void bindEveryVariant(Device& device, const ZQKDeserializedReply& reply) {
    for (const test::VariantKind& kind : test::everyVariantKind()) {
        const auto variant = kind.make(device, reply, {.supportIndirectCommandBuffers = true});
        // A temporary that ends with this statement, so it is gone before `variant` is.
        test::BoundProgram{*variant};
    }
}

void useReply(std::span<const uint8_t> image) {
    ZQKDeserializedReply reply;
    // The section can be looked up only once deserialize() has succeeded, so the order of these
    // tests matters.
    if (!reply.deserialize(image) || reply.section(ReplySection::Common).size > fuzz::kMaxCommonSize) {
        return;
    }
    // Never destroyed, because globals that it uses may be destroyed first.
    static const auto* const owner = new Ref<ZQVDeviceBase>(newTestDevice());
    remap(reply);
    link(Device::of(**owner), reply);
    bindEveryVariant(Device::of(**owner), reply);
}

}  // namespace

// One plain reply and one array that contains it, so that both paths of the test function start
// from real input.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    fuzz::SeedFolder seeds(*argc, *argv);
    seeds.add(test::completeTestImage());
    seeds.add(ImageBuilder::buildArray({{"a", test::completeTestImage()}}));
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // The same bytes are tried as a single reply and as an array, whatever the first attempt
    // gives.
    useReply({data, size});
    if (ZQKReplyArray array; array.deserialize({data, size})) {
        array.getDebugStringAvailableNames();
        for (const std::span<const uint8_t> member : array.members()) {
            useReply(member);
        }
    }
    return 0;
}
