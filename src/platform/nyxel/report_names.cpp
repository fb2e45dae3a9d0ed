/*
 * Puts pixel formats and textures into words for error reports. The spellings of the formats are
 * collected at compile time in a table indexed by the enumerator's value, so that a lookup at run
 * time is a bounds check and an array access.
 */
#include "platform/nyxel/report_names.h"

#include "platform/system/log.h"
#include "support/zqvs_bits.h"

#include <array>
#include <cinttypes>
#include <string_view>
#include <utility>

namespace nyxel {
namespace {

using FormatName = std::array<char, 32>;  // Includes the NUL.

// kNYQLastPixelFormat must remain the highest enumerator, since any format above it is reported as
// a number.
constexpr size_t kFormatNames = ZQV::toUnderlying(kNYQLastPixelFormat) + 1;

/// Takes the name of the enumerator from __PRETTY_FUNCTION__. Empty if there is no such format.
template <NYQPixelFormat format>
consteval FormatName spellingOf() {
    // The compiler spells a value without an enumerator as a cast, which lacks the "::" after the
    // type, so the search fails and the name stays empty.
    constexpr std::string_view kCall = __PRETTY_FUNCTION__, kEnumeration = "NYQPixelFormat::";
    constexpr size_t kFound = kCall.rfind(kEnumeration), kStart = kFound + kEnumeration.size();
    FormatName name{};
    if (kFound != kCall.npos) {
        // Copies at most 31 characters, so that a longer name is cut but keeps its NUL.
        kCall.substr(kStart, kCall.find_first_of(";]", kStart) - kStart).copy(name.data(), name.size() - 1);
    }
    return name;
}

constexpr auto kNames = []<size_t... kValues>(std::index_sequence<kValues...>) {
    return std::array<FormatName, kFormatNames>{spellingOf<NYQPixelFormat(kValues)>()...};
}(std::make_index_sequence<kFormatNames>());

}  // namespace

std::string reportNameOf(NYQPixelFormat format) {
    const uint32_t value = ZQV::toUnderlying(format);
    return value < kNames.size() && kNames[value][0] != '\0' ? kNames[value].data() : std::to_string(value);
}

std::string reportNameOf(const NYQTexture& texture) {
    if (const std::string label = texture.label(); !label.empty()) {
        return "texture \"" + label + '"';
    }
    // Recurses through nested views until it meets a label or a texture without a parent.
    if (const NYQTexture* parent = texture.parentTexture()) {
        return "a view of " + reportNameOf(*parent);
    }
    return sys::format("an unlabelled texture of %" PRIu64 " x %" PRIu64 " %s pixels", texture.width(),
                       texture.height(), reportNameOf(texture.pixelFormat()).c_str());
}

}  // namespace nyxel
