// What a subblock's header says: how the subblock is stored, and in how many bytes.
#pragma once

#include "codec/format/zqvs_lossy_format.h"
#include "codec/format/zqvs_subblock.h"

namespace ZQV::VantorCompressionGen2 {

struct SubblockFormat {
    CodecClass pixelClass;
    const LossyFormat* lossy;  ///< Null if the texture is compressed without loss.
    eZQVTextureFormatComponentType componentType;
};

struct StoredSubblock {
    uint8_t header;
    size_t bytes;
};

/// The most bytes that a subblock may take in the compressed data, unless it is stored uncompressed.
inline size_t budgetOf(const SubblockFormat& format, const PixelFormatInfo& info) {
    return format.lossy ? format.lossy->subblockBytes() : info.rawBytes;
}

enum class SubblockForm : uint8_t { Zero, Lossy, Verbatim, Packed, Constant, Lossless };
inline constexpr size_t kSubblockForms = 6;

struct HeaderMeaning {
    SubblockForm form;
    size_t bytes;
};

inline HeaderMeaning interpret(const SubblockFormat& format, const PixelFormatInfo& info, uint8_t header) {
    if (header == kZeroHeader) {
        return {SubblockForm::Zero, 0};
    }
    if (format.lossy && header >= kLossyHeader) {
        return {SubblockForm::Lossy, format.lossy->subblockBytes()};
    }
    if (header == info.rawCode) {
        return {info.heldIn16Bits ? SubblockForm::Packed : SubblockForm::Verbatim, info.rawBytes};
    }
    if (info.heldIn16Bits && header == info.verbatimCode()) {
        return {SubblockForm::Verbatim, info.verbatimBytes()};
    }
    if (header == info.constantCode) {
        return {SubblockForm::Constant, info.constantBytes};
    }
    return {SubblockForm::Lossless, info.losslessBytes(header)};
}

}  // namespace ZQV::VantorCompressionGen2
