// Measures operations on many objects, and on eight times as many. The time for one object must hardly differ.
#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/acceleration_structure_encoder.h>
#include <nyxel/command_queue.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/heap.h>
#include <nyxel/indirect_command.h>
#include <nyxel/library.h>

#include <algorithm>
#include <random>

namespace bench {
namespace {

using namespace nyxel;

// libraryOf() and functionsOf() both use this, so that an index stands for the same function when
// it is declared and when it is looked up.
std::string nameOf(int64_t index) {
    return "f" + std::to_string(index);
}

/// Compiles a library of `count` functions. `fieldsOf(index)` returns additional JSON fields for one of them.
template <class FieldsOf>
Ref<NYQLibrary> libraryOf(NYQDevice& device, int64_t count, const std::string& fields, FieldsOf fieldsOf) {
    // `fields` must be empty or end with a comma, as the list of functions follows it directly.
    std::string source = "{" + fields + "functions: [";
    for (int64_t index = 0; index < count; ++index) {
        // What fieldsOf() returns must be empty or begin with a comma. Without additional fields,
        // function 0 becomes {name: "f0", type: Visible}, followed by a comma.
        source += "{name: \"" + nameOf(index) + "\", type: Visible" + fieldsOf(index) + "},";
    }
    // Turns the comma after the last function into the closing bracket. `count` must be at least
    // 1, or this would overwrite the opening bracket instead.
    source.back() = ']';
    return device.newLibraryWithSource(source + "}", nullptr);
}

std::string noFields(int64_t) {
    return {};
}

// Looks up each function by its name, one call at a time. The result is in the order of the
// indices.
std::vector<Ref<NYQFunction>> functionsOf(NYQLibrary& library, int64_t count) {
    std::vector<Ref<NYQFunction>> functions(count);
    for (int64_t index = 0; index < count; ++index) {
        functions[index] = library.newFunctionWithName(nameOf(index));
    }
    return functions;
}

/// Links pairs of compiled functions that call each other.
void linkFunctions(benchmark::State& state) {
    const auto device = loadDevice();
    // index ^ 1 is the other function of a pair: f0 calls f1 and f1 calls f0, then f2 calls f3 and
    // f3 calls f2. This needs an even number of functions, hence the factor of 2.
    const auto library = libraryOf(*device, 2 * state.range(), "",
                                   [](int64_t index) { return ", calls: [\"" + nameOf(index ^ 1) + "\"]"; });
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction =
        device->newLibraryWithSource(R"({functions: [{name: "main"}]})", nullptr)->newFunctionWithName("main");
    descriptor.linkedFunctions.binaryFunctions = functionsOf(*library, 2 * state.range());
    // Compiles the functions before the loop, so that the time to create the pipeline does not
    // include it.
    for (const auto& function : descriptor.linkedFunctions.binaryFunctions) {
        device->compileVisibleFunction(*function, {}, nullptr);
    }
    for (auto _ : state) {
        Ref<NYQError> error;
        if (!device->newComputePipelineStateWithDescriptor(descriptor, &error)) {
            // SkipWithError() does not leave the function by itself, so the return is needed to
            // stop measuring.
            return state.SkipWithError(error->localizedDescription().c_str());
        }
    }
    // Counts pairs, which are half as many as the functions linked.
    reportCostInMemcpyBytes(state, state.range());
}
BENCHMARK(linkFunctions)->Name("growth/link_functions")->Arg(1'000)->Arg(8'000);

// Replaces one acceleration structure at a time, while all the others stay alive.
void replaceStructures(benchmark::State& state) {
    const auto device = loadDevice();
    std::vector<Ref<NYQAccelerationStructure>> structures(state.range());
    std::ranges::generate(structures, [&] { return device->newAccelerationStructureWithSize(1000); });
    // Without this, the structures would be released in the order in which they were created. The
    // fixed seed gives the same order in each run.
    std::ranges::shuffle(structures, std::mt19937(1));
    size_t victim = 0;
    for (auto _ : state) {
        // Released before its successor is created. The assignment alone would release it
        // afterwards, with one more structure alive in the meantime.
        structures[victim].reset();
        structures[victim] = device->newAccelerationStructureWithSize(1000);
        victim = (victim + 1) % structures.size();
    }
    reportCostInMemcpyBytes(state);
}
BENCHMARK(replaceStructures)->Name("growth/acceleration_structures")->Arg(8'000)->Arg(64'000);

/// Replaces buffers of mixed sizes at random, in a heap that is half full.
void replaceHeapBuffers(benchmark::State& state) {
    constexpr uint64_t kLargest = 65536;
    const auto device = loadDevice();
    // Sizes are spread evenly from 1 to kLargest and so average about half of it. With 4,000
    // buffers, they take about 131 of the heap's 262 million bytes.
    const auto heap = device->newHeapWithDescriptor({.size = kLargest * static_cast<uint64_t>(state.range())});
    std::mt19937 random(1);
    std::vector<Ref<NYQBuffer>> buffers(state.range());
    const auto replace = [&](Ref<NYQBuffer>& buffer) {
        // Gives up the old buffer first, so that the heap does not have to hold both at once.
        buffer.reset();
        // Adding 1 keeps the length from being 0 and makes kLargest itself possible.
        buffer = heap->newBufferWithLength(1 + random() % kLargest, NYQResourceStorageModePrivate);
    };
    std::ranges::for_each(buffers, replace);
    // Fragments the free memory, so that the cost no longer changes while it is measured.
    for (size_t round = 0; round < 10 * buffers.size(); ++round) {
        replace(buffers[random() % buffers.size()]);
    }
    for (auto _ : state) {
        replace(buffers[random() % buffers.size()]);
    }
    reportCostInMemcpyBytes(state);
}
BENCHMARK(replaceHeapBuffers)->Name("growth/heap_buffers")->Arg(4'000)->Arg(32'000);

/// Executes indirect dispatches with no barrier between them.
void executeDispatches(benchmark::State& state) {
    const auto device = loadDevice();
    const auto queue = device->newCommandQueue();
    // The commands inherit their pipeline from the encoder, which is why the loop sets one there
    // before it executes any of them.
    const auto commands = device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch, .inheritPipelineState = true}, state.range());
    NYQComputePipelineDescriptor descriptor;
    descriptor.supportIndirectCommandBuffers = true;
    descriptor.computeFunction =
        device->newLibraryWithSource(R"({functions: [{name: "main"}]})", nullptr)->newFunctionWithName("main");
    const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    for (auto _ : state) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->computeCommandEncoderWithDispatchType(NYQDispatchType::Concurrent);
        encoder->setComputePipelineState(pipeline.get());
        for (int64_t index = 0; index < state.range(); ++index) {
            // Executes a range of one command, so that the number of calls grows with the
            // argument. A single call for the whole range would measure something else.
            encoder->executeCommandsInBuffer(commands.get(), {static_cast<uint64_t>(index), 1});
        }
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
    }
    reportCostInMemcpyBytes(state, state.range());
}
BENCHMARK(executeDispatches)->Name("growth/indirect_dispatches")->Arg(2'000)->Arg(16'000);

/// Builds acceleration structures one after the other in the same scratch memory, and asks for their compacted sizes.
void writeCompactedSizes(benchmark::State& state) {
    const auto device = loadDevice();
    const auto queue = device->newCommandQueue();
    NYQAccelerationStructureBoundingBoxGeometryDescriptor boxes;
    boxes.boundingBoxCount = 10;
    // Room for the 10 boxes at 24 bytes each.
    boxes.boundingBoxBuffer = {device->newBufferWithLength(240)};
    NYQPrimitiveAccelerationStructureDescriptor descriptor;
    descriptor.geometryDescriptors = {boxes};
    const auto sizes = device->accelerationStructureSizesWithDescriptor(descriptor);
    // Enough for one build. All structures have the same descriptor, so each build needs the same
    // amount and can start at offset 0.
    const auto scratch = device->newBufferWithLength(sizes.buildScratchBufferSize);
    // Each size takes 4 bytes, at 4 times the index of its structure. With 3,200 structures the
    // last one is written at offset 12,796 of 12,800.
    const auto compactedSizes = device->newBufferWithLength(4 * state.range());
    std::vector<Ref<NYQAccelerationStructure>> structures(state.range());
    for (auto& structure : structures) {
        structure = device->newAccelerationStructureWithSize(sizes.accelerationStructureSize);
    }
    for (auto _ : state) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        for (const auto& structure : structures) {
            encoder->buildAccelerationStructure(*structure, descriptor, *scratch, 0);
        }
        // Asks for the sizes in a loop of its own, after all the builds have been recorded.
        for (size_t index = 0; index < structures.size(); ++index) {
            encoder->writeCompactedAccelerationStructureSize(*structures[index], *compactedSizes, 4 * index);
        }
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
    }
    reportCostInMemcpyBytes(state, state.range());
}
BENCHMARK(writeCompactedSizes)->Name("growth/compacted_sizes")->Arg(3'200)->Arg(25'600);

void findFunctions(benchmark::State& state) {
    const auto device = loadDevice();
    const auto library = libraryOf(*device, state.range(), "", noFields);
    for (auto _ : state) {
        // Each iteration looks up every function once, so the time includes making the names and
        // releasing the functions again.
        benchmark::DoNotOptimize(functionsOf(*library, state.range()));
    }
    reportCostInMemcpyBytes(state, state.range());
}
BENCHMARK(findFunctions)->Name("growth/library_functions")->Arg(4'000)->Arg(32'000);

void stitchGraphs(benchmark::State& state) {
    const auto device = loadDevice();
    const auto library = libraryOf(*device, state.range(), "", noFields);
    NYQStitchedLibraryDescriptor descriptor{.functions = functionsOf(*library, state.range())};
    for (int64_t index = 0; index < state.range(); ++index) {
        // Each graph has a name of its own and refers to one function of the library: stitched_f0
        // uses f0. Graphs and functions therefore grow together.
        descriptor.functionGraphs.push_back({"stitched_" + nameOf(index), {nameOf(index)}});
    }
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->newLibraryWithStitchedDescriptor(descriptor, nullptr, nullptr));
    }
    reportCostInMemcpyBytes(state, state.range());
}
BENCHMARK(stitchGraphs)->Name("growth/stitched_graphs")->Arg(4'000)->Arg(32'000);

void makeDynamicLibrary(benchmark::State& state) {
    const auto device = loadDevice();
    // The additional field applies to the library as a whole and ends with the comma that
    // libraryOf() needs before its list of functions.
    const auto library = libraryOf(*device, state.range(), "install_name: \"library\", ", noFields);
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->newDynamicLibrary(*library, nullptr));
    }
    reportCostInMemcpyBytes(state, state.range());
}
BENCHMARK(makeDynamicLibrary)->Name("growth/dynamic_library")->Arg(512)->Arg(4'096);

// Measures a source with a single function. It takes no argument, so unlike the others here it has
// no larger run to be compared with.
void readSource(benchmark::State& state) {
    const auto device = loadDevice();
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->newLibraryWithSource(R"({functions: [{name: "f"}]})", nullptr));
    }
    reportCostInMemcpyBytes(state);
}
BENCHMARK(readSource)->Name("programs/library_with_source");

}  // namespace
}  // namespace bench
