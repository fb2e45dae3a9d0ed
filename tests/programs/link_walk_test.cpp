// Compute pipelines that link functions and libraries at random, are extended at random, and go at random. All the
// while, the code of each refers to what its own link has supplied.
#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"
#include "platform/travik/memory/address_space.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/programs/stage_description.h"

#include <gmock/gmock.h>

#include <set>

namespace ZQV {
namespace {

using DynamicLoader::LinkInfo;
using DynamicLoader::ModuleInfo;

std::set<GpuAddress> addressesOf(std::span<const ModuleInfo> images, std::string_view function) {
    std::set<GpuAddress> addresses;
    for (const ModuleInfo& image : images) {
        addresses.insert(image.linkInfo->addressForSymbol(function, image.sections.code.gpuAddress));
    }
    addresses.erase(LinkInfo::kNoAddress);
    return addresses;
}

void expectOwnReferences(const LinkedStage& stage) {
    const std::vector<ModuleInfo> images = imagesOf(stage);
    for (const auto& [linkInfo, sections] : images) {
        uint32_t low = 0;
        for (const LinkInfo::Relocation& relocation : linkInfo->externalRelocations) {
            const uint8_t* const instruction = sections.code.data + relocation.offset;
            GpuAddress address = 0;
            switch (relocation.kind) {
                case RelocationKind::SymbolValue: continue;  // A global binding.
                case RelocationKind::SymbolLow: low = readImmediate(instruction); continue;
                case RelocationKind::SymbolHigh: address = uint64_t{readImmediate(instruction)} << 32 | low; break;
                case RelocationKind::GotAddress:
                    address = loadUnaligned<uint64_t>(stage.loader_runtime_state.got->cpuAddress() +
                                                      linkInfo->gotSlotOffset(relocation.symbol));
                    break;
                default: address = ZQVUvraInstruction_BL_0::decode(instruction, ZQVUvraInstruction_BL_0::kSize)->target;
            }
            const std::string_view function = linkInfo->symbolOf(relocation);
            EXPECT_THAT(addressesOf(images, function), testing::Contains(address))
                << linkInfo->name << ": " << function;
        }
    }
}

void expectOwnConstructors(const LinkedStage& stage) {
    std::vector<GpuAddress> constructors;
    for (const auto& [linkInfo, sections] : imagesOf(stage)) {
        if (linkInfo->globalConstructor) {
            constructors.push_back(sections.code.gpuAddress + linkInfo->globalConstructor->offset);
        }
    }
    const auto& table = stage.loader_runtime_state.global_constructors;
    std::vector<GpuAddress> listed;
    for (const uint64_t* slot = table ? table->cpuAddress<uint64_t>() + 1 : nullptr; slot && *slot != 0; ++slot) {
        listed.push_back(*slot);
    }
    EXPECT_THAT(listed, testing::UnorderedElementsAreArray(constructors));
}

class LinkWalk : public PipelineTest {
protected:
    /// An indirect command has the tables only from the pipeline's record.
    void expectOwnIndirectRecord(const ComputePipeline& pipeline) {
        if (!pipeline.supports_indirect_command_buffers) {
            return;
        }
        const auto memory = core.deviceRef.addressSpace().resolve(pipeline.pipeline_state_gpu_address);
        ASSERT_TRUE(memory);
        const auto record = loadUnaligned<ComputeExecuteIndirectRecord>(memory->bytes);
        const DynamicLoader::RuntimeState& state = pipeline.loader_runtime_state;
        EXPECT_EQ(record.got, state.got ? state.got->gpuAddress() : 0);
        EXPECT_EQ(record.global_constructors, state.global_constructors ? state.global_constructors->gpuAddress() : 0);
        EXPECT_EQ(record.scs_per_shader_config_table, pipeline.scs_per_shader_config_table.gpuAddress());
    }

    uint32_t below(size_t count) { return std::uniform_int_distribution<uint32_t>(0, count - 1)(random_); }
    std::string anyName() { return "f" + std::to_string(below(6)); }

    std::string anyReferences() {
        std::string fields;
        for (const char* list : {"calls", "address_references", "table_references"}) {
            if (below(3) == 0) {
                fields += sys::format("%s: [\"%s\", \"%s\"], ", list, anyName().c_str(), anyName().c_str());
            }
        }
        return fields + (below(4) == 0 ? "global_textures: [" + std::to_string(below(4)) + "], " : "");
    }

    Ref<NYQFunction> newBinaryFunction() {
        constexpr const char* kTypes[] = {"Visible", "Visible", "Intersection, intersection_variants: 2",
                                          "Intersection, emulation: {group: 1}"};
        const auto made = function(anyName(), std::string("type: ") + kTypes[below(4)] + ", " + anyReferences());
        EXPECT_TRUE(device->compileVisibleFunction(*made, {}, &error)) << outcome();
        return made;
    }

    Ref<NYQDynamicLibrary> newLibrary() {
        std::string functions = below(4) == 0 ? "{name: \"start\", type: Visible, is_constructor: true}, " : "";
        for (const std::string& name : std::set<std::string>{anyName(), anyName()}) {
            functions += "{name: \"" + name + "\", type: Visible, " + anyReferences() + "}, ";
        }
        const auto source =
            device->newLibraryWithSource("{install_name: \"l\", functions: [" + functions + "]}", &error);
        return device->newDynamicLibrary(*source, &error);
    }

    template <class Object>
    std::vector<Object> some(const std::vector<Object>& stock, size_t most) {
        std::vector<Object> chosen(below(most + 1));
        std::ranges::generate(chosen, [&] { return stock[below(stock.size())]; });
        return chosen;
    }

    Pipeline newPipeline() {
        // A kernel that traces rays reads a table of its own.
        NYQComputePipelineDescriptor descriptor = kernel(anyReferences() + (below(2) ? "buffers: [62], " : ""));
        descriptor.supportAddingBinaryFunctions = true;
        descriptor.supportIndirectCommandBuffers = below(4) == 0;
        descriptor.maxCallStackDepth = below(4);
        descriptor.linkedFunctions.binaryFunctions = some(functions_, 4);
        descriptor.preloadedLibraries = some(libraries_, 6);
        return create(descriptor);
    }

    /// Every seventh replaces one.
    void stockUp(auto& stock, auto make) {
        stock.resize(std::max<size_t>(stock.size(), 8));
        for (auto& object : stock) {
            if (!object || below(7 * stock.size()) == 0) {
                object = make();
            }
        }
    }

    std::mt19937 random_{1};
    std::vector<Ref<NYQFunction>> functions_;
    std::vector<Ref<NYQDynamicLibrary>> libraries_;
    std::vector<Pipeline> pipelines_;
};

TEST_F(LinkWalk, EachPipelineRefersToWhatItsOwnLinkSupplies) {
    int linked = 0;
    for (int step = 0; step < 400 && !HasFailure(); ++step) {
        SCOPED_TRACE(step);
        stockUp(functions_, [this] { return newBinaryFunction(); });
        stockUp(libraries_, [this] { return newLibrary(); });
        pipelines_.resize(10);
        const Pipeline& source = pipelines_[below(10)];
        Pipeline made = source && below(2) == 0
                            ? source->newComputePipelineStateWithAdditionalBinaryFunctions(some(functions_, 3), &error)
                            : newPipeline();
        linked += made && implOf(made).isLinked();
        // Many lack a symbol.
        if (made || below(4) == 0) {
            pipelines_[below(10)] = std::move(made);
        }
        for (const Pipeline& pipeline : pipelines_) {
            if (pipeline) {
                expectOwnReferences(implOf(pipeline));
                expectOwnConstructors(implOf(pipeline));
                expectOwnIndirectRecord(implOf(pipeline));
            }
        }
    }
    EXPECT_GT(linked, 100);
}

}  // namespace
}  // namespace ZQV
