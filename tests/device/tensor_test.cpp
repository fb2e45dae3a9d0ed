/*
 * Checks that tensors get the storage, the published record and the slice copies that their
 * descriptors ask for. The fixture lends a 4096-byte buffer and view(), which lays a tensor over
 * it and leaves the reason for a refusal in error. Two plain models stand against the tensor code:
 * readElement() finds an element from the record in core.tensorHeap, and copyBits() repeats a
 * slice copy bit by bit. Extents and strides run from the innermost dimension outwards; callers
 * count strides in elements, while the record holds them in bytes, so a test has to convert
 * between the two.
 */
#include "device/objects/zqva_tensor.h"
#include "platform/system/recorder.h"
#include "platform/travik/memory/address_space.h"
#include "support/zqvs_math.h"

#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"

#include <gmock/gmock.h>

#include <random>

namespace ZQV {
namespace {

using enum NYQTensorDataType;
using Bytes = std::vector<uint8_t>;

class TensorTest : public DeviceTest {
protected:
    // A refusal comes back as a null reference with its reason in error, which is why tests read
    // error after a failed check and reset it between cases.
    Ref<NYQTensor> view(NYQTensorDescriptor descriptor, uint64_t offset) {
        return buffer->newTensorWithDescriptor(descriptor, offset, &error);
    }

    // view() looks this up at each call, so a test that needs more room can put a longer buffer
    // here first.
    Ref<NYQBuffer> buffer = device->newBufferWithLength(4096);
    Ref<NYQError> error;
};

// Bit n lies in byte n / 8 at shift n % 8, lowest bit first. The target bit is cleared before the
// new one is merged in, so neighbours in the same byte survive, which four-bit elements depend on.
void copyBits(uint8_t* to, uint64_t toBit, const uint8_t* from, uint64_t fromBit, unsigned count) {
    for (; count != 0; --count, ++toBit, ++fromBit) {
        to[toBit / 8] = (to[toBit / 8] & ~bit(toBit % 8)) | testBit(from[fromBit / 8], fromBit % 8) << toBit % 8;
    }
}

TEST_F(TensorTest, OwnStorageIsAsLongAsItsPaddedRows) {
    const struct {
        NYQTensorExtents dimensions;
        NYQTensorDataType type;
        NYQTensorUsage usage;
        // Three floats take 12 bytes, so five rows take 60 when packed. With usage 4 a row is
        // padded to 64 bytes and the same five rows take 320. Three four-bit elements in a single
        // row need 12 bits, which round up to 2 bytes.
        uint64_t length;
    } cases[] = {{{3, 5}, Float32, 1, 60}, {{3, 5}, Float32, 4, 320}, {{3}, Float32, 4, 64},
                 {{3}, Int4, 1, 2},        {{3, 2, 2}, UInt4, 1, 64}, {{}, Float16, 1, 16}};
    for (const auto& c : cases) {
        const auto tensor = device->newTensorWithDescriptor({.dimensions = c.dimensions,
                                                             .dataType = c.type,
                                                             .usage = c.usage,
                                                             .resourceOptions = NYQResourceStorageModePrivate});
        EXPECT_EQ(tensor->internalNYQBuffer()->length(), c.length);
        EXPECT_EQ(tensor->internalNYQBuffer()->storageMode(), NYQStorageMode::Private);
        EXPECT_EQ(tensor->dimensions(), c.dimensions);
        EXPECT_EQ(tensor->dataType(), c.type);
        // Rows may be padded, yet a tensor with its own storage reports neither strides nor a
        // buffer.
        EXPECT_FALSE(tensor->strides() || tensor->buffer());
    }
    // The last element is number 2 + 4 * 3 = 14, so 15 elements of four bits span 60 bits and
    // round up to 8 bytes.
    EXPECT_EQ(device->tensorSizeAndAlignWithDescriptor({.dimensions = {3, 5}, .strides = {{1, 3}}, .dataType = Int4}),
              (NYQSizeAndAlign{8, 16}));
    // The product of two such extents is 2^64, which wraps to 0 in 64 bits. A size too large to
    // express has to come out as UINT64_MAX, or a vast tensor would seem to fit a small buffer.
    constexpr uint64_t kWide = uint64_t{1} << 32;
    for (const NYQTensorExtents& vast : {NYQTensorExtents{kWide, kWide}, {kWide, kWide, 4}, {UINT64_MAX, 1, 1}}) {
        EXPECT_EQ(device->tensorSizeAndAlignWithDescriptor({.dimensions = vast}).size, UINT64_MAX);
    }
}

TEST_F(TensorTest, PublishesItsStateRecord) {
    constexpr uint64_t kWide = uint64_t{5} << 32;
    // Dimensions of extent 1 are never stepped along, so strides of 5 * 2^32 or 0 still fit the
    // 4096-byte buffer. Four-bit elements lie side by side, so the requested first stride of 3 is
    // reported as 1.
    const auto tensor = view({.dimensions = {8, 1, 1, 1, 2}, .strides = {{3, kWide, 0, 0, 16}}, .dataType = Int4}, 32);
    ASSERT_TRUE(tensor) << error->localizedDescription();
    EXPECT_EQ(tensor->strides(), (NYQTensorExtents{1, kWide, 0, 0, 16}));
    EXPECT_EQ(tensor->offset(), 32u);
    EXPECT_TRUE(core.telemetry.usage().has(Usage::TensorHandle));

    // Bytes not named below must be zero, because the whole 256-byte record is compared.
    std::array<uint8_t, 256> expected{};
    storeUnaligned(&expected[0], buffer->gpuAddress() + 32);
    // Strides are stored in bytes: 16 elements of four bits become the 8 at offset 112. The wide
    // stride becomes 5 * 2^31, or 0x280000000, whose low word 0x80000000 has its top byte at
    // offset 35.
    for (const auto& [offset, value] : std::map<int, uint8_t>{{16, 8},
                                                              {20, 1},
                                                              {24, 1},
                                                              {28, 1},
                                                              {35, 0x80},
                                                              {45, 16 << 3},
                                                              {56, 2},
                                                              {64, 2},
                                                              {112, 8},
                                                              {202, 2},
                                                              {210, 5},
                                                              {219, 1}}) {
        expected[offset] = value;
    }
    EXPECT_EQ(core.tensorHeap.read<decltype(expected)>(tensor->resourceIndex()), expected);
}

/// An element as a program reads it, which knows nothing but the tensor's record.
uint32_t readElement(const Device& core, const TensorStateFields& state, std::span<const uint64_t> position) {
    const unsigned bits =
        TensorStateFields::bitSize(TensorStateFields::kDataType.get<ZQVTensorDataType>(state.typeBits));
    // Elements under a byte are packed, so the stored first stride is passed over and the
    // element's own width is used. Wider types take the stride from the record, in bytes.
    uint64_t bit = position[0] * (bits < 8 ? bits : 8 * loadUnaligned<uint64_t>(state.firstStride));
    for (size_t outer = 1; outer < position.size(); ++outer) {
        // Strides after the first are split into low and high 32-bit words, with dimensions 1 to 3
        // in the inner arrays and the later ones in the outer arrays.
        const uint64_t stride =
            outer < 4 ? state.innerStridesLow[outer - 1] | uint64_t{state.innerStridesHigh[outer - 1]} << 32
                      : state.outerStridesLow[outer - 4] | uint64_t{state.outerStridesHigh[outer - 4]} << 32;
        bit += 8 * position[outer] * stride;
    }
    const auto memory = core.deviceRef.addressSpace().resolve(state.baseAddress + bit / 8);
    uint32_t value = 0;
    // A four-bit element still needs its whole byte; the shift below then picks the half. At bit
    // 44, for example, byte 5 is read and shifted right by 4.
    std::memcpy(&value, memory.value().bytes, std::max(bits / 8, 1u));
    return value >> bit % 8 & static_cast<uint32_t>(lowBits(bits));
}

TEST_F(TensorTest, ProgramsFindEachElementWhereTheCPUHasPutIt) {
    test::Dice dice(1);
    for (int round = 0; round < 300; ++round) {
        const auto type = dice.pick({Float32, Float16, Int32, UInt16, Int8, Int4, UInt4});
        const unsigned bits = TensorStateFields::bitSize(tensorDataTypeOf(type));
        std::vector<uint64_t> dimensions(dice.between(1, 6));
        std::ranges::generate(dimensions, [&] { return dice.between(1, 4); });
        NYQTensorDescriptor descriptor{.dimensions = NYQTensorExtents(dimensions), .dataType = type};
        descriptor.usage = dice.flip() ? NYQTensorUsageCompute : NYQTensorUsageMachineLearning;

        Ref<NYQTensor> tensor;
        if (dice.flip()) {
            tensor = device->newTensorWithDescriptor(descriptor, &error);
        } else {
            // Elements under a byte have to be adjacent, so their first stride stays 1.
            std::vector<uint64_t> strides(dimensions.size(), bits < 8 ? 1 : dice.between(1, 2));
            for (size_t outer = 1; outer < strides.size(); ++outer) {
                // Each stride covers the whole extent beneath it plus some slack, so elements
                // can't overlap. Rounding up to an even count makes rows of four-bit elements
                // start on a whole byte: a span of 3 becomes 4.
                strides[outer] = roundUp(strides[outer - 1] * dimensions[outer - 1] + dice.below(3), 2);
            }
            descriptor.strides = NYQTensorExtents(strides);
            // With six extents of 4 and the widest strides (2, 10, 42, 170, 682, 2730), the last
            // 32-bit element ends at byte 43,636, far past the fixture's 4096. The buffer must be
            // replaced before view() is called.
            buffer = device->newBufferWithLength(64 * KiB);
            const uint64_t offset = 16 * dice.below(4);
            tensor =
                dice.flip()
                    ? view(descriptor, offset)
                    : device->newTensorWithBuffer(
                          *buffer, {.dimensions = descriptor.dimensions, .dataType = type, .usage = descriptor.usage},
                          offset, *descriptor.strides, &error);
        }
        ASSERT_TRUE(tensor) << error->localizedDescription();

        const auto state = core.tensorHeap.read<TensorStateFields>(tensor->resourceIndex());
        EXPECT_EQ(state.rank, dimensions.size());
        // Just tensors with storage of their own are held to rows that start at multiples of 64
        // bytes; over a buffer the caller's strides stand.
        if (dimensions.size() > 1 && !tensor->buffer() && descriptor.usage == NYQTensorUsageMachineLearning) {
            EXPECT_EQ(state.innerStridesLow[0] % 64, 0u);
        }
        // A position drawn twice keeps its later value, as the tensor does. Reading starts after
        // the last write, so a write that spoils a neighbour shows up too.
        std::map<std::vector<uint64_t>, uint32_t> written;
        for (int element = 0; element < 40; ++element) {
            std::vector<uint64_t> position;
            std::ranges::transform(dimensions, std::back_inserter(position),
                                   [&](auto extent) { return dice.below(extent); });
            // The bound is one past the highest value, so that a pattern of all ones can be drawn.
            const auto value = static_cast<uint32_t>(dice.below(lowBits(bits) + 1));
            // The box holds a single element, so the source strides of 2 are never stepped along
            // and one value is enough memory.
            tensor->replaceSliceOrigin(NYQTensorExtents(position),
                                       NYQTensorExtents(std::vector<uint64_t>(position.size(), 1)), &value,
                                       NYQTensorExtents(std::vector<uint64_t>(position.size(), 2)));
            written[position] = value;
        }
        for (const auto& [position, value] : written) {
            ASSERT_EQ(readElement(core, state, position), value);
        }
    }
}

TEST_F(TensorTest, SlicesOfEveryTypeMatchAPlainModel) {
    std::mt19937 random(3);
    const auto noise = [&](size_t size) {
        Bytes bytes(size);
        // The engine goes by reference because std::generate would otherwise advance a copy, and
        // successive calls would return the same bytes.
        std::ranges::generate(bytes, std::ref(random));
        return bytes;
    };
    for (const auto type : {Float32, Float16, Int32, UInt32, Int16, UInt16, Int8, UInt8, BFloat16, Int4, UInt4}) {
        const unsigned bits = TensorStateFields::bitSize(tensorDataTypeOf(type));
        const auto tensor = view({.dimensions = {9, 4, 3}, .strides = {{1, 10, 44}}, .dataType = type}, 12);
        for (int round = 0; round < 20; ++round) {
            // The highest origin and the largest box meet the tensor's edge exactly: 4 + 5 = 9, 1
            // + 3 = 4 and 1 + 2 = 3, so no round leaves the tensor.
            const NYQTensorExtents origin{random() % 5, random() % 2, random() % 2};
            const NYQTensorExtents box{1 + random() % 5, 1 + random() % 3, 1 + random() % 2};
            // A row reaches at most element 4 * 2 = 8, so rows 11 apart don't overlap. As 11 is
            // odd, second rows of four-bit elements start in the middle of a byte.
            const NYQTensorExtents strides{1 + random() % 2, 11, 33};
            const Bytes written = noise(400);
            Bytes model = noise(buffer->length());
            // The target starts as noise and so does its expected copy, so a read that touches the
            // gaps between elements is caught.
            Bytes read = noise(400);
            Bytes expectedRead = read;
            std::ranges::copy(model, static_cast<uint8_t*>(buffer->contents()));
            for (uint64_t i = 0; i < box[0] * box[1] * box[2]; ++i) {
                // The running number is split innermost first: with a box of {3, 2, 2}, element 7
                // lies at x = 1, y = 0, z = 1.
                const uint64_t x = i % box[0], y = i / box[0] % box[1], z = i / box[0] / box[1];
                // Caller data starts 16 bytes into its array and the tensor 12 bytes into the
                // buffer, hence 8 * 16 and 8 * 12 bits.
                const uint64_t callerBit = 8 * 16 + (x * strides[0] + y * 11 + z * 33) * bits;
                const uint64_t tensorBit =
                    8 * 12 + (origin[0] + x + (origin[1] + y) * 10 + (origin[2] + z) * 44) * bits;
                copyBits(model.data(), tensorBit, written.data(), callerBit, bits);
                // The read follows the write of the same box with the same strides, so it should
                // return the written elements in their old places.
                copyBits(expectedRead.data(), callerBit, written.data(), callerBit, bits);
            }
            tensor->replaceSliceOrigin(origin, box, &written[16], strides);
            tensor->getBytes(&read[16], strides, origin, box);
            ASSERT_EQ(std::memcmp(buffer->contents(), model.data(), model.size()), 0) << bits;
            ASSERT_EQ(read, expectedRead) << bits;
        }
    }
}

TEST_F(TensorTest, ARequestedIndexIsKeptApartAndFoundOnlyWhileItsTensorLives) {
    auto tensor = device->newTensorWithDescriptor({.dimensions = {1}, .resourceIndex = 100});
    EXPECT_EQ(core.tensorHeap.capacity(), 128u);
    // Together with the first tensor these are more than the 128 entries, and they are held so
    // that their indices stay taken. None may be given index 100.
    std::vector<Ref<NYQTensor>> others(130);
    for (auto& other : others) {
        other = view({.dimensions = {1}, .strides = {{1}}}, 0);
        EXPECT_NE(other->gpuResourceID(), 100u);
    }
    EXPECT_EQ(device->nyqTensorFromGpuResourceID(100), tensor);
    tensor.reset();
    // The last value would become 1 if it were cut to 32 bits, so the lookup has to compare the
    // full number.
    for (const uint64_t index : {uint64_t{100}, uint64_t{0}, uint64_t{200}, (uint64_t{1} << 32) + 1}) {
        EXPECT_FALSE(device->nyqTensorFromGpuResourceID(index));
    }
}

TEST_F(TensorTest, RefusesWhatItCannotDescribeOrHold) {
    const NYQTensorExtents rank17(std::vector<uint64_t>(17, 1));
    // The cases run from a rank above 16, a missing type, an extent of zero and a buffer tensor
    // without strides to an offset of 2 and a tensor that runs past the buffer. Then, with stride
    // 3, the second row of four-bit elements would start at bit 12, inside a byte; the last case
    // asks for index 2^24.
    const std::pair<NYQTensorDescriptor, uint64_t> cases[] = {
        {{.dimensions = rank17, .strides = rank17}, 0},
        {{.dimensions = {1}, .strides = {{1}}, .dataType = None}, 0},
        {{.dimensions = {0}, .strides = {{1}}}, 0},
        {{.dimensions = {2, 2}}, 0},
        {{.dimensions = {1}, .strides = {{1}}}, 2},
        {{.dimensions = {1024}, .strides = {{1}}}, 4},
        {{.dimensions = {3, 2}, .strides = {{1, 3}}, .dataType = Int4}, 0},
        {{.dimensions = {1}, .strides = {{1}}, .resourceIndex = 1 << 24}, 0},
    };
    for (const auto& [descriptor, offset] : cases) {
        error.reset();
        EXPECT_FALSE(view(descriptor, offset));
        EXPECT_TRUE(error);
    }
    // Sixteen dimensions is the highest rank accepted here. With extents of 2 they hold 2^16
    // bytes, so the position of all ones is byte 65535. The box and strides name just the first
    // dimension.
    const NYQTensorExtents rank16(std::vector<uint64_t>(16, 2));
    const auto tensor = device->newTensorWithDescriptor({.dimensions = rank16, .dataType = UInt8});
    tensor->replaceSliceOrigin(NYQTensorExtents(std::vector<uint64_t>(16, 1)), {1}, "x", {1});
    EXPECT_EQ(static_cast<char*>(tensor->internalNYQBuffer()->contents())[65535], 'x');
}

TEST_F(TensorTest, ASliceOutsideTheTensorIsReportedAndNotCopied) {
    const auto tensor = view({.dimensions = {4, 4}, .strides = {{1, 4}}}, 0);
    // The source below is all zero, so a write that slipped through would turn some of these ones
    // into zeros.
    std::memset(buffer->contents(), 1, buffer->length());
    const std::vector<float> bytes(64);
    // The first two boxes pass an edge by one. In the third, origin plus extent wraps round to 1,
    // so a plain sum would look valid. The fourth starts just beyond the last row.
    const NYQTensorSlice slices[] = {{{0, 0}, {4, 5}}, {{1, 0}, {4, 4}}, {{~0ul, 0}, {2, 1}}, {{0, 4}, {1}}};
    for (const NYQTensorSlice& slice : slices) {
        const sys::Recorder misuse;
        tensor->replaceSlice(slice, bytes.data(), {1, 4});
        tensor->getBytes(buffer->contents(), {1, 4}, slice);
        EXPECT_EQ(misuse.failures().size(), 2u);
    }
    const std::span held(static_cast<const uint8_t*>(buffer->contents()), buffer->length());
    EXPECT_EQ(std::ranges::count(held, 1), held.size());

    const sys::Recorder misuse;
    tensor->replaceSlice({{0, 0}, {4, 4}}, nullptr, {1, 4});
    tensor->getBytes(nullptr, {1, 4}, {{0, 0}, {4, 4}});
    EXPECT_EQ(misuse.failures().size(), 2u);
    // An empty box moves no elements, so the null pointer is accepted and the count of failures
    // stays at two.
    tensor->replaceSlice({{0, 0}, {4, 0}}, nullptr, {1, 4});
    EXPECT_EQ(misuse.failures().size(), 2u) << "nothing needs no memory";
}

}  // namespace
}  // namespace ZQV
