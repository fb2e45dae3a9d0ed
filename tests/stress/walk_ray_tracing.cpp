/*
 * Builds acceleration structures from random descriptors and follows each build with one copy,
 * compaction, serialization, size query or refit. One template serves both generations: its memory
 * type decides how a range is named, and its encoder type receives the calls. A descriptor is
 * filled first, the device then tells the sizes for it, and target and scratch memory are taken
 * from the stock to match. Classic builds have a pass of their own, while the newer generation
 * does a single step inside a compute pass.
 */
#include "tests/stress/walk.h"

#include <gtest/gtest.h>

namespace nyxel::test {
namespace {

/// Builds a structure from a random descriptor, and then does one more thing with it.
template <class Memory, class Encoder>
class StructureBuilder {
public:
    StructureBuilder(Walk& walk, Recording& recording, Encoder& encoder)
        : walk_(walk),
          device_(walk.device),
          dice_(walk.dice),
          stock_(walk.stock),
          recording_(recording),
          encoder_(encoder) {}

    void step() {
        if (walk_.wantsEdges()) {
            return buildTooMuch();
        }
        dice_.choose([&] { build(primitives()); }, [&] { build(primitives()); }, [&] { build(instances()); },
                     [&] { build(indirectInstances()); });
    }

private:
    using Range = typename Memory::Range;

    Range range(uint64_t bytes = Stock::kLeastBufferBytes) { return rangeOf(recording_.use(stock_.buffer(bytes))); }
    /// Memory for a call that will be refused.
    Range unusedRange() { return rangeOf(recording_.hold(stock_.buffer())); }

    static Range rangeOf(NYQBuffer* buffer) {
        // A classic range is a buffer and an offset without a length. The other kind gives the
        // address and length of the whole buffer, which may be more than was asked for.
        if constexpr (Memory::kIsClassic) {
            return {Ref(buffer), 0};
        } else {
            return {buffer->gpuAddress(), buffer->length()};
        }
    }

    uint64_t anyCount() { return dice_.upTo(dice_.oneIn(8) ? 3000 : 60); }

    descriptors::AnyGeometry<Memory> geometry(uint32_t kind) {
        const uint64_t count = anyCount();
        // Kinds 0 to 2 have a branch each and the rest become plain triangles, so 3 and 4 both do.
        if (kind == 0) {
            descriptors::BoundingBoxGeometry<Memory> boxes;
            boxes.boundingBoxCount = count;
            boxes.boundingBoxBuffer = range(24 * count);
            return boxes;
        }
        if (kind == 1) {
            descriptors::CurveGeometry<Memory> curves;
            curves.segmentCount = count;
            curves.segmentControlPointCount = 4;
            // Four control points per segment: 10 segments have 40 points, with 480 bytes of
            // positions, 160 of radii and 40 of indices, one index per segment.
            curves.controlPointCount = 4 * count;
            curves.controlPointBuffer = range(48 * count);
            curves.radiusBuffer = range(16 * count);
            curves.indexBuffer = range(4 * count);
            return curves;
        }
        if (kind == 2) {
            descriptors::MotionTriangleGeometry<Memory> moving;
            moving.triangleCount = count;
            // The classic form takes one vertex buffer per keyframe, two to match the
            // `motionKeyframeCount` set in `primitives`. The other form takes a single range,
            // whose size does not depend on the count.
            if constexpr (Memory::kIsClassic) {
                moving.vertexBuffers = {range(36 * count), range(36 * count)};
            } else {
                moving.vertexBuffers = range();
            }
            return moving;
        }
        descriptors::TriangleGeometry<Memory> triangles;
        triangles.triangleCount = count;
        triangles.vertexBuffer = range(36 * count);
        // An empty `Range` leaves the part out, so triangles are built with and without indices,
        // and now and then with a transformation or primitive data.
        triangles.indexBuffer = dice_.flip() ? range(12 * count) : Range();
        triangles.transformationMatrixBuffer = dice_.oneIn(4) ? range() : Range();
        if (dice_.oneIn(4)) {
            triangles.primitiveDataBuffer = range(8 * count);
            triangles.primitiveDataStride = triangles.primitiveDataElementSize = 8;
        }
        return triangles;
    }

    auto primitives() {
        descriptors::PrimitiveStructure<Memory> descriptor;
        // Drawn once for the whole structure, because the keyframe count below holds for all its
        // geometries. Each geometry still draws a count of its own.
        const uint32_t kind = dice_.below(5);
        descriptor.motionKeyframeCount = kind == 2 ? 2 : 1;
        std::generate_n(std::back_inserter(descriptor.geometryDescriptors), dice_.upTo(3),
                        [&] { return geometry(kind); });
        return descriptor;
    }

    /// No structure or scratch memory of the stock is large enough.
    void buildTooMuch() {
        constexpr uint64_t kMany = 1 << 24;
        descriptors::BoundingBoxGeometry<Memory> boxes;
        // At least 2^24 boxes, and near the edge the sum passes 32 bits. The size reported for
        // them must come to more than a byte per box.
        boxes.boundingBoxCount = kMany + edgeOf(dice_, uint64_t{1} << 32);
        boxes.boundingBoxBuffer = unusedRange();
        descriptors::PrimitiveStructure<Memory> descriptor;
        descriptor.geometryDescriptors = {boxes};
        EXPECT_GT(device_.accelerationStructureSizesWithDescriptor(descriptor).accelerationStructureSize, kMany);
        NYQAccelerationStructure& target = *recording_.hold(stock_.structure());
        withRange(unusedRange(), [&](auto&&... scratch) {
            expectReportUnless(false, [&] { encoder_.buildAccelerationStructure(target, descriptor, scratch...); });
        });
    }

    void describeInstances(descriptors::Instances<Memory>& descriptor, uint64_t count) {
        // The stride follows from the descriptor type and must be set before the buffer is sized:
        // 10 instances with a stride of 64 need 640 bytes.
        descriptor.instanceDescriptorStride =
            NYQAccelerationStructureInstanceDescriptorSize(descriptor.instanceDescriptorType);
        descriptor.instanceDescriptorBuffer = range(count * descriptor.instanceDescriptorStride);
    }

    auto instances() {
        descriptors::InstanceStructure<Memory> descriptor;
        // The assignment passes on the count just stored, so the buffer is sized for the number
        // that the descriptor names.
        describeInstances(descriptor, descriptor.instanceCount = anyCount());
        if constexpr (Memory::kIsClassic) {
            descriptor.instancedAccelerationStructures = {Ref(recording_.hold(stock_.structure()))};
        }
        return descriptor;
    }

    auto indirectInstances() {
        descriptors::IndirectInstanceStructure<Memory> descriptor;
        // The real count is read from a buffer, so the instance buffer has to be large enough for
        // the greatest one.
        describeInstances(descriptor, descriptor.maxInstanceCount = anyCount());
        descriptor.instanceCountBuffer = range();
        return descriptor;
    }

    /// Calls `command` with the arguments by which this generation names a range.
    static void withRange(const Range& range, auto command) {
        // Passes two arguments in the classic generation and one in the other, which is why
        // callers take a parameter pack.
        if constexpr (Memory::kIsClassic) {
            command(*range.buffer, range.offset);
        } else {
            command(range);
        }
    }

    NYQAccelerationStructure& structure(uint64_t bytes) {
        NYQAccelerationStructure& structure = *recording_.hold(stock_.structure(bytes));
        recording_.expectListed(Recording::idOf(structure.buffer()));
        return structure;
    }

    void build(auto descriptor) {
        // The usage has to be final before the sizes are asked for, so that they belong to the
        // descriptor that is built. The second pick adds at most one further flag.
        descriptor.usage = dice_.pick({0u, 1u}) | dice_.pick({0u, 0u, 2u, 4u, 8u, 16u, 32u});
        const NYQAccelerationStructureSizes sizes = device_.accelerationStructureSizesWithDescriptor(descriptor);
        const uint64_t bytes = sizes.accelerationStructureSize;
        NYQAccelerationStructure& built = structure(bytes);
        withRange(range(sizes.buildScratchBufferSize),
                  [&](auto&&... scratch) { encoder_.buildAccelerationStructure(built, descriptor, scratch...); });

        // Copies ask for one byte more than `built` has, so that the stock cannot answer with
        // `built` itself and the target is another structure.
        dice_.choose(
            [&] { encoder_.copyAccelerationStructure(built, &structure(built.size() + 1)); },
            [&] {
                // The structure is written to this range and then read back from it into `built`,
                // so serializing must come first.
                const Range stored = range(bytes);
                // Instance structures name the structures they refer to, in both directions; the
                // primitive calls take no such list.
                NYQAccelerationStructure* const referenced[] = {recording_.hold(stock_.structure())};
                const bool isPrimitive = std::is_same_v<decltype(descriptor), descriptors::PrimitiveStructure<Memory>>;
                withRange(stored, [&](auto&&... where) {
                    if (isPrimitive) {
                        encoder_.serializePrimitiveAccelerationStructure(built, where...);
                        encoder_.deserializePrimitiveAccelerationStructure(built, where...);
                    } else {
                        encoder_.serializeInstanceAccelerationStructure(built, referenced, where...);
                        encoder_.deserializeInstanceAccelerationStructure(built, referenced, where...);
                    }
                });
            },
            [&] { encoder_.copyAndCompactAccelerationStructure(built, structure(built.size() + 1)); },
            [&] {
                withRange(range(),
                          [&](auto&&... to) { encoder_.writeCompactedAccelerationStructureSize(built, to...); });
            },
            [&] {
                // A refit needs a structure that was built with the refit flag; without it the
                // serialized size is written instead. Either refit may go to a second structure or
                // be given none, and neither gets scratch memory.
                if (!(descriptor.usage & NYQAccelerationStructureUsageRefit)) {
                    withRange(range(),
                              [&](auto&&... to) { encoder_.writeSerializedAccelerationStructureSize(built, to...); });
                } else if constexpr (Memory::kIsClassic) {
                    encoder_.refitAccelerationStructure(built, descriptor, dice_.flip() ? &structure(bytes) : nullptr,
                                                        nullptr, 0);
                } else {
                    encoder_.refitAccelerationStructure(built, descriptor, dice_.flip() ? &structure(bytes) : nullptr,
                                                        {});
                }
            });
    }

    Walk& walk_;
    NYQDevice& device_;
    Dice& dice_;
    Stock& stock_;
    Recording& recording_;
    Encoder& encoder_;
};

}  // namespace

void builderPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer) {
    const NYQAccelerationStructurePassDescriptor descriptor{anySamples(walk, recording)};
    const auto encoder =
        made([&] { return commandBuffer.accelerationStructureCommandEncoderWithDescriptor(descriptor); });
    encoder->setLabel("builder");
    StructureBuilder<NYQClassicMemory, NYQAccelerationStructureCommandEncoder> builder(walk, recording, *encoder);
    walk.steps(recording, [&] {
        // One step in `kStepsPerBuild` builds; the others order the pass or declare a structure
        // for reading.
        if (walk.dice.oneIn(kStepsPerBuild)) {
            return builder.step();
        }
        walk.dice.choose([&] { orderPass(walk, recording, *encoder); },
                         [&] { encoder->useResource(recording.hold(walk.stock.structure()), NYQResourceUsageRead); });
    });
    encoder->endEncoding();
}

void builderStep(Walk& walk, Recording& recording, NYQ4ComputeCommandEncoder& encoder) {
    // The builder keeps nothing from one step to the next, so a new one for each step will do.
    StructureBuilder<NYQ4Memory, NYQ4ComputeCommandEncoder>(walk, recording, encoder).step();
}

}  // namespace nyxel::test
