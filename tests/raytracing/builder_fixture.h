// Descriptors of both generations, and the launches that encoders make of them. The tests name kernels by index and
// fields by offset, so that they hold the driver's names against the numbers that the kernels know.
#pragma once

#include "submission/zqvs_resource_usage.h"
#include "tests/support/builder_decoder.h"
#include "tests/support/compute_fixture.h"

#include <nyxel/acceleration_structure_encoder.h>
#include <nyxel/residency_set.h>

namespace ZQV {

using Kernels = std::vector<uint32_t>;

// Builds descriptors for both generations of the interface, encodes work with them, and decodes
// the resulting command into launches that can be compared. Data flows from the descriptor makers
// through build() or run() for classic encoders, or through encode4() for newer ones, and then
// through decode() into a Pass. The tests share one large structure, one scratch buffer and one
// input buffer. Sequences of kernel indices can be added and multiplied, so that an expected order
// reads like a formula.
inline Kernels operator+(Kernels first, const Kernels& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Repeats a sequence by recursion, so 2 * {1, 2} gives {1, 2, 1, 2}, and zero times gives an empty
// one. The usual precedence holds: 16 * a + b repeats a alone.
inline Kernels operator*(size_t times, const Kernels& kernels) {
    return times == 0 ? Kernels() : kernels + (times - 1) * kernels;
}

class BuilderTest : public ComputeTest {
protected:
    using Encoder = NYQAccelerationStructureCommandEncoder;
    using Descriptor = NYQAccelerationStructureDescriptor;
    using Launch = test::BuilderLaunch;

    static constexpr uint32_t kRefit = NYQAccelerationStructureUsageRefit;
    static constexpr uint32_t kFastTrace = NYQAccelerationStructureUsagePreferFastIntersection;

    /// The builder's launches in one command.
    struct Pass {
        Kernels kernels() const {
            Kernels indices;
            std::ranges::transform(launches, std::back_inserter(indices), &Launch::kernel);
            return indices;
        }
        test::BuilderLaunches all(uint32_t kernel) const {
            test::BuilderLaunches found;
            std::ranges::copy_if(launches, std::back_inserter(found),
                                 [&](const Launch& launch) { return launch.kernel == kernel; });
            return found;
        }
        // Fails with an exception if the kernel was not launched, so a test cannot go on with a
        // launch that does not exist.
        Launch first(uint32_t kernel) const { return all(kernel).at(0); }
        template <class T = uint32_t>
        T at(GpuAddress address) const {
            // Reads what the command would see at this address. With an array as its type it reads
            // neighbouring fields at once, which must then be equally wide.
            return command.read<T>(address);
        }
        GpuAddress pointerAt(GpuAddress address) const { return at<GpuAddress>(address); }

        // The order of these two members matters, because a Pass is initialized from a command and
        // its launches by position.
        test::KernelCommand command;
        test::BuilderLaunches launches;
    };

    /// Matches the outline of a command that has a barrier between any two launches.
    static auto runsInOrder() { return testing::Not(testing::ContainsRegex("[LI][^B]*[LI]")); }

    // Takes the result of a submission that must have made exactly one command. Launches that are
    // not the builder's are dropped, so an index into the launches counts the builder's kernels
    // alone.
    Pass decode(const Commands& commands) {
        EXPECT_EQ(commands.size(), 1u);
        Pass pass{commands.at(0), test::decodeBuilderLaunches(*device, commands.at(0))};
        std::erase_if(pass.launches, [](const Launch& launch) { return launch.kernel == Launch::kForeign; });
        return pass;
    }

    /// A copy of elements: where to and from where, each with an offset; how many; their size and the two strides. What
    /// lies in the structure or in the scratch memory is known to the GPU only, and stands for its address.
    using Copy = std::array<uint64_t, 8>;
    Copy copyOf(const Pass& pass, const Launch& launch, const NYQAccelerationStructure& target) const {
        const GpuAddress arguments = launch.buffers[12];
        // The arguments hold pointers to most values and not the values themselves. The second
        // parameter serves only to name the width that is read.
        const auto read = [&]<class T>(size_t offset, T) -> uint64_t {
            const GpuAddress word = pass.pointerAt(arguments + offset);
            // The subtraction is unsigned, so an address below the start wraps to a huge number
            // and one comparison checks both ends of the range.
            const bool isOnGpu =
                word - target.gpuAddress() < target.size() || word - scratch.gpuAddress() < scratch.length();
            return isOnGpu ? word : pass.at<T>(word);
        };
        return {pass.pointerAt(arguments), read(8, uint64_t()),  pass.pointerAt(arguments + 16), read(24, uint64_t()),
                read(32, uint64_t()),      read(40, uint32_t()), read(48, uint32_t()),           read(56, uint32_t())};
    }
    std::vector<Copy> copiesOf(const Pass& pass, const NYQAccelerationStructure& target) const {
        std::vector<Copy> copies;
        for (const Launch& launch : pass.all(126)) {
            copies.push_back(copyOf(pass, launch, target));
        }
        return copies;
    }

    // Encodes, ends and commits in one go. The work has to fit into one command, because decode()
    // insists on that.
    Pass run(const std::function<void(Encoder&)>& work) {
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        work(*encoder);
        encoder->endEncoding();
        return decode(commit());
    }

    /// As the newer generation's applications must, it keeps the build's memory resident.
    Commands encode4(const std::function<void(NYQ4ComputeCommandEncoder&)>& work) {
        NYQResidencySet* resident = keep(device->newResidencySetWithDescriptor({}));
        resident->addAllocation(&structure);
        resident->addAllocation(&scratch);
        resident->commit();
        return submit4([&](NYQ4CommandBuffer& newer) {
            newer.useResidencySet(resident);
            const auto encoder = newer.computeCommandEncoder();
            work(*encoder);
            encoder->endEncoding();
        });
    }

    // The fixture keeps the structure, so the reference stays usable for the rest of the test. At
    // 32 KiB it takes the small builds and copies.
    NYQAccelerationStructure& newStructure(uint32_t resourceIndex = 0) {
        return *keep(device->newAccelerationStructureWithSize(32 * KiB, resourceIndex));
    }
    Pass build(const Descriptor& descriptor, uint64_t scratchOffset = 0) {
        return run([&](Encoder& encoder) {
            encoder.buildAccelerationStructure(structure, descriptor, scratch, scratchOffset);
        });
    }

    // The range starts at 256 and not at zero, so a record that lost the offset would show a
    // different address.
    template <class Memory>
    typename Memory::Range data() const {
        if constexpr (Memory::kIsClassic) {
            return {Ref(&input), 256};
        } else {
            return {input.gpuAddress() + 256, 256};
        }
    }

    template <class Memory>
    static descriptors::PrimitiveStructure<Memory> of(descriptors::AnyGeometry<Memory> geometry, uint32_t usage) {
        descriptors::PrimitiveStructure<Memory> descriptor;
        descriptor.geometryDescriptors = {geometry};
        descriptor.usage = usage;
        return descriptor;
    }

    // Vertices and indices share one range, as does the data of the primitives if there is any. A
    // data size of zero leaves that data out, and otherwise the elements lie without gaps.
    template <class Memory = NYQClassicMemory>
    auto triangles(uint64_t count, uint32_t usage = 0, uint64_t dataSize = 0) const {
        descriptors::TriangleGeometry<Memory> geometry;
        geometry.triangleCount = count;
        geometry.vertexBuffer = geometry.indexBuffer = data<Memory>();
        if (dataSize != 0) {
            geometry.primitiveDataBuffer = data<Memory>();
            geometry.primitiveDataStride = geometry.primitiveDataElementSize = dataSize;
        }
        return of<Memory>(geometry, usage);
    }

    // Three keyframes, and in the classic generation a list of three buffers to match. The newer
    // descriptor is left without vertices, which is enough to compare the shapes of launches.
    template <class Memory = NYQClassicMemory>
    auto motionTriangles(uint64_t count, uint32_t usage = 0) const {
        descriptors::MotionTriangleGeometry<Memory> geometry;
        geometry.triangleCount = count;
        if constexpr (Memory::kIsClassic) {
            geometry.vertexBuffers.assign(3, data<Memory>());
        }
        auto descriptor = of<Memory>(geometry, usage);
        descriptor.motionKeyframeCount = 3;
        return descriptor;
    }

    template <class Memory = NYQClassicMemory>
    static auto boxes(uint64_t count) {
        descriptors::BoundingBoxGeometry<Memory> geometry;
        geometry.boundingBoxCount = count;
        return of<Memory>(geometry, 0);
    }

    // Four control points for each segment, and no buffers: the tests that use this look at
    // kernels and sizes.
    template <class Memory = NYQClassicMemory>
    static auto curves(uint32_t usage = 0) {
        descriptors::CurveGeometry<Memory> geometry;
        geometry.segmentCount = 100;
        geometry.controlPointCount = 400;
        return of<Memory>(geometry, usage);
    }

    // The number of transforms equals that of instances. The type is passed as a plain number, so
    // that tests can go through the values.
    template <class Memory = NYQClassicMemory>
    static auto instances(uint64_t count, uint32_t usage = 0, uint32_t type = 0) {
        descriptors::InstanceStructure<Memory> descriptor;
        descriptor.instanceCount = descriptor.motionTransformCount = count;
        descriptor.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType(type);
        descriptor.usage = usage;
        return descriptor;
    }

    // Large enough for every build here.
    NYQAccelerationStructure& structure = *keep(device->newAccelerationStructureWithSize(96 * MiB));
    NYQBuffer& scratch = *keep(device->newBufferWithLength(32 << 20));
    NYQBuffer& input = *newBuffer();
};

}  // namespace ZQV
