/*
 * Reads an intersection function's properties from the compiler's reply, and finds out whether any
 * part of a compiled function still needs a link.
 */
#include "programs/variants/zqvs_intersection_variant.h"

#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {

// The base class skips the state-load program for this kind of function, so only the metadata
// remains to be read here.
IntersectionProgramVariant::IntersectionProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                                       NYQData debugData)
    : LinkedProgramVariant(kIntersectionRow, device, reply,
                           {.supportIndirectCommandBuffers = true, .debugInstrumentationData = std::move(debugData)}) {
    const metadata::IntersectionInfo& info = metadata::orEmpty(reply.linkerRoot().intersection());
    ray_payload_size_align = metadata::rayPayloadOf(info).record();
    telemetry_flag = info.telemetry_flag();
    function_handle_flag = info.has_function_handle();
    signatureWords = {info.first_signature_word(), info.second_signature_word()};
    primitiveKind = info.primitive_kind();
}

std::string_view IntersectionProgramVariantSet::nameToLink() const {
    // Holds variants before libraries, so if several images lack a symbol, the first variant's is
    // returned. An empty set needs no link.
    std::vector<const DynamicLoader::LinkInfo*> images;
    images.reserve(variants.size() + emulationLibraries.size());
    for (const auto& variant : variants) {
        images.push_back(variant->link_info.get());
    }
    for (const auto& library : emulationLibraries) {
        images.push_back(&library->linkInfo());
    }
    const auto incomplete =
        std::ranges::find_if(images, [](const auto* image) { return !image->nameToLink().empty(); });
    return incomplete == images.end() ? "" : (*incomplete)->nameToLink();
}

}  // namespace ZQV
