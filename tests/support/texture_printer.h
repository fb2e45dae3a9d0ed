// Prints the fields of a texture's image-read descriptor.
#pragma once

#include "hardware/texture/zqvs_texture_words.h"
#include "tests/support/submission_printer.h"

namespace nyxel::test {

// Decodes the words by the bit fields of ImageReadState. Flags in the first word tell whether the
// third holds levels or metadata, so those fields are read only if their flag is set.
inline void printReadDescriptor(const WordPrinter& printer, const ZQV::TextureWords& words) {
    using R = ZQV::ImageReadState;
    // Width and height are stored minus one, so a stored 255 prints as 256. Addresses are stored
    // without their low bits, which the shift restores. A kind or order beyond its names prints as
    // a number.
    printer.line(
        "read descriptor",
        {{"kind",
          R::kKind.get(words[0]),
          {"1D", "1D-array", "2D", "2D-array", "multisample", "3D", "cube", "cube-array", "multisample-array"}},
         {"order", R::kOrder.get(words[0]), {"linear", "twiddled", "tiled", "interchange"}},
         {"format code", R::kFormat.get(words[0])},
         {"width", R::kWidth.get(words[0]) + 1},
         {"height", R::kHeight.get(words[0]) + 1},
         {"address", R::kAddress.get(words[1]) << R::kAddressShift}});
    if (R::kHasLevels.get(words[0])) {
        printer.nested().line("levels",
                              {{"first", R::kFirstLevel.get(words[2])}, {"last", R::kLastLevel.get(words[2])}});
    }
    if (R::kHasMetadata.get(words[0])) {
        printer.nested().line("metadata",
                              {{"address", R::kSecondAddress.get(words[2]) << R::kAddressShift},
                               {"footprint", R::kFootprint.get(words[2]), {"lossless", "75%", "62.5%", "50%"}}});
    }
}

}  // namespace nyxel::test
