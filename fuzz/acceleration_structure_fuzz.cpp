// Tests the three kinds of input that ray tracing gets from outside. The first byte chooses one. Any descriptor can be
// sized, built and refitted; stored bytes are restored completely or not at all; and any build log can be printed.
#include "fuzz/fuzz_support.h"
#include "platform/system/recorder.h"
#include "raytracing/encoder/zqva_cpu_builder_encoder.h"
#include "raytracing/log/zqvs_bvh_debug_log.h"
#include "raytracing/zqvs_bvh_serialization.h"
#include "tests/support/device_fixture.h"

#include <nyxel/command_queue.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder4.h>

using namespace ZQV;
using namespace ZQV::fuzz;

namespace {

using Input = std::span<const uint8_t>;
using Structure = NYQAccelerationStructure;

// Turns bytes into calls on one shared device. The first byte picks a subject, and each take()
// then reads the next choices from the rest, so the order of these calls is the input's layout.
// Descriptors pass through useDescriptor(), which is instantiated for classic and for newer
// memory, and end in sizeAndEncode(). Stored bytes go to restore() and log bytes to printLog().
// The seeds are written from the same choice structs, so changing a struct's fields also changes
// what saved corpus files mean.
enum class Subject : uint8_t { ClassicDescriptor, NewerDescriptor, StoredBytes, BuildLog, Count };

// Shared by both structures and the buffer. It is also the number of zero bytes that restore()
// expects in a structure after a refusal.
constexpr uint64_t kStructureSize = 1024;

// Members are initialized in the order of their declaration, and all the others are made from
// `device`, so it must stay first.
struct Scene {
    Ref<Structure> newStructure() const {
        // Shared storage lets the CPU read the bytes, as restore() does when it counts zeros.
        return device->newAccelerationStructureWithSize(kStructureSize, {.storageMode = NYQStorageMode::Shared});
    }

    Ref<NYQDevice> device = newTestDevice();
    Ref<NYQCommandQueue> queue = device->newCommandQueue();
    Ref<NYQBuffer> buffer = device->newBufferWithLength(kStructureSize);
    Ref<Structure> first = newStructure(), second = newStructure();
};

// Created by the first call and then used for every later input, so what one input leaves in the
// buffer and in the two structures is still there for the next.
const Scene& scene() {
    // Never destroyed, because globals that it uses may be destroyed first.
    static const Scene* const scene = new Scene;
    return *scene;
}

/// What an acceleration structure is built from. Below `kInstances` are the geometry types, in geometryOf()'s order.
enum StructureKind : uint8_t { kTriangles, kCurves = 2, kMotionTriangles, kInstances = 6, kIndirectInstances, kKinds };

// Taken from raw input, so any value can arrive in any field. `keyframesOrInstances` is an
// instance count for kinds from `kInstances` up, and a motion keyframe count for the geometry
// kinds below.
struct StructureChoices {
    uint64_t keyframesOrInstances;
    uint8_t kind, usage, geometries, refitOptions;
    // `hasBuffers` is a set of bits: 1 for the instance and transform buffers, 2 for the instance
    // count's buffer and 4 for the transform count's. A value of 7 provides them all.
    // `strangerKind` matters only below `kInstances`, so its default means that all geometries are
    // of one kind.
    uint8_t instanceType = 0, transformType = 0, hasBuffers = 1, strangerKind = UINT8_MAX;
    uint64_t transforms = 0, stride = 0;
};

// fill() uses just the values that the chosen geometry type has members for. `dataSize` is both
// stride and element size, and zero leaves out the primitive data buffer as well.
struct GeometryChoices {
    uint64_t primitives, controlPoints = 0, dataSize = 0;
    uint16_t format = 0, keyframeBuffers = 0;
    uint8_t hasIndices = 1, indexType = 0, opaque = 0, allowsDuplicates = 1;
};

// Describes the whole scene buffer in the form that the memory model wants: the buffer itself for
// classic memory, or else a GPU address with a length. If it is not to be present, the result is a
// default range.
template <class Memory>
typename Memory::Range rangeIf(bool present) {
    if (!present) {
        return {};
    }
    if constexpr (Memory::kIsClassic) {
        return {scene().buffer};
    } else {
        return {scene().buffer->gpuAddress(), kStructureSize};
    }
}

// Recognizes the geometry types by their members, so that one function serves all six. A type with
// neither `triangleCount` nor `segmentCount` is taken for bounding boxes and must have
// `boundingBoxCount`. Counts and formats are passed on without limits, because the device has to
// cope with any of them.
template <class Memory, class Geometry>
void fill(Geometry& geometry, const GeometryChoices& choices) {
    // Fills a list of ranges for classic memory, and does nothing for the newer kind. The list
    // gets 0 to 7 ranges, so 10 gives 10 % 8 = 2. It need not agree with the descriptor's
    // motionKeyframeCount: the seed for motion triangles has three keyframes but two buffers.
    const auto fillKeyframes = [&](typename Memory::Keyframes& keyframes) {
        if constexpr (Memory::kIsClassic) {
            keyframes.assign(choices.keyframeBuffers % 8, rangeIf<Memory>(true));
        }
    };
    geometry.opaque = choices.opaque & 1;
    geometry.allowDuplicateIntersectionFunctionInvocation = choices.allowsDuplicates & 1;
    geometry.primitiveDataBuffer = rangeIf<Memory>(choices.dataSize != 0);
    geometry.primitiveDataStride = geometry.primitiveDataElementSize = choices.dataSize;
    if constexpr (requires { geometry.triangleCount; }) {
        geometry.triangleCount = choices.primitives;
        geometry.vertexFormat = NYQAttributeFormat(choices.format);
    } else if constexpr (requires { geometry.segmentCount; }) {
        geometry.segmentCount = choices.primitives;
        geometry.controlPointCount = choices.controlPoints;
        geometry.controlPointFormat = geometry.radiusFormat = NYQAttributeFormat(choices.format);
    } else {
        geometry.boundingBoxCount = choices.primitives;
    }
    if constexpr (requires { geometry.indexBuffer; }) {
        geometry.indexBuffer = rangeIf<Memory>(choices.hasIndices & 1);
        geometry.indexType = NYQIndexType(choices.indexType);
    }
    if constexpr (requires { geometry.vertexBuffers; }) {
        fillKeyframes(geometry.vertexBuffers);
    } else if constexpr (requires { geometry.boundingBoxBuffers; }) {
        fillKeyframes(geometry.boundingBoxBuffers);
    } else if constexpr (requires { geometry.controlPointBuffers; }) {
        fillKeyframes(geometry.controlPointBuffers);
    }
}

// `kind` indexes the array unchecked, so it must be below `kInstances`, which is 6. Both sources
// of it in useDescriptor() ensure that. The array's order must match StructureKind: curves at 2
// and motion triangles at 3, for example.
template <class Memory>
descriptors::AnyGeometry<Memory> geometryOf(uint8_t kind, const GeometryChoices& choices) {
    using namespace descriptors;
    const AnyGeometry<Memory> kinds[] = {
        TriangleGeometry<Memory>(),       BoundingBoxGeometry<Memory>(),       CurveGeometry<Memory>(),
        MotionTriangleGeometry<Memory>(), MotionBoundingBoxGeometry<Memory>(), MotionCurveGeometry<Memory>()};
    AnyGeometry<Memory> geometry = kinds[kind];
    // The visitor passes on the concrete type, which the `requires` tests in fill() depend on.
    std::visit([&](auto& own) { fill<Memory>(own, choices); }, geometry);
    return geometry;
}

// Builds into `first`, refits from there into `second`, and runs both. The command buffer must
// complete whatever the descriptor says. Waiting also keeps this work from overlapping with that
// of the next input, which uses the same structures and buffer.
void encodeClassic(const NYQAccelerationStructureDescriptor& descriptor, uint64_t refitOptions) {
    const auto commandBuffer = scene().queue->commandBuffer();
    const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
    encoder->buildAccelerationStructure(*scene().first, descriptor, *scene().buffer, 0);
    encoder->refitAccelerationStructure(*scene().first, descriptor, scene().second.get(), nullptr, 0, refitOptions);
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    require(commandBuffer->status() == NYQCommandBufferStatus::Completed);
}

// Ends the command buffer but does not commit it, so this covers what encoding does with a
// descriptor, whereas encodeClassic() also waits for the commands to run.
void encodeNewer(const NYQAccelerationStructureDescriptor& descriptor, uint64_t refitOptions) {
    const auto allocator = scene().device->newCommandAllocator();
    const auto commandBuffer = scene().device->newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(allocator.get());
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->buildAccelerationStructure(*scene().first, descriptor, rangeIf<NYQ4Memory>(true));
    encoder->refitAccelerationStructure(*scene().first, descriptor, nullptr, {}, refitOptions);
    encoder->endEncoding();
    commandBuffer->endCommandBuffer();
}

// Asks for the sizes first, and both must be multiples of 64. They are not compared with
// `kStructureSize`, so a descriptor that needs more room than the scene's structure or buffer has
// is still encoded.
template <class Memory>
void sizeAndEncode(NYQAccelerationStructureDescriptor& descriptor, const StructureChoices& choices) {
    // A build in an NYQCommandBuffer allocates memory for each motion keyframe. The input may ask for billions.
    constexpr uint32_t kMaxClassicKeyframes = 1024;
    descriptor.usage = choices.usage;
    const NYQAccelerationStructureSizes sizes = scene().device->accelerationStructureSizesWithDescriptor(descriptor);
    require(sizes.accelerationStructureSize % 64 == 0 && sizes.buildScratchBufferSize % 64 == 0);
    // The limit concerns classic memory and kinds that count keyframes. Triangles with 5000
    // keyframes are sized but not encoded there, while 5000 instances are encoded, as that number
    // is no keyframe count.
    if (!Memory::kIsClassic) {
        encodeNewer(descriptor, choices.refitOptions);
    } else if (choices.kind >= kInstances || choices.keyframesOrInstances <= kMaxClassicKeyframes) {
        encodeClassic(descriptor, choices.refitOptions);
    }
}

// Sets what direct and indirect instance descriptors have in common. Instances and motion
// transforms share one stride and one buffer, and the two types are cast without a range check, so
// values outside the enums reach the device too.
template <class Memory>
void useInstances(descriptors::Instances<Memory>& descriptor, const StructureChoices& choices) {
    descriptor.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType(choices.instanceType);
    descriptor.motionTransformType = NYQTransformType(choices.transformType);
    descriptor.instanceDescriptorStride = descriptor.motionTransformStride = choices.stride;
    descriptor.instanceDescriptorBuffer = descriptor.motionTransformBuffer = rangeIf<Memory>(choices.hasBuffers & 1);
    sizeAndEncode<Memory>(descriptor, choices);
}

// Reduces `kind` to 0 to 7 before anything else uses it: 14 becomes 6, which is `kInstances`.
// Kinds 6 and 7 each fill their own descriptor and meet in useInstances(). The others describe
// geometries, whose choices follow in the input.
template <class Memory>
void useDescriptor(Input input) {
    auto choices = take<StructureChoices>(input);
    choices.kind %= kKinds;
    if (choices.kind == kInstances) {
        descriptors::InstanceStructure<Memory> descriptor;
        descriptor.instanceCount = choices.keyframesOrInstances;
        descriptor.motionTransformCount = choices.transforms;
        // This length is chosen independently of `instanceCount`, so instances may outnumber the
        // structures listed, as in the seed with 10 instances and 2 structures.
        descriptor.instancedAccelerationStructures.assign(choices.geometries, scene().second);
        return useInstances(descriptor, choices);
    }
    if (choices.kind == kIndirectInstances) {
        descriptors::IndirectInstanceStructure<Memory> descriptor;
        descriptor.maxInstanceCount = choices.keyframesOrInstances;
        descriptor.maxMotionTransformCount = choices.transforms;
        descriptor.instanceCountBuffer = rangeIf<Memory>(choices.hasBuffers & 2);
        descriptor.motionTransformCountBuffer = rangeIf<Memory>(choices.hasBuffers & 4);
        return useInstances(descriptor, choices);
    }
    descriptors::PrimitiveStructure<Memory> descriptor;
    descriptor.motionKeyframeCount = choices.keyframesOrInstances;
    for (unsigned index = 0; index < choices.geometries; ++index) {
        // Only the second geometry can differ in kind. With three geometries, kind 0 and a
        // stranger of 2, the list is triangles, curves, triangles, which tests descriptors that
        // mix types.
        const uint8_t kind = index == 1 && choices.strangerKind < kInstances ? choices.strangerKind : choices.kind;
        descriptor.geometryDescriptors.push_back(geometryOf<Memory>(kind, take<GeometryChoices>(input)));
    }
    sizeAndEncode<Memory>(descriptor, choices);
}

// Tries the bytes as a primitive and as an instance structure, first letting the device create the
// structure and then restoring into an existing one. Either may be refused.
void restore(Input input) {
    NYQDevice& device = *scene().device;
    NYQInstanceAccelerationStructureDescriptor descriptor;
    descriptor.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType(take<uint8_t>(input));
    const std::span<const std::byte> bytes = std::as_bytes(input);
    // The null entry is there so that the list of referenced structures has a gap.
    const std::array<Structure*, 3> primitives{scene().first.get(), scene().second.get(), nullptr};

    // Skips large structures, which would only use up memory, but not impossibly large ones: those must be refused.
    if (const auto stored = SerializedBVH::parse(bytes);
        !stored || stored->structureSize() <= 1 << 20 || stored->structureSize() >> 48 != 0) {
        // Bytes that cannot be parsed get here too. A stored size of 2 MiB is skipped, whereas
        // 2^50 is tried, since shifting it right by 48 leaves 4. The results are ignored, because
        // both success and refusal are fine.
        device.deserializePrimitiveAccelerationStructureFromBytes(bytes, descriptor);
        device.deserializeInstanceAccelerationStructureFromBytes(bytes, primitives, descriptor);
    }

    // Has to be new for each input: the check below takes 1024 zero bytes as proof that nothing
    // was written, and the scene's own structures may hold earlier builds.
    const Ref<Structure> structure = scene().newStructure();
    // The primitive form is tried only if the instance form was refused. When both are refused,
    // the one check finds a partial write by either.
    if (!device.deserializeInstanceAccelerationStructure(*structure, bytes, primitives, descriptor) &&
        !device.deserializePrimitiveAccelerationStructure(*structure, bytes, descriptor)) {
        return require(std::ranges::count(contentsOf(*structure), std::byte{}) == kStructureSize);
    }
    // Whatever size the fuzz input has put into the structure's header, these calls must not overrun any buffer.
    const auto cpu = makeRef<ZQVQ7TFamilyRayTracingCPUBuilder>();
    cpu->copyAndCompactAccelerationStructure(*structure, *scene().second);
    cpu->serializePrimitiveAccelerationStructure(*structure, *scene().buffer, 0);
}

/// Prints the fuzz input as if GPU kernels had logged it. Log entries that the input is too short to fill get ID 1.
/// Such entries are not printed, which saves megabytes of text.
void printLog(Input input) {
    static const auto log = std::make_unique<BVHDebugLog>();
    input = input.first(std::min(input.size(), sizeof *log));
    // The log is reused, so its start is cleared for each input. Within the entries only the IDs
    // are reset. Other fields may keep bytes of an earlier input, which does no harm as entries
    // with ID 1 are not printed.
    std::memset(static_cast<void*>(log.get()), 0, offsetof(BVHDebugLog, entries));
    for (BVHDebugLogEntry& entry : log->entries) {
        entry.logID = 1;
    }
    // Must come after the resets, which would otherwise overwrite the input.
    std::ranges::copy(input, reinterpret_cast<uint8_t*>(log.get()));
    // The parity of the length decides whether there is a label, so no input byte is spent on it:
    // 41 bytes give one, 40 give null.
    bvhPrintDebugBufferContents(log.get(), input.size() % 2 ? "label" : nullptr);
}

// Writes each of the seven rows once for each memory model, which makes 14 seeds. The order of
// subject, structure and geometry is the order in which they are taken again.
void addDescriptorSeeds(SeedFolder& seeds) {
    constexpr uint8_t kRefit = NYQAccelerationStructureUsageRefit;
    constexpr uint8_t kFastTrace = NYQAccelerationStructureUsagePreferFastIntersection;
    // The values follow the order of the fields. The first row means one keyframe, triangles,
    // usage for refitting, two geometries and refit options 3, then 100 primitives with 12 bytes
    // of data each.
    const std::pair<StructureChoices, GeometryChoices> rows[] = {
        {{1, kTriangles, kRefit, 2, 3}, {100, 0, 12}},           {{1, kTriangles, 0, 1, 1}, {20'000}},
        {{1, kTriangles, kFastTrace, 1, 0}, {600'000}},          {{1, kCurves, kRefit, 1, 3}, {10, 40}},
        {{3, kMotionTriangles, kRefit, 1, 3}, {10, 0, 0, 0, 2}}, {{10, kInstances, 0, 2, 0}, {}},
        {{10, kIndirectInstances, 0, 0, 0, 4, 1, 7}, {}},
    };
    for (const Subject subject : {Subject::ClassicDescriptor, Subject::NewerDescriptor}) {
        for (const auto& [structure, geometry] : rows) {
            seeds.add(inputOf(subject, structure, geometry));
        }
    }
}

// Lays out an instance structure by hand: a header, 128 zero bytes for one instance, and 16 bytes
// of references, the first of which is the instance's offset in `body`.
void addStoredSeed(SeedFolder& seeds) {
    struct {
        BVHHeader header{};
        std::byte instance[128]{};
        uint64_t reference[2] = {sizeof header, 1};
    } body;
    body.header.version = kBvhVersion | BVHHeader::kInstances;
    // Sections are given as offsets in `body`. The references start 16 bytes before its end, and
    // the refit section starts at the end, so it has no bytes.
    body.header.size = body.header.refitSection = sizeof body;
    body.header.referenceSection = sizeof body - sizeof body.reference;
    const SerializedBVHHeader header{kBvhChipCode, body.header.version, sizeof header + sizeof body, sizeof body};
    // The zero byte is the instance descriptor type, which restore() takes before it looks at the
    // stored bytes.
    seeds.add(inputOf(Subject::StoredBytes, uint8_t{0}, header, body));
}

void addLogSeed(SeedFolder& seeds) {
    const auto log = std::make_unique<BVHDebugLog>();
    log->assertLine0 = 1;
    log->entryCount = 1;
    log->entries[0] = {.logID = 0x0322, .mask = 3};
    // Ends after the first entry to keep the seed small. printLog() makes up the remaining
    // entries.
    std::array<uint8_t, offsetof(BVHDebugLog, entries) + sizeof(BVHDebugLogEntry)> start;
    std::memcpy(start.data(), log.get(), start.size());
    seeds.add(inputOf(Subject::BuildLog, start));
}

}  // namespace

// libFuzzer calls this once, before the first input.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    SeedFolder seeds(*argc, *argv);
    addDescriptorSeeds(seeds);
    addStoredSeed(seeds);
    addLogSeed(seeds);
    return 0;
}

// The first byte is reduced modulo 4, so 6 selects StoredBytes. The recorder is declared first and
// thus lives through every call made for this input.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const sys::Recorder reportsOfMisuse;
    Input input(data, size);
    switch (Subject(take<uint8_t>(input) % toUnderlying(Subject::Count))) {
        case Subject::ClassicDescriptor: useDescriptor<NYQClassicMemory>(input); break;
        case Subject::NewerDescriptor: useDescriptor<NYQ4Memory>(input); break;
        case Subject::StoredBytes: restore(input); break;
        default: printLog(input);
    }
    return 0;
}
