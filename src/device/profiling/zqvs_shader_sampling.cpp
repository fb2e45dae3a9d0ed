/*
 * Samples the GPU's counters while a client's buffer is mapped, and turns the raw data into
 * records afterwards. map() picks a source from the first group and starts it with a ring sized
 * from the buffer. unmap() stops the group, lets collectSamples() convert the ring into the
 * buffer, and then gives the service back. An empty mapping sets a flag and leaves the service
 * alone.
 */
#include "device/profiling/zqvs_shader_sampling.h"

#include "device/profiling/zqvs_sample_records.h"
#include "platform/nyxel/raw_counters.h"
#include "platform/system/host.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

constexpr uint64_t kTimerPeriod = 100;
constexpr size_t kWorkAreaBytes = 256 * KiB;

VQKSource* chooseSource(VQKSourceGroup& group) {
    if (group.sources.empty()) {
        return nullptr;
    }
    const bool firmwareOnly = group.sources.size() == 1;
    VQKSource& source = group.sources[firmwareOnly ? 0 : 1];
    // The single ring is a condition because collectSamples() reads ring 0 and no other.
    return source.name.starts_with(firmwareOnly ? "Firmware" : "RDE") && source.ringBufferCount == 1 ? &source
                                                                                                     : nullptr;
}

bool startSampling(VQKSourceGroup& group, VQKSource& source, uint64_t clientSize) {
    const auto feature = group.features.find("SupportOption_DisableMCH");
    group.options = {{"DisableOverlap", true}, {"DisableMCH", feature != group.features.end() && feature->second != 0}};
    if (!source.requestTriggers({{"KickBoundary", {}}, {"TimerFixed", {{"Period", kTimerPeriod}}}}) ||
        !source.requestCounters({"VQK_TIMESTAMP", "VQK_GPU_CYCLES", "VQK_SAMPLE_TYPE", "VQK_ENCODER_ID"})) {
        return false;
    }
    // With more than one source in the group, the ring gets half as much again: a buffer of 64 KiB
    // asks for 96 KiB.
    const uint64_t sampleBytes = group.sources.size() == 1 ? clientSize : clientSize * 6 / 4;
    source.options = {{"ShaderProfiler", true},
                      {"BufferSizeInKB", (alignUp(sampleBytes, sys::kPageSize) + sys::kPageSize) / KiB}};
    return source.enable() && group.startSampling();
}

}  // namespace

bool ShaderSampling::map(std::span<std::byte> buffer) {
    emptyMapping_ = !buffer.data() && buffer.empty();
    if (emptyMapping_) {
        return true;
    }
    const VQKSourceGroups groups = VQKCopyAllCounterSourceGroups();
    VQKSource* source = groups.empty() ? nullptr : chooseSource(*groups.front());
    if (!source || !startSampling(*groups.front(), *source, buffer.size())) {
        VQKReleaseAllCounterSourceGroups();
        return false;
    }
    client_ = buffer;
    hasClient_ = buffer.data() != nullptr;
    generation_ = 0;
    group_ = groups.front();
    source_ = source;
    return true;
}

void ShaderSampling::unmap() {
    // The exchange clears the flag, so an empty mapping ends here. So does a second unmap(), as
    // releaseService() has reset group_.
    if (emptyMapping_.exchange(false) || !group_) {
        return;
    }
    group_->stopSampling();
    if (source_->ringBufferCount == 1) {
        collectSamples();
    } else {
        ZQV_ERROR("Should not be here as SPI is not supported in current chip!");
    }
    releaseService();
}

uint32_t ShaderSampling::nextIdentifier() {
    uint32_t identifier = generation_;
    // On failure, the exchange loads the current value into `identifier` for the next try, so two
    // threads can't take the same step. After kUnknownKick - 1 comes 0.
    while (!generation_.compare_exchange_weak(identifier, (identifier + 1) % SampleRecordHeader::kUnknownKick)) {
    }
    return identifier;
}

void ShaderSampling::collectSamples() {
    const auto ring = source_->ringBuffer(0);
    if (!ring) {
        return;
    }
    // Reading starts one 64-bit word past the data offset and wraps at the ring's end: offset 4088
    // in a ring of 4096 bytes gives 0.
    const uint64_t readPosition = (ring->dataOffset + sizeof(uint64_t)) % ring->size;
    source_->resetRawDataPostProcessor();
    std::vector<uint64_t> workArea(kWorkAreaBytes / sizeof(uint64_t));
    SampleRecordWriter writer(client_, source_->sampleMarker(), nextIdentifier());
    for (bool hasMore = true; hasMore;) {
        const auto progress = source_->postProcessRawData(*ring, readPosition, /*lastChunk=*/true, workArea);
        writer.consume(std::span(workArea).first(divideRoundingUp(progress.bytesWritten, sizeof(uint64_t))));
        // A round that writes nothing ends the loop even if more is announced, as it could
        // otherwise spin forever.
        hasMore = progress.hasMore && progress.bytesWritten != 0;
    }
    writer.finish();
}

void ShaderSampling::releaseService() {
    // Emptying group_ first makes a repeated call harmless, such as the destructor's after
    // unmap().
    if (const auto group = std::exchange(group_, nullptr)) {
        group->stopSampling();
        hasClient_ = false;
        client_ = {};
        source_ = nullptr;
        VQKReleaseAllCounterSourceGroups();
    }
}

}  // namespace ZQV
