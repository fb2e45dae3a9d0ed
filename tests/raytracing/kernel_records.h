// Random descriptors, built and refitted: what both kinds of structure have in common. Every member must reach the
// kernels in its place, which the tests give as the kernels know it, by offset.
#pragma once

#include "tests/raytracing/builder_fixture.h"
#include "tests/raytracing/scratch_entries.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

namespace ZQV {

class KernelRecords : public BuilderTest {
protected:
    static constexpr uint32_t kFastBuild = NYQAccelerationStructureUsagePreferFastBuild;
    static constexpr uint32_t kExtendedLimits = NYQAccelerationStructureUsageExtendedLimits;
    static constexpr uint32_t kMinimizeMemory = NYQAccelerationStructureUsageMinimizeMemory;

    struct Field {
        size_t offset;
        uint64_t value;
        size_t bytes = 4;
    };

    static void expectFields(const Pass& pass, const char* subject, GpuAddress record,
                             std::initializer_list<Field> fields) {
        for (const Field& field : fields) {
            uint64_t found = 0;
            std::memcpy(&found, pass.command.memory(record + field.offset, field.bytes).data(), field.bytes);
            EXPECT_EQ(found, field.value) << subject << ", byte " << field.offset;
        }
    }
    static uint64_t bitsOf(float value) { return std::bit_cast<uint32_t>(value); }

    template <class Memory>
    typename Memory::Range anyRange() {
        if (named == buffers.size()) {
            buffers.push_back(newBuffer());
        }
        NYQBuffer* buffer = buffers[named++];
        const uint64_t offset = 4 * dice.below(100);
        if constexpr (Memory::kIsClassic) {
            return {Ref(buffer), offset};
        } else {
            return {buffer->gpuAddress() + offset, 4096};
        }
    }
    template <class Memory>
    typename Memory::Range maybeRange() {
        return dice.oneIn(3) ? typename Memory::Range() : anyRange<Memory>();
    }
    uint64_t anyStride() { return dice.oneIn(3) ? 0 : 4 * dice.upTo(30); }

    template <class Memory>
    Pass encode(const std::function<void(Encoder&)>& classic,
                const std::function<void(NYQ4ComputeCommandEncoder&)>& newer) {
        const Pass pass = Memory::kIsClassic ? run(classic) : decode(encode4(newer));
        EXPECT_THAT(outlineOf(pass.command), runsInOrder());
        expectListed<Memory>(pass);
        return pass;
    }
    template <class Memory>
    Pass build(const Descriptor& descriptor) {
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
        EXPECT_EQ(pass.all(123).size(), destination == &other);
        return pass;
    }

    /// Each array of the build's scratch memory is handed to some kernel.
    void expectScratch(const Pass& pass, const Descriptor& descriptor) {
        std::set<GpuAddress> records, words;
        for (const Launch& launch : pass.launches) {
            records.insert(launch.buffers.begin(), launch.buffers.end());
            if (launch.kernel == 76) {
                records.insert(pass.pointerAt(launch.buffers[7] + 784));
            }
        }
        for (const GpuAddress record : records) {
            words.insert(record);
            const auto bytes = pass.command.canReach(record) ? pass.command.memoryFrom(record) : std::span<uint8_t>();
            for (size_t offset = 0; offset + 8 <= std::min<size_t>(bytes.size(), 880); offset += 4) {
                words.insert(loadUnaligned<GpuAddress>(&bytes[offset]));
            }
        }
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
        for (size_t index = 0; index < named; ++index) {
            EXPECT_EQ(pass.command.usageOf(*buffers[index]),
                      Memory::kIsClassic ? std::optional(kUsageRead) : std::nullopt);
        }
    }

    test::Dice dice{1};
    std::vector<NYQBuffer*> buffers;
    size_t named = 0;  ///< So many of the buffers are the current descriptor's.
    NYQAccelerationStructure& other = *keep(device->newAccelerationStructureWithSize(16 * MiB));
    const NYQAccelerationStructure* written = nullptr;  ///< By the last command.
};

}  // namespace ZQV
