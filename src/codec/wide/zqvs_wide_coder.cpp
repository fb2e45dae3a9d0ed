/*
 * Routes a pixel class by its lane size and returns the chosen finder's result unchanged.
 */
#include "codec/wide/zqvs_wide_coder.h"

namespace ZQV::VantorCompressionGen2 {

const WideCoder* WideCoder::find(CodecClass pixelClass) {
    return (pixelFormatInfo(pixelClass).laneBytes > 1 ? findLongLaneCoder : findShortLaneCoder)(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
