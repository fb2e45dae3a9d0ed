// Random descriptors, built and refitted: what both kinds of structure have in common. Every member must reach the
// kernels in its place, which the tests give as the kernels know it, by offset.
#pragma once

#include "raytracing/dispatch/zqvs_qtb_tables.h"
#include "tests/raytracing/build_records.h"
#include "tests/raytracing/builder_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

namespace ZQV {

// Compares the records that a builder command hands to its kernels with those worked out from its
// descriptor. build() and refit() encode one command, run the checks common to all and return the
// Pass, on which a test can then call expectTree(), expectBottomUp() or expectRecord() with fields
// of its own. The first two read records, which is empty until build() has run and which refit()
// leaves as it was.
class KernelRecords : public BuilderTest {
protected:
    static constexpr uint32_t kFastBuild = NYQAccelerationStructureUsagePreferFastBuild;
    static constexpr uint32_t kExtendedLimits = NYQAccelerationStructureUsageExtendedLimits;
    static constexpr uint32_t kMinimizeMemory = NYQAccelerationStructureUsageMinimizeMemory;

    /// Where no field lies, a record is 0.
    static void expectRecord(const Pass& pass, const char* subject, GpuAddress record, size_t size,
                             std::initializer_list<Fields> groups) {
        // Starts as zeros, so a stray value between the fields fails too. Groups are laid down in
        // order, and a later field wins at the same offset.
        std::vector<uint8_t> expected(size);
        for (const Fields& fields : groups) {
            for (const Field& field : fields) {
                // Without this the copy could write past the vector. A failure leaves only this
                // function, and the caller goes on.
                ASSERT_LE(field.offset + field.bytes, size);
                std::memcpy(&expected[field.offset], &field.value, field.bytes);
            }
        }
        const auto found = pass.command.memory(record, size);
        // Goes in steps of four bytes, so size has to be a multiple of 4, as 88, 128, 512 and 880
        // are.
        for (size_t offset = 0; offset < size; offset += 4) {
            EXPECT_EQ(loadUnaligned<uint32_t>(&found[offset]), loadUnaligned<uint32_t>(&expected[offset]))
                << subject << ", byte " << offset;
        }
    }
    static void expectFields(const Pass& pass, const char* subject, GpuAddress record,
                             std::initializer_list<Field> fields) {
        for (const Field& field : fields) {
            // Cleared first, so that a narrow field reads as a plain number: 2 bytes holding
            // 0x1234 give 0x1234, with zeros above.
            uint64_t found = 0;
            std::memcpy(&found, pass.command.memory(record + field.offset, field.bytes).data(), field.bytes);
            EXPECT_EQ(found, field.value) << subject << ", byte " << field.offset;
        }
    }
    /// An address of the builder's own, as it is: what matters is what lies there.
    static Field pointer(const Pass& pass, GpuAddress record, size_t offset) {
        // The expected value is read from the record itself, so in expectRecord() the field
        // exempts these 8 bytes from having to be 0.
        return {offset, pass.pointerAt(record + offset), 8};
    }

    template <class Memory>
    typename Memory::Range anyRange() {
        // Makes a buffer only when those at hand are all taken. With named back at 0, the next
        // descriptor uses the same buffers again, from the first on.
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
        // Both checks below read records, so it has to be filled first, and with the scratch
        // address that the command was given.
        records.emplace(BVHDescriptor(descriptor, false), structure, scratch.gpuAddress());
        expectScratch(pass);
        expectShapes(pass);
        return pass;
    }
    /// Refits the structure in place, or into another one.
    template <class Memory>
    Pass refit(const Descriptor& descriptor, NYQAccelerationStructureRefitOptions options) {
        NYQAccelerationStructure* const destination =
            dice.pick<NYQAccelerationStructure*>({nullptr, &structure, &other});
        // A null destination means in place, so the structure itself gets written.
        written = destination ? destination : &structure;
        const Pass pass = encode<Memory>(
            [&](auto& encoder) {
                encoder.refitAccelerationStructure(structure, descriptor, destination, nullptr, 0, options);
            },
            [&](auto& encoder) {
                encoder.refitAccelerationStructure(structure, descriptor, destination, {}, options);
            });
        // The bool counts as 0 or 1: kernel 123 must run exactly once for a refit into other, and
        // not at all in place.
        EXPECT_EQ(pass.all(123).size(), destination == &other);
        return pass;
    }

    /// Each array of the build's scratch memory is handed to some kernel.
    void expectScratch(const Pass& pass) {
        // known collects the addresses that kernels get directly, and words adds the values found
        // in the memory behind them. An array passes if its address turns up either way.
        std::set<GpuAddress> known, words;
        for (const Launch& launch : pass.launches) {
            known.insert(launch.buffers.begin(), launch.buffers.end());
            if (launch.kernel == 76) {
                known.insert(pass.pointerAt(launch.buffers[7] + 784));
            }
        }
        for (const GpuAddress record : known) {
            words.insert(record);
            // An address that cannot be reached gives an empty span, and the loop below then does
            // nothing.
            const auto bytes = pass.command.canReach(record) ? pass.command.memoryFrom(record) : std::span<uint8_t>();
            for (size_t offset = 0; offset + 8 <= std::min<size_t>(bytes.size(), 880); offset += 4) {
                words.insert(loadUnaligned<GpuAddress>(&bytes[offset]));
            }
        }
        const BVHLayout& layout = records->layout;
        const ScratchAddresses addresses(layout.allocator, structure.gpuAddress(), scratch.gpuAddress(), 0);
        const std::vector<ScratchEntry> entries = entriesOf(layout);
        for (const ScratchEntry& entry : entries) {
            EXPECT_TRUE(words.contains(addresses.address(entry))) << "scratch array " << &entry - entries.data();
        }
    }

    /// Each pass runs as those before it have determined.
    void expectShapes(const Pass& pass) const {
        for (size_t index = 0; index < pass.launches.size(); ++index) {
            const Launch& launch = pass.launches[index];
            if (!isIndirect(launch.launch.kind)) {
                continue;
            }
            // An indirect launch needs another before it: at index 0 the subtraction wraps and
            // at() throws.
            const Launch& previous = pass.launches.at(index - 1);
            const bool isCounted = previous.kernel == 131;
            EXPECT_THAT(isCounted ? std::set{previous.buffers[2]} : records->shapesOf(launch.kernel),
                        testing::Contains(launch.launch.indirectAddress))
                << "kernel " << launch.kernel;
            if (isCounted) {
                EXPECT_EQ(previous.buffers[1], previous.buffers[2] + 24);
                EXPECT_NE(previous.buffers[0], 0u);
            }
        }
    }

    /// The tree of a top-down build, with what is in the structure. Leaves of each form have kernels of their own.
    void expectTree(const Pass& pass, uint32_t form, const Fields& inputs) {
        const BVHDescriptor& d = records->d;
        // Adding the bool picks kernel 141 with motion and 140 without.
        const Launch split = pass.first(140 + d.hasMotion);
        expectRecord(pass, "tree", split.buffers[1], 88, {records->tree()});
        expectRecord(pass, "arrays of the tree", split.buffers[0], 512, {inputs, records->treeArrays()});
        EXPECT_EQ(pass.first(152).threads(), 8 * d.maxInnerNodeCount());
        for (const uint32_t kernel : {156 + form, 161 + form}) {
            // A group covers up to 1024 primitives, and its threads are the whole count rounded up
            // to 32, at most 1024: 100 primitives give 1 group of 128, and 1500 give 2 of 1024, so
            // 2048 threads in all. With 0 primitives there must be no launch, and first() is not
            // asked for one.
            const uint32_t threadgroups = (d.primitiveCount + 1023) / 1024;
            const uint32_t threads = std::min((d.primitiveCount + 31) / 32 * 32, 1024u);
            EXPECT_EQ(pass.all(kernel).size(), threadgroups != 0);
            EXPECT_EQ(threadgroups == 0 ? 0 : pass.first(kernel).threads(), threadgroups * threads);
        }
    }

    /// The record of a small or a medium build, with what is in the structure.
    void expectBottomUp(const Pass& pass, GpuAddress record, Fields own, const Fields& inputs) {
        if (records->d.builderKind == BVHBuilderKind::Small) {
            // own is a copy, so it can be extended here. Only a small build adds the address at
            // 784 and the 1 at 792; otherwise those bytes must be 0 unless a group names them.
            own.insert(own.end(), {pointer(pass, record, 784), {792, 1}});
            expectRecord(pass, "small tree", pass.pointerAt(record + 784), 128, {records->smallTree()});
        }
        expectRecord(pass, "bottom-up build", record, 880, {own, inputs, records->bottomUp()});
    }

    /// The newer generation's residency sets hold what its descriptors name.
    template <class Memory>
    void expectListed(const Pass& pass) {
        // Stops at named, because buffers beyond it are left from an earlier descriptor and need
        // not appear in this command.
        for (size_t index = 0; index < named; ++index) {
            EXPECT_EQ(pass.command.usageOf(*buffers[index]),
                      Memory::kIsClassic ? std::optional(kUsageRead) : std::nullopt);
        }
    }

    test::Dice dice{1};
    std::vector<NYQBuffer*> buffers;
    size_t named = 0;  ///< So many of the buffers are the current descriptor's.
    // A member initializer runs before SetUp(), so device and keep() have to be usable as soon as
    // the base class is constructed.
    NYQAccelerationStructure& other = *keep(device->newAccelerationStructureWithSize(16 * MiB));
    const NYQAccelerationStructure* written = nullptr;  ///< By the last command.
    std::optional<BuildRecords> records;                ///< Of the last build.
};

}  // namespace ZQV
