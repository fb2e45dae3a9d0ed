/*
 * Serves counter samples from memory and fails at the step that a source's `refusedStep` names. A
 * source has to be given triggers and counters before enable() succeeds, and a group starts
 * sampling only with an enabled source. addSample() appends words, ringBuffer() exposes them, and
 * postProcessRawData() hands them out in pieces, remembering its progress in `processedWords`. The
 * list of groups and the in-use flag exist once per process, behind a mutex that does not cover
 * the contents of the groups.
 */
#include "platform/nyxel/raw_counters.h"

#include "platform/system/fork.h"

#include <algorithm>
#include <mutex>

namespace nyxel {
namespace {

struct Service {
    sys::ProcessLock<std::mutex> mutex;
    VQKSourceGroups groups{
        std::make_shared<VQKSourceGroup>(VQKSourceGroup{.sources = {{.name = "Firmware"}, {.name = "RDE_0"}}})};
    bool inUse = false;
};

Service& service() {
    return sys::onlyOne<Service>();
}

}  // namespace

// The request is stored even if the step is refused.
bool VQKSource::requestTriggers(std::map<std::string, VQKOptions> requested) {
    triggers = std::move(requested);
    return refusedStep != VQKStep::RequestTriggers;
}

bool VQKSource::requestCounters(std::vector<std::string> requested) {
    counters = std::move(requested);
    return refusedStep != VQKStep::RequestCounters;
}

bool VQKSource::enable() {
    return enabled = refusedStep != VQKStep::Enable && !triggers.empty() && !counters.empty();
}

// Every valid index gives the same words. The result points into `ringWords`, so a later
// addSample() can invalidate it. With one sample of 3 words, the buffer has 6 words, or 48 bytes,
// of which 40 follow the header.
std::optional<VQKRingBuffer> VQKSource::ringBuffer(uint32_t index) const {
    if (index >= ringBufferCount || refusedStep == VQKStep::ReadRingBuffer) {
        return std::nullopt;
    }
    const auto bytes = std::as_bytes(std::span(ringWords));
    return VQKRingBuffer{bytes.data(), bytes.size(), 0, bytes.size() - sizeof(uint64_t)};
}

VQKSource::Progress VQKSource::postProcessRawData(const VQKRingBuffer& ring, uint64_t readPosition, bool lastChunk,
                                                  std::span<uint64_t> output) {
    const auto data = std::span(reinterpret_cast<const uint64_t*>(ring.base + readPosition),
                                std::min(ring.dataSize, ring.size - readPosition) / sizeof(uint64_t));
    // `processedWords` counts from `readPosition`, so a caller that moves the position must call
    // resetRawDataPostProcessor() first.
    const auto unread = data.subspan(processedWords);
    size_t count = std::min(unread.size(), output.size());
    // Cuts the output back to the last marker that fits. With M for a marker, unread words M a b M
    // c d M and room for 5 words give M a b M. The next call then starts at the second M. A count
    // of 1 would be an opening marker without a sample.
    while (count > 0 && unread[count - 1] != kSampleMarker) {
        --count;
    }
    // Hold back a complete sample until more data follows, except in the last chunk: the real service does so, too.
    if (count <= 1 || (count == unread.size() && !lastChunk)) {
        return {0, false};
    }
    std::ranges::copy(unread.first(count), output.begin());
    processedWords += count - 1;  // The next output begins with the marker that ends this one.
    return {count * sizeof(uint64_t), count < unread.size()};
}

void VQKSource::addSample(std::span<const uint64_t> words) {
    ringWords.insert(ringWords.end(), words.begin(), words.end());
    ringWords.push_back(kSampleMarker);
}

bool VQKSourceGroup::startSampling() {
    return sampling = std::ranges::any_of(sources, [](const VQKSource& source) {
               return source.enabled && source.refusedStep != VQKStep::StartSampling;
           });
}

// The returned list is a copy, but it shares the groups with the service. The flag is not a count,
// so a single release clears it after any number of calls.
VQKSourceGroups VQKCopyAllCounterSourceGroups() {
    const std::lock_guard guard(service().mutex);
    service().inUse = true;
    return service().groups;
}

void VQKReleaseAllCounterSourceGroups() {
    const std::lock_guard guard(service().mutex);
    service().inUse = false;
}

bool VQKServiceIsInUse() {
    const std::lock_guard guard(service().mutex);
    return service().inUse;
}

void VQKSetCounterSourceGroups(VQKSourceGroups groups) {
    const std::lock_guard guard(service().mutex);
    service().groups = std::move(groups);
}

}  // namespace nyxel
