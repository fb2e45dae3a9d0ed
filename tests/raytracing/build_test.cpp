// Builds: the kernels in their order and shape, and the records that they are given.
#include "platform/system/recorder.h"
#include "tests/raytracing/builder_fixture.h"

#include <nyxel/texture.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Builds = BuilderTest;

// Encodes builds of triangles, boxes, curves and instances and compares the encoded commands with
// fixed numbers. A test hands a descriptor to the fixture, gets back a decoded command, and checks
// the kernel indices in launch order, the thread counts and the words in the records. A record is
// reached through the address in a buffer slot of a launch, and from there by byte offsets and
// stored pointers. The checks look at what was encoded, not at what a GPU made of it.
TEST_F(Builds, OfFewTrianglesPairThemAndUseOneThreadgroup) {
    // The second argument is an offset into the scratch buffer. It is uneven, so it is rounded up:
    // 100 appears as 128 in the record of the pairing pass below.
    const Pass pass = build(triangles(100), 100);
    EXPECT_EQ(pass.kernels(), (Kernels{135, 137, 69, 76}));
    EXPECT_EQ(pass.first(135).threads(), 128u);
    EXPECT_EQ(pass.first(137).threads(), 128u);
    EXPECT_EQ(pass.first(69).threadgroupSize(), 512u);
    EXPECT_EQ(pass.first(76).threadgroupMemoryBytes, 4352u);
    // A resource that the command does not list counts as 0 and fails the comparison. The mask
    // leaves other usage bits out of it, whereas the input on the next line must match exactly.
    EXPECT_EQ(pass.command.usageOf(structure).value_or(0) & kUsageReadWrite, kUsageReadWrite);
    EXPECT_EQ(pass.command.usageOf(input), kUsageRead);
    EXPECT_TRUE(pass.command.head().stages.work & kStageAccelerationStructure);

    const GpuAddress params = pass.first(69).buffers[7];
    EXPECT_EQ(pass.pointerAt(params), structure.gpuAddress());
    EXPECT_EQ(pass.at(params + 16), 0x22001006u);
    EXPECT_THAT((pass.at<std::array<uint32_t, 3>>(params + 20)), ElementsAre(100, 24, 43));
    EXPECT_THAT((pass.at<std::array<uint16_t, 3>>(params + 48)), ElementsAre(64, 4352, 8));
    EXPECT_THAT((pass.at<std::array<uint8_t, 4>>(params + 64)), ElementsAre(2, 12, 0, 1));
    EXPECT_EQ(pass.at<uint16_t>(params + 152), 0x290B);
    // Kernel 76 takes its size from memory: the launch holds the same address that the record
    // stores at 648.
    EXPECT_EQ(pass.first(76).launch.indirectAddress, pass.pointerAt(params + 648));
    // The shift binds tighter than the or, so 43 is the upper half and 24 the lower. They are the
    // same two numbers that follow the triangle count at params + 20.
    EXPECT_EQ(pass.at<uint64_t>(pass.pointerAt(params + 784) + 28), uint64_t{43} << 32 | 24);
    EXPECT_EQ(pass.at(pass.pointerAt(params + 144)), 136u);

    // Pairing reads the application's indices, and all later passes its own.
    const GpuAddress pairing = pass.first(135).buffers[5];
    const GpuAddress geometry = pass.pointerAt(params + 88);
    EXPECT_EQ(pass.pointerAt(pairing), input.gpuAddress() + 256);
    EXPECT_EQ(pass.pointerAt(pairing + 24), scratch.gpuAddress() + 128);
    // What pairing writes through its pointer at 40 must be what the geometry's record names at
    // 32, or the later passes would work on indices that nobody has paired.
    EXPECT_EQ(pass.pointerAt(geometry + 32), pass.pointerAt(pairing + 40));
    EXPECT_EQ(pass.pointerAt(geometry + 40), input.gpuAddress() + 256);
    EXPECT_EQ(pass.at<uint8_t>(geometry + 67), 0x44);

    // In the newer generation, the offset is part of the address.
    const Pass newer = decode(encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        // The range starts 100 bytes into the buffer and is 100 bytes shorter, so that it still
        // ends where the buffer ends.
        encoder.buildAccelerationStructure(structure, triangles<NYQ4Memory>(100),
                                           {scratch.gpuAddress() + 100, scratch.length() - 100});
    }));
    EXPECT_EQ(newer.pointerAt(newer.first(135).buffers[5] + 24), scratch.gpuAddress() + 128);
}

TEST_F(Builds, ThatAreSmallAndIndependentShareALaunch) {
    const Pass pass = run([&](Encoder& encoder) {
        // Each build has a structure and 8192 bytes of scratch memory of its own, since builds
        // that share memory could not share a launch. There is one more than the 256 that fit into
        // a launch, so the last goes alone through kernel 69.
        for (uint64_t i = 0; i < 257; ++i) {
            encoder.buildAccelerationStructure(newStructure(), triangles(100), scratch, i * 8192);
        }
    });
    ASSERT_EQ(pass.all(72).size(), 1u);
    EXPECT_EQ(pass.first(72).threads(), 256u * 512);
    EXPECT_EQ(pass.at(pass.first(72).buffers[7] + 8), 256u);
    EXPECT_EQ(pass.all(69).size(), 1u);

    // A copy with a name is needed here, because kernels() returns a new vector each time and the
    // iterators below must point into one and the same.
    const Kernels kernels = pass.kernels();
    const auto shared = std::ranges::find(kernels, 72u);
    // The 256 builds that share the launch must have paired their triangles before it, while the
    // pairing of the 257th may follow. Kernel 76 still runs once for each build, and behind the
    // shared launch.
    EXPECT_EQ(std::count(kernels.begin(), shared, 137u), 256);
    EXPECT_EQ(std::count(shared, kernels.end(), 76u), 257);
}

TEST_F(Builds, OfMediumSizeClusterInIterations) {
    const Pass pass = build(triangles(100'000, kRefit));
    const Kernels iteration{86, 88, 90, 89};
    // The first iteration lacks the leading 87. With the 13 that have it there are 14, the number
    // that the record holds at 656.
    EXPECT_EQ(pass.kernels(), (Kernels{135, 138, 77, 79, 91, 92} + iteration + 13 * (Kernels{87} + iteration) +
                               Kernels{95, 94, 78, 70, 85, 76, 75}));
    // The thread counts are the 100,000 triangles in rounded blocks: 98 blocks of 1024 here, then
    // 391 blocks of 256, which are 100,096 threads, and 196 blocks of 512, which are 100,352. The
    // record repeats the 196 and the 391 below.
    EXPECT_EQ(pass.first(77).threads(), 98u * 32);
    EXPECT_EQ(pass.first(79).threads(), 100'096u);
    EXPECT_EQ(pass.first(91).threads(), 100'352u);

    const GpuAddress params = pass.first(77).buffers[7];
    EXPECT_EQ(pass.at(params + 344), 196u);
    EXPECT_EQ(pass.at(params + 576), 391u);
    EXPECT_EQ(pass.at<uint16_t>(params + 656), 14);
    EXPECT_EQ(pass.at<uint16_t>(params + 152), 0x3D4B);
    // One buffer holds the sizes of several indirect launches. Kernel 76 of a small build reads at
    // its start, and kernel 70 reads 288 bytes behind it.
    EXPECT_EQ(pass.first(70).launch.indirectAddress, pass.pointerAt(params + 648) + 288);
}

TEST_F(Builds, ForFastTracingSplitTopDownAndRegroup) {
    const Pass pass = build(triangles(600'000, kFastTrace));
    EXPECT_EQ(pass.kernels(),
              (Kernels{129, 135, 138, 152, 156, 161, 151} + 16 * Kernels{142, 140, 143, 149, 145, 147, 168} +
               16 * Kernels{142, 140, 143, 145, 168} + Kernels{166, 60} + 32 * Kernels{171} +
               16 * Kernels{63, 172, 63, 172, 62, 173} + Kernels{64, 65, 66, 67, 68}));
    const auto splits = pass.all(140);
    // Launch 15 is the last of the first 16 rounds, and launch 16 the first of the shorter rounds
    // that follow. Between them the byte at 46 changes from 0x36 to 0x32.
    EXPECT_THAT((pass.at<std::array<uint8_t, 3>>(splits[15].buffers[1] + 44)), ElementsAre(32, 0x0C, 0x36));
    EXPECT_EQ(pass.at<uint8_t>(splits[16].buffers[1] + 46), 0x32);
    // 600,000 triangles make 1172 blocks of 512, rounded up, and the field holds twice that
    // number.
    EXPECT_EQ(pass.at(splits[0].buffers[0] + 208), 2u * 1172);
    EXPECT_EQ(pass.first(166).launch.indirectAddress, pass.pointerAt(splits[0].buffers[0] + 0x128));

    const GpuAddress wide = pass.first(60).buffers[7];
    EXPECT_EQ(pass.at(wide + 488), 0x22001006u);
    EXPECT_EQ(pass.at(wide + 576), 599'999u);
    EXPECT_EQ(pass.at<uint16_t>(wide + 622), 4352);
    EXPECT_EQ(pass.first(66).launch.indirectAddress, pass.pointerAt(wide + 368) + 264);

    // The primitives' own data is copied last, as in a bottom-up build.
    auto two = triangles(600'000, kFastTrace, 4);
    // The second geometry is empty. It adds no launch, as the kernels below show, but it still
    // counts as a geometry in the record.
    two.geometryDescriptors.push_back(triangles(0).geometryDescriptors[0]);
    const Pass withData = build(two);
    // The expected last kernel is taken from a bottom-up build with data of the same size, so this
    // holds both ways of building to the same copy.
    EXPECT_EQ(withData.kernels(), pass.kernels() + Kernels{build(triangles(100'000, kRefit, 4)).kernels().back()});
    EXPECT_EQ(withData.at(withData.first(140).buffers[0] + 32), 2u) << "Each geometry has a count of pairs";
}

TEST_F(Builds, WithMotionOrCurvesAreEncodedLevelByLevel) {
    const auto levelsOf = [](uint32_t first) { return Kernels{131, first, 179, 179, 131, first + 1, first + 2}; };
    const Pass motion = build(motionTriangles(1000, kRefit));
    // The products are evaluated from the left, so 14 * 3 gives 42 repetitions of the pair 141 and
    // 169. The 15 levels behind them are encoded one after another, seven kernels for each.
    EXPECT_EQ(motion.kernels(), (Kernels{129, 152, 156, 161, 151} + 14 * 3 * Kernels{141, 169} + Kernels{155, 167, 23} +
                                 15 * levelsOf(112) + Kernels{131, 104, 131, 103, 126, 126, 131, 126, 182}));
    const GpuAddress params = motion.first(23).buffers[6];
    EXPECT_THAT((motion.at<std::array<uint32_t, 4>>(params + 336)), ElementsAre(96, 1, 1, 1));
    EXPECT_EQ(motion.at(params + 432), 0x42001006u);
    EXPECT_EQ(motion.at<uint16_t>(params + 0x1E0), 8960);
    // Kernels 23 and 104 are bound directly to the tables that a bottom-up build names in its
    // record at 144, and 136 is the first word of these tables.
    for (const uint32_t kernel : {23, 104}) {
        EXPECT_EQ(motion.at(motion.first(kernel).buffers[10]), 136u);
    }

    const Pass curve = build(curves());
    EXPECT_EQ(curve.kernels(), (Kernels{129, 152, 158, 163, 151} + 8 * 3 * Kernels{140, 168} + Kernels{166, 23} +
                                8 * levelsOf(25) + Kernels{127, 131, 8, 131, 0, 126, 182}));
    // There is one thread for each of the 400 control points, not for each of the 100 segments.
    EXPECT_EQ(curve.first(127).threads(), 400u);
    EXPECT_THAT((curve.at<std::array<uint32_t, 4>>(curve.first(131).buffers[1])), ElementsAre(0, 1, 8, 8));

    auto moving = instances(10, 0, 2);
    moving.motionTransformType = NYQTransformType::Component;
    const Pass scene = build(moving);
    // Only the presence of these kernels is checked, neither their order nor what else runs.
    EXPECT_THAT(scene.kernels(), testing::IsSupersetOf({21, 160, 165, 111, 14, 102, 56}));
    EXPECT_EQ(scene.at<uint8_t>(scene.first(111).buffers[6] + 0x194), 4);
}

TEST_F(Builds, OfInstancesAreGivenTablesOfTheirStructures) {
    auto scene = instances(10);
    scene.instancedAccelerationStructures = {Ref(&newStructure(7)), Ref(&newStructure(9))};
    const Pass pass = build(scene);
    EXPECT_EQ(pass.kernels(), (Kernels{69, 76}));
    const GpuAddress params = pass.first(69).buffers[7];
    EXPECT_EQ(pass.at(params + 16), 0x82001006u);
    // Two parallel tables describe the structures: resource indices of 4 bytes each behind the
    // pointer at 200, and addresses of 8 bytes each behind the one at 208. Entry 1 of the first
    // and entry 0 of the second are looked at.
    EXPECT_EQ(pass.at(pass.pointerAt(params + 200) + 4), 9u);
    EXPECT_EQ(pass.pointerAt(pass.pointerAt(params + 208)), scene.instancedAccelerationStructures[0]->gpuAddress());
    // The kernels reach these structures by address alone, so the command has to list them itself
    // for reading.
    EXPECT_EQ(pass.command.usageOf(*scene.instancedAccelerationStructures[1]), kUsageRead);

    // The record does not hold the descriptor's type as it is: type 1 becomes 2, and type 3
    // becomes 1.
    for (const auto& [type, layout] : {std::pair(0, 0u), {1, 2}, {3, 1}}) {
        const Pass other = build(instances(10, 0, type));
        EXPECT_EQ(other.at(other.first(69).buffers[7] + 232), layout) << "descriptors of type " << type;
    }
}

TEST_F(Builds, OfIndirectInstancesTakeTheirCountsFromTheGpu) {
    NYQIndirectInstanceAccelerationStructureDescriptor scene;
    // These are upper bounds, and the real counts are read from the two buffers. Where a launch
    // needs a number of threads beforehand it takes the bound, as kernel 56 does below with 20.
    scene.maxInstanceCount = 10;
    scene.maxMotionTransformCount = 20;
    scene.instanceCountBuffer = {Ref(newBuffer()), 4};
    scene.motionTransformCountBuffer = {Ref(newBuffer()), 8};
    const GpuAddress instanceCount = scene.instanceCountBuffer.address();
    const GpuAddress transformCount = scene.motionTransformCountBuffer.address();

    const Pass small = build(scene);
    const GpuAddress params = small.first(69).buffers[7];
    // The two tables of structures are null because an indirect descriptor names none. The address
    // of the count follows at 224, and the last word is the layout of the descriptors at 232.
    EXPECT_THAT((small.at<std::array<uint64_t, 5>>(params + 200)), ElementsAre(0, 0, testing::_, instanceCount, 1));
    EXPECT_TRUE(small.command.canReach(instanceCount));

    scene.usage = kFastTrace;
    const Pass wide = build(scene);
    // The build for fast tracing has several records that need the count, and each of them must be
    // given its address.
    EXPECT_EQ(wide.pointerAt(wide.first(18).buffers[6] + 40), instanceCount);
    EXPECT_EQ(wide.pointerAt(wide.first(151).buffers[0] + 24), instanceCount);
    EXPECT_THAT((wide.at<std::array<uint64_t, 3>>(wide.first(60).buffers[7] + 296)),
                ElementsAre(instanceCount, instanceCount, 1));

    scene.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType::IndirectMotion;
    scene.motionTransformStride = 200;
    const Pass moving = build(scene);
    for (const GpuAddress stride :
         {moving.first(20).buffers[6] + 56, moving.first(111).buffers[6] + 472, moving.first(56).buffers[16] + 16}) {
        EXPECT_EQ(moving.at(stride), 200u);
    }
    EXPECT_THAT(moving.kernels(), testing::IsSupersetOf({20, 13}));
    EXPECT_THAT((moving.at<std::array<uint64_t, 2>>(moving.first(111).buffers[6] + 368)),
                ElementsAre(transformCount, instanceCount));
    EXPECT_EQ(moving.first(56).threads(), 20u);
    EXPECT_EQ(moving.pointerAt(moving.first(56).buffers[16] + 8), transformCount);
    EXPECT_TRUE(moving.command.canReach(transformCount));

    // Without a count of its own for the transforms, the records fall back on the address of the
    // instance count.
    scene.motionTransformCountBuffer = {};
    const Pass uncounted = build(scene);
    EXPECT_EQ(uncounted.pointerAt(uncounted.first(111).buffers[6] + 368), instanceCount);
    EXPECT_EQ(uncounted.pointerAt(uncounted.first(56).buffers[16] + 8), instanceCount);
}

TEST_F(Builds, DescribeEachGeometry) {
    auto two = triangles(10, 0, 12);
    two.geometryDescriptors.push_back(triangles(20, 0, 12).geometryDescriptors[0]);
    const Pass pass = build(two);
    const GpuAddress second = pass.pointerAt(pass.first(69).buffers[7] + 88) + 144;
    // The fields are 20 triangles, the 12 bytes of data for each of them rounded up to 16, and at
    // 108 the 10 triangles of the geometries before. The data therefore starts at 10 * 16 = 160,
    // which the next line checks.
    EXPECT_THAT((pass.at<std::array<uint32_t, 5>>(second + 92)), ElementsAre(20, 0, 0, 16, 10));
    EXPECT_EQ(pass.at<uint64_t>(second + 120), 160u);
    EXPECT_EQ(pass.first(128).threads(), 2u * 32);
    // With elements of 257 bytes, the data goes through kernel 126, the general copy of elements,
    // and no longer through 128.
    EXPECT_EQ(build(triangles(10, 0, 257)).kernels().back(), 126u);

    // The second geometry lacks a keyframe.
    const sys::Recorder recorder;
    auto moving = motionTriangles(10);
    moving.geometryDescriptors.push_back(moving.geometryDescriptors[0]);
    std::get<NYQAccelerationStructureMotionTriangleGeometryDescriptor>(moving.geometryDescriptors[1])
        .vertexBuffers.pop_back();
    const Pass motion = build(moving);
    EXPECT_EQ(recorder.failures().size(), 1u);
    const GpuAddress records = motion.pointerAt(motion.first(151).buffers[0] + 40);
    const GpuAddress vertices = input.gpuAddress() + 256;
    // The tables of keyframes lie behind the two records of 144 bytes. Each has 3 keyframes of 16
    // bytes, so the second table begins 48 bytes behind the first. The keyframe that is missing
    // leaves a null entry, and the build is still encoded after one report.
    EXPECT_EQ(motion.pointerAt(records + 144), records + 288 + 48);
    EXPECT_THAT((motion.at<std::array<uint64_t, 6>>(records + 288 + 48)), ElementsAre(vertices, 0, vertices, 0, 0, 0));
}

TEST_F(Builds, DescribeMovingCurvesAsTheirGenerationNamesKeyframes) {
    // The first parameter only selects the generation. A classic geometry takes a list of buffers,
    // one for each keyframe, and a newer one takes a single range.
    const auto twoCurves = [&]<class Memory>(Memory, typename Memory::Keyframes keyframes) {
        descriptors::MotionCurveGeometry<Memory> geometry;
        geometry.segmentCount = 2;
        geometry.controlPointCount = 5;
        geometry.controlPointBuffers = geometry.radiusBuffers = keyframes;
        geometry.indexType = NYQIndexType::UInt16;
        auto descriptor = of<Memory>(geometry, 0);
        descriptor.geometryDescriptors.push_back(geometry);
        descriptor.motionKeyframeCount = 2;
        return descriptor;
    };
    const auto recordsOf = [](const Pass& pass) { return pass.pointerAt(pass.first(127).buffers[12]); };

    const Pass classic = build(twoCurves(NYQClassicMemory(), {data<NYQClassicMemory>(), data<NYQClassicMemory>()}));
    const GpuAddress records = recordsOf(classic);
    // Two geometries with 5 control points each make a row of 10.
    EXPECT_EQ(classic.first(127).launch.threadsPerGrid, (CDM::Extent{10, 2, 1})) << "A keyframe in each row";
    // Behind the two records, at 288, each geometry has a table for its points and one for its
    // radii, both of 2 * 16 bytes. The first geometry fills the 64 bytes up to 352, so the second
    // has its tables at 352 and 384.
    EXPECT_THAT((classic.at<std::array<uint64_t, 2>>(records + 144 + 16)), ElementsAre(records + 352, records + 384));
    EXPECT_THAT((classic.at<std::array<uint32_t, 3>>(records + 144 + 64)), ElementsAre(0x20000000, 12, 4));
    EXPECT_EQ(classic.at(records + 144 + 84), 5u);

    const Pass newer = decode(encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        encoder.buildAccelerationStructure(structure, twoCurves(NYQ4Memory(), data<NYQ4Memory>()),
                                           {scratch.gpuAddress(), scratch.length()});
    }));
    // Here the record names the application's range itself, and no table behind the records. The
    // field at 84 becomes 10, the 5 points of the first geometry times its 2 keyframes.
    EXPECT_EQ(newer.pointerAt(recordsOf(newer) + 144 + 24), input.gpuAddress() + 256);
    EXPECT_EQ(newer.at(recordsOf(newer) + 144 + 84), 10u);
}

TEST_F(Builds, AreTheSameInBothGenerations) {
    // Addresses are left out, since the two generations place their records separately. Kernel,
    // threads, threadgroup size and threadgroup memory have to agree.
    const auto shapesOf = [](const Pass& pass) {
        std::vector<std::array<uint32_t, 4>> shapes;
        for (const Launch& launch : pass.launches) {
            shapes.push_back(
                {launch.kernel, launch.threads(), launch.threadgroupSize(), launch.threadgroupMemoryBytes});
        }
        return shapes;
    };
    const auto compare = [&](const Descriptor& classic, const Descriptor& newer) {
        const auto expected = shapesOf(build(classic));
        const Pass pass = decode(encode4([&](NYQ4ComputeCommandEncoder& encoder) {
            encoder.buildAccelerationStructure(structure, newer, {scratch.gpuAddress(), scratch.length()});
            EXPECT_EQ(encoder.stages(), NYQStageAccelerationStructure);
        }));
        EXPECT_EQ(shapesOf(pass), expected);
        EXPECT_THAT(outlineOf(pass.command), runsInOrder());
    };
    using Newer = NYQ4Memory;
    compare(NYQPrimitiveAccelerationStructureDescriptor(), NYQ4PrimitiveAccelerationStructureDescriptor());
    // 16,384 and 16,385 try both sides of a power of two, and the other counts lead to the small,
    // the iterative and the top-down build.
    for (const auto& [count, usage] :
         {std::pair(100, 0u), {16'384, 0}, {16'385, 0}, {100'000, kRefit}, {600'000, kFastTrace}}) {
        compare(triangles(count, usage), triangles<Newer>(count, usage));
    }
    compare(instances(10), instances<Newer>(10));
    compare(instances(5000, kFastTrace), instances<Newer>(5000, kFastTrace));
    compare(boxes(1000), boxes<Newer>(1000));
    compare(motionTriangles(1000), motionTriangles<Newer>(1000));
    compare(curves(), curves<Newer>());
}

TEST_F(Builds, LeaveTheDispatchThatFlushesThemItsOwnState) {
    const auto commands = encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        encoder.setComputePipelineState(kernel("constants: [{kind: 43, slot: 0}]"));
        encoder.setThreadgroupMemoryLength(512, 0);
        encoder.buildAccelerationStructure(structure, boxes<NYQ4Memory>(10), {scratch.gpuAddress(), scratch.length()});
        // The build is still waiting when this dispatch is encoded, so the dispatch comes first in
        // the command. The barrier then makes the next one depend on the build, which is flushed
        // in front of it.
        encoder.dispatchThreads(kOne, kOne);
        encoder.barrierAfterEncoderStages(NYQStageAccelerationStructure, NYQStageDispatch, {});
        encoder.dispatchThreads(kOne, kOne);
    });
    // The fixture's decode() would drop the two dispatches as foreign, so the launches are decoded
    // here with them.
    const auto launches = test::decodeBuilderLaunches(*device, commands.at(0));
    EXPECT_EQ(Pass(commands[0], launches).kernels(), (Kernels{Launch::kForeign, 69, 76, Launch::kForeign}));
    // The flushed kernels set threadgroup memory for themselves, and the 512 bytes of the
    // application must be in force again behind them.
    EXPECT_EQ(launches.back().threadgroupMemoryBytes, 512u);
}

TEST_F(Builds, KeepTheirRecordsResidentWhenThePassSplitsWhileTheyWait) {
    auto many = triangles<NYQ4Memory>(1);
    many.geometryDescriptors.resize(40, many.geometryDescriptors[0]);
    auto multisampled = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 64, 64, false);
    multisampled.textureType = NYQTextureType::Type2DMultisample;
    multisampled.sampleCount = 4;
    NYQTexture* texture = keep(device->newTextureWithDescriptor(multisampled));
    const auto commands = encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        encoder.buildAccelerationStructure(structure, many, {scratch.gpuAddress(), scratch.length()});
        // The multisampled copy splits the pass while the build waits. The build ends up in the
        // third command, which must list the records and the tables although they were written
        // before the split.
        encoder.copyFromTexture(texture, keep(device->newTextureWithDescriptor(multisampled)));
    });
    const Pass pass = decode({commands.at(2)});
    const GpuAddress params = pass.first(70).buffers[7];
    // Each geometry has one triangle, so 39 triangles come before the last one. With 40 geometries
    // the build uses kernel 70, whose references are wider than those of 69.
    EXPECT_EQ(pass.at(pass.pointerAt(params + 88) + 39 * 144 + 108), 39u);
    EXPECT_TRUE(pass.command.canReach(pass.pointerAt(params + 144)));
}

TEST_F(Builds, LieBetweenTheTimestampsAroundThem) {
    using enum NYQ4TimestampGranularity;
    NYQ4CounterHeap* heap = keep(device->newCounterHeapWithDescriptor({.entryCount = 4}, nullptr));
    const auto commands = encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        // This hides the fixture's build(), which would commit a command of its own.
        const auto build = [&] {
            encoder.buildAccelerationStructure(structure, boxes<NYQ4Memory>(10),
                                               {scratch.gpuAddress(), scratch.length()});
        };
        encoder.writeTimestampWithGranularity(Precise, heap, 0);
        build();
        encoder.writeTimestampWithGranularity(Precise, heap, 1);
        build();
        encoder.writeTimestampWithGranularity(Relaxed, heap, 2);
    });
    ASSERT_EQ(commands.size(), 2u);
    using Samples = std::vector<uint32_t>;
    const auto samplesOf = [](const std::vector<TimestampRecord::Entry>& entries) {
        Samples samples;
        std::ranges::transform(entries, std::back_inserter(samples), &TimestampRecord::Entry::sampleIndex);
        return samples;
    };
    // Sample 1 is taken at the end of the first command and not at the start of the second. The
    // relaxed sample 2 needs no further split and closes the second command.
    for (const auto& [index, before, after] : {std::tuple(0, Samples{0}, Samples{1}), {1, {}, {2}}}) {
        EXPECT_EQ(samplesOf(commands[index].timestamps()[0]), before);
        EXPECT_EQ(samplesOf(commands[index].timestamps()[1]), after);
        EXPECT_EQ(decode({commands[index]}).kernels(), (Kernels{69, 76}));
    }
}

TEST_F(Builds, AreCapturedUnderTheirOwnLabel) {
    Ref<_NYQProgramAddressTable> table;
    submit4([&](NYQ4CommandBuffer& newer) {
        const auto encoder = newer.sampledComputeCommandEncoder(nullptr, 0);
        encoder->buildAccelerationStructure(structure, boxes<NYQ4Memory>(10), {scratch.gpuAddress(), scratch.length()});
        encoder->writeAccelerationStructureTraversalDepth(structure, {input.gpuAddress(), 4});
        // Nothing follows the copy that could flush it, so the end of the encoder does, and its
        // kernels appear among the encoder's own mappings.
        encoder->copyAccelerationStructure(structure, &newStructure());
        table = encoder->endEncodingAndRetrieveProgramAddressTable();
    });
    const auto hasType = [](const char* type) {
        return testing::Contains(testing::Field(&_NYQProgramAddressTableMappedBinary::type, type));
    };
    // A waiting command's record is empty: its kernels go to whatever flushes it.
    EXPECT_THAT(table->perInvocationMappings,
                ElementsAre(testing::IsEmpty(), hasType("driver-write-acceleration-structure-traversal-depth"),
                            testing::IsEmpty()));
    EXPECT_THAT(table->encoderMappings, hasType("driver-copy-acceleration-structure"));
}

}  // namespace
}  // namespace ZQV
