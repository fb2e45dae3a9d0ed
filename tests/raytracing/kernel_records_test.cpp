// What the kernels are told of a descriptor, in builds and refits: every member of a random one arrives in its place.
#include "raytracing/dispatch/zqvs_geometry_records.h"
#include "tests/raytracing/builder_fixture.h"
#include "tests/raytracing/scratch_entries.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

namespace ZQV {
namespace {

using InstanceType = NYQAccelerationStructureInstanceDescriptorType;

constexpr uint32_t kFastBuild = NYQAccelerationStructureUsagePreferFastBuild;
constexpr uint32_t kExtendedLimits = NYQAccelerationStructureUsageExtendedLimits;
constexpr uint32_t kMinimizeMemory = NYQAccelerationStructureUsageMinimizeMemory;

/// A geometry's record as the kernels read it.
struct ExpectedRecord {
    // The argument's type decides how many bytes are written, which is why callers cast:
    // `uint8_t(...)` at 67 must leave bytes 66 and 68 alone. `bytes.at` checks just the first
    // byte, so the whole value has to fit behind the offset.
    template <class T>
    void put(size_t offset, T value) {
        std::memcpy(&bytes.at(offset), &value, sizeof value);
    }
    // Reads four bytes unless told otherwise. Narrow members such as byte 67 or the two bytes at
    // 64 need their type spelled out, or their neighbours come along in the result.
    template <class T = uint32_t>
    T at(size_t offset) const {
        return loadUnaligned<T>(&bytes.at(offset));
    }

    // Starts as zeros, and `expectRecords` compares the whole array, so a byte that no `put`
    // reaches is expected to be zero in the kernels' record as well.
    std::array<uint8_t, sizeof(GeometryRecord)> bytes{};
    // The address of such a list is not known before the command is encoded. `expectRecords`
    // therefore reads it from the pass, checks the entries against these addresses and only then
    // puts it into its copy of the record.
    std::map<size_t, std::vector<GpuAddress>> keyframes{};  ///< By the offset of their list's address.
};

// Draws random descriptors and, while filling one in, notes what the kernels should be given for
// it. `checkScene` and `checkGeometries` each reset the running state, fill a descriptor, encode a
// build and a refit of it, and follow the launches' buffers to the records to compare. `Memory`
// selects the classic or the newer generation, and `written` tells the shared checks which
// structure the last command wrote.
class KernelRecords : public BuilderTest {
protected:
    // One expected value at an offset from the start of a record. `bytes` is the width in memory
    // and may be at most 8, the size of the variable it is read into.
    struct Field {
        size_t offset;
        uint64_t value;
        size_t bytes = 4;
    };

    static void expectFields(const Pass& pass, const char* subject, GpuAddress record,
                             std::initializer_list<Field> fields) {
        for (const Field& field : fields) {
            // Cleared for each field, because a copy of one, two or four bytes leaves the upper
            // ones as they are. The comparison is then with the value widened to 64 bits, on a
            // little-endian host.
            uint64_t found = 0;
            std::memcpy(&found, pass.command.memory(record + field.offset, field.bytes).data(), field.bytes);
            EXPECT_EQ(found, field.value) << subject << ", byte " << field.offset;
        }
    }
    // Fields are compared as integers, so a float is expected by its bit pattern: 1.0f as
    // 0x3F800000.
    static uint64_t bitsOf(float value) { return std::bit_cast<uint32_t>(value); }

    // Members

    template <class Memory>
    typename Memory::Range anyRange() {
        // Buffers are created on demand and reused by later descriptors, which start again at
        // `named` = 0. Within one descriptor each call takes another buffer, so members cannot be
        // mistaken for each other, and `expectCopies` can find a geometry's copy by its source
        // address alone.
        if (named == buffers.size()) {
            buffers.push_back(newBuffer());
        }
        NYQBuffer* buffer = buffers[named++];
        // A multiple of four, so that a kernel record holding the buffer's address without the
        // offset shows up as a mismatch whenever the offset drawn is not zero.
        const uint64_t offset = 4 * dice.below(100);
        if constexpr (Memory::kIsClassic) {
            return {Ref(buffer), offset};
        } else {
            // The newer generation names memory by address and length. The length is fixed and
            // does not follow the counts that the descriptor draws.
            return {buffer->gpuAddress() + offset, 4096};
        }
    }
    template <class Memory>
    typename Memory::Range maybeRange() {
        // An unset range must not take a buffer: `named` would then count one that the descriptor
        // does not hold, and `expectListed` would look for its use in vain.
        return dice.oneIn(3) ? typename Memory::Range() : anyRange<Memory>();
    }
    // Zero is drawn often on purpose, since it stands for a stride that was not given. `strideOf`
    // tells what the kernels should see for vertices, control points and radii.
    uint64_t anyStride() { return dice.oneIn(3) ? 0 : 4 * dice.upTo(30); }
    NYQAttributeFormat anyFormat() { return NYQAttributeFormat(dice.between(1, 24)); }
    // A stride of 20 is expected as 20, whatever the format; a stride of 0 becomes the size of one
    // element of the format.
    static uint32_t strideOf(uint64_t stride, NYQAttributeFormat format) {
        return static_cast<uint32_t>(stride != 0 ? stride : NYQAttributeFormatSize(format));
    }
    static uint32_t indexBytes(NYQIndexType type) { return type == NYQIndexType::UInt16 ? 2 : 4; }

    /// The buffer of a geometry that stands still, or the newer generation's list of keyframes.
    template <class Memory>
    void chooseShape(auto& range, ExpectedRecord& record, size_t offset) {
        // The newer generation's list of keyframes is itself a range in a buffer, so its address
        // goes straight into the record and `keyframes` stays empty. The classic list has its own
        // overload below, which is the more specialized one and so wins for that type.
        range = anyRange<Memory>();
        record.put(offset, range.address());
    }
    template <class Memory>
    void chooseShape(NYQClassicMemory::Keyframes& list, ExpectedRecord& record, size_t offset) {
        // Classic keyframes are separate buffers, each with its own offset, and their order in the
        // list is the order expected in memory.
        for (uint32_t keyframe = 0; keyframe < keyframes; ++keyframe) {
            list.push_back(anyRange<Memory>());
            record.keyframes[offset].push_back(list.back().address());
        }
        // With a single keyframe no list is expected: the record holds the buffer's own address,
        // as for a geometry that stands still. Clearing the whole map loses nothing for a curve,
        // whose second list has the same number of keyframes and is treated alike.
        if (keyframes == 1) {
            record.put(offset, list[0].address());
            record.keyframes.clear();
        }
    }

    // Fills in the triangle members and their places in the record. The primitive count must
    // already be in `count`; its place, byte 92, is written by `chooseCommon`.
    template <class Memory>
    void choose(descriptors::Triangles<Memory>& geometry, ExpectedRecord& record) {
        geometry.indexBuffer = maybeRange<Memory>();
        geometry.indexType = dice.upToValue(NYQIndexType::UInt32);
        geometry.transformationMatrixBuffer = maybeRange<Memory>();
        geometry.transformationMatrixLayout = dice.upToValue(NYQMatrixLayout::RowMajor);
        geometry.vertexFormat = anyFormat();
        geometry.vertexStride = anyStride();
        geometry.triangleCount = count;
        record.put(32, geometry.indexBuffer.address());
        record.put(48, geometry.transformationMatrixBuffer.address());
        record.put(56, strideOf(geometry.vertexStride, geometry.vertexFormat));
        record.put(64, uint16_t(geometry.vertexFormat));
        record.put(66, uint8_t(geometry.transformationMatrixLayout));
        // The upper four bits hold the bytes per index: 0x20 for 16-bit indices, 0x40 for 32-bit
        // ones and 0 without an index buffer, whatever the index type says. The lower four stay 0
        // until `expectPairing` fills them.
        record.put(67, uint8_t(!geometry.indexBuffer.isSet() ? 0 : indexBytes(geometry.indexType) << 4));
    }

    template <class Memory>
    void choose(descriptors::BoundingBoxes<Memory>& geometry, ExpectedRecord& record) {
        geometry.boundingBoxStride = 4 * dice.upTo(30);
        geometry.boundingBoxCount = count;
        // Boxes have no format to derive a stride from, so the value is expected just as it was
        // drawn.
        record.put(60, uint32_t(geometry.boundingBoxStride));
    }

    template <class Memory>
    void choose(descriptors::Curves<Memory>& geometry, ExpectedRecord& record) {
        // Unlike triangles, curves here are always given an index buffer, so byte 67 needs no case
        // for a missing one.
        geometry.indexBuffer = anyRange<Memory>();
        geometry.indexType = dice.upToValue(NYQIndexType::UInt32);
        geometry.controlPointFormat = anyFormat();
        geometry.controlPointStride = anyStride();
        geometry.radiusFormat = anyFormat();
        geometry.radiusStride = anyStride();
        geometry.curveBasis = dice.upToValue(NYQCurveBasis::Bezier);
        geometry.curveType = dice.upToValue(NYQCurveType::Flat);
        geometry.curveEndCaps = dice.upToValue(NYQCurveEndCaps::Sphere);
        geometry.segmentControlPointCount = dice.between(2, 4);
        geometry.controlPointCount = dice.upTo(1000);
        geometry.segmentCount = count;
        record.put(32, geometry.indexBuffer.address());
        record.put(67, uint8_t(indexBytes(geometry.indexType) << 4));
        record.put(68, strideOf(geometry.controlPointStride, geometry.controlPointFormat));
        record.put(72, strideOf(geometry.radiusStride, geometry.radiusFormat));
        record.put(76, uint32_t(geometry.controlPointFormat));
        record.put(80, uint8_t(geometry.radiusFormat));
        record.put(81, uint8_t(geometry.curveBasis));
        record.put(82, uint8_t(geometry.curveType));
        record.put(83, uint8_t(geometry.curveEndCaps));
        // Where the geometry's control points start, counted over the geometries before it. The
        // newer generation counts each point once per keyframe: behind a geometry of 500 points
        // with three keyframes the next starts at 1500, against 500 for the classic one.
        const uint32_t stored = Memory::kIsClassic ? 1 : keyframes;
        record.put(84, controlPoints * stored);
        record.put(88, uint32_t(geometry.segmentControlPointCount));
        record.put(136, uint32_t(geometry.controlPointCount));
        // Advanced only after byte 84 is written, as that holds the total of the earlier
        // geometries.
        controlPoints += uint32_t(geometry.controlPointCount);
    }

    // Fills in what the geometry kinds share and moves the running totals on. It has to run once
    // per geometry, in the order of the descriptor, because bytes 108 and 120 hold sums over the
    // geometries before.
    template <class Memory>
    void chooseCommon(descriptors::Geometry<Memory>& geometry, ExpectedRecord& record) {
        geometry.opaque = dice.oneIn(4);
        geometry.intersectionFunctionTableOffset = dice.oneIn(4) ? dice.below(100) : 0;
        geometry.primitiveDataBuffer = dice.oneIn(3) ? anyRange<Memory>() : typename Memory::Range();
        const bool hasData = geometry.primitiveDataBuffer.isSet();
        // Both ranges matter: an element of more than 256 bytes changes which kernel copies the
        // data, as `expectCopies` has it.
        const uint32_t size = !hasData ? 0 : dice.oneIn(3) ? dice.between(257, 400) : dice.upTo(100);
        // Elements are padded to the next power of two, but to no more than a multiple of 32: 5
        // bytes take 8, 20 take 32 and 40 take 64. Without data the size is 0, `bit_ceil` gives 1,
        // and nothing divides by zero.
        const uint32_t alignment = std::min(std::bit_ceil(size), 32u);
        const uint32_t aligned = hasData ? (size + alignment - 1) / alignment * alignment : 0;
        geometry.primitiveDataElementSize = size;
        geometry.primitiveDataStride = hasData ? anyStride() : 0;
        largestData = std::max(largestData, size);
        record.put(92, count);
        record.put(96, uint32_t(geometry.intersectionFunctionTableOffset));
        // Bit 0 is the opaque flag. `checkGeometries` adds the motion bit beside it once this has
        // been written.
        record.put(100, uint32_t(geometry.opaque));
        record.put(104, aligned);
        // `std::exchange` hands back the old total, the index of this geometry's first primitive,
        // and leaves the new one for the next geometry.
        record.put(108, std::exchange(primitives, primitives + count));
        record.put(112, geometry.primitiveDataBuffer.address());
        // The data of each geometry starts at a multiple of 32 bytes. Three primitives of 8 padded
        // bytes take 24, so the next geometry's data begins 32 bytes further on.
        record.put(120, std::exchange(dataBytes, dataBytes + (uint64_t{count} * aligned + 31) / 32 * 32));
        record.put(128, uint32_t(geometry.primitiveDataStride));
        record.put(132, size);
    }

    // Commands

    template <class Memory>
    Pass encode(const std::function<void(Encoder&)>& classic,
                const std::function<void(NYQ4ComputeCommandEncoder&)>& newer) {
        // Takes the command in both forms and uses just the one that suits `Memory`. Either way
        // the result is a `Pass`, so the checks after it need not know the generation.
        const Pass pass = Memory::kIsClassic ? run(classic) : decode(encode4(newer));
        EXPECT_THAT(outlineOf(pass.command), runsInOrder());
        expectListed<Memory>(pass);
        return pass;
    }
    template <class Memory>
    Pass build(const Descriptor& descriptor) {
        // Set before encoding, since the checks of copies and transforms compare addresses with
        // it.
        written = &structure;
        const Pass pass = encode<Memory>(
            [&](auto& encoder) { encoder.buildAccelerationStructure(structure, descriptor, scratch, 0); },
            [&](auto& encoder) {
                encoder.buildAccelerationStructure(structure, descriptor, {scratch.gpuAddress(), scratch.length()});
            });
        expectScratch(pass, descriptor);
        return pass;
    }
    /// In place, or into another structure.
    template <class Memory>
    Pass refit(const Descriptor& descriptor, NYQAccelerationStructureRefitOptions options) {
        // No destination and the source itself both mean a refit in place. Only `other` makes it a
        // refit into a different structure.
        NYQAccelerationStructure* const destination =
            dice.pick<NYQAccelerationStructure*>({nullptr, &structure, &other});
        written = destination ? destination : &structure;
        const Pass pass = encode<Memory>(
            [&](auto& encoder) {
                encoder.refitAccelerationStructure(structure, descriptor, destination, nullptr, 0, options);
            },
            [&](auto& encoder) {
                encoder.refitAccelerationStructure(structure, descriptor, destination, {}, options);
            });
        // Kernel 123 is expected exactly once if the destination is another structure, and not at
        // all in place.
        EXPECT_EQ(pass.all(123).size(), destination == &other);
        return pass;
    }

    /// Each array of the build's scratch memory is handed to some kernel.
    void expectScratch(const Pass& pass, const Descriptor& descriptor) {
        // First collects the addresses that the launches bind, then reads the memory behind each
        // for further addresses. An array of the scratch memory counts as handed over if its
        // address turns up in either way.
        std::set<GpuAddress> records, words;
        for (const Launch& launch : pass.launches) {
            records.insert(launch.buffers.begin(), launch.buffers.end());
            if (launch.kernel == 76) {
                // The search below goes one step deep, from a bound buffer to the addresses in it.
                // What the record of kernel 76 points to at byte 784 holds addresses of its own,
                // so it is added to the starting points here.
                records.insert(pass.pointerAt(launch.buffers[7] + 784));
            }
        }
        for (const GpuAddress record : records) {
            words.insert(record);
            // Some bound addresses may lie outside the memory that the command can reach. These
            // yield an empty span and count by their own value alone.
            const auto bytes = pass.command.canReach(record) ? pass.command.memoryFrom(record) : std::span<uint8_t>();
            // Steps by four while reading eight, so that an address is also found at an offset
            // that is no multiple of eight. Only the first 880 bytes are searched, with the last
            // read at 872; an empty span makes the condition false at once.
            for (size_t offset = 0; offset + 8 <= std::min<size_t>(bytes.size(), 880); offset += 4) {
                words.insert(loadUnaligned<GpuAddress>(&bytes[offset]));
            }
        }
        // Computes the layout from the same descriptor, and the addresses from the same structure
        // and scratch buffer with the same offset of 0 that `build` passed, so that they can be
        // compared directly.
        const BVHLayout layout(BVHDescriptor(getSelectedRiaBvhGen(), descriptor, false));
        const ScratchAddresses addresses(layout.allocator, structure.gpuAddress(), scratch.gpuAddress(), 0);
        const std::vector<ScratchEntry> entries = entriesOf(layout);
        for (const ScratchEntry& entry : entries) {
            EXPECT_TRUE(words.contains(addresses.address(entry))) << "scratch array " << &entry - entries.data();
        }
    }

    /// The newer generation's residency sets hold what its descriptors name.
    template <class Memory>
    void expectListed(const Pass& pass) {
        // Looks only at the buffers of the current descriptor; those behind `named` are left from
        // earlier ones. A classic command must mark each as read, while for the newer generation
        // no usage is expected on the command itself.
        for (size_t index = 0; index < named; ++index) {
            EXPECT_EQ(pass.command.usageOf(*buffers[index]),
                      Memory::kIsClassic ? std::optional(kUsageRead) : std::nullopt);
        }
    }

    template <class Memory, template <class> class Structure>
    void checkScene();
    template <class Memory, template <class> class Kind>
    void checkGeometries();
    void expectPairing(const Pass& pass, bool verticesMove);
    static void expectTreeMemory(const Pass& pass, uint32_t form, bool hasMotion);
    void expectCopies(const Pass& pass, GpuAddress records, uint32_t usage);

    // The tests replace this for each seed, so the initial seed has no effect on what they draw.
    test::Dice dice{1};
    std::vector<NYQBuffer*> buffers;
    size_t named = 0;  ///< So many of the buffers are the current descriptor's.
    NYQAccelerationStructure& other = *keep(device->newAccelerationStructureWithSize(16 * MiB));
    const NYQAccelerationStructure* written = nullptr;  ///< By the last command.
    // The numbers given to these two, 7 and 9, are what `expectTables` looks for in the table of
    // resource indices, in this order.
    NYQAccelerationStructure& first = newStructure(7);
    NYQAccelerationStructure& second = newStructure(9);

    // Must be set before `chooseShape` runs, as it decides the length of the lists.
    // `checkGeometries` draws it for each descriptor.
    uint32_t keyframes = 1;
    uint32_t count = 0;  ///< Of the geometry's primitives.
    // Of the geometries so far.
    std::vector<ExpectedRecord> expected;
    // Running totals over the geometries chosen so far. Each is a start offset while a geometry is
    // being filled in, and the sum for the whole descriptor afterwards.
    uint32_t primitives = 0;
    uint32_t controlPoints = 0;
    uint64_t dataBytes = 0;
    uint32_t largestData = 0;
};

// Draws one scene of instances and checks its build and refit. `moves` and the fast-trace usage
// choose among three builders: kernel 111 for scenes that move, 60 for other top-down builds and
// 76 for the rest.
template <class Memory, template <class> class Structure>
void KernelRecords::checkScene() {
    using enum InstanceType;
    Structure<Memory> scene;
    // Tells the two descriptor templates apart by their members: one has its counts as plain
    // numbers, the other has upper limits and buffers from which the GPU reads the counts.
    constexpr bool kIsCounted = requires { scene.instanceCount; };
    named = 0;
    const InstanceType type = scene.instanceDescriptorType = dice.upToValue(IndirectMotion);
    const bool hasTransforms = type == Motion || type == IndirectMotion;
    // Having transforms does not suffice: `Motion` descriptors count as moving only in the classic
    // generation and with counts known to the CPU. In the other cases the scene is built as one
    // that stands still, though `hasTransforms` remains true.
    const bool moves = type == IndirectMotion || (type == Motion && Memory::kIsClassic && kIsCounted);
    const uint32_t usage = scene.usage = dice.below(64);
    scene.instanceDescriptorBuffer = anyRange<Memory>();
    scene.instanceDescriptorStride = anyStride();
    scene.instanceTransformationMatrixLayout = dice.upToValue(NYQMatrixLayout::RowMajor);
    scene.motionTransformBuffer = anyRange<Memory>();
    // Left at its default for descriptor types without transforms, so that `isComponent` cannot
    // shift the kernel and format numbers derived below.
    scene.motionTransformType = hasTransforms ? dice.upToValue(NYQTransformType::Component) : NYQTransformType();
    scene.motionTransformStride = anyStride();
    const uint32_t instances = dice.upTo(100), transforms = dice.upTo(100);
    GpuAddress instanceCount = 0, transformCount = 0;  // Where only the GPU knows them.
    if constexpr (kIsCounted) {
        scene.instanceCount = instances;
        scene.motionTransformCount = transforms;
        scene.instancedAccelerationStructures = {Ref(&first), Ref(&second)};
    } else {
        scene.maxInstanceCount = instances;
        scene.maxMotionTransformCount = transforms;
        scene.instanceCountBuffer = anyRange<Memory>();
        scene.motionTransformCountBuffer = maybeRange<Memory>();
        instanceCount = scene.instanceCountBuffer.address();
        // Without a count buffer of its own, the number of transforms is expected to be read from
        // where the instance count is.
        transformCount =
            scene.motionTransformCountBuffer.isSet() ? scene.motionTransformCountBuffer.address() : instanceCount;
    }

    const GpuAddress descriptors = scene.instanceDescriptorBuffer.address();
    const GpuAddress transformBuffer = scene.motionTransformBuffer.address();
    const bool isRowMajor = scene.instanceTransformationMatrixLayout == NYQMatrixLayout::RowMajor;
    const bool isComponent = scene.motionTransformType == NYQTransformType::Component;
    const bool isRefittable = usage & kRefit, isFastBuild = usage & kFastBuild;
    // Visibility masks keep all 32 bits with extended limits and are cut to the low 8 bits
    // otherwise.
    const uint64_t mask = usage & kExtendedLimits ? 0xFFFFFFFF : 0xFF;
    // A stride of 0 stays 0 for the classic generation, whereas the newer one replaces it by the
    // size of the descriptor type.
    const uint64_t stride = scene.instanceDescriptorStride != 0 ? scene.instanceDescriptorStride
                            : Memory::kIsClassic                ? 0
                                                                : NYQAccelerationStructureInstanceDescriptorSize(type);
    const uint64_t transformStride = scene.motionTransformStride != 0 ? scene.motionTransformStride
                                     : isComponent                    ? 64
                                                                      : 48;

    // The tables translate the index in a descriptor into a structure. They are expected only if
    // the scene lists its structures and its descriptors refer to them by index; for the indirect
    // types and for counts on the GPU both pointers must be null.
    const auto expectTables = [&](const Pass& pass, GpuAddress indices, GpuAddress addresses) {
        if (!kIsCounted || type == Indirect || type == IndirectMotion) {
            EXPECT_EQ(pass.pointerAt(indices), 0u);
            EXPECT_EQ(pass.pointerAt(addresses), 0u);
            return;
        }
        expectFields(pass, "resource indices", pass.pointerAt(indices), {{0, 7}, {4, 9}});
        expectFields(pass, "addresses", pass.pointerAt(addresses),
                     {{0, first.gpuAddress(), 8}, {8, second.gpuAddress(), 8}});
    };
    // The record holds a pointer in both cases. A count known to the CPU is read through it and
    // compared by value; one known only to the GPU must be the address of the application's own
    // buffer, so the pointer itself is compared.
    const auto expectCount = [&](const Pass& pass, GpuAddress pointer, GpuAddress onGpu, uint32_t known) {
        EXPECT_EQ(kIsCounted ? pass.at(pass.pointerAt(pointer)) : pass.pointerAt(pointer), kIsCounted ? known : onGpu);
    };
    const auto expectTransforms = [&](const Pass& pass) {
        // Kernel 56 runs once for a moving scene and not at all otherwise, so the loop has at most
        // one launch to check. As it compares with `written`, this serves the build and the refit
        // alike.
        EXPECT_EQ(pass.all(56).size(), moves);
        for (const Launch& launch : pass.all(56)) {
            EXPECT_EQ(launch.buffers[5], written->gpuAddress());
            expectFields(pass, "transforms", launch.buffers[16],
                         {{0, transformBuffer, 8},
                          {16, transformStride},
                          {20, isComponent ? 64u : 48u},
                          {24, !isComponent, 1},
                          {25, isRowMajor, 1}});
            expectCount(pass, launch.buffers[16] + 8, transformCount, transforms);
            // Where the count is on the GPU, `transforms` is the upper limit from the descriptor,
            // and the launch is expected to cover all of it.
            EXPECT_EQ(launch.threads(), transforms);
        }
    };

    const Pass build = this->build<Memory>(scene);
    expectTransforms(build);
    const bool isTopDown = moves || usage & kFastTrace;
    if (isTopDown) {
        // Indexed by the value of the descriptor type, so the order must follow the enumeration.
        // Component transforms use the kernel two numbers further on: an entry of 20 gives 22.
        constexpr uint32_t kPreparations[] = {16, 17, 19, 18, 20};
        const GpuAddress record = build.first(kPreparations[uint32_t(type)] + 2 * isComponent).buffers[6];
        expectFields(build, "instances", record,
                     {{0, descriptors, 8},
                      {24, transformBuffer, 8},
                      {48, instances},
                      {52, stride},
                      {56, transformStride},
                      {60, isRowMajor, 1}});
        expectTables(build, record + 16, record + 8);
        expectCount(build, record + 40, instanceCount, instances);
    }
    if (moves) {
        const GpuAddress record = build.first(111).buffers[6];
        // Matrix and component transforms have neighbouring codes: 3 and 4 for `Motion`, 6 and 7
        // for `IndirectMotion`, the only other type that moves.
        const uint32_t encoding = (type == Motion ? 3 : 6) + isComponent;
        expectFields(build, "moving scene", record,
                     {{272, descriptors, 8},
                      {288, transformBuffer, 8},
                      {332, isComponent},
                      {396, isRefittable, 1},
                      {401, 1, 1},
                      {404, encoding, 1},
                      {405, isFastBuild, 1},
                      {406, isRowMajor, 1},
                      {460, stride},
                      {464, mask},
                      {468, instances},
                      {472, transformStride},
                      {476, isRowMajor, 1}});
        expectTables(build, record + 264, record + 280);
        expectCount(build, record + 368, transformCount, transforms);
        expectCount(build, record + 376, instanceCount, instances);
    } else {
        // A `Motion` scene that does not count as moving also ends up here and is expected to have
        // layout 0, like the default type.
        const uint32_t layout = type == Indirect ? 1 : type == UserID ? 2 : 0;
        const bool isExtended = usage & kExtendedLimits;
        const GpuAddress record = build.first(isTopDown ? 60 : 76).buffers[7];
        // The block of instance inputs has the same members in both builders' records and only
        // starts elsewhere, so one list of fields serves both.
        const GpuAddress inputs = record + (isTopDown ? 264 : 192);
        expectFields(build, "inputs", inputs, {{0, descriptors, 8}, {24, stride}, {28, mask}, {32, instanceCount, 8}});
        expectTables(build, inputs + 8, inputs + 16);
        if (isTopDown) {
            expectFields(build, "wide scene", record,
                         {{312, layout},
                          {528, instances},
                          {597, isRowMajor, 1},
                          {598, isRefittable, 1},
                          {603, isExtended, 1},
                          {605, isFastBuild, 1}});
            expectCount(build, record + 304, instanceCount, instances);
        } else {
            // Bits 3, 8, 11 and 13 are expected in each case, the others follow the usage. A
            // column-major scene that is only refittable has bits 6 and 12 added: 0x2908 | 0x40 |
            // 0x1000 = 0x3948. Bit 12 is shared by refittable and fast builds.
            const uint32_t flags = 0x2908 | isRowMajor << 5 | isRefittable << 6 | isFastBuild << 7 | isExtended << 9 |
                                   (isRefittable || isFastBuild) << 12;
            expectFields(build, "small scene", record,
                         {{20, instances}, {52, isFastBuild ? 4u : 8u, 2}, {152, flags, 2}, {232, layout}});
        }
    }

    // Draws anew whether the destination is the same structure; `expectTransforms` then compares
    // with that one, since `refit` has updated `written`.
    const Pass refit = this->refit<Memory>(scene, dice.below(4));
    expectTransforms(refit);
    const Launch launch = refit.first(isTopDown ? 116 : 98);
    // Indexed by the descriptor type, like the preparations. Component transforms add one, but
    // only in a scene that counts as moving: 14 becomes 15. The leaf size at byte 88, in contrast,
    // depends on `hasTransforms` alone.
    constexpr uint32_t kLeafFormats[] = {9, 10, 12, 11, 14};
    expectFields(refit, "refitted scene", launch.buffers[7],
                 {{0, written->gpuAddress(), 8},
                  {24, descriptors, 8},
                  {88, hasTransforms ? 48u : 128u},
                  {103, isFastBuild, 1},
                  {104, isRowMajor, 1},
                  {106, isRefittable || isFastBuild, 1},
                  {112, stride},
                  {116, mask},
                  {120, kLeafFormats[uint32_t(type)] + (moves && isComponent), 2}});
    expectTables(refit, launch.buffers[7] + 40, launch.buffers[7] + 48);
    EXPECT_EQ(launch.alternative, isTopDown);
}

/// Later passes read the paired indices in place of the application's.
void KernelRecords::expectPairing(const Pass& pass, bool verticesMove) {
    // One launch is expected for each geometry that has triangles, in the order of the geometries.
    // This also rewrites `expected`, so it must run once per descriptor, before the build's
    // records are compared and after the refit's.
    const test::BuilderLaunches launches = pass.all(135);
    size_t next = 0;
    uint64_t offset = 0;
    for (ExpectedRecord& record : expected) {
        const uint32_t triangles = record.at(92), sourceBytes = record.at<uint8_t>(67) >> 4;
        if (triangles == 0) {
            continue;
        }
        // Indexed geometries keep the width of their indices. Others get the narrowest that can
        // number three vertices per triangle: 85 triangles have 255 vertices and need one byte, 86
        // have 258 and need two.
        const uint32_t bytes = sourceBytes != 0         ? sourceBytes
                               : 3 * triangles <= 256   ? 1
                               : 3 * triangles <= 65536 ? 2
                                                        : 3;
        const GpuAddress pairing = launches.at(next++).buffers[5];
        const GpuAddress paired = pass.pointerAt(pairing + 40);
        // At this point the record still describes the application's indices, which are the input
        // of the pairing. Byte 112 is the geometry's place in the descriptor, empty ones included,
        // and so may run ahead of `next`.
        expectFields(pass, "pairing", pairing,
                     {{0, record.at<GpuAddress>(32), 8},
                      {8, record.at<GpuAddress>(0), 8},
                      {56, record.at<GpuAddress>(48), 8},
                      {96, record.at(108), 8},
                      {104, offset, 8},
                      {112, uint64_t(&record - expected.data())},
                      {120, sourceBytes},
                      {124, bytes},
                      {128, record.at(56)},
                      {136, record.at<uint16_t>(64)},
                      {140, verticesMove, 1},
                      {141, verticesMove, 1},
                      {142, record.at<uint8_t>(66), 1}});
        // The application's index address moves to byte 40 first, because the next line overwrites
        // byte 32 with the address of the paired indices.
        record.put(40, record.at<GpuAddress>(32));
        record.put(32, paired + offset);
        // The upper bits now hold the width of the paired indices and the lower ones that of the
        // source: 0x22 for 16-bit indices, 0x10 for 50 triangles without indices.
        record.put(67, uint8_t(bytes << 4 | sourceBytes));
        // Room for four indices per triangle, rounded up to 32 bytes: 50 triangles with one-byte
        // indices take 200 bytes, so the next geometry's start at 224.
        offset += (4 * bytes * triangles + 31) / 32 * 32;
    }
    // `at` above throws if there are too few launches; this finds any in excess, such as one for
    // an empty geometry.
    EXPECT_EQ(next, launches.size());
}

/// The application's own data, which structures hold as it is.
void KernelRecords::expectCopies(const Pass& pass, GpuAddress records, uint32_t usage) {
    // Data is copied geometry by geometry if some element exceeds 256 bytes and the usage asks for
    // neither refits nor a fast build. Otherwise a single launch of kernel 128 handles all
    // geometries from their records.
    const bool byGeometry = largestData > 256 && !(usage & (kRefit | kFastBuild));
    ASSERT_EQ(pass.all(128).size(), dataBytes != 0 && !byGeometry);
    if (dataBytes != 0 && !byGeometry) {
        EXPECT_EQ(pass.first(128).buffers[5], written->gpuAddress());
        EXPECT_EQ(pass.first(128).buffers[12], records);
        return;
    }
    for (const ExpectedRecord& record : expected) {
        const uint64_t data = record.at<GpuAddress>(112);
        if (data == 0 || record.at(92) == 0) {
            continue;
        }
        // Looked up by the address of the source data, which differs between geometries, so the
        // order of the launches does not matter.
        const auto copies = pass.all(126);
        const auto copy = std::ranges::find_if(
            copies, [&](const Launch& launch) { return pass.pointerAt(launch.buffers[12] + 16) == data; });
        ASSERT_NE(copy, copies.end());
        const GpuAddress arguments = copy->buffers[12];
        EXPECT_EQ(pass.pointerAt(arguments), written->gpuAddress() + record.at<uint64_t>(120));
        EXPECT_EQ(pass.pointerAt(arguments + 8), written->gpuAddress() + 0x88);
        // Pairs an offset in the kernel's arguments with one in the geometry's record. The
        // arguments hold pointers, so the primitive count, element size, padded size and stride
        // are each read through one.
        constexpr std::pair<size_t, size_t> kWords[] = {{32, 92}, {40, 132}, {48, 104}, {56, 128}};
        for (const auto& [pointer, member] : kWords) {
            EXPECT_EQ(pass.at(pass.pointerAt(arguments + pointer)), record.at(member)) << pointer;
        }
    }
}

/// The kernels of a top-down build share their threadgroup memory, so what one needs stays for those behind it.
void KernelRecords::expectTreeMemory(const Pass& pass, uint32_t form, bool hasMotion) {
    // The sizes below are kept exact and rounded up to 64 bytes only here. Rounding the partial
    // sums as well would give other results.
    const auto expectMemory = [&](uint32_t kernel, uint32_t bytes) {
        for (const Launch& launch : pass.all(kernel)) {
            EXPECT_EQ(launch.threadgroupMemoryBytes, (bytes + 63) / 64 * 64) << kernel;
        }
    };
    const uint32_t simdGroups = pass.first(161 + form).threadgroupSize() / 32;
    // Each SIMD group of 32 threads gets so many words, and the array is rounded up to 16 bytes.
    // With 8 groups and no motion, `leaves` is 128 + 32 + 192 = 352 and `levels` is 2416, which
    // the launches show as 384 and 2432.
    const auto memoryOf = [&](uint32_t wordsEach) { return (4 * simdGroups * wordsEach + 15) / 16 * 16; };
    const uint32_t leaves = 128 + memoryOf(1) + memoryOf(hasMotion ? 14 : 6);
    const uint32_t levels = leaves + 256 + 1728 + (hasMotion ? 2112 + 144 : 80);
    // `form` is 0 for triangles, 1 for boxes and 2 for curves, each with a leaf kernel of its own.
    expectMemory(161 + form, leaves);
    expectMemory(140 + hasMotion, levels);
    expectMemory(155, levels + 128);
}

// Draws a primitive structure whose geometries are all of one kind, then checks its refit and its
// build. Still triangles and boxes are built bottom-up, curves and anything with several keyframes
// by the narrow builder, and motion kinds with a single keyframe by the wide one.
template <class Memory, template <class> class Kind>
void KernelRecords::checkGeometries() {
    // The position in the variant encodes the kind: triangles, boxes and curves, first standing
    // still and then with motion. The tests by `/ 3` and `% 3` hold only as long as the
    // alternatives keep that order.
    const auto kind = static_cast<uint32_t>(descriptors::AnyGeometry<Memory>(Kind<Memory>()).index());
    const bool ofMotionKind = kind >= 3, isCurve = kind % 3 == 2, isTriangle = kind % 3 == 0;
    SCOPED_TRACE(testing::Message() << (Memory::kIsClassic ? "classic" : "newer") << ", kind " << kind);
    // All state of the previous descriptor is reset here, and `keyframes` drawn, before any
    // geometry is filled in.
    named = 0;
    primitives = controlPoints = largestData = 0;
    dataBytes = 0;
    keyframes = ofMotionKind ? dice.between(1, 3) : 1;
    expected.assign(dice.upTo(4), {});

    descriptors::PrimitiveStructure<Memory> mesh;
    const uint32_t usage = mesh.usage = dice.below(64);
    mesh.motionKeyframeCount = keyframes;
    mesh.motionStartTime = dice.between(1, 9);
    mesh.motionEndTime = dice.between(10, 19);
    mesh.motionStartBorderMode = dice.upToValue(NYQMotionBorderMode::Vanish);
    mesh.motionEndBorderMode = dice.upToValue(NYQMotionBorderMode::Vanish);
    bool isUniform = true, isIndexed = true;
    // With a single keyframe the two generations differ: the newer one marks a motion kind as
    // moving all the same, the classic one does not.
    const bool hasMotion = keyframes > 1, hasMotionBit = Memory::kIsClassic ? hasMotion : ofMotionKind;
    for (ExpectedRecord& record : expected) {
        Kind<Memory> geometry;
        // Now and then a geometry is empty. Only the first may have 20,000 primitives, which alone
        // takes the total past the 16,384 at which the bottom-up build's fields change.
        count = dice.oneIn(8) ? 0 : &record == &expected[0] && dice.oneIn(6) ? 20'000 : dice.upTo(2000);
        // The members a kind has decide where its shape goes: a single buffer or a list of
        // keyframes, at byte 0 for vertices, 8 for boxes, and 16 and 24 for control points and
        // radii.
        if constexpr (requires { geometry.vertexBuffer; }) {
            chooseShape<Memory>(geometry.vertexBuffer, record, 0);
        } else if constexpr (requires { geometry.vertexBuffers; }) {
            chooseShape<Memory>(geometry.vertexBuffers, record, 0);
        } else if constexpr (requires { geometry.boundingBoxBuffer; }) {
            chooseShape<Memory>(geometry.boundingBoxBuffer, record, 8);
        } else if constexpr (requires { geometry.boundingBoxBuffers; }) {
            chooseShape<Memory>(geometry.boundingBoxBuffers, record, 8);
        } else if constexpr (requires { geometry.controlPointBuffer; }) {
            chooseShape<Memory>(geometry.controlPointBuffer, record, 16);
            chooseShape<Memory>(geometry.radiusBuffer, record, 24);
        } else {
            chooseShape<Memory>(geometry.controlPointBuffers, record, 16);
            chooseShape<Memory>(geometry.radiusBuffers, record, 24);
        }
        choose(geometry, record);
        chooseCommon(geometry, record);
        // Has to follow `chooseCommon`, which writes the whole word. Bit 1 marks motion: an opaque
        // geometry that moves has 3.
        record.put(100, record.at(100) | hasMotionBit << 1);
        // Uniform means that all geometries share the function table offset and the flags of the
        // first one. The first is compared with itself.
        isUniform &= record.at(96) == expected[0].at(96) && record.at(100) == expected[0].at(100);
        // Holds only if each geometry has an index buffer, and is gathered before the pairing
        // replaces the addresses at byte 32. It is used for still triangles alone.
        isIndexed &= record.at<GpuAddress>(32) != 0;
        mesh.geometryDescriptors.push_back(geometry);
    }
    const auto geometries = static_cast<uint32_t>(expected.size());
    const bool isRefittable = usage & kRefit, isFastBuild = usage & kFastBuild;
    const bool readsInPlace = isRefittable || isFastBuild;

    const auto expectRecords = [&](const Pass& pass, GpuAddress records) {
        for (size_t index = 0; index < geometries; ++index) {
            const GpuAddress address = records + index * sizeof(GeometryRecord);
            // A copy, because the addresses of the keyframe lists are filled in below and differ
            // between the build and the refit.
            ExpectedRecord record = expected[index];
            for (const auto& [offset, addresses] : record.keyframes) {
                const GpuAddress list = pass.pointerAt(address + offset);
                for (size_t keyframe = 0; keyframe < addresses.size(); ++keyframe) {
                    // The entries of a list lie 16 bytes apart, with the address of the keyframe's
                    // buffer in the first eight.
                    EXPECT_EQ(pass.pointerAt(list + 16 * keyframe), addresses[keyframe]);
                }
                record.put(offset, list);
            }
            // Compares whole records, so a value in a place where none is expected fails too.
            EXPECT_EQ((pass.at<decltype(record.bytes)>(address)), record.bytes) << "geometry " << index;
        }
    };
    const auto expectControlPoints = [&](const Pass& pass, GpuAddress records, bool areCopied) {
        ASSERT_EQ(pass.all(127).size(), areCopied);
        if (areCopied) {
            EXPECT_EQ(pass.first(127).buffers[5], written->gpuAddress());
            expectFields(pass, "control points", pass.first(127).buffers[12],
                         {{0, records, 8}, {8, geometries}, {12, controlPoints}, {16, keyframes}});
            EXPECT_EQ(pass.first(127).launch.threadsPerGrid, (CDM::Extent{controlPoints, keyframes, 1}));
        }
    };

    // A refit finds the records as they are; a build may pair its triangles.
    const uint32_t options = dice.between(1, 3);
    const bool isNarrow = hasMotion || isCurve, isBottomUp = kind < 2;
    // The refit is checked before the build, although it would follow in use: `expectPairing`
    // changes `expected`, and a refit is to see the application's own indices.
    const Pass refit = this->refit<Memory>(mesh, options);
    const GpuAddress refitted = refit.first(isBottomUp ? 98 : 116).buffers[7];
    expectRecords(refit, refit.pointerAt(refitted + 16));
    expectCopies(refit, refit.pointerAt(refitted + 16), usage);
    // A refit copies control points only if bit 0 of its options is set; the build of a curve does
    // so in each case.
    expectControlPoints(refit, refit.pointerAt(refitted + 16), isCurve && options & 1);
    const auto expectMotion = [&](const Pass& pass, GpuAddress motion) {
        // The descriptor has times and border modes even with one keyframe. They must then not
        // reach the kernels, which get zeros next to the keyframe count.
        expectFields(pass, "motion", motion,
                     {{0, keyframes},
                      {4, hasMotion ? 64u : 0},
                      {8, hasMotion ? bitsOf(mesh.motionStartTime) : 0},
                      {12, hasMotion ? bitsOf(mesh.motionEndTime) : 0},
                      {16, hasMotion ? uint32_t(mesh.motionStartBorderMode) : 0},
                      {20, hasMotion ? uint32_t(mesh.motionEndBorderMode) : 0}});
    };
    expectMotion(refit, refitted + 56);
    struct Leaf {
        uint32_t code, bytes;
    };
    const bool hasData = dataBytes != 0;
    // `inPairs` matters only for triangles without motion. Primitive data makes most leaves
    // larger, but not those of moving triangles, still curves or still boxes.
    const auto leavesOf = [&](bool inPairs) -> Leaf {
        if (isTriangle) {
            return hasMotion ? Leaf{1, 96} : inPairs ? Leaf{2, hasData ? 96u : 64u} : Leaf{0, hasData ? 64u : 48u};
        }
        if (isCurve) {
            return hasMotion ? Leaf{7, hasData ? 48u : 32u} : Leaf{6, 32};
        }
        return hasMotion ? Leaf{5, hasData ? 96u : 64u} : Leaf{4, 48};
    };
    // The refit's record names the leaf for single triangles at byte 88 and the one for pairs at
    // 92, so `leavesOf` is asked for both. Moving triangles have a second form of 128 bytes with
    // code 3.
    expectFields(refit, "refit", refitted,
                 {{0, written->gpuAddress(), 8},
                  {88, leavesOf(false).bytes},
                  {92, isTriangle && hasMotion ? 128 : leavesOf(true).bytes},
                  {120, isTriangle && hasMotion ? 3 : leavesOf(false).code, 2},
                  {122,
                   !isTriangle              ? 0u
                   : hasMotion              ? 2u
                   : kind == 0 && isIndexed ? 4u
                                            : 1u,
                   1},
                  {80, 1},
                  {96, 1},
                  {101, options & 1, 1},
                  {102, options >> 1, 1},
                  {103, isFastBuild, 1},
                  {106, readsInPlace, 1}});

    const Pass build = this->build<Memory>(mesh);
    // Each builder keeps its own record, reached through a different kernel, with the pointer to
    // the geometries' records at a different offset.
    const GpuAddress record = isNarrow ? build.first(23).buffers[6] : build.first(isBottomUp ? 76 : 60).buffers[7];
    const GpuAddress records = build.pointerAt(record + (isNarrow ? 240 : isBottomUp ? 88 : 200));
    // Only still triangles are paired, and a refittable structure needs an index buffer in each of
    // its geometries for that.
    const bool isPaired = kind == 0 && (isIndexed || !isRefittable);
    if (isPaired) {
        expectPairing(build, isRefittable);
    }
    // For a paired build the records now point to the paired indices, as `expectPairing` has just
    // rewritten `expected`.
    expectRecords(build, records);
    expectCopies(build, records, usage);
    expectControlPoints(build, records, isCurve);
    const Leaf leaves = leavesOf(isPaired);
    const bool isCompressed = usage & kMinimizeMemory && isPaired && !hasData;
    // The order of the cases counts: triangles that are read neither for refits nor fast builds
    // get 4352 even if the leaves are compressed.
    const uint32_t leafMemory = isTriangle && !readsInPlace ? 4352 : isCompressed ? 4288 : 1536;
    if (isBottomUp) {
        const bool sortsByGeometry = !isUniform && primitives >= 64;
        const bool isFastTrace = usage & kFastTrace, isMedium = primitives > 16'384;
        // Adds to the bits of a small scene: 3 for triangles and bit 10 above 16,384 primitives. A
        // fast build of 100 triangles gives 0x2908 | 3 | 0x80 | 0x1000 = 0x398B.
        const uint32_t flags = 0x2908 | (isTriangle ? 3 : 0) | isRefittable << 6 | isFastBuild << 7 |
                               bool(usage & kExtendedLimits) << 9 | isMedium << 10 | readsInPlace << 12;
        expectFields(build, "bottom-up build", record,
                     {{8, dataBytes, 8},
                      {20, primitives},
                      {40, geometries},
                      {52,
                       isFastTrace   ? 16u
                       : isFastBuild ? 4u
                                     : 8u,
                       2},
                      {48, leaves.bytes, 2},
                      {50, leafMemory, 2},
                      {56, leaves.code},
                      {67, isMedium ? 2u : 1u, 1},
                      {72, isCompressed, 1},
                      {76, primitives > 2048},
                      {104, isPaired ? 4 * geometries : 0},
                      {240, structure.gpuAddress(), 8},
                      {248, structure.size(), 8},
                      {152, flags, 2},
                      {164, isMedium || isCompressed, 1},
                      {165, sortsByGeometry, 1},
                      {166, isFastTrace || sortsByGeometry, 1},
                      {167, isUniform, 1}});
        // What follows concerns the top-down builders, which still triangles and boxes do not use.
        return;
    }
    // A triangle that moves is referenced once for each span between two keyframes.
    const uint32_t references = std::max(primitives * std::max(keyframes - 1, 1u), 1u);
    const uint32_t perLeaf = isTriangle ? 2 : 1;
    // Larger scenes of moving triangles end the tree early, at 8 and 12 references in place of the
    // usual 2 and 4. Boxes and curves have 1 for both, since 2 * 1 - 1 = 1.
    const bool leavesSubtrees = hasMotion && isTriangle && references > 12;
    expectFields(build, "tree", build.first(140 + hasMotion).buffers[1],
                 {{0, geometries},
                  {4, primitives},
                  {28, (references + perLeaf - 1) / perLeaf},
                  {32, references},
                  {36, references},
                  {48, keyframes},
                  {52, bitsOf(mesh.motionStartTime)},
                  {56, bitsOf(mesh.motionEndTime)},
                  {72, leavesSubtrees ? 8 : perLeaf, 2},
                  {74, leavesSubtrees ? 12 : 2 * perLeaf - !isTriangle, 2}});
    // Without primitives there may be no launch of the leaf kernel from which to take the
    // threadgroup size.
    if (primitives != 0) {
        expectTreeMemory(build, kind % 3, hasMotion);
    }
    if (isNarrow) {
        // A level of more nodes than one threadgroup can sum up takes several launches, for each of two sums.
        const BVHDescriptor described(getSelectedRiaBvhGen(), mesh, false);
        size_t largeLevels = 0;
        for (uint32_t level = 0; level < described.maxDepth; ++level) {
            // A level has up to eight times the nodes of the one above, limited by the structure's
            // inner nodes. Level 4 has 4096 at most and still fits, so level 5 is the first that
            // can count as large.
            largeLevels += std::min(uint64_t{1} << 3 * level, described.maxInnerNodeCount()) > 4096;
        }
        EXPECT_EQ(build.all(180).size(), 2 * largeLevels);
        const bool isCoarse = isCurve && !hasMotion && !(usage & (kRefit | kMinimizeMemory));
        expectMotion(build, record + 304);
        // The size at byte 360 is that of the copied control points: 16 bytes for each point in
        // each keyframe, so 1000 points with three keyframes take 48,000.
        expectFields(build, "narrow build", record,
                     {{0, structure.gpuAddress(), 8},
                      {336, leaves.bytes},
                      {340, leaves.code},
                      {352, dataBytes, 8},
                      {360, isCurve ? uint64_t{16} * keyframes * controlPoints : 0, 8},
                      {384, geometries},
                      {388, primitives},
                      {395, readsInPlace, 1},
                      {396, isRefittable, 1},
                      {400, hasMotion && !isRefittable, 1},
                      {402, isCoarse ? 2u : 0, 1},
                      {405, isFastBuild, 1},
                      {424, structure.size(), 8}});
    } else {
        // Reached only by motion triangles and boxes with a single keyframe, which therefore have
        // the leaves of geometries that stand still.
        expectFields(build, "wide build", record,
                     {{0, structure.gpuAddress(), 8},
                      {8, structure.size(), 8},
                      {416, dataBytes, 8},
                      {528, primitives},
                      {540, geometries},
                      {544, leaves.bytes},
                      {552, leaves.code},
                      {598, isRefittable, 1},
                      {601, readsInPlace, 1},
                      {605, isFastBuild, 1},
                      {611, isUniform, 1},
                      {622, leafMemory, 2}});
    }
}

TEST_F(KernelRecords, HoldEveryMemberOfAScene) {
    for (const uint32_t seed : test::walkSeeds(1, 20)) {
        SCOPED_TRACE(seed);
        // Each seed starts a fresh sequence, so a failure can be repeated from the seed in its
        // trace. The four scenes draw from it in turn; changing their order changes what each one
        // contains.
        dice = test::Dice(seed);
        checkScene<NYQClassicMemory, descriptors::InstanceStructure>();
        checkScene<NYQClassicMemory, descriptors::IndirectInstanceStructure>();
        checkScene<NYQ4Memory, descriptors::InstanceStructure>();
        checkScene<NYQ4Memory, descriptors::IndirectInstanceStructure>();
    }
}

TEST_F(KernelRecords, HoldEveryMemberOfGeometries) {
    for (const uint32_t seed : test::walkSeeds(1, 6)) {
        SCOPED_TRACE(seed);
        dice = test::Dice(seed);
        // A lambda cannot be called with just a type, so an empty value of the memory type is
        // passed to let `Memory` be deduced.
        const auto checkKinds = [&]<class Memory>(Memory) {
            checkGeometries<Memory, descriptors::TriangleGeometry>();
            checkGeometries<Memory, descriptors::BoundingBoxGeometry>();
            checkGeometries<Memory, descriptors::CurveGeometry>();
            checkGeometries<Memory, descriptors::MotionTriangleGeometry>();
            checkGeometries<Memory, descriptors::MotionBoundingBoxGeometry>();
            checkGeometries<Memory, descriptors::MotionCurveGeometry>();
        };
        checkKinds(NYQClassicMemory());
        checkKinds(NYQ4Memory());
    }
}

}  // namespace
}  // namespace ZQV
