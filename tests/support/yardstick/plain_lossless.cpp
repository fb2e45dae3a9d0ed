/*
 * Stores a subblock without loss as one whole base value per component and small residuals from a
 * prediction. The encoder tries several predictors for each component, keeps the one that costs
 * the fewest bits, and writes modes, widths, bases and then the body. walkBody alone defines the
 * body's layout for both directions, through a callback that either writes or reads a field. The
 * decoder checks the size and then rebuilds the samples, beginning with the component that others
 * may be stored relative to.
 */
#include "support/zqvs_bits.h"
#include "tests/support/yardstick/plain_coders.h"

#include <algorithm>
#include <climits>

namespace ZQV::VantorCompressionGen2::yardstick {
namespace {

// The type takes the low two bits of a component's mode, below the flags. kFlat means that all
// residuals are zero, so none are stored.
enum PredictorType { kBase, kNeighbor, kPlane, kFlat };
enum ModeFlag { kReduced = 4, kOffset = 8, kDecorrelated = 16 };

/// The position of the neighbour that predicts each sample, as 10 * x + y. Indexed [y][x].
constexpr int kNeighborOf[4][8] = {{10, 20, 31, 31, 31, 40, 50, 60},
                                   {11, 21, 31, 31, 31, 41, 51, 61},
                                   {12, 22, 31, 31, 31, 42, 52, 62},
                                   {13, 22, 22, 32, 42, 42, 53, 63}};

// Brings a difference into the signed range modulo 2^bits, so that a wrap-around stays small: in 8
// bits, 3 - 250 = -247 becomes 9, and 250 + 9 = 259 masked to 8 bits is 3 again.
int64_t wrapSigned(int64_t value, int bits) {
    return bits == 0 ? 0 : signExtend(static_cast<uint64_t>(value), bits);
}

// Counts the bits of the shortest two's complement form, but gives 0 for 0. -1 takes 1 bit, and
// both 3 and -4 take 3.
int signedWidth(int64_t value) {
    return value == 0 ? 0 : 1 + static_cast<int>(std::bit_width(static_cast<uint64_t>(value < 0 ? ~value : value)));
}

// Has to agree with k / 8 for the k-th stored sample, which walkBody uses as the region.
int regionOf(int x, int y) {
    return 2 * (x >= 4) + (y >= 2);
}

struct PlainPredictor {
    int type() const { return mode & 3; }
    int reductionBits() const { return bits == 32 ? 4 : 2; }
    int regionWidth(int region) const { return width - reduction[region]; }
    // A narrowed region was measured without the offset, so its residuals fit as they are.
    int64_t regionOffset(int region) const { return reduction[region] == 0 ? offset : 0; }
    /// Sample k's residual. Only sample 0 has none, as it is stored whole. In neighbour prediction, 0 and 7 swap roles.
    int64_t& residualAt(int k) {
        // Sample 7 lies at (3, 1), where neighbour prediction starts. Its place in the stream is
        // thus free for sample 0's residual.
        k = k == 7 && type() == kNeighbor ? 0 : k;
        return residuals[gridX(k)][gridY(k)];
    }

    int bits = 0;
    int mode = 0;
    int width = 0;
    int64_t base = 0, offset = 0, gradientX = 0, gradientY = 0;
    int reduction[4] = {};
    int64_t residuals[8][4] = {};
    // Keeps this value if the predictor can't be used, so choosePredictor doesn't pick it.
    int cost = INT_MAX;
};

void chooseWidths(PlainPredictor& p, int type, int width, int height) {
    int64_t least = INT32_MAX, most = INT32_MIN;
    // -1 marks a region without covered samples, which gets no reduction.
    int regionWidths[4] = {-1, -1, -1, -1};
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            least = std::min(least, p.residuals[x][y]);
            most = std::max(most, p.residuals[x][y]);
            regionWidths[regionOf(x, y)] = std::max(regionWidths[regionOf(x, y)], signedWidth(p.residuals[x][y]));
        }
    }
    p.width = std::max(signedWidth(least), signedWidth(most));
    // An offset helps if the range is lopsided: residuals 0 to 5 need 4 signed bits, but offset -4
    // moves them to -4 to 1, which fit in 3. The sample stored whole has residual 0, so if all
    // residuals are equal they are 0 and `p.width` is 0 too. This branch therefore never sees a
    // range of 0 bits, which would make the shift count -1.
    if (const int range = static_cast<int>(std::bit_width(static_cast<uint64_t>(most - least))); range < p.width) {
        p.width = range;
        p.offset = -(int64_t{1} << (range - 1)) - least;
    }
    // An exact plane still gets width 1, since width 0 would turn it into kFlat and its gradients
    // wouldn't be stored.
    p.width = std::max(p.width, type == kPlane ? 1 : 0);

    p.mode = p.width == 0 ? kFlat : type;
    // Leaves out the base and the mode, which cost the same for each predictor. A plane adds two
    // gradients of half the component's width.
    p.cost = (type == kPlane ? p.bits : 0) + (p.offset != 0 ? p.width : 0);
    for (int r = 0; r < 4; ++r) {
        p.reduction[r] =
            regionWidths[r] < 0 ? 0 : std::clamp(p.width - regionWidths[r], 0, (1 << p.reductionBits()) - 1);
        p.mode |= p.reduction[r] != 0 ? kReduced : 0;
        // Region 0 has only 7 residuals, because one of its samples is the base.
        p.cost += (r == 0 ? 7 : 8) * p.regionWidth(r);
    }
    p.mode |= p.offset != 0 ? kOffset : 0;
    // Once one region is narrowed, all four reductions are stored.
    p.cost += p.mode & kReduced ? 4 * p.reductionBits() : 0;
}

PlainPredictor tryPredictor(const ClassRow& row, const Grid& grid, int width, int height, int c, int type,
                            bool decorrelate) {
    PlainPredictor p{.bits = row.bits[c]};
    // Neighbour prediction starts from (3, 1), so the image must reach that far. The plane is held
    // to the same limit.
    if (type != kBase && (width < 4 || height < 2)) {
        return p;
    }
    const auto value = [&](int x, int y) -> int64_t {
        // The reference loses low bits to match the component's width: a 6-bit reference is
        // shifted by 1 for a 5-bit component.
        return int64_t{grid[x][y][c]} -
               (decorrelate ? grid[x][y][row.reference] >> (row.bits[row.reference] - p.bits) : 0);
    };
    if (type == kPlane) {
        // Wrapped to the stored width before use, so that the residuals are relative to the
        // gradients that the decoder will read.
        p.gradientX = wrapSigned(value(1, 0) - value(0, 0), p.bits / 2);
        p.gradientY = wrapSigned(value(0, 1) - value(0, 0), p.bits / 2);
    }
    p.base = type == kNeighbor ? value(3, 1) : value(0, 0);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const int64_t prediction = type == kNeighbor ? value(kNeighborOf[y][x] / 10, kNeighborOf[y][x] % 10)
                                                         : p.base + p.gradientX * x + p.gradientY * y;
            p.residuals[x][y] = wrapSigned(value(x, y) - prediction, p.bits);
        }
    }
    chooseWidths(p, type, width, height);
    p.mode |= decorrelate ? kDecorrelated : 0;
    return p;
}

PlainPredictor choosePredictor(const ClassRow& row, const Grid& grid, int width, int height, int c) {
    PlainPredictor best;
    const auto consider = [&](bool tried, int type, bool decorrelate) {
        if (const PlainPredictor p = tried ? tryPredictor(row, grid, width, height, c, type, decorrelate) : best;
            p.cost < best.cost) {
            best = p;
        }
    };
    // On equal cost the earlier call wins. kBase without decorrelation goes first, so a constant
    // component gets the mode kFlat with no flags, which encodeLossless looks for.
    consider(true, kBase, false);
    consider(row.triesNeighbor, kNeighbor, false);
    consider(row.triesPlane, kPlane, false);
    consider(std::ranges::count(row.decorrelated, c) != 0, kBase, true);
    return best;
}

/// Encodes the lossless stream if `field(value, width)` writes and returns the value, or decodes it if it reads one.
bool walkBody(std::vector<PlainPredictor>& predictors, const std::function<int64_t(int64_t, int)>& field) {
    for (PlainPredictor& p : predictors) {
        for (int r = 0; r < 4 && (p.mode & kReduced); ++r) {
            // The decoder's callback returns signed values, and the mask makes the reduction
            // unsigned again.
            p.reduction[r] = static_cast<int>(field(p.reduction[r], p.reductionBits()) & lowBits(p.reductionBits()));
            // Only decoding can end here, as chooseWidths doesn't reduce a region by more than the
            // width.
            if (p.regionWidth(r) < 0) {
                return false;
            }
        }
    }
    for (PlainPredictor& p : predictors) {
        p.offset = p.mode & kOffset ? field(p.offset, p.width) : 0;
    }
    for (PlainPredictor& p : predictors) {
        if (p.type() == kPlane) {
            p.gradientX = field(p.gradientX, p.bits / 2);
            p.gradientY = field(p.gradientY, p.bits / 2);
        }
    }
    for (int k = 1; k < 32; ++k) {
        for (PlainPredictor& p : predictors) {
            const int64_t offset = p.regionOffset(k / 8);
            // When writing, this leaves the residual unchanged. When reading, it takes the offset
            // off again.
            p.residualAt(k) = field(p.residualAt(k) + offset, p.regionWidth(k / 8)) - offset;
        }
    }
    return true;
}

void rebuild(const PlainPredictor& p, int c, int reference, int referenceShift, Grid& grid) {
    const auto store = [&](int x, int y, int64_t value) { grid[x][y][c] = value & lowBits(p.bits); };
    store(0, 0, p.base);
    // Lasts only in neighbour prediction. Otherwise (3, 1) is the first sample that the loop
    // overwrites.
    store(3, 1, p.base);
    // In this order each neighbour is ready before the samples it predicts. (0, 0) must come last,
    // because the other predictors add to its value for every sample and decorrelation changes it.
    for (const int x : {3, 4, 5, 6, 7, 2, 1, 0}) {
        for (const int y : {1, 2, 3, 0}) {
            const bool isNeighbor = p.type() == kNeighbor;
            const int from = isNeighbor ? kNeighborOf[y][x] : 0;
            if (10 * x + y != (isNeighbor ? 31 : 0)) {
                store(x, y, grid[from / 10][from % 10][c] + p.gradientX * x + p.gradientY * y + p.residuals[x][y]);
            }
            if (p.mode & kDecorrelated) {
                store(x, y, int64_t{grid[x][y][c]} + (grid[x][y][reference] >> referenceShift));
            }
        }
    }
}

size_t wholeUnits(const ClassRow& row, size_t bits) {
    return roundUp((bits + 7) / 8, row.sizeUnit);
}

}  // namespace

LosslessStream encodeLossless(const ClassRow& row, const Grid& grid, int width, int height) {
    std::vector<PlainPredictor> predictors;
    BitString stream;
    for (int c = 0; c < row.count(); ++c) {
        predictors.push_back(choosePredictor(row, grid, width, height, c));
        const int inHeader = c == 0 ? row.modeBitsInHeader : 0;
        stream.put(predictors[c].mode >> inHeader, row.modeBits[c] - inHeader);
    }
    for (int c = 0; c < row.count(); ++c) {
        // Widths 0 and 1 share code 0, and the decoder tells them apart by the type kFlat.
        stream.put(std::max(predictors[c].width, 1) - 1, row.widthCodeBits[c]);
    }
    stream.put(0, row.padding);
    for (const PlainPredictor& p : predictors) {
        stream.put(p.base, p.bits);
    }
    walkBody(predictors, [&](int64_t value, int bits) {
        stream.put(value, bits);
        return value;
    });
    stream.bytes.resize(wholeUnits(row, stream.position));

    const bool isConstant = std::ranges::all_of(predictors, [](const auto& p) { return p.mode == kFlat; });
    // Mode bits that have no place in the header are cut off by the cast to a byte. The size code
    // fits only if the stream is smaller than the raw form, which the caller checks before it uses
    // the header.
    const size_t header = predictors[0].mode << (8 - row.modeBitsInHeader) | (stream.bytes.size() / row.sizeUnit - 1);
    return {isConstant, static_cast<uint8_t>(header), stream.bytes};
}

std::optional<size_t> decodeLossless(const ClassRow& row, bool movesReference, uint8_t header, Bytes data, Grid& grid) {
    BitString stream{std::move(data)};
    std::vector<PlainPredictor> predictors(row.count());
    for (int c = 0; c < row.count(); ++c) {
        const int inHeader = c == 0 ? row.modeBitsInHeader : 0;
        predictors[c].bits = row.bits[c];
        predictors[c].mode =
            static_cast<int>(stream.take(row.modeBits[c] - inHeader) << inHeader) | header >> (8 - inHeader);
    }
    for (int c = 0; c < row.count(); ++c) {
        const int code = static_cast<int>(stream.take(row.widthCodeBits[c]));
        predictors[c].width = predictors[c].type() == kFlat ? 0 : code + 1;
    }
    stream.take(row.padding);
    for (PlainPredictor& p : predictors) {
        p.base = stream.take(p.bits);
    }
    // The shift comes before the mask: with three mode bits in the header, 0xFF >> 3 = 31 selects
    // the five bits of the size code.
    const size_t size = ((header & 0xFFu >> row.modeBitsInHeader) + 1) * row.sizeUnit;
    // Besides bad reductions, this refuses a header whose size differs from what the fields take
    // up, and data that ends too early.
    if (!walkBody(predictors, [&](int64_t, int bits) { return wrapSigned(stream.take(bits), bits); }) ||
        wholeUnits(row, stream.position) != size || size > stream.bytes.size()) {
        return std::nullopt;
    }

    int reference = row.reference;
    // Some rows with a single component leave `reference` at 1, which would index past its end.
    if (row.count() == 1) {
        reference = 0;
        predictors[0].mode &= ~kDecorrelated;
    } else if (movesReference && (predictors[1].mode & kDecorrelated)) {
        // The encoder doesn't set this flag on component 1 of such a class. It makes component 2
        // the reference, and component 1 stays relative only if component 2 has the flag too.
        // Component 2 then loses its own flag, or it would be added to itself.
        reference = 2;
        predictors[1].mode &= predictors[2].mode | ~kDecorrelated;
        predictors[2].mode &= ~kDecorrelated;
    }
    // The others add the reference's finished values, so it comes first: with reference 1 of four
    // the order is 1, 2, 3, 0.
    for (int i = 0; i < row.count(); ++i) {
        const int c = (reference + i) % row.count();
        rebuild(predictors[c], c, reference, row.bits[reference] - row.bits[c], grid);
    }
    return size;
}

}  // namespace ZQV::VantorCompressionGen2::yardstick
