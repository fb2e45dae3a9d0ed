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
            expectFields(pass, "transforms", launch.buffers[16],
                         {{0, transformBuffer, 8},
                          {16, transformStride},
                          {20, isComponent ? 64u : 48u},
                          {24, !isComponent, 1},
                          {25, isRowMajor, 1}});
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
        const uint32_t layout = type == Indirect ? 1 : type == UserID ? 2 : 0;
        const bool isExtended = usage & kExtendedLimits;
        const GpuAddress record = build.first(isTopDown ? 60 : 76).buffers[7];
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
            const uint32_t flags = 0x2908 | isRowMajor << 5 | isRefittable << 6 | isFastBuild << 7 | isExtended << 9 |
                                   (isRefittable || isFastBuild) << 12;
            expectFields(build, "small scene", record,
                         {{20, instances}, {52, isFastBuild ? 4u : 8u, 2}, {152, flags, 2}, {232, layout}});
        }
    }

    const Pass refit = this->refit<Memory>(scene, dice.below(4));
    expectTransforms(refit);
    const Launch launch = refit.first(isTopDown ? 116 : 98);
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
