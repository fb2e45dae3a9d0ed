// What the kernels are told of a scene: of its instances, their structures and their transforms.
#include "tests/raytracing/kernel_records.h"

namespace ZQV {
namespace {

class SceneRecords : public KernelRecords {
protected:
    using InstanceType = NYQAccelerationStructureInstanceDescriptorType;

    template <class Memory, template <class> class Structure>
    void check();

    NYQAccelerationStructure& first = newStructure(7);
    NYQAccelerationStructure& second = newStructure(9);
};

template <class Memory, template <class> class Structure>
void SceneRecords::check() {
    using enum InstanceType;
    Structure<Memory> scene;
    constexpr bool kIsCounted = requires { scene.instanceCount; };
    named = 0;
    const InstanceType type = scene.instanceDescriptorType = dice.upToValue(IndirectMotion);
    const bool hasTransforms = type == Motion || type == IndirectMotion;
    const bool moves = type == IndirectMotion || (type == Motion && Memory::kIsClassic && kIsCounted);
    const uint32_t usage = scene.usage = dice.below(64);
    scene.instanceDescriptorBuffer = anyRange<Memory>();
    scene.instanceDescriptorStride = anyStride();
    scene.instanceTransformationMatrixLayout = dice.upToValue(NYQMatrixLayout::RowMajor);
    scene.motionTransformBuffer = anyRange<Memory>();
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
        transformCount =
            scene.motionTransformCountBuffer.isSet() ? scene.motionTransformCountBuffer.address() : instanceCount;
    }

    const GpuAddress descriptors = scene.instanceDescriptorBuffer.address();
    const GpuAddress transformBuffer = scene.motionTransformBuffer.address();
    const bool isRowMajor = scene.instanceTransformationMatrixLayout == NYQMatrixLayout::RowMajor;
    const bool isComponent = scene.motionTransformType == NYQTransformType::Component;
    const bool isRefittable = usage & kRefit, isFastBuild = usage & kFastBuild;
    const uint64_t mask = usage & kExtendedLimits ? 0xFFFFFFFF : 0xFF;
    const uint64_t stride = scene.instanceDescriptorStride != 0 ? scene.instanceDescriptorStride
                            : Memory::kIsClassic                ? 0
                                                                : NYQAccelerationStructureInstanceDescriptorSize(type);
    const uint64_t transformStride = scene.motionTransformStride != 0 ? scene.motionTransformStride
                                     : isComponent                    ? 64
                                                                      : 48;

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
    const auto expectCount = [&](const Pass& pass, GpuAddress pointer, GpuAddress onGpu, uint32_t known) {
        EXPECT_EQ(kIsCounted ? pass.at(pass.pointerAt(pointer)) : pass.pointerAt(pointer), kIsCounted ? known : onGpu);
    };
    const auto expectTransforms = [&](const Pass& pass) {
        EXPECT_EQ(pass.all(56).size(), moves);
        for (const Launch& launch : pass.all(56)) {
            EXPECT_EQ(launch.buffers[5], written->gpuAddress());
            expectRecord(pass, "transforms", launch.buffers[16], 32,
                         {{{0, transformBuffer, 8},
                           pointer(pass, launch.buffers[16], 8),
                           {16, transformStride},
                           {20, isComponent ? 64u : 48u},
                           {24, !isComponent, 1},
                           {25, isRowMajor, 1}}});
            expectCount(pass, launch.buffers[16] + 8, transformCount, transforms);
            EXPECT_EQ(launch.threads(), transforms);
        }
    };

    const Pass build = this->build<Memory>(scene);
    expectTransforms(build);
    const bool isTopDown = moves || usage & kFastTrace;
    if (isTopDown) {
        constexpr uint32_t kPreparations[] = {16, 17, 19, 18, 20};
        const GpuAddress record = build.first(kPreparations[uint32_t(type)] + 2 * isComponent).buffers[6];
        expectRecord(build, "instances", record, 64,
                     {{{0, descriptors, 8},
                       pointer(build, record, 8),
                       pointer(build, record, 16),
                       {24, transformBuffer, 8},
                       {32, records->instanceBounds(), 8},
                       pointer(build, record, 40),
                       {48, instances},
                       {52, stride},
                       {56, transformStride},
                       {60, isRowMajor, 1}}});
        EXPECT_EQ(build.first(kPreparations[uint32_t(type)] + 2 * isComponent).threads(), instances);
        expectTables(build, record + 16, record + 8);
        expectCount(build, record + 40, instanceCount, instances);

        const GpuAddress boxes = build.pointerAt(build.first(140 + moves).buffers[0] + 40);
        expectTree(build, 3 + moves, {{24, instanceCount, 8}, {32, instanceCount != 0}, {40, boxes, 8}, {48, 1}});
        expectRecord(build, "boxes of the instances", boxes, 144,
                     {{{8, records->instanceBounds(), 8}, {60, moves ? 56u : 24u}, {92, instances}}});
    }
    if (moves) {
        const GpuAddress record = build.first(111).buffers[6];
        const uint32_t encoding = (type == Motion ? 3 : 6) + isComponent;
        expectRecord(build, "moving scene", record, 504,
                     {{pointer(build, record, 240),
                       pointer(build, record, 264),
                       {272, descriptors, 8},
                       pointer(build, record, 280),
                       {288, transformBuffer, 8},
                       {296, records->instanceBounds(), 8},
                       {304, 1},
                       {332, isComponent},
                       {336, 48},
                       {340, 9},
                       pointer(build, record, 368),
                       pointer(build, record, 376),
                       {395, isRefittable || isFastBuild, 1},
                       {401, 1, 1},
                       {404, encoding, 1},
                       {406, isRowMajor, 1},
                       {460, stride},
                       {464, mask},
                       {468, instances},
                       {472, transformStride},
                       {476, isRowMajor, 1},
                       {488, kIsCounted ? transforms : 0},
                       {496, kIsCounted ? instances : 0}},
                      records->narrow()});
        expectTables(build, record + 264, record + 280);
        expectCount(build, record + 368, transformCount, transforms);
        expectCount(build, record + 376, instanceCount, instances);
    } else {
        const uint32_t layout = type == Indirect ? 1 : type == UserID ? 2 : 0;
        const bool isExtended = usage & kExtendedLimits;
        const GpuAddress record = build.first(isTopDown ? 60 : 76).buffers[7];
        const GpuAddress inputs = record + (isTopDown ? 264 : 192);
        const Fields given{{inputs - record, descriptors, 8},
                           pointer(build, record, inputs - record + 8),
                           pointer(build, record, inputs - record + 16),
                           {inputs - record + 24, stride},
                           {inputs - record + 28, mask},
                           {inputs - record + 32, instanceCount, 8}};
        expectTables(build, inputs + 8, inputs + 16);
        if (isTopDown) {
            const GpuAddress count = build.pointerAt(record + 304);
            expectRecord(build, "wide scene", record, 632,
                         {{pointer(build, record, 200),
                           {208, type == Indirect ? 0 : count, 8},
                           {216, type != Indirect},
                           {304, count, 8},
                           {312, layout},
                           {528, instances},
                           {540, 1},
                           {544, 128},
                           {552, 8},
                           {597, isRowMajor, 1},
                           {603, isExtended, 1},
                           {622, 1536, 2},
                           {628, 1, 1}},
                          given,
                          records->wide()});
            expectCount(build, record + 304, instanceCount, instances);
        } else {
            const uint32_t flags = 0x2908 | isRowMajor << 5 | isRefittable << 6 | isFastBuild << 7 | isExtended << 9 |
                                   (isRefittable || isFastBuild) << 12;
            expectBottomUp(build, record,
                           {{20, instances},
                            {48, 128, 2},
                            {50, 1536, 2},
                            {52, isFastBuild ? 4u : 8u, 2},
                            {56, 8},
                            {66, 1, 1},
                            pointer(build, record, 88),
                            {152, flags, 2},
                            {232, layout}},
                           given);
        }
    }

    const uint32_t options = dice.below(4);
    const Pass refit = this->refit<Memory>(scene, options);
    expectTransforms(refit);
    const Launch launch = refit.first(isTopDown ? 116 : 98);
    constexpr uint32_t kLeafFormats[] = {9, 10, 12, 11, 14};
    const uint32_t maxDepth = BVHDescriptor(scene, true).maxDepth;
    expectRecord(refit, "refitted scene", launch.buffers[7], 128,
                 {{{0, written->gpuAddress(), 8},
                   {8, written->size(), 8},
                   pointer(refit, launch.buffers[7], 16),
                   {24, descriptors, 8},
                   {32, QtbTables::of(core).gpuAddress(), 8},
                   pointer(refit, launch.buffers[7], 40),
                   pointer(refit, launch.buffers[7], 48),
                   {56, 1},
                   {88, hasTransforms ? 48u : 128u},
                   {92, hasTransforms ? 48u : 128u},
                   {101, options & 1, 1},
                   {102, options >> 1, 1},
                   {103, isFastBuild, 1},
                   {104, isRowMajor, 1},
                   {106, isRefittable || isFastBuild, 1},
                   {108, maxDepth, 1},
                   {112, stride},
                   {116, mask},
                   {120, kLeafFormats[uint32_t(type)] + (moves && isComponent), 2},
                   {123, maxDepth - 1, 1},
                   {124, 1}}});
    expectTables(refit, launch.buffers[7] + 40, launch.buffers[7] + 48);
    EXPECT_EQ(launch.alternative, isTopDown);
}

TEST_F(SceneRecords, HoldEveryMember) {
    for (const uint32_t seed : test::walkSeeds(1, 20)) {
        SCOPED_TRACE(seed);
        dice = test::Dice(seed);
        check<NYQClassicMemory, descriptors::InstanceStructure>();
        check<NYQClassicMemory, descriptors::IndirectInstanceStructure>();
        check<NYQ4Memory, descriptors::InstanceStructure>();
        check<NYQ4Memory, descriptors::IndirectInstanceStructure>();
    }
}

}  // namespace
}  // namespace ZQV
