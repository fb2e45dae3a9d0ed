// The bits of shader-core instructions, which are little-endian, and the operand codes that they share.
#pragma once

#include "support/zqvs_bits.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <optional>

namespace ZQV {

__extension__ using InstructionBits = unsigned __int128;

inline InstructionBits loadInstruction(const uint8_t* bytes, size_t size) {
    InstructionBits bits = 0;
    std::memcpy(&bits, bytes, size);
    return bits;
}

inline uint8_t* storeInstruction(uint8_t* out, InstructionBits bits, size_t size) {
    std::memcpy(out, &bits, size);
    return out + size;
}

/// Two consecutive 8-byte instructions, or an operand for each, processed together.
using InstructionPair [[gnu::vector_size(16)]] = uint64_t;

/// Where an instruction holds the bits of an operand: in runs of adjacent bits, beginning with the operand's lowest.
class OperandField {
public:
    struct Run {
        uint8_t at;
        uint8_t width;
    };

    constexpr OperandField(uint8_t at, uint8_t width) : runs_{{{at, width}}}, count_(1) {}
    constexpr OperandField(std::initializer_list<Run> runs) {
        for (const Run& run : runs) {
            runs_[count_++] = run;
        }
    }

    /// The instruction bits for an operand, which must fit the field. Use `low()` to drop upper bits that do not fit.
    constexpr InstructionBits operator()(
        uint64_t value, [[maybe_unused]] std::source_location place = std::source_location::current()) const {
#ifdef NYXEL_SANITIZED
        if (value > max()) {
            reportCutValue(value, width(), place);
        }
#endif
        return low(value);
    }

    constexpr InstructionBits low(uint64_t value) const {
        InstructionBits bits = 0;
#pragma GCC unroll 9
        for (size_t i = 0; i < count_; ++i) {
            bits |= InstructionBits{value & lowBits(runs_[i].width)} << runs_[i].at;
            value >>= runs_[i].width;
        }
        return bits;
    }

    constexpr uint64_t get64(InstructionBits bits) const {
        uint64_t value = 0;
#pragma GCC unroll 9
        for (size_t i = count_; i-- > 0;) {
            value = value << runs_[i].width | (static_cast<uint64_t>(bits >> runs_[i].at) & lowBits(runs_[i].width));
        }
        return value;
    }

    constexpr uint32_t get(InstructionBits bits) const { return static_cast<uint32_t>(get64(bits)); }
    constexpr unsigned width() const {
        unsigned width = 0;
        for (size_t i = 0; i < count_; ++i) {
            width += runs_[i].width;
        }
        return width;
    }
    constexpr uint64_t max() const { return lowBits(width()); }
    constexpr InstructionBits mask() const { return low(~uint64_t{0}); }
    constexpr InstructionBits replace(InstructionBits bits, uint64_t value,
                                      std::source_location place = std::source_location::current()) const {
        return (bits & ~mask()) | (*this)(value, place);
    }
    /// Replaces the operand in each of two instructions. Upper bits that do not fit the field are dropped.
    InstructionPair replace(InstructionPair bits, InstructionPair values) const {
        bits &= ~static_cast<uint64_t>(mask());
#pragma GCC unroll 9
        for (size_t i = 0; i < count_; ++i) {
            bits |= (values & lowBits(runs_[i].width)) << runs_[i].at;
            values >>= runs_[i].width;
        }
        return bits;
    }

private:
    std::array<Run, 9> runs_{};
    size_t count_ = 0;
};

/// Where most instructions have their opcode.
inline constexpr OperandField kOpcode{0, 11};

enum RegisterFile : uint32_t {
    kGeneralFile = 2,
    kUniformFile = 3,          ///< Filled by the state-load program before the shader starts.
    kConstantProgramFile = 4,  ///< The inputs of the constant-calculation program.
    kAuxiliaryFile = 5,        ///< Can be encoded, but is never used by the driver.
    kSpecialFile = 7,
};

enum RegisterSize : uint32_t { kSize16 = 1, kSize32 = 2, kSize64 = 3 };

/// A load signals one of six wait classes when it completes; a wait mask has one bit for each.
inline constexpr uint32_t kWaitClassCount = 6;
inline constexpr uint32_t kNoWaitClass = 8;
inline constexpr uint32_t kWaitMaskBits = (1u << kWaitClassCount) - 1;

constexpr bool isWaitClassOrNone(uint32_t waitClass) {
    return waitClass < kWaitClassCount || waitClass == kNoWaitClass;
}
constexpr uint32_t waitMaskOf(uint32_t waitClass) {
    return waitClass < kWaitClassCount ? 1u << waitClass : 0;
}
constexpr uint32_t encodeWaitClass(uint32_t waitClass) {
    return waitClass == kNoWaitClass ? 7 : waitClass;
}
constexpr uint32_t decodeWaitClass(uint32_t code) {
    return code == 7 ? kNoWaitClass : code < kWaitClassCount ? code : 0;
}

/// The two-bit code of an operand with values from 0 to 3, such as a fetch mode or a sample count.
constexpr uint32_t encodeMode(uint32_t mode) {
    constexpr uint8_t kCodes[] = {0b10, 0b00, 0b01, 0b11};
    return mode < 4 ? kCodes[mode] : 0;
}
constexpr uint32_t decodeMode(uint32_t code) {
    constexpr uint8_t kModes[] = {1, 2, 0, 3};
    return kModes[code & 3];
}

/// Three numbers from 0 to 2 in nearly every instruction. Their meaning is unknown, so the driver keeps them when it
/// changes an instruction of compiled code.
struct InstructionAttributes {
    uint32_t attrA = 0;
    uint32_t attrB = 0;
    uint32_t attrC = 0;

    constexpr bool valid() const { return attrA < 3 && attrB < 3 && attrC < 3; }

    /// The attributes in five bits, as a number in base three.
    constexpr uint32_t code() const { return valid() ? attrA + 3 * attrB + 9 * attrC : 0; }
    static constexpr InstructionAttributes fromCode(uint32_t code) {
        return code < 27 ? InstructionAttributes{code % 3, code / 3 % 3, code / 9} : InstructionAttributes{};
    }

    /// The attributes in six bits, two for each, with `attrC` in the lowest.
    constexpr uint32_t pairs() const { return pair(attrC) | pair(attrB) << 2 | pair(attrA) << 4; }
    static constexpr InstructionAttributes fromPairs(uint32_t pairs) {
        constexpr uint8_t kValues[] = {2, 0, 1, 0};
        return {kValues[pairs >> 4 & 3], kValues[pairs >> 2 & 3], kValues[pairs & 3]};
    }

    constexpr bool operator==(const InstructionAttributes&) const = default;

private:
    static constexpr uint32_t pair(uint32_t attribute) { return attribute < 2 ? attribute + 1 : 0; }
};

/// The common first bits of a family of instructions: opcode, wait mask and attributes.
struct InstructionHead {
    OperandField waitMask;
    OperandField attributes;

    constexpr InstructionBits operator()(uint32_t opcode, uint32_t mask, const InstructionAttributes& values) const {
        return kOpcode(opcode) | waitMask(mask) | attributes(values.pairs());
    }
};
inline constexpr InstructionHead kFlowHead{{12, 6}, {18, 6}};
inline constexpr InstructionHead kStateHead{{11, 6}, {17, 6}};

}  // namespace ZQV
