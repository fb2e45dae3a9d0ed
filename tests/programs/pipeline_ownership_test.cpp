// Pipelines that are made from the same functions: each owns what it links, so making or releasing one never changes
// another.
#include "hardware/isa/zqvs_move_instructions.h"
#include "platform/travik/memory/address_space.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "tests/programs/render_pipeline_fixture.h"
#include "tests/programs/stage_description.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using Bytes = std::vector<uint8_t>;
using Libraries = std::vector<Ref<NYQDynamicLibrary>>;

// Copies the bytes, so a snapshot stays as it was when the memory behind it changes later. An
// empty span still adds an entry, which keeps the entries behind it at the same places in two
// lists.
void append(std::vector<Bytes>& all, std::span<const uint8_t> bytes) {
    all.emplace_back(bytes.begin(), bytes.end());
}

// Compares values by their representation, which suits flat ones such as counts and sizes; what a
// pointer in them refers to is not followed.
template <class Value>
void appendValue(std::vector<Bytes>& all, const Value& value) {
    append(all, {reinterpret_cast<const uint8_t*>(&value), sizeof value});
}

void appendImage(std::vector<Bytes>& all, const DynamicLoader::ImageSections& sections) {
    for (const BufferView* view :
         {&sections.code, &sections.constants, &sections.strings, &sections.data, &sections.common}) {
        append(all, {view->data, view->size});
    }
}

void appendNeeds(std::vector<Bytes>& all, const DynamicLoader::RuntimeState& state,
                 const LinkedProgramVariant& program) {
    // Either table may be null. A missing one adds no entry, so a pipeline that gains or loses a
    // table also differs in the number of entries.
    for (const HeapBuffer* table : {state.got.get(), state.global_constructors.get()}) {
        if (table) {
            append(all, {table->cpuAddress<uint8_t>(), table->size()});
        }
    }
    appendValue(all, std::array{state.stackBytes(), state.total_ipr_buffer_bytes});
    appendValue(all, program.view().needs.allocation());
    appendValue(all, program.view().argumentBytes());
    append(all, program.view().encoder.bytes());
}

/// Everything that the GPU sees of a stage, but for the addresses at which it lies.
std::vector<Bytes> stateOf(const LinkedStage& stage) {
    // The order is fixed: the stage's own program, its libraries, then the programs of its
    // intersection sets. Two results can therefore be compared as a whole.
    std::vector<Bytes> all;
    appendImage(all, stage.stageVariant()->imageSections());
    appendNeeds(all, stage.loader_runtime_state, *stage.stageVariant());
    for (const DynamicLibrary::Use& library : stage.dylib_resources) {
        appendImage(all, library->moduleInfo().sections);
    }
    for (const auto& set : stage.intersection_pipeline_sets) {
        for (const IntersectionPipeline& pipeline : set->pipelines()) {
            appendImage(all, pipeline.variant->imageSections());
            appendNeeds(all, pipeline.runtimeState, *pipeline.variant);
        }
    }
    return all;
}

/// What a descriptor says of the stage that a case is about.
struct StageInputs {
    Ref<NYQFunction> function;
    NYQLinkedFunctions linked{};
    Libraries libraries{};
    uint32_t callDepth = 1;
};

// Turns the same inputs into a kernel, vertex, fragment or intersection function's pipeline and
// returns the stage in a common form, so that one check serves all four. The members are public
// because kKinds, outside the class, takes the addresses of its methods.
class PipelineOwnership : public RenderPipelineTest {
public:
    Ref<NYQFunction> compiled(const std::string& name, const std::string& fields) {
        Ref<NYQFunction> result = function(name, fields);
        EXPECT_TRUE(device->compileVisibleFunction(*result, {}, &error)) << outcome();
        return result;
    }

    // The count makes each install name unique, as in tint1 and tint2, while the function keeps
    // the plain name by which code calls it. Two libraries with the same function can thus exist
    // side by side.
    Ref<NYQDynamicLibrary> library(const std::string& name, const std::string& fields = {}) {
        const std::string source = "{install_name: \"" + name + std::to_string(++libraryCount_) +
                                   "\", functions: [{name: \"" + name + "\", type: Visible, " + fields + "}]}";
        return device->newDynamicLibrary(*device->newLibraryWithSource(source, nullptr), &error);
    }

    /// Holds a pipeline, and finds the stage in it that was made from the inputs.
    struct Made {
        // Keeps the stage alive, as the pointer below leads into this pipeline. Assigning an empty
        // Made releases the one and clears the other.
        Ref<NYQAllocation> pipeline;
        const LinkedStage* stage;
    };

    Made makeKernel(const StageInputs& inputs) {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = inputs.function;
        descriptor.linkedFunctions = inputs.linked;
        descriptor.preloadedLibraries = inputs.libraries;
        descriptor.maxCallStackDepth = inputs.callDepth;
        const Pipeline pipeline = create(descriptor);
        return {pipeline, pipeline ? &implOf(pipeline) : nullptr};
    }
    Made makeVertex(const StageInputs& inputs) {
        NYQRenderPipelineDescriptor descriptor = render();
        descriptor.vertexFunction = inputs.function;
        descriptor.vertexLinkedFunctions = inputs.linked;
        descriptor.vertexPreloadedLibraries = inputs.libraries;
        descriptor.maxVertexCallStackDepth = inputs.callDepth;
        const State state = make(descriptor);
        return {state, &impl(state).stage(RenderStage::Vertex)};
    }
    Made makeFragment(const StageInputs& inputs) {
        NYQRenderPipelineDescriptor descriptor = render("", "");
        descriptor.fragmentFunction = inputs.function;
        descriptor.fragmentLinkedFunctions = inputs.linked;
        descriptor.fragmentPreloadedLibraries = inputs.libraries;
        descriptor.maxFragmentCallStackDepth = inputs.callDepth;
        const State state = make(descriptor);
        return {state, &impl(state).stage(RenderStage::Fragment)};
    }
    /// The function is linked to a kernel that is the same each time.
    Made makeWithIntersection(StageInputs inputs) {
        // The tested function moves to the front of the binary functions and tracer_ takes its
        // place as the kernel: main with {shade} becomes tracer_ with {main, shade}. It has to be
        // compiled beforehand, like other binary functions. inputs is a copy, so the caller's
        // lists stay as they are.
        inputs.linked.binaryFunctions.insert(inputs.linked.binaryFunctions.begin(), inputs.function);
        inputs.function = tracer_;
        return makeKernel(inputs);
    }

private:
    // One kernel for all pipelines of a test, so a difference between two of them cannot come from
    // it. It is made during construction, so the device must exist by then.
    const Ref<NYQFunction> tracer_ = function("tracer");
    int libraryCount_ = 0;
};

// Holds a name for messages, the start of the function's description and the method that builds
// the pipeline. The second text ends in a comma because more fields are put behind it.
// makeWithIntersection is absent: it takes its inputs by value, so its type does not fit, and its
// function must be compiled first.
constexpr std::tuple<const char*, const char*, PipelineOwnership::Made (PipelineOwnership::*)(const StageInputs&)>
    kKinds[] = {
        {"kernel", "", &PipelineOwnership::makeKernel},
        {"vertex function", "type: Vertex, ", &PipelineOwnership::makeVertex},
        {"fragment function", "type: Fragment, ", &PipelineOwnership::makeFragment},
};

// Records the state of one pipeline, then makes a second that shares a function or library with it
// but differs in one respect. The first must stay the same, byte for byte, while the second exists
// and after it is gone. Five differences and four kinds of function give 20 cases.
TEST_F(PipelineOwnership, PipelinesFromOneFunctionLeaveEachOtherAlone) {
    using Apply = std::function<void(StageInputs&, bool second)>;
    // Both pipelines use this library, but each brings its own clamp, so the call inside the
    // shared code has to lead to different places.
    const Ref<NYQDynamicLibrary> caller = library("tint", "calls: [\"clamp\"]");
    const Ref<NYQDynamicLibrary> textured = library("tint", "global_textures: [1]");
    const std::tuple<const char*, const char*, Apply> differences[] = {
        {"a binary function", "calls: [\"shade\"]",
         [&](StageInputs& inputs, bool second) {
             inputs.linked.binaryFunctions = {
                 compiled("shade", second ? "type: Visible, constant_data: [1]" : "type: Visible")};
         }},
        {"the callee of a library", "calls: [\"tint\"]",
         [&](StageInputs& inputs, bool) { inputs.libraries = {caller, library("clamp")}; }},
        {"a relocation", "constant_data: [0, 0, 0, 0], data_symbols: [{name: \"gain\", offset: 2}]",
         [&](StageInputs& inputs, bool second) {
             // Both inputs refer to the same function object, so the second call replaces the
             // relocation with which the first pipeline was made. The first must keep its 7 at
             // offset 2 all the same.
             inputs.function->setRelocations(
                 {NYQConstantRelocation{"gain", makeData({second ? uint8_t{2} : uint8_t{7}, 9})}});
         }},
        {"a global binding", "calls: [\"tint\"]",
         [&](StageInputs& inputs, bool second) {
             // The second pipeline also takes a library with buffer bindings, which may move the
             // texture that the shared library reads. One value in the shared code might then not
             // serve both.
             inputs.libraries = {textured};
             if (second) {
                 inputs.libraries.push_back(library("other", "global_buffers: [3]"));
             }
         }},
        {"the call depth", "program: {base_spill_bytes: 64, spill_bytes: 320, base_ipr_bytes: 16, ipr_bytes: 48}",
         [&](StageInputs& inputs, bool second) { inputs.callDepth = second ? 8 : 2; }},
    };

    const auto check = [&](const std::string& type, const std::string& fields, const Apply& apply, auto makePipeline) {
        // An intersection function is linked as a binary function and so needs its code first; the
        // other kinds are compiled with their pipeline.
        StageInputs inputs{type.starts_with("type: Intersection") ? compiled("main", type + fields)
                                                                  : function("main", type + fields)};
        // Copied before apply changes the lists, so both pipelines start from the same inputs. The
        // copy still refers to the same function object, which the relocation case depends on.
        StageInputs other = inputs;
        apply(inputs, false);
        const Made first = makePipeline(inputs);
        ASSERT_TRUE(first.stage) << outcome();
        const std::vector<Bytes> before = stateOf(*first.stage);

        apply(other, true);
        Made second = makePipeline(other);
        ASSERT_TRUE(second.stage) << outcome();
        // Gives the other checks their meaning: with two equal states, an overwrite of the first
        // by the second would go unseen.
        EXPECT_NE(stateOf(*second.stage), before) << "it must have what differs";
        EXPECT_EQ(stateOf(*first.stage), before) << "while there is a second";
        // Releases the pipeline and then its inputs, so functions and libraries that the second
        // alone used go too. Anything the first had borrowed from them would be lost here.
        second = {};
        other = {};
        EXPECT_EQ(stateOf(*first.stage), before) << "after it";
    };
    for (const auto& [difference, fields, apply] : differences) {
        for (const auto& [kind, type, makePipeline] : kKinds) {
            SCOPED_TRACE(std::string(kind) + ", " + difference);
            check(type, fields, apply, [&](const StageInputs& inputs) { return (this->*makePipeline)(inputs); });
        }
        SCOPED_TRACE(std::string("intersection function, ") + difference);
        check("type: Intersection, ", fields, apply,
              [&](const StageInputs& inputs) { return makeWithIntersection(inputs); });
    }
}

// An image needs a copy for each pipeline where it refers to something that varies between them.
// References to itself come out the same, so pipelines can share it.
TEST_F(PipelineOwnership, ImagesThatReferOnlyToThemselvesAreNotCopied) {
    const StageInputs inputs{
        function("main", "constant_data: [1], data_symbols: [{name: \"table\"}], address_references: [\"table\"]")};
    const Made first = makeKernel(inputs), second = makeKernel(inputs);
    EXPECT_EQ(first.stage->stageVariant()->program_address(), second.stage->stageVariant()->program_address());

    const Ref<NYQDynamicLibrary> recursive = library("tint", "address_references: [\"tint\"]");
    const Made third = makeKernel({function("main", "calls: [\"tint\"]"), {}, {recursive}});
    EXPECT_EQ(third.stage->dylib_resources.at(0).shared(), DynamicLibrary::of(*recursive));
}

TEST_F(PipelineOwnership, PipelinesThatAreGoneLeaveNoMemory) {
    NYQComputePipelineDescriptor descriptor = kernel("calls: [\"helper\"]");
    descriptor.linkedFunctions.functions = {function("helper", "type: Visible")};
    // The first creation comes before the count, so that blocks which stay in use for later
    // pipelines belong to the baseline.
    ASSERT_TRUE(create(descriptor)) << outcome();
    const size_t blocks = core.heaps.liveBlockCount();
    for (int i = 0; i < 2000; ++i) {
        create(descriptor);
    }
    EXPECT_EQ(core.heaps.liveBlockCount(), blocks);
}

// Just the pipeline is added to the set, and the memory of each image behind it has to become
// resident: the stage's own program, a library, a binary function, and a linked and an emulated
// intersection function.
TEST_F(PipelineOwnership, AResidencySetBringsAllTheCodeAndDataOfAStage) {
    const std::string large = "common_bytes: 65535, ";  // So that each image has a chunk of its own.
    StageInputs inputs{};
    inputs.libraries = {library("tint", large)};
    inputs.linked.functions = {function("hit", "type: Intersection, " + large)};
    inputs.linked.binaryFunctions = {compiled("shade", "type: Visible, " + large),
                                     compiled("emulated", "type: Intersection, emulation: {group: 1}, " + large)};
    for (const auto& [kind, type, makePipeline] : kKinds) {
        SCOPED_TRACE(kind);
        inputs.function = function("main", type + large + "calls: [\"tint\", \"shade\"]");
        const Made made = (this->*makePipeline)(inputs);
        ASSERT_TRUE(made.stage) << outcome();
        const auto set = device->newResidencySetWithDescriptor({});
        set->addAllocation(made.pipeline.get());
        ASSERT_TRUE(set->commit());
        const std::vector<uint32_t> resident = static_cast<TravikNyxelResidencySet&>(*set)._groupRef.resourceIDs();
        for (const auto& [linkInfo, sections] : imagesOf(*made.stage)) {
            for (const BufferView* view : {&sections.code, &sections.constants, &sections.data, &sections.common}) {
                const auto memory = core.deviceRef.addressSpace().resolve(view->gpuAddress);
                // An empty section has no memory to look up. Its size is tested first, so value()
                // is not reached for it.
                EXPECT_TRUE(view->size == 0 || std::ranges::count(resident, memory.value().resourceID) != 0)
                    << linkInfo->name;
            }
        }
    }
}

class DerivedPipelines : public PipelineOwnership {
protected:
    Pipeline extend(const Pipeline& source, const Ref<NYQFunction>& added) {
        return source->newComputePipelineStateWithAdditionalBinaryFunctions({&added, 1}, &error);
    }
};

// The two derived pipelines share caller but get different callees, so caller's table must hold
// different addresses in each. Neither derivation may alter the source or the other pipeline.
TEST_F(DerivedPipelines, OfOneSourceLeaveItAndEachOtherAlone) {
    NYQComputePipelineDescriptor descriptor = kernel("calls: [\"late\"]");
    descriptor.supportAddingBinaryFunctions = true;
    const auto derive = [&](const Pipeline& source, const Ref<NYQFunction>& caller, const std::string& callee) {
        const Ref<NYQFunction> functions[] = {caller, compiled("callee", "type: Visible, strings: \"" + callee + "\"")};
        return source->newComputePipelineStateWithAdditionalBinaryFunctions(functions, &error);
    };
    // An image gets its slots when it is first placed, so those of the source's library lie behind the caller's.
    const auto caller = compiled("caller", "type: Visible, table_references: [\"callee\"]");
    NYQComputePipelineDescriptor plain = kernel();
    plain.supportAddingBinaryFunctions = true;
    // The derived pipeline is dropped at once; what counts is that caller has been placed before
    // the library late is made.
    ASSERT_TRUE(derive(create(plain), caller, "first")) << outcome();
    descriptor.preloadedLibraries = {library("late", "table_references: [\"late\"]")};
    const Pipeline source = create(descriptor);
    const std::vector<Bytes> sourceBefore = stateOf(implOf(source));

    const Pipeline derived = derive(source, caller, "first");
    ASSERT_TRUE(derived) << outcome();
    const std::vector<Bytes> before = stateOf(implOf(derived));
    const Pipeline other = derive(source, caller, "second");
    ASSERT_TRUE(other) << outcome();
    EXPECT_NE(stateOf(implOf(other)), before);
    EXPECT_EQ(stateOf(implOf(derived)), before);
    EXPECT_EQ(stateOf(implOf(source)), sourceBefore);
}

// The kernel does not call the preloaded library, yet the pipeline has to remember it, even
// through an extension that adds nothing, so that a function added later can call it.
TEST_F(DerivedPipelines, TakeFunctionsThatCallALibraryWhichTheirSourceLeavesUnused) {
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.supportAddingBinaryFunctions = true;
    descriptor.preloadedLibraries = {library("noise", "linker: {max_threads_per_threadgroup: 256}")};
    const Pipeline source = create(descriptor);
    const Pipeline copy = source->newComputePipelineStateWithAdditionalBinaryFunctions({}, &error);
    const Pipeline derived = extend(copy, compiled("marble", "type: Visible, calls: [\"noise\"]"));
    ASSERT_TRUE(derived) << outcome();
    // Only a pipeline whose functions may call the library pays for it.
    EXPECT_EQ(source->maxTotalThreadsPerThreadgroup(), 1024u);
    EXPECT_EQ(copy->maxTotalThreadsPerThreadgroup(), 1024u);
    EXPECT_EQ(derived->maxTotalThreadsPerThreadgroup(), 256u);

    // caller refers to a symbol outside its own image, but plain supplies it. Such a reference
    // alone must not bring in the thread limit of the unused library.
    const Ref<NYQFunction> others[] = {compiled("caller", "type: Visible, calls: [\"plain\"]"),
                                       compiled("plain", "type: Visible, global_buffers: [1]")};
    const Pipeline unaware = source->newComputePipelineStateWithAdditionalBinaryFunctions(others, &error);
    ASSERT_TRUE(unaware) << outcome();
    EXPECT_EQ(unaware->maxTotalThreadsPerThreadgroup(), 1024u);
}

// Both the preloaded library and a function added in an earlier step define noise. The reference
// in marble has to lead to the library's.
TEST_F(DerivedPipelines, CallTheLibrarysFunctionIfAnAddedOneHasTheSameName) {
    const Ref<NYQDynamicLibrary> noise = library("noise");
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.supportAddingBinaryFunctions = true;
    descriptor.preloadedLibraries = {noise};
    const Pipeline first = extend(create(descriptor), compiled("noise", "type: Visible"));
    const Pipeline second = extend(first, compiled("marble", "type: Visible, address_references: [\"noise\"]"));
    ASSERT_TRUE(second) << outcome();
    const DynamicLibrary& marble = *implOf(second).dylib_resources.back();
    const DynamicLibrary& callee = *DynamicLibrary::of(*noise);
    // The code holds the low 32 bits of the address as an immediate, so the expected address is
    // cut down in the same way.
    EXPECT_EQ(
        readImmediate(marble.moduleInfo().sections.code.data + marble.linkInfo().externalRelocations.at(0).offset),
        static_cast<uint32_t>(callee.linkInfo().addressForSymbol("noise", callee.codeAddress())));
}

// A function that reads the offset table needs a program that loads the table's address. A
// pipeline made with supportAddingBinaryFunctions is ready for that; one made without it refuses
// such a function but takes others.
TEST_F(DerivedPipelines, TakeNoFunctionThatReadsATableWhichTheirProgramNeverLoads) {
    const auto caller = compiled("caller", "type: Visible, table_references: [\"caller\"]");
    NYQComputePipelineDescriptor open = kernel();
    open.supportAddingBinaryFunctions = true;
    ASSERT_TRUE(extend(create(open), caller)) << outcome();

    // A table that the intersection functions load for themselves is of no use to others.
    constexpr char kIntersection[] = "type: Intersection, buffers: [35], table_references: [\"shown\"]";
    NYQComputePipelineDescriptor closed = kernel();
    closed.preloadedLibraries = {library("shown", "")};
    for (const bool hasTable : {false, true}) {
        if (hasTable) {
            closed.linkedFunctions.functions = {function("linked", kIntersection)};
        }
        const Pipeline source = create(closed);
        ASSERT_TRUE(source) << outcome();
        EXPECT_FALSE(extend(source, caller)) << hasTable;
        EXPECT_EQ(outcome(), "1 The pipeline was made without support for adding such functions");
        // added reads a table too, but as an intersection function it loads the table for itself,
        // so the closed pipeline can take it. shown reads none.
        const Ref<NYQFunction> others[] = {compiled("added", kIntersection), compiled("shown", "type: Visible")};
        EXPECT_TRUE(source->newComputePipelineStateWithAdditionalBinaryFunctions(others, &error)) << outcome();
    }
}

// Linked code has its binding offsets written into it, so an extension may append bindings but
// must not move those that are there.
TEST_F(DerivedPipelines, AddedGlobalBindingsLieBehindThoseThatCodeHoldsAlready) {
    NYQComputePipelineDescriptor descriptor = kernel("calls: [\"tint\"]");
    descriptor.preloadedLibraries = {library("tint", "global_textures: [1], global_threadgroup_buffers: [2]")};
    descriptor.supportAddingBinaryFunctions = true;
    const Pipeline source = create(descriptor);
    const std::vector<Bytes> before = stateOf(implOf(source));
    const auto immediatesOf = [](const DynamicLibrary& library) {
        std::vector<uint32_t> values;
        for (const auto& relocation : library.linkInfo().externalRelocations) {
            values.push_back(readImmediate(library.moduleInfo().sections.code.data + relocation.offset));
        }
        return values;
    };
    const Pipeline derived =
        extend(source, compiled("more", "type: Visible, global_buffers: [1], global_textures: [0, 1]"));
    ASSERT_TRUE(derived) << outcome();
    EXPECT_EQ(stateOf(implOf(source)), before);
    // tint keeps the offsets it had in the source: its texture at 0 and its threadgroup buffer at
    // 8.
    EXPECT_THAT(immediatesOf(*implOf(derived).dylib_resources.at(0)), testing::ElementsAre(0, 8));
    // The added block starts at 16: pointers for buffers 0 and 1 lie at 16 and 24, and texture 0
    // at 32. Texture 1 is found at 0, where the source had put it for tint.
    EXPECT_THAT(immediatesOf(*implOf(derived).dylib_resources.at(1)), testing::ElementsAre(16 + 8, 16 + 16, 0));
    const uint32_t sourceBytes = implOf(source).variant().view().argumentBytes();
    // The source's arguments end at 12, so 4 bytes bring the added block to 16. Two buffer
    // pointers and one texture of 8 bytes each follow, which makes 40 in all.
    EXPECT_EQ(implOf(derived).variant().view().argumentBytes(), sourceBytes + 4 + 2 * 8 + 8);
}

// Buffer 3 gives the kernel pointers for buffers 0 to 3, so buffer 1 needs no further argument.
// The derived pipeline still has to mark it as used.
TEST_F(DerivedPipelines, AddedFunctionsReadBuffersWhosePointersTheBlockHadAlready) {
    NYQComputePipelineDescriptor descriptor = kernel("global_buffers: [3]");
    descriptor.supportAddingBinaryFunctions = true;
    const Pipeline derived = extend(create(descriptor), compiled("more", "type: Visible, global_buffers: [1]"));
    ASSERT_TRUE(derived) << outcome();
    EXPECT_TRUE(implOf(derived).variant().use().buffers.test(1)) << "or nothing makes it resident";
}

// The kernel's buffer 3 brings four pointers of 8 bytes, for buffers 0 to 3, so the library's
// texture lies behind them at 32.
TEST_F(PipelineOwnership, LinkedCodeFindsItsBindingsBehindThoseOfTheKernel) {
    NYQComputePipelineDescriptor descriptor = kernel("global_buffers: [3], calls: [\"tint\"]");
    descriptor.preloadedLibraries = {library("tint", "global_textures: [1]")};
    const Pipeline pipeline = create(descriptor);
    ASSERT_TRUE(pipeline) << outcome();
    const DynamicLibrary& linked = *implOf(pipeline).dylib_resources.at(0);
    const uint32_t reference = linked.linkInfo().externalRelocations.at(0).offset;
    EXPECT_EQ(readImmediate(linked.moduleInfo().sections.code.data + reference), 4 * 8u);
}

TEST_F(DerivedPipelines, IndirectCommandsFindTheirOwnRecord) {
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.supportIndirectCommandBuffers = true;
    descriptor.supportAddingBinaryFunctions = true;
    const Pipeline source = create(descriptor);
    const Pipeline derived = extend(source, compiled("more", "type: Visible, program: {lm_spill_bytes: 8}"));
    ASSERT_TRUE(derived) << outcome();
    EXPECT_NE(derived->resourceIndex(), 0u);
    EXPECT_NE(derived->resourceIndex(), source->resourceIndex());
    EXPECT_NE(derived->uniqueIdentifier(), source->uniqueIdentifier());
    // Read while both pipelines exist, so a derivation that wrote over the source's record would
    // show here.
    for (const Pipeline& pipeline : {source, derived}) {
        EXPECT_EQ(core.pipelineTable.read<uint64_t>(static_cast<uint32_t>(pipeline->resourceIndex())),
                  pipeline->uniqueIdentifier());
    }
}

// The limit of an added function carries over to pipelines derived later: adding other, which has
// no limit of its own, leaves 256 and does not restore the source's value.
TEST_F(DerivedPipelines, AddedFunctionsLimitTheThreads) {
    const auto limited = compiled("limited", "type: Visible, linker: {max_threads_per_threadgroup: 256}");
    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.supportAddingBinaryFunctions = true;
    const Pipeline derived = extend(create(descriptor), limited);
    EXPECT_EQ(derived->maxTotalThreadsPerThreadgroup(), 256u);
    EXPECT_EQ(extend(derived, compiled("other", "type: Visible"))->maxTotalThreadsPerThreadgroup(), 256u);

    // The source alone can meet the demand for 512. The demand goes along into the extension,
    // where the 256 of limited cannot meet it.
    descriptor.maxTotalThreadsPerThreadgroup = 512;
    EXPECT_FALSE(extend(create(descriptor), limited));
    EXPECT_THAT(outcome(), testing::HasSubstr("descriptor[512] is larger than"));
}

TEST_F(PipelineOwnership, ALaunchThatCannotHoldItsSizesIsRefused) {
    constexpr char kRegisters[] = "2 Exceeds maximum interface register allocation";
    constexpr char kStack[] = "2 Compute pipeline exceeds available stack space";
    // Fields, call depth and expected outcome. 2040 register bytes are accepted and 2048 are not.
    // In the last case 16 bytes for each of 4294967295 calls come to 68719476720, which does not
    // fit in 32 bits and must not wrap round to a smaller size that passes.
    const std::tuple<const char*, uint64_t, const char*> cases[] = {
        {"program: {ipr_bytes: 2040}", 8, "none"},
        {"program: {ipr_bytes: 2048}", 8, kRegisters},
        {"program: {spill_bytes: 16}", UINT32_MAX, kStack},
    };
    for (const auto& [fields, depth, expected] : cases) {
        NYQComputePipelineDescriptor descriptor = kernel(fields);
        descriptor.maxCallStackDepth = depth;
        // Success is read from a null error, so one from an earlier pass must not linger.
        error = nullptr;
        create(descriptor);
        EXPECT_EQ(outcome(), expected) << fields;
    }
    NYQComputePipelineDescriptor descriptor = kernel();
    // The stack of an intersection function counts for the kernel that links it: 100000 bytes are
    // accepted at the default depth but not at 8.
    descriptor.linkedFunctions.binaryFunctions = {
        compiled("hit", "type: Intersection, program: {spill_bytes: 100000}")};
    EXPECT_TRUE(create(descriptor)) << outcome();
    descriptor.maxCallStackDepth = 8;
    EXPECT_FALSE(create(descriptor));
    EXPECT_EQ(outcome(), kStack);
}

}  // namespace
}  // namespace ZQV
