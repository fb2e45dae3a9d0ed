/*
 * Stores eight samples, a quarter of a subblock, in a fixed number of bytes. Each component has a
 * base near its minimum and codes that count steps from it for seven samples, while the eighth,
 * the anchor, needs no code. The range of values selects a mode, and deriveWidths computes all
 * widths from the modes alone, so the decoder can repeat it. walkQuarter defines the layout for
 * both directions. Where this form isn't allowed or is too coarse, encodeQuarter stores the
 * samples' top bits instead and tells the caller, which must pass that on to decodeQuarter.
 */
#include "support/zqvs_bits.h"
#include "tests/support/yardstick/codec_yardstick.h"
#include "tests/support/yardstick/plain_coders.h"

#include <algorithm>
#include <map>
#include <utility>

namespace ZQV::VantorCompressionGen2::yardstick {
namespace {

// A mode covers `span` consecutive values, divided into steps by the codes. `spare` is what
// sharing can move to another component, and is negative for the wide spans. Giving away more than
// `free` makes the codes one bit narrower, and the base too unless `keepsBase` is set.
struct ModeRow {
    int64_t span;
    int baseBits, codeBits, spare, free;
    bool keepsBase;
};

/// The encoding modes of a component, keyed by its width in bits, then indexed by mode.
const std::map<int, std::vector<ModeRow>> kModeRows = {
    {8,
     {{0, 8, 0, 3, 3, 1},
      {0, 8, 0, 2, 2, 1},
      {2, 8, 1, 1, 1, 1},
      {4, 8, 2, 1, 0, 1},
      {8, 8, 2, 1, 0, 1},
      {16, 8, 2, 0, 0, 0},
      {32, 5, 3, -1, 0, 0},
      {64, 5, 3, -2, 0, 0},
      {128, 5, 3, -3, 0, 0},
      {256, 5, 3, -4, 0, 0}}},
    {10,
     {{0, 10, 0, 4, 4, 1},
      {0, 10, 0, 3, 3, 1},
      {8, 10, 3, 1, 0, 1},
      {16, 10, 3, 1, 0, 1},
      {32, 10, 3, 1, 0, 1},
      {64, 10, 3, 0, 0, 0},
      {128, 6, 4, -1, 0, 0},
      {256, 6, 4, -2, 0, 0},
      {512, 6, 4, -3, 0, 0},
      {1024, 6, 4, -4, 0, 0}}},
    {12,
     {{0, 12, 0, 5, 5, 1},
      {0, 12, 0, 3, 3, 1},
      {16, 12, 4, 1, 0, 0},
      {32, 12, 4, 1, 0, 0},
      {64, 12, 4, 1, 0, 0},
      {128, 12, 4, 1, 0, 0},
      {256, 12, 4, 0, 0, 0},
      {512, 7, 5, -1, 0, 0},
      {1024, 7, 5, -2, 0, 0},
      {2048, 7, 5, -3, 0, 0},
      {4096, 7, 5, -4, 0, 0}}},
    {16,
     {{2, 16, 1, 5, 4, 1},
      {4, 16, 2, 4, 3, 1},
      {8, 16, 3, 3, 2, 1},
      {16, 16, 4, 2, 1, 1},
      {32, 16, 5, 1, 0, 1},
      {64, 15, 6, 1, 0, 0},
      {128, 15, 6, 1, 0, 0},
      {256, 15, 6, 1, 0, 0},
      {512, 15, 6, 1, 0, 0},
      {1024, 15, 6, 0, 0, 0},
      {2048, 15, 6, -1, 0, 0},
      {4096, 15, 6, -2, 0, 0},
      {8192, 15, 6, -3, 0, 0},
      {16384, 8, 7, -4, 0, 0},
      {32768, 8, 7, -5, 0, 0},
      {65536, 8, 7, -6, 0, 0}}},
    {32,
     {{4, 32, 2, 10, 9, 1},
      {16, 32, 4, 8, 7, 1},
      {64, 32, 6, 6, 5, 1},
      {256, 32, 8, 5, 4, 1},
      {1024, 32, 10, 3, 2, 1},
      {4096, 32, 12, 1, 0, 1},
      {16384, 32, 12, 1, 0, 1},
      {65536, 23, 14, 1, 0, 0},
      {1ll << 18, 23, 14, 1, 0, 0},
      {1ll << 20, 23, 14, 0, 0, 0},
      {1ll << 22, 23, 14, -2, 0, 0},
      {1ll << 24, 23, 14, -4, 0, 0},
      {1ll << 26, 23, 14, -6, 0, 0},
      {1ll << 28, 16, 15, -8, 0, 0},
      {1ll << 30, 16, 15, -10, 0, 0},
      {1ll << 32, 16, 15, -12, 0, 0}}},
    {2, {{0, 2, 0, 1, 1, 1}, {4, 2, 2, -2, 0, 1}}},
};

bool isSigned(ComponentType type) {
    return type == ComponentType::Snorm || type == ComponentType::Sint;
}

int bitLength(int64_t value) {
    return static_cast<int>(std::bit_width(static_cast<uint64_t>(value)));
}

// For signed types, values are held here with the sign bit flipped. Their unsigned order is then
// the numeric order, and zero lies at mid().
struct QuarterComponent {
    const ModeRow& row() const { return kModeRows.at(bits).at(mode); }
    int64_t mid() const { return int64_t{1} << (bits - 1); }
    int64_t top() const { return 2 * mid() - 1; }
    // Depends on the final code width, so it is meaningful only after deriveWidths: a span of 16
    // has steps of 4 with 2-bit codes, but of 1 with 4-bit codes.
    int64_t step() const { return std::max<int64_t>(row().span >> codeBits, 1); }
    bool hasSubCode() const { return bits >= 8 && bits <= 12; }
    // Components of 8 to 12 bits have more modes than 3 bits can tell apart. Field 0 therefore
    // announces a 2-bit sub code for the lowest modes. At 8 bits, it covers modes 0 to 2, and
    // fields 1 to 7 mean modes 3 to 9.
    int modeFieldBits() const { return bits == 2 ? 1 : hasSubCode() ? 3 : 4; }
    int firstDirectMode() const { return bits == 12 ? 4 : 3; }
    // In mode 0 of these components, all values are zero or, at 8 and 10 bits, possibly all at the
    // top. The sub code tells which, so no base is needed.
    bool storesBase() const { return !hasSubCode() || mode != 0; }

    int bits = 0;
    int mode = 0;
    int baseBits = 0, codeBits = 0;
    int64_t base = 0;
    int anchor = 0;
    int64_t codes[8] = {};
};
using QuarterComponents = std::vector<QuarterComponent>;

// Ranks four components by mode as a <= b <= c <= d, then moves spare bits from lower modes to
// higher ones. Each branch only moves bits, so their sum stays the same.
std::vector<int> shareAmongFour(const std::vector<int>& m, const std::vector<int>& s) {
    // If the first two modes are equal, 1 counts as the higher, so `d` and `a` differ from the
    // start.
    int d = m[1] >= m[0], a = m[1] < m[0];
    for (int i = 2; i < 4; ++i) {
        d = m[i] > m[d] ? i : d;
        a = m[i] < m[a] ? i : a;
    }
    // Finds an index that is neither `d` nor `a`. All four add up to 6, which leaves `g` as the
    // last: for d = 3 and a = 1, `e` is first 1, then 2, and `g` is 0. On equal modes `b` is `e`,
    // so this search also decides who receives bits.
    int e = d >= 2 ? d - 2 : d + 1;
    e = e != a ? e : d > 0 ? d - 1 : 2;
    const int g = 6 - a - d - e;
    const int b = m[e] <= m[g] ? e : g, c = e + g - b;

    std::vector<int> t = s;
    const auto give = [&](int from, int to) { t[to] += std::exchange(t[from], 0); };
    // The upper three modes are close together, so they share what `a` has. The remainder goes to
    // `d` first, then to `c`: 4 bits become 1, 1 and 2.
    if (m[d] - m[b] <= 1 && m[a] <= 1) {
        t[a] = 0;
        t[b] += s[a] / 3;
        t[c] += (s[a] + 1) / 3;
        t[d] += (s[a] + 2) / 3;
    } else if (m[d] - m[c] <= 1 && m[a] <= 1) {
        t[a] = 0;
        // `b` keeps a negative count and hands on a positive one. With s[a] = 3 and s[b] = 1, `c`
        // and `d` get 2 bits each.
        t[b] = std::min(s[b], 0);
        t[c] += (s[a] + s[b] - t[b]) / 2;
        t[d] += (s[a] + s[b] - t[b] + 1) / 2;
    } else if (s[c] > 0 && ((m[c] - m[a] <= 1 && s[d] < 0) || (m[c] - m[a] == 2 && s[d] <= -2))) {
        give(a, d);
        give(b, d);
        // Has to look at `s`, because `t` already holds zeros for `a` and `b`.
        if (s[a] + s[b] < 6) {
            give(c, d);
        }
    } else if (m[a] != 0 && s[a] > 0 && s[b] > 0 && s[c] >= 0 && s[d] <= -2) {
        give(a, d);
        give(b, d);
    } else {
        if (m[d] != m[a] && s[a] > 0) {
            give(a, d);
        }
        if (m[c] != m[b] && s[b] > 0) {
            give(b, c);
        }
    }
    return t;
}

/// Divides a fixed number of bits among components. False if 2-bit alpha differs between pixels, but gets under 2 bits.
bool deriveWidths(QuarterComponents& components, int extraBits) {
    std::vector<int> modes, spare;
    for (const QuarterComponent& p : components) {
        // For sharing, a 2-bit component poses as one of 10 bits: in mode 5 with 0 spare bits if
        // it is constant, and otherwise in mode 8 with -3.
        modes.push_back(p.bits != 2 ? p.mode : p.mode == 1 ? 8 : 5);
        spare.push_back(kModeRows.at(p.bits != 2 ? p.bits : 10)[modes.back()].spare);
    }
    std::vector<int> shared = modes.size() == 4 ? shareAmongFour(modes, spare) : spare;
    // `low` is the index of the lower mode. With 8-bit modes 3 and 5, one bit moves: before
    // `extraBits`, the codes of mode 3 shrink from 2 bits to 1, and those of mode 5 grow from 2 to
    // 3.
    if (const int low = modes.back() < modes[0]; modes.size() == 2 && modes[0] != modes[1] && spare[low] > 0) {
        shared[1 - low] += std::exchange(shared[low], 0);
    }

    bool valid = true;
    for (size_t c = 0; c < components.size(); ++c) {
        QuarterComponent& p = components[c];
        const int gained = shared[c] - spare[c];
        const int grown = (p.bits == 2 ? 0 : extraBits) + std::max(gained, 0);
        // However much is given beyond the free bits, the loss is one bit. Gained bits widen both
        // base and codes, up to the component's full width.
        const bool shrinks = -gained > p.row().free;
        p.baseBits = std::min(p.row().baseBits + grown - (shrinks && !p.row().keepsBase), p.bits);
        p.codeBits = p.row().codeBits == 0 ? 0 : std::min(p.row().codeBits + grown - shrinks, p.bits);
        valid &= p.bits != 2 || p.mode == 0 || gained >= 2;
    }
    return valid;
}

// Picks the smallest span that holds the difference: 8-bit values 7 to 38 differ by 31, which has
// 5 bits, so they get mode 6 with span 32. At 8 to 12 bits, constants that mode 0 can't express
// get mode 1.
int modeOfRange(const QuarterComponent& p, int64_t least, int64_t most) {
    const int b = bitLength(most - least);
    switch (p.bits) {
        case 2: return b != 0;
        case 8: return b != 0 ? b + 1 : least != 0 && least != p.top();
        case 10: return b != 0 ? std::max(b - 1, 2) : least != 0 && least != p.top();
        case 12: return b != 0 ? std::max(b - 2, 2) : least != 0;
        // Two adjacent values that end at the very top get mode 1 and not 0.
        case 16: return b == 1 && most == p.top() ? 1 : std::max(b - 1, 0);
        default: return std::max((b + 1) / 2 - 1, 0);
    }
}

void chooseMode(QuarterComponent& p, int64_t least, int64_t most, bool signedType, bool alone, int extraBits) {
    p.mode = modeOfRange(p, least, most);
    // The first mode with the table's narrowest base, where rounding the base down costs the most.
    // Components of 2 bits don't reach it.
    const int transition = p.bits == 2 ? 2 : p.bits <= 10 ? 6 : p.bits == 12 ? 7 : 13;
    const int straddles = signedType && least < p.mid() && p.mid() <= most && !p.row().keepsBase;
    if (p.mode >= transition || straddles) {
        const int baseBits = std::min(p.row().baseBits + extraBits - (alone ? 0 : straddles), p.bits);
        // Rounding the base down stretches the range to cover, and 2 of that is tolerated. For
        // 8-bit values 7 to 38 without extra bits, mode 6 keeps 5 base bits, so the base becomes 0
        // and the excess is 7 - 2 = 5. As 31 + 5 = 36 has 6 bits and not 5, mode 7 is used.
        const int64_t excess = least % (int64_t{1} << (p.bits - baseBits)) + 2 * straddles - 2;
        if (excess > 0 && bitLength(most - least + excess) > bitLength(most - least)) {
            // The last mode spans the component's full range, so there is none beyond it.
            p.mode = std::min<int>(p.mode + 1, kModeRows.at(p.bits).size() - 1);
        }
    }
}

int64_t codeOf(const QuarterComponent& p, int64_t value, bool signedType) {
    const int64_t step = p.step();
    int64_t code = (value - p.base) / step;
    // Codes decode to the middle of their step, so a value on a boundary is equally far from two
    // codes, and the even one wins. With base 16 and step 4, value 20 goes from code 1 to code 0,
    // which gives 18 where code 1 gives 22. The exceptions are next to steps that decode to
    // exactly zero, where the distances differ.
    const bool isTie = step >= 2 && (value - p.base) % step == 0 && code % 2 == 1;
    const bool nearZero = signedType && (value == p.mid() || value == p.mid() + step);
    code -= isTie && !(p.base == 0 && code == 1) && !nearZero;
    const auto allOnes = static_cast<int64_t>(lowBits(p.codeBits));
    // The last code decodes to exactly the top value if the span reaches past it, so the top
    // survives.
    return value == p.top() ? allOnes : std::min(code, allOnes);
}

// Stepping through bit patterns can land on special floats. With 16 bits, 0x7C00 to 0x7DFF become
// the largest finite number, 0x7BFF, and likewise with the sign bit set. 0x7E00 to 0x7FFF become
// 0x8000.
int64_t withoutSpecialFloats(int64_t value, const QuarterComponent& p) {
    const int64_t infinity = p.bits == 16 ? 0x7C00 : 0x7F800000;
    const int64_t quietNaN = p.bits == 16 ? 0x7E00 : 0x7FC00000;
    for (const int64_t sign : {int64_t{0}, p.mid()}) {
        if (value >= sign + infinity && value < sign + quietNaN) {
            return sign + infinity - 1;
        }
    }
    return value >= quietNaN && value < p.mid() ? p.mid() : value;
}

uint32_t valueOf(const QuarterComponent& p, int sample, ComponentType type) {
    const int64_t step = p.step(), code = p.codes[sample];
    int64_t value = p.base;
    // A signed sample decodes to exactly 0 if mid() falls within its step. With 8 bits, base 124
    // and step 4, code 1 covers 128 to 131 and gives 0.
    bool isZero = p.base <= p.mid();
    if (p.codeBits == 0) {
        isZero &= step > p.mid() - p.base;
    } else if (sample == p.anchor) {
        // The anchor is placed half a step above the base, or half the base's rounding unit if
        // that is less. A base of 0 stays 0.
        value += p.base == 0 ? 0 : std::min(step / 2, (int64_t{1} << (p.bits - p.baseBits)) / 2);
        isZero &= p.base == p.mid();
    } else {
        value = code == 0 && p.base == 0 ? 0 : p.base + code * step + step / 2;
        value = code == static_cast<int64_t>(lowBits(p.codeBits)) && p.base + p.row().span > p.top() ? p.top() : value;
        isZero &= code == (p.mid() - p.base) / step;
    }
    // The middle of a step can lie beyond the component's range, hence the limit.
    value = std::min(type == ComponentType::Float && p.bits >= 16 ? withoutSpecialFloats(value, p) : value, p.top());
    return static_cast<uint32_t>(!isSigned(type) ? value : isZero ? 0 : value ^ p.mid());
}

uint32_t fallbackValueOf(const QuarterComponent& p, int64_t field, int dropped, ComponentType type) {
    int64_t value = field << dropped;
    if (dropped != 0 && value != 0 && type != ComponentType::Float && !(isSigned(type) && value == p.mid())) {
        // Takes the middle of the dropped range, or one less for odd fields: with 4 of 8 bits
        // dropped, 10 gives 168 and 11 gives 183. An all-ones field gives the top, while zeros
        // stay exact.
        value = field == p.top() >> dropped ? p.top() : value + (1 << (dropped - 1)) - (field & 1);
    }
    return static_cast<uint32_t>(isSigned(type) ? value ^ p.mid() : value);
}

// Applies to floats only. Those of up to 12 bits don't use offsets, and neither does a quarter
// that contains a negative zero, an infinity or a NaN.
bool forcesFallback(const QuarterComponent& p, int64_t value) {
    const int64_t exponent = p.bits == 16 ? 0x7C00 : 0x7F800000;
    return p.bits <= 12 || value == p.mid() || (value & exponent) == exponent;
}

/// Encodes eight samples if `field(value, width)` writes and returns the value, or decodes them if it reads one.
void walkQuarter(QuarterComponents& components, BitString& stream, int quarterBytes,
                 const std::function<int64_t(int64_t, int)>& field) {
    for (QuarterComponent& p : components) {
        if (const int shift = p.bits - p.baseBits; p.storesBase()) {
            p.base = field(p.base >> shift, p.baseBits) << shift;
        }
    }
    for (QuarterComponent& p : components) {
        p.anchor = static_cast<int>(field(p.anchor, p.codeBits != 0 ? 3 : 0));
    }
    // The remaining bits form seven equal slots that end with the quarter, so any gap comes before
    // them. A lone 8-bit component in mode 5 with 2 extra bits has used 3 + 8 + 3 = 14 bits. In 6
    // bytes, (48 - 14) / 7 gives slots of 4 bits, starting at bit 48 - 28 = 20. The modes must
    // already be in the stream, as its position counts here.
    const size_t slotBits = (8 * quarterBytes - stream.position) / 7;
    for (int k = 0; k < 7; ++k) {
        stream.position = 8 * quarterBytes - (7 - k) * slotBits;
        for (QuarterComponent& p : components) {
            // Passes over the anchor: if that is sample 2, slot 2 holds sample 3.
            int64_t& code = p.codes[k + (k >= p.anchor)];
            code = field(code, p.codeBits);
        }
    }
}

void putModes(const QuarterComponents& components, BitString& stream) {
    for (const QuarterComponent& p : components) {
        stream.put(p.hasSubCode() ? std::max(p.mode - p.firstDirectMode() + 1, 0) : p.mode, p.modeFieldBits());
    }
    for (const QuarterComponent& p : components) {
        if (p.hasSubCode() && p.mode < p.firstDirectMode()) {
            // At 8 and 10 bits, sub codes 0 and 1 both mean mode 0, with all values zero or all at
            // the top, and 2 and 3 mean modes 1 and 2.
            stream.put(p.bits == 12 ? p.mode : p.mode + (p.mode != 0 || p.base != 0), 2);
        }
    }
}

void takeModes(QuarterComponents& components, BitString& stream) {
    for (QuarterComponent& p : components) {
        p.mode = static_cast<int>(stream.take(p.modeFieldBits()));
    }
    // The sub codes follow the mode fields of all components, so they need a second pass.
    for (QuarterComponent& p : components) {
        if (p.hasSubCode() && p.mode != 0) {
            p.mode += p.firstDirectMode() - 1;
        } else if (p.hasSubCode()) {
            const int subCode = static_cast<int>(stream.take(2));
            p.mode = p.bits == 12 ? subCode : std::max(subCode - 1, 0);
            p.base = p.bits != 12 && subCode == 1 ? p.top() : 0;
        }
    }
}

QuarterComponents componentsOf(const ClassRow& row) {
    QuarterComponents components;
    for (const int bits : row.bits) {
        components.push_back({.bits = bits});
    }
    return components;
}

}  // namespace

bool encodeQuarter(const ClassRow& row, const LossyRow& lossy, ComponentType type, Quarter samples, int width,
                   int height, Bytes& out) {
    const auto covered = [&](int i) { return gridX(i) < width && gridY(i) < height; };
    QuarterComponents components = componentsOf(row);
    // Sample 0 is outside the image only if the entire quarter is.
    bool fallBack = !covered(0);
    for (int c = 0; c < row.count(); ++c) {
        QuarterComponent& p = components[c];
        int64_t least = INT64_MAX, most = 0;
        for (int i = 0; i < 8; ++i) {
            uint32_t& value = samples[i][c];
            // Must see the value before the sign bit is flipped below.
            fallBack |= covered(i) && type == ComponentType::Float && forcesFallback(p, value);
            // The two lowest Snorm values both mean -1. In 8 bits, 0x81 is treated like 0x80,
            // which is 0 once its sign bit is flipped.
            const bool merged = type == ComponentType::Snorm && value == p.mid() + 1;
            value = !covered(i) || merged ? 0 : isSigned(type) ? value ^ p.mid() : value;
            // Sample 0 counts even outside the image, so that `least` and `most` are defined for
            // an empty quarter. The first of several equal minimums becomes the anchor.
            if (covered(i) || i == 0) {
                p.anchor = value < least ? i : p.anchor;
                least = std::min<int64_t>(least, value);
                most = std::max<int64_t>(most, value);
            }
        }
        p.base = least;
        chooseMode(p, least, most, isSigned(type), row.count() == 1, lossy.extraBits);
    }
    fallBack |= !deriveWidths(components, lossy.extraBits);
    for (int c = 0; c < row.count(); ++c) {
        QuarterComponent& p = components[c];
        // Steps may be no wider than the range that truncation merges: with 4 dropped bits, a step
        // of 16 is accepted, but 32 falls back.
        fallBack |= p.step() > int64_t{1} << lossy.droppedBits[c];
        // Rounded after deriveWidths has set the width and before codeOf uses the base, so that
        // the codes count from the base that the decoder reads.
        p.base &= p.storesBase() ? ~lowBits(p.bits - p.baseBits) : p.top();
        for (int i = 0; i < 8; ++i) {
            p.codes[i] = covered(i) ? codeOf(p, samples[i][c], isSigned(type)) : 0;
        }
    }

    // Has its full size from the start, because the decoder looks for each quarter at a multiple
    // of `quarterBytes`.
    BitString stream{Bytes(lossy.quarterBytes)};
    if (fallBack) {
        // Signed samples are stored with their sign bit flipped, which fallbackValueOf undoes.
        for (int k = 0; k < 8 * row.count(); ++k) {
            const int c = k % row.count();
            stream.put(samples[k / row.count()][c] >> lossy.droppedBits[c], row.bits[c] - lossy.droppedBits[c]);
        }
    } else {
        putModes(components, stream);
        walkQuarter(components, stream, lossy.quarterBytes, [&](int64_t value, int bits) {
            stream.put(value, bits);
            return value;
        });
    }
    out.insert(out.end(), stream.bytes.begin(), stream.bytes.end());
    return fallBack;
}

Quarter decodeQuarter(const ClassRow& row, const LossyRow& lossy, ComponentType type, bool fellBack, Bytes data) {
    QuarterComponents components = componentsOf(row);
    BitString stream{std::move(data)};
    if (!fellBack) {
        takeModes(components, stream);
        if (!deriveWidths(components, lossy.extraBits)) {
            for (QuarterComponent& p : components) {
                // With widths of 0, an invalid combination of modes reads no bases and no codes,
                // but still yields values.
                p.baseBits = p.codeBits = 0;
            }
        }
        walkQuarter(components, stream, lossy.quarterBytes, [&](int64_t, int bits) { return stream.take(bits); });
    }
    Quarter samples{};
    // Fallback samples are read from the stream as the loops run, so their nesting must match the
    // order of writing.
    for (int i = 0; i < 8; ++i) {
        for (int c = 0; c < row.count(); ++c) {
            const int dropped = lossy.droppedBits[c];
            samples[i][c] = fellBack ? fallbackValueOf(components[c], stream.take(row.bits[c] - dropped), dropped, type)
                                     : valueOf(components[c], i, type);
        }
    }
    return samples;
}

std::optional<QuarterWidths> quarterWidths(std::span<const uint8_t> bits, std::span<const uint8_t> modes,
                                           int extraBits) {
    QuarterComponents components;
    // `modes` needs an entry for each of `bits`, and the result has room for four.
    for (size_t c = 0; c < bits.size(); ++c) {
        components.push_back({.bits = bits[c], .mode = modes[c]});
    }
    if (!deriveWidths(components, extraBits)) {
        return std::nullopt;
    }
    QuarterWidths widths;
    for (size_t c = 0; c < bits.size(); ++c) {
        // deriveWidths gives a base width even to a component whose base isn't stored, so it is
        // reported as 0 here.
        widths.base[c] = components[c].storesBase() ? components[c].baseBits : 0;
        widths.code[c] = components[c].storesBase() ? components[c].codeBits : 0;
    }
    return widths;
}

}  // namespace ZQV::VantorCompressionGen2::yardstick
