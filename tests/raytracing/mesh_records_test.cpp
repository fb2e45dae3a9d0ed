// What the kernels are told of the geometries of a structure, and of the tree that they are to build over them.
#include "raytracing/dispatch/zqvs_geometry_records.h"
#include "tests/raytracing/kernel_records.h"

namespace ZQV {
namespace {

/// A geometry's record as the kernels read it.
struct ExpectedRecord {
    // The type of the value decides how many bytes are written. Callers cast to uint8_t or
    // uint16_t where fields are narrow, as a wider value would overwrite the fields behind it.
    template <class T>
    void put(size_t offset, T value) {
        std::memcpy(&bytes.at(offset), &value, sizeof value);
    }
    // Reads 32 bits unless told otherwise, so addresses and narrow fields need their type spelled
    // out.
    template <class T = uint32_t>
    T at(size_t offset) const {
        return loadUnaligned<T>(&bytes.at(offset));
    }

    // Starts as zeros, and expectRecords() compares all of it. A field that nobody puts is
    // therefore expected to be zero.
    std::array<uint8_t, sizeof(GeometryRecord)> bytes{};
    std::map<size_t, std::vector<GpuAddress>> keyframes{};  ///< By the offset of their list's address.
};

// Draws random structures and checks what the kernels of a refit and of a build receive for them.
// choose() fills a descriptor and, side by side, the records expected for its geometries and their
// totals. check() then runs both passes and hands them to the expect methods, which derive their
// values from those members. choose() therefore has to come first, and the members describe only
// the structure drawn last.
class MeshRecords : public KernelRecords {
protected:
    // The code that kernels are given for a kind of leaf, and the size of one such leaf.
    struct Leaf {
        uint32_t code, bytes;
    };

    NYQAttributeFormat anyFormat() { return NYQAttributeFormat(dice.between(1, 24)); }
    // A stride of 0 means tightly packed, and the kernels are given the format's size in its
    // place.
    static uint32_t strideOf(uint64_t stride, NYQAttributeFormat format) {
        return static_cast<uint32_t>(stride != 0 ? stride : NYQAttributeFormatSize(format));
    }
    static uint32_t indexBytes(NYQIndexType type) { return type == NYQIndexType::UInt16 ? 2 : 4; }

    /// The buffer of a geometry that stands still, or the newer generation's list of keyframes.
    template <class Memory>
    void chooseShape(auto& range, ExpectedRecord& record, size_t offset) {
        range = anyRange<Memory>();
        record.put(offset, range.address());
    }
    // Being more specialised than the overload above, this one is chosen for the classic
    // generation's lists of buffers. The address of the list that the kernels get is not known
    // before the pass runs, so the buffers' addresses are kept under the record's offset for
    // expectRecords() to follow.
    template <class Memory>
    void chooseShape(NYQClassicMemory::Keyframes& list, ExpectedRecord& record, size_t offset) {
        for (uint32_t keyframe = 0; keyframe < keyframes; ++keyframe) {
            list.push_back(anyRange<Memory>());
            record.keyframes[offset].push_back(list.back().address());
        }
        // A single keyframe needs no list, and the record holds the buffer's address itself.
        // Clearing the whole map is fine, since the lists of one structure all have the same
        // length.
        if (keyframes == 1) {
            record.put(offset, list[0].address());
            record.keyframes.clear();
        }
    }

    template <class Memory>
    void choose(descriptors::Triangles<Memory>& geometry, ExpectedRecord& record) {
        geometry.indexBuffer = maybeRange<Memory>();
        geometry.indexType = dice.upToValue(NYQIndexType::UInt32);
        geometry.transformationMatrixBuffer = maybeRange<Memory>();
        geometry.transformationMatrixLayout = dice.upToValue(NYQMatrixLayout::RowMajor);
        geometry.vertexFormat = anyFormat();
        geometry.vertexStride = anyStride();
        geometry.triangleCount = count;
        // An index buffer that is not set leaves 0 here, which choose() later reads to tell
        // whether the geometry is indexed.
        record.put(32, geometry.indexBuffer.address());
        record.put(48, geometry.transformationMatrixBuffer.address());
        record.put(56, strideOf(geometry.vertexStride, geometry.vertexFormat));
        record.put(64, uint16_t(geometry.vertexFormat));
        record.put(66, uint8_t(geometry.transformationMatrixLayout));
        // The upper four bits hold the bytes of an index: 0x20 for UInt16, 0x40 for UInt32, and 0
        // without an index buffer. The lower four stay empty until expectPairing() fills them.
        record.put(67, uint8_t(!geometry.indexBuffer.isSet() ? 0 : indexBytes(geometry.indexType) << 4));
    }

    template <class Memory>
    void choose(descriptors::BoundingBoxes<Memory>& geometry, ExpectedRecord& record) {
        geometry.boundingBoxStride = 4 * dice.upTo(30);
        geometry.boundingBoxCount = count;
        // Unlike the vertex stride, this one is passed on without a default taking its place.
        record.put(60, uint32_t(geometry.boundingBoxStride));
    }

    template <class Memory>
    void choose(descriptors::Curves<Memory>& geometry, ExpectedRecord& record) {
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
        // Curves are given an index buffer here in each case, so there is no value for its
        // absence.
        record.put(67, uint8_t(indexBytes(geometry.indexType) << 4));
        record.put(68, strideOf(geometry.controlPointStride, geometry.controlPointFormat));
        record.put(72, strideOf(geometry.radiusStride, geometry.radiusFormat));
        record.put(76, uint32_t(geometry.controlPointFormat));
        record.put(80, uint8_t(geometry.radiusFormat));
        record.put(81, uint8_t(geometry.curveBasis));
        record.put(82, uint8_t(geometry.curveType));
        record.put(83, uint8_t(geometry.curveEndCaps));
        // The classic generation counts control points for one keyframe, the newer one for all of
        // them. After a first geometry with 400 points and 3 keyframes, the second record starts
        // at 400 in a classic structure and at 1200 in a newer one.
        const uint32_t stored = Memory::kIsClassic ? 1 : keyframes;
        record.put(84, controlPoints * stored);
        record.put(88, uint32_t(geometry.segmentControlPointCount));
        record.put(136, uint32_t(geometry.controlPointCount));
        // Added after the record is written, since offset 84 holds where this geometry's own
        // points start.
        controlPoints += uint32_t(geometry.controlPointCount);
    }

    template <class Memory>
    void chooseCommon(descriptors::Geometry<Memory>& geometry, ExpectedRecord& record) {
        geometry.opaque = dice.oneIn(4);
        geometry.intersectionFunctionTableOffset = dice.oneIn(4) ? dice.below(100) : 0;
        // Keeps primitive data away from large geometries, and from all that follow a vast first
        // one. While the first geometry itself is drawn, its count is not in its record yet and
        // reads as 0, which is why count is tested too.
        const bool hasRoom = expected[0].at(92) <= 20'000 && count <= 20'000;
        geometry.primitiveDataBuffer = hasRoom && dice.oneIn(3) ? anyRange<Memory>() : typename Memory::Range();
        const bool hasData = geometry.primitiveDataBuffer.isSet();
        // One size in three is above 256 bytes, the limit past which expectCopies() looks for a
        // copy for each geometry.
        const uint32_t size = !hasData ? 0 : dice.oneIn(3) ? dice.between(257, 400) : dice.upTo(100);
        // Elements are aligned to their size rounded up to a power of two, but to 32 bytes at
        // most. So 5 bytes take 8, 20 take 32, 100 take 128 and 257 take 288.
        const uint32_t alignment = std::min(std::bit_ceil(size), 32u);
        const uint32_t aligned = hasData ? (size + alignment - 1) / alignment * alignment : 0;
        geometry.primitiveDataElementSize = size;
        geometry.primitiveDataStride = hasData ? anyStride() : 0;
        largestData = std::max(largestData, size);
        record.put(92, count);
        record.put(96, uint32_t(geometry.intersectionFunctionTableOffset));
        record.put(100, uint32_t(geometry.opaque));
        record.put(104, aligned);
        // std::exchange hands the total so far to the record, as the geometry's first primitive,
        // and then adds the geometry's own count.
        record.put(108, std::exchange(primitives, primitives + count));
        record.put(112, geometry.primitiveDataBuffer.address());
        // The data of each geometry starts at a multiple of 32 bytes: 3 primitives of 8 bytes end
        // at 24, and the next geometry starts at 32. The value has 64 bits and so fills offsets
        // 120 to 127.
        record.put(120, std::exchange(dataBytes, dataBytes + (uint64_t{count} * aligned + 31) / 32 * 32));
        record.put(128, uint32_t(geometry.primitiveDataStride));
        record.put(132, size);
    }

    template <class Memory, template <class> class Kind>
    descriptors::PrimitiveStructure<Memory> choose();
    template <class Memory, template <class> class Kind>
    void check();

    // The three moving kinds follow the three still ones in the same order, so the remainder by 3
    // gives the shape with or without motion.
    bool isTriangle() const { return kind % 3 == 0; }
    bool isCurve() const { return kind % 3 == 2; }
    // Goes by the keyframes and not by the kind, so a geometry of a motion kind with one keyframe
    // counts as standing still.
    bool hasMotion() const { return keyframes > 1; }
    bool isRefittable() const { return usage & kRefit; }
    bool isFastBuild() const { return usage & kFastBuild; }
    // Structures to be refitted and those to be built fast have this in common, and several
    // expected flags and memory sizes depend on it.
    bool readsInPlace() const { return isRefittable() || isFastBuild(); }
    /// Very many primitives are worth a slower build, if they are to be traced fast.
    bool isBottomUp() const { return kind < 2 && !(primitives > 524'288 && usage & kFastTrace && !readsInPlace()); }
    /// In a refit, all may have moved.
    bool isPaired(bool inRefit = false) const { return kind == 0 && (isIndexed || !(inRefit || isRefittable())); }
    Leaf leavesOf(bool inPairs) const;

    // What the passes are told of the geometries.
    void expectRecords(const Pass& pass, GpuAddress records);
    void expectPairing(const Pass& pass);
    void expectCopies(const Pass& pass, GpuAddress records);
    void expectControlPoints(const Pass& pass, GpuAddress records, bool areCopied);
    // What they are told of the whole structure.
    Fields motionAt(size_t offset) const;
    Fields leafTables(size_t offset) const;
    void expectRefit(const Pass& pass, GpuAddress record, uint32_t options, uint32_t maxDepth);
    void expectBottomUpBuild(const Pass& pass, GpuAddress record);
    void expectTree(const Pass& pass);
    void expectTreeMemory(const Pass& pass);
    void expectNarrowBuild(const Pass& pass, GpuAddress record);
    void expectWideBuild(const Pass& pass, GpuAddress record);

    uint32_t kind = 0;  ///< In the order of the interface's geometry descriptors.
    uint32_t usage = 0;
    uint32_t keyframes = 1;
    std::array<float, 2> times{};
    std::array<NYQMotionBorderMode, 2> borders{};
    uint32_t count = 0;  ///< Of the geometry's primitives.
    // What the geometries so far have and add up to.
    std::vector<ExpectedRecord> expected;
    // Whether all geometries agree with the first in their function table offset and their flags.
    bool isUniform = true;
    bool isIndexed = true;
    uint32_t primitives = 0;
    // Of one keyframe. Where all keyframes matter, the sum is multiplied by their number.
    uint32_t controlPoints = 0;
    // Includes the padding behind each geometry's data, and is 0 if no primitive has data.
    uint64_t dataBytes = 0;
    // The size as the application gave it, before it is aligned.
    uint32_t largestData = 0;
};

template <class Memory, template <class> class Kind>
descriptors::PrimitiveStructure<Memory> MeshRecords::choose() {
    // The position of the kind within the variant serves as its number, so the order of the
    // variant's alternatives is what the tests on kind rely on.
    kind = static_cast<uint32_t>(descriptors::AnyGeometry<Memory>(Kind<Memory>()).index());
    const bool ofMotionKind = kind >= 3;
    named = 0;
    // One fixture draws many structures in turn, so the totals have to start again for each.
    primitives = controlPoints = largestData = 0;
    dataBytes = 0;
    isUniform = isIndexed = true;
    // All records exist before the loop, so that each geometry can be compared with expected[0]
    // and recognised by its address.
    expected.assign(dice.upTo(4), {});

    descriptors::PrimitiveStructure<Memory> mesh;
    // Still triangles are the one kind drawn with very many primitives. Asking for fast tracing,
    // without refit or fast build, makes isBottomUp() false and so leads them to the top-down
    // build.
    const bool isVast = kind == 0 && dice.oneIn(6);
    mesh.usage = usage = isVast ? kFastTrace | (dice.flip() ? kMinimizeMemory : 0) : dice.below(64);
    mesh.motionKeyframeCount = keyframes = ofMotionKind ? dice.between(1, 3) : 1;
    // The ranges don't overlap, so the motion starts before it ends.
    mesh.motionStartTime = times[0] = dice.between(1, 9);
    mesh.motionEndTime = times[1] = dice.between(10, 19);
    mesh.motionStartBorderMode = borders[0] = dice.upToValue(NYQMotionBorderMode::Vanish);
    mesh.motionEndBorderMode = borders[1] = dice.upToValue(NYQMotionBorderMode::Vanish);
    for (ExpectedRecord& record : expected) {
        Kind<Memory> geometry;
        const bool isFirst = &record == &expected[0];
        // Empty geometries are drawn on purpose. 540'000 is above the 524'288 at which
        // isBottomUp() turns, and 20'000 is above the 16'384 at which a bottom-up build counts as
        // medium.
        count = isFirst && isVast ? 540'000 : dice.oneIn(8) ? 0 : isFirst && dice.oneIn(6) ? 20'000 : dice.upTo(2000);
        // The members that a kind has tell its shape, and the branches that don't apply are not
        // instantiated for it. What is left for the last one are curves that move.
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
        // Bit 1 beside the opaque flag stands for motion. A classic geometry with one keyframe has
        // its buffer's address in the record and leaves the bit clear, while the newer motion
        // kinds set it whatever the number of keyframes.
        record.put(100, record.at(100) | (Memory::kIsClassic ? hasMotion() : ofMotionKind) << 1);
        // Has to follow the line above, as the motion bit is part of what is compared.
        isUniform &= record.at(96) == expected[0].at(96) && record.at(100) == expected[0].at(100);
        isIndexed &= record.at<GpuAddress>(32) != 0;
        mesh.geometryDescriptors.push_back(geometry);
    }
    return mesh;
}

// Data counts if any bytes of it are stored, so a data buffer on geometries without primitives
// changes nothing. Moving triangles take 96 bytes either way, while a pair grows from 64 to 96 and
// a single triangle from 48 to 64.
MeshRecords::Leaf MeshRecords::leavesOf(bool inPairs) const {
    const bool hasData = dataBytes != 0;
    if (isTriangle()) {
        return hasMotion() ? Leaf{1, 96} : inPairs ? Leaf{2, hasData ? 96u : 64u} : Leaf{0, hasData ? 64u : 48u};
    }
    if (isCurve()) {
        return hasMotion() ? Leaf{7, hasData ? 48u : 32u} : Leaf{6, 32};
    }
    return hasMotion() ? Leaf{5, hasData ? 96u : 64u} : Leaf{4, 48};
}

void MeshRecords::expectRecords(const Pass& pass, GpuAddress records) {
    // Each record is copied, so that the list addresses of one pass don't stay in expected when
    // the next pass is checked.
    for (ExpectedRecord record : expected) {
        for (const auto& [offset, addresses] : record.keyframes) {
            const GpuAddress list = pass.pointerAt(records + offset);
            for (size_t keyframe = 0; keyframe < addresses.size(); ++keyframe) {
                // The entries of a list lie 16 bytes apart, with the address of a keyframe's
                // buffer at the start of each.
                EXPECT_EQ(pass.pointerAt(list + 16 * keyframe), addresses[keyframe]);
            }
            record.put(offset, list);
        }
        EXPECT_EQ((pass.at<decltype(record.bytes)>(records)), record.bytes);
        records += sizeof(GeometryRecord);
    }
}

/// Later passes read the paired indices in place of the application's.
void MeshRecords::expectPairing(const Pass& pass) {
    // There is one launch for each geometry that has triangles, in the order of the geometries.
    // Empty ones are skipped, so next counts launches and not geometries.
    const test::BuilderLaunches launches = pass.all(135);
    size_t next = 0;
    uint64_t offset = 0;
    for (ExpectedRecord& record : expected) {
        const uint32_t triangles = record.at(92), sourceBytes = record.at<uint8_t>(67) >> 4;
        if (triangles == 0) {
            continue;
        }
        // Triangles that bring indices keep their width. For others the corners are numbered, and
        // the narrowest width that holds them is used: 85 triangles have 255 corners and take 1
        // byte, 86 have 258 and take 2, and from 21'846 on, with 65'538 corners, it is 3.
        const uint32_t bytes = sourceBytes != 0         ? sourceBytes
                               : 3 * triangles <= 256   ? 1
                               : 3 * triangles <= 65536 ? 2
                                                        : 3;
        const GpuAddress pairing = launches.at(next++).buffers[5];
        const GpuAddress paired = pass.pointerAt(pairing + 40);
        // The triangles come from the record as the application described it, so this check has to
        // run before the record is rewritten below. Offset 104 tells where the geometry's part of
        // the shared area for paired indices starts.
        expectRecord(pass, "pairing", pairing, 144,
                     {{{0, record.at<GpuAddress>(32), 8},
                       {8, record.at<GpuAddress>(0), 8},
                       pointer(pass, pairing, 48),
                       {56, record.at<GpuAddress>(48), 8},
                       pointer(pass, pairing, 80),
                       {96, record.at(108), 8},
                       {104, offset, 8},
                       {112, uint64_t(&record - expected.data())},
                       {120, sourceBytes},
                       {124, bytes},
                       {128, record.at(56)},
                       {132, triangles >= 8192 ? 1024u : 32u},
                       {136, record.at<uint16_t>(64)},
                       {140, isRefittable(), 1},
                       {141, isRefittable(), 1},
                       {142, record.at<uint8_t>(66), 1}},
                      records->pairing()});
        EXPECT_EQ(pass.at(pass.pointerAt(pairing + 80)), 0u);
        for (size_t geometry = 0; geometry < expected.size(); ++geometry) {
            EXPECT_EQ(pass.at(pass.pointerAt(pairing + 48) + 4 * geometry), 0u) << "Nothing is counted yet";
        }
        // The application's indices move to offset 40 first, since the next line overwrites the
        // address they are taken from.
        record.put(40, record.at<GpuAddress>(32));
        record.put(32, paired + offset);
        // The upper half now tells the width of the paired indices and the lower half that of the
        // source: 0x22 for UInt16, and 0x20 for 86 triangles without indices.
        record.put(67, uint8_t(bytes << 4 | sourceBytes));
        // Room for four indices for each triangle, rounded up to 32 bytes: 86 triangles with 2
        // bytes take 688 and the next geometry starts at 704.
        offset += (4 * bytes * triangles + 31) / 32 * 32;
    }
    // A launch for an empty geometry would be left over here.
    EXPECT_EQ(next, launches.size());
}

/// The application's own data, which structures hold as it is.
void MeshRecords::expectCopies(const Pass& pass, GpuAddress records) {
    // One kernel copies the data of all geometries at once, unless an element is larger than 256
    // bytes and the structure is neither refittable nor built fast. Then each geometry gets a copy
    // of its own.
    const bool byGeometry = largestData > 256 && !readsInPlace();
    // The bool converts to 0 or 1, so this also rules out a second launch.
    ASSERT_EQ(pass.all(128).size(), dataBytes != 0 && !byGeometry);
    if (dataBytes != 0 && !byGeometry) {
        EXPECT_EQ(pass.first(128).buffers[5], written->gpuAddress());
        EXPECT_EQ(pass.first(128).buffers[12], records);
        return;
    }
    std::vector<Copy> copies;
    for (const ExpectedRecord& record : expected) {
        const uint64_t data = record.at<GpuAddress>(112);
        if (data != 0 && record.at(92) != 0) {
            // The target is the geometry's data offset within the structure. The last four are the
            // number of elements, their size, their aligned size in the structure and their stride
            // in the application's buffer.
            copies.push_back({written->gpuAddress() + record.at<uint64_t>(120), written->gpuAddress() + 0x88, data, 0,
                              record.at(92), record.at(132), record.at(104), record.at(128)});
        }
    }
    std::vector<Copy> found = copiesOf(pass, *written);
    std::erase_if(found, [](const Copy& copy) { return copy[2] == 0; });  // Of a geometry without data.
    // Other copies into the same structure can follow, such as those that expectNarrowBuild()
    // looks for, so only as many as are expected here are compared.
    found.resize(std::min(found.size(), copies.size()));
    EXPECT_EQ(found, copies);
}

void MeshRecords::expectControlPoints(const Pass& pass, GpuAddress records, bool areCopied) {
    // A refit copies control points only if its options ask for it, whereas a build of curves does
    // so in each case.
    ASSERT_EQ(pass.all(127).size(), areCopied);
    if (areCopied) {
        const Launch launch = pass.first(127);
        EXPECT_EQ(launch.buffers[5], written->gpuAddress());
        expectFields(pass, "control points", launch.buffers[12],
                     {{0, records, 8}, {8, expected.size()}, {12, controlPoints}, {16, keyframes}});
        // One thread for each control point of each keyframe, over all geometries together.
        EXPECT_EQ(launch.launch.threadsPerGrid, (CDM::Extent{controlPoints, keyframes, 1}));
    }
}

// Times and border modes are expected only if there are several keyframes. The offset differs from
// record to record, but the layout behind it is the same.
Fields MeshRecords::motionAt(size_t offset) const {
    if (!hasMotion()) {
        return {{offset, keyframes}};
    }
    return {{offset, keyframes},
            {offset + 4, 64},
            {offset + 8, bitsOf(times[0])},
            {offset + 12, bitsOf(times[1])},
            {offset + 16, uint32_t(borders[0])},
            {offset + 20, uint32_t(borders[1])}};
}

Fields MeshRecords::leafTables(size_t offset) const {
    return {{offset, isTriangle() ? QtbTables::of(core).gpuAddress() : 0, 8}};
}

void MeshRecords::expectRefit(const Pass& pass, GpuAddress record, uint32_t options, uint32_t maxDepth) {
    const bool isMovingTriangle = isTriangle() && hasMotion();
    // Bottom-up and top-down builds lay out their pairs differently, so a refit has to be told
    // which one built the structure: 4 for the former and 3 for the latter. Single triangles are
    // 1, moving ones 2, and other shapes 0.
    const uint32_t blockMode = !isTriangle() ? 0 : hasMotion() ? 2 : !isPaired(true) ? 1 : isBottomUp() ? 4 : 3;
    // A refit is given both leaf sizes, for single triangles at offset 88 and for pairs at 92.
    // Moving triangles have their own figures, 96 and 128. The options, drawn from 1 to 3, are
    // split into their two bits at 101 and 102.
    expectRecord(pass, "refit", record, 128,
                 {{{0, written->gpuAddress(), 8},
                   {8, written->size(), 8},
                   pointer(pass, record, 16),
                   {32, QtbTables::of(core).gpuAddress(), 8},
                   {80, 1},
                   {88, leavesOf(false).bytes},
                   {92, isMovingTriangle ? 128 : leavesOf(true).bytes},
                   {96, 1},
                   {100, isTriangle(), 1},
                   {101, options & 1, 1},
                   {102, options >> 1, 1},
                   {103, isFastBuild(), 1},
                   {105, isTriangle() && keyframes < 3, 1},
                   {106, readsInPlace(), 1},
                   {108, maxDepth, 1},
                   {120, isMovingTriangle ? 3 : leavesOf(false).code, 2},
                   {122, blockMode, 1},
                   {123, maxDepth - 1, 1},
                   {124, 1}},
                  motionAt(56)});
}

void MeshRecords::expectBottomUpBuild(const Pass& pass, GpuAddress record) {
    const Leaf leaves = leavesOf(isPaired());
    // Compressed leaves hold nothing but pairs, so any primitive data rules them out.
    const bool isCompressed = usage & kMinimizeMemory && isPaired() && dataBytes == 0;
    const bool isFastTrace = usage & kFastTrace, isMedium = primitives > 16'384;
    // Sorting by geometry is worth it only if their attributes differ and there are at least 64
    // primitives.
    const bool sortsByGeometry = !isUniform && primitives >= 64;
    // Compression implies paired triangles, so the middle value applies only to compressed
    // structures that are also refittable or built fast.
    const uint32_t leafMemory = isTriangle() && !readsInPlace() ? 4352 : isCompressed ? 4288 : 1536;
    // Fast tracing wins if both preferences are set.
    const uint32_t searchRadius = isFastTrace ? 16 : isFastBuild() ? 4 : 8;
    // The shifted bits don't overlap those of the constant. A small refittable structure of
    // triangles, without other usage, gives 0x2908 + 3 + 0x40 + 0x1000 = 0x394B.
    const uint32_t flags = 0x2908 | (isTriangle() ? 3 : 0) | isRefittable() << 6 | isFastBuild() << 7 |
                           bool(usage & kExtendedLimits) << 9 | isMedium << 10 | readsInPlace() << 12;
    Fields own{{8, dataBytes, 8},
               {20, primitives},
               {28, records->leafBlocks()},
               {40, expected.size()},
               {48, leaves.bytes, 2},
               {50, leafMemory, 2},
               {52, searchRadius, 2},
               {56, leaves.code},
               {60, 1},
               {72, isCompressed, 1},
               pointer(pass, record, 88),
               {152, flags, 2},
               {164, isMedium || isCompressed, 1},
               {165, sortsByGeometry, 1},
               {166, isFastTrace || sortsByGeometry, 1},
               {167, isUniform, 1},
               {176, isTriangle() ? 0xFFu : 0, 1}};
    // Pairing yields a count of 4 bytes for each geometry, which the build reads from here.
    if (isPaired()) {
        own.insert(own.end(), {pointer(pass, record, 96), {104, 4 * expected.size()}});
    }
    expectBottomUp(pass, record, own, leafTables(144));
}

void MeshRecords::expectTree(const Pass& pass) {
    // A triangle that moves is referenced once for each span between two keyframes.
    const uint32_t references = std::max(primitives * std::max(keyframes - 1, 1u), 1u);
    const uint32_t perLeaf = isTriangle() ? 2 : 1;
    // Up to 12 references of moving triangles fit one subtree, so only more than that use the
    // larger limits of 8 and 12 below.
    const bool leavesSubtrees = hasMotion() && isTriangle() && references > 12;
    // Kernel 140 serves structures that stand still and 141 those that move.
    const Launch launch = pass.first(140 + hasMotion());
    // 1000 moving triangles with 3 keyframes make 2000 references and, at two to a leaf, 1000
    // leaves. Without primitives there is still one reference and one leaf. The upper limit at
    // offset 74 is 4 for triangles and 1 for other shapes, unless subtrees are left.
    expectFields(pass, "tree", launch.buffers[1],
                 {{0, expected.size()},
                  {4, primitives},
                  {28, (references + perLeaf - 1) / perLeaf},
                  {32, references},
                  {36, references},
                  {48, keyframes},
                  {52, bitsOf(times[0])},
                  {56, bitsOf(times[1])},
                  {72, leavesSubtrees ? 8 : perLeaf, 2},
                  {74, leavesSubtrees ? 12 : 2 * perLeaf - !isTriangle(), 2}});
    Fields inputs{pointer(pass, launch.buffers[0], 40), {48, expected.size()}};
    if (isPaired()) {
        inputs.insert(inputs.end(), {pointer(pass, launch.buffers[0], 24), {32, expected.size()}});
    }
    // Qualified, because this method hides the one of the same name in the base class, which
    // checks the rest.
    KernelRecords::expectTree(pass, kind % 3, inputs);
}

/// The kernels of a top-down build share their threadgroup memory, so what one needs stays for those behind it.
void MeshRecords::expectTreeMemory(const Pass& pass) {
    // Passes for a kernel that was not launched, so the conditions in check() have to make sure
    // that there is something to see.
    const auto expectMemory = [&](uint32_t kernel, uint32_t bytes) {
        for (const Launch& launch : pass.all(kernel)) {
            EXPECT_EQ(launch.threadgroupMemoryBytes, (bytes + 63) / 64 * 64) << kernel;
        }
    };
    const uint32_t form = kind % 3;
    const uint32_t simdGroups = pass.first(161 + form).threadgroupSize() / 32;
    // So many words of 4 bytes for each SIMD group of 32 threads, rounded up to 16 bytes.
    const auto memoryOf = [&](uint32_t wordsEach) { return (4 * simdGroups * wordsEach + 15) / 16 * 16; };
    // With a threadgroup of 256 threads there are 8 SIMD groups. Without motion that gives 128 +
    // 32 + 192 = 352 bytes, which expectMemory() rounds up to 384.
    const uint32_t leaves = 128 + memoryOf(1) + memoryOf(hasMotion() ? 14 : 6);
    // Builds on the sum before it was rounded to 64. The same example gives 352 + 256 + 1728 + 80
    // = 2416, rounded to 2432.
    const uint32_t levels = leaves + 256 + 1728 + (hasMotion() ? 2112 + 144 : 80);
    expectMemory(161 + form, leaves);
    expectMemory(140 + hasMotion(), levels);
    expectMemory(155, levels + 128);
}

void MeshRecords::expectNarrowBuild(const Pass& pass, GpuAddress record) {
    const Leaf leaves = leavesOf(false);
    // Curves that stand still are the only ones treated this way, and only if neither refitting
    // nor low memory use is asked for.
    const bool isCoarse = isCurve() && !hasMotion() && !(usage & (kRefit | kMinimizeMemory));
    // Used for curves and for all that moves. The structure keeps 16 bytes for each control point
    // of each keyframe, so 400 points with 3 keyframes take 19'200. The addresses at 368 and 376
    // point back into the record itself.
    expectRecord(pass, "narrow build", record, 504,
                 {{pointer(pass, record, 240),
                   {336, leaves.bytes},
                   {340, leaves.code},
                   {344, 1},
                   {352, dataBytes, 8},
                   {360, isCurve() ? uint64_t{16} * keyframes * controlPoints : 0, 8},
                   {368, record + 488, 8},
                   {376, record + 496, 8},
                   {384, expected.size()},
                   {388, primitives},
                   {393, isTriangle(), 1},
                   {395, readsInPlace(), 1},
                   {399, !hasMotion() && !isRefittable(), 1},
                   {400, hasMotion() && !isRefittable(), 1},
                   {402, isCoarse ? 2u : 0, 1},
                   {407, isTriangle() && keyframes < 3, 1},
                   {480, isTriangle() ? 8960u : 0, 2}},
                  motionAt(304),
                  records->narrow()});

    // Behind the application's data, what a refit needs.
    const GpuAddress geometries = pass.pointerAt(record + 240), section = structure.gpuAddress();
    const auto [refitHead, refitOffsets, refitCount] = records->refitData();
    // Takes 8 bytes from offset 104 of each record, which are the aligned data size and the first
    // primitive, and packs them one behind the other from byte 80 of the section.
    std::vector<Copy> copies{{section + 80, section + 0x70, geometries + 104, 0, expected.size(), 8, 8, 144}};
    // The head has 68 words, 272 bytes, and so the offsets start right behind it.
    if (isRefittable()) {
        copies.push_back({section, section + 0x78, refitHead, 0, 68, 4, 4, 4});
        copies.push_back({section + 272, section + 0x78, refitOffsets, 0, refitCount, 4, 4, 4});
    }
    const std::vector<Copy> found = copiesOf(pass, structure);
    // These are the last copies into the section, so they are compared from the end. The minimum
    // keeps the iterator within the vector if fewer were made, and the comparison then fails
    // instead.
    EXPECT_THAT(std::vector(found.end() - std::min(found.size(), copies.size()), found.end()), copies);

    // A level of more nodes than one threadgroup can sum up takes several launches, for each of two sums.
    size_t largeLevels = 0;
    for (uint32_t level = 0; level < records->d.maxDepth; ++level) {
        // A level has at most eight times the nodes of the one above, and no more than the tree
        // has in all. Level 4 with its 4096 still fits one threadgroup, so level 5 is the first
        // that can count.
        largeLevels += std::min(uint64_t{1} << 3 * level, records->d.maxInnerNodeCount()) > 4096;
    }
    EXPECT_EQ(pass.all(180).size(), 2 * largeLevels);
}

// Reached by top-down builds of triangles and boxes without motion, including motion kinds with a
// single keyframe.
void MeshRecords::expectWideBuild(const Pass& pass, GpuAddress record) {
    const Leaf leaves = leavesOf(isPaired());
    const bool isCompressed = usage & kMinimizeMemory && isPaired() && dataBytes == 0;
    Fields counts;
    // Without pairs there are no counts to hand over, and neither of the two fields is expected.
    if (isPaired()) {
        counts = {pointer(pass, record, 208), {216, expected.size()}};
    }
    expectRecord(pass, "wide build", record, 632,
                 {{pointer(pass, record, 200),
                   {416, dataBytes, 8},
                   {528, primitives},
                   {540, expected.size()},
                   {544, leaves.bytes},
                   {548, records->leafBlocks()},
                   {552, leaves.code},
                   {556, 1},
                   {596, isTriangle(), 1},
                   {599, 0xFF, 1},
                   {600, isTriangle(), 1},
                   {601, readsInPlace(), 1},
                   {608, isCompressed, 1},
                   {610, isCompressed || primitives >= 262'144, 1},
                   {611, isUniform, 1},
                   {622, isTriangle() && !readsInPlace() ? 4352u : 1536u, 2}},
                  leafTables(256),
                  counts,
                  records->wide()});
}

// The refit is checked before the build, because expectPairing() rewrites the expected records to
// the paired indices, which a refit is not given.
template <class Memory, template <class> class Kind>
void MeshRecords::check() {
    const descriptors::PrimitiveStructure<Memory> mesh = choose<Memory, Kind>();
    SCOPED_TRACE(testing::Message() << (Memory::kIsClassic ? "classic" : "newer") << ", kind " << kind);
    const bool isBottomUp = this->isBottomUp(), isNarrow = hasMotion() || isCurve();

    // At least one of the two option bits is set, so each draw gives the refit something to do.
    const uint32_t options = dice.between(1, 3);
    const Pass refitted = refit<Memory>(mesh, options);
    GpuAddress record = refitted.first(isBottomUp ? 98 : 116).buffers[7];
    GpuAddress geometries = refitted.pointerAt(record + 16);
    expectRecords(refitted, geometries);
    expectCopies(refitted, geometries);
    expectControlPoints(refitted, geometries, isCurve() && options & 1);
    // Described for a refit, since the depth has to come from the same view of the structure that
    // the refit takes.
    expectRefit(refitted, record, options, BVHDescriptor(mesh, true).maxDepth);

    const Pass built = build<Memory>(mesh);
    // The builders differ in their first telling kernel and in where its record holds the address
    // of the geometry records. The offsets 240, 88 and 200 are the ones that the expect methods
    // below check as pointers.
    record = isNarrow ? built.first(23).buffers[6] : built.first(isBottomUp ? 76 : 60).buffers[7];
    geometries = built.pointerAt(record + (isNarrow ? 240 : isBottomUp ? 88 : 200));
    // Has to come before expectRecords(), which compares with the records as pairing has left
    // them.
    if (isPaired()) {
        expectPairing(built);
    }
    expectRecords(built, geometries);
    expectCopies(built, geometries);
    expectControlPoints(built, geometries, isCurve());
    if (isBottomUp) {
        return expectBottomUpBuild(built, record);
    }
    expectTree(built);
    // The sizes are derived from a launch for the leaves, and are checked only for trees that have
    // primitives and don't use spatial splits.
    if (primitives != 0 && !records->d.useSpatialSplits()) {
        expectTreeMemory(built);
    }
    isNarrow ? expectNarrowBuild(built, record) : expectWideBuild(built, record);
}

TEST_F(MeshRecords, HoldEveryMember) {
    for (const uint32_t seed : test::walkSeeds(1, 6)) {
        SCOPED_TRACE(seed);
        // Starting the dice afresh lets a seed from a failure's trace repeat its twelve structures
        // without running those before it.
        dice = test::Dice(seed);
        // The argument only carries its type, so that the same six kinds can be checked for both
        // generations.
        const auto checkKinds = [&]<class Memory>(Memory) {
            check<Memory, descriptors::TriangleGeometry>();
            check<Memory, descriptors::BoundingBoxGeometry>();
            check<Memory, descriptors::CurveGeometry>();
            check<Memory, descriptors::MotionTriangleGeometry>();
            check<Memory, descriptors::MotionBoundingBoxGeometry>();
            check<Memory, descriptors::MotionCurveGeometry>();
        };
        checkKinds(NYQClassicMemory());
        checkKinds(NYQ4Memory());
    }
}

}  // namespace
}  // namespace ZQV
