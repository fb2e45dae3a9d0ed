#include "device/profiling/zqvs_sample_records.h"

#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

constexpr size_t kWordBytes = sizeof(uint64_t);
using Header = SampleRecordHeader;

}  // namespace

size_t generateLegacyFormatSample(uint32_t kickId, std::span<const std::byte> raw,
                                  std::span<std::byte, kMaxRawSampleBytes> record) {
    if (raw.size() < sizeof(RawSampleHeader) || raw.size() > kMaxRawSampleBytes) {
        ZQV_ERROR("Error, insufficient sample buffer space!");
        return 0;
    }
    const auto sample = loadUnaligned<RawSampleHeader>(raw.data());
    const auto payload = raw.subspan(sizeof sample);

    auto header = loadUnaligned<Header>(record.data());
    header.word = (header.word & Header::kClientBits.mask) | Header::kFormat.mask |
                  Header::kPayloadWords.low(payload.size() / kWordBytes) | Header::kFill.mask |
                  Header::kMagic(Header::kMagicValue);
    header.timestamp = sample.timestamp;
    header.gpuCycles = static_cast<uint32_t>(sample.gpuCycles);
    header.kickId = kickId;
    storeUnaligned(record.data(), header);
    std::ranges::copy(payload, record.begin() + sizeof header);
    return sizeof header + Header::kPayloadWords.get(header.word) * kWordBytes;
}

SampleRecordWriter::SampleRecordWriter(std::span<std::byte> client, uint64_t marker, uint32_t kickCount)
    : client_(client.first(alignDown(client.size(), kWordBytes))), marker_(marker), kickCount_(kickCount) {}

void SampleRecordWriter::consume(std::span<const uint64_t> words) {
    for (auto opening = std::ranges::find(words, marker_); opening != words.end();) {
        const auto closing = std::find(opening + 1, words.end(), marker_);
        if (closing != words.end()) {
            takeSample(std::as_bytes(std::span(opening + 1, closing)));
        }
        opening = closing;
    }
}

void SampleRecordWriter::takeSample(std::span<const std::byte> raw) {
    if (raw.size() < sizeof(RawSampleHeader)) {
        return;
    }
    const auto sample = loadUnaligned<RawSampleHeader>(raw.data());
    if (sample.type < RawSampleHeader::kBoundaryTypeCount && sample.kickId < kickCount_) {
        if (sample.type % 2 == 0) {
            currentKick_ = sample.kickId;
        } else {
            lastKickEnd_ = {sample.kickId, writeOffset_};
        }
    }
    if (raw.size() > sizeof sample) {
        append(std::span(scratch_).first(generateLegacyFormatSample(currentKick_, raw, scratch_)));
    }
}

void SampleRecordWriter::append(std::span<const std::byte> record) {
    if (record.size() > client_.size()) {
        return;
    }
    const auto beforeWrap = record.first(std::min(record.size(), client_.size() - writeOffset_));
    const auto afterWrap = record.subspan(beforeWrap.size());
    std::ranges::copy(beforeWrap, client_.begin() + writeOffset_);
    std::ranges::copy(afterWrap, client_.begin());
    writeOffset_ = afterWrap.empty() ? writeOffset_ + record.size() : afterWrap.size();
}

void SampleRecordWriter::finish() {
    if (currentKick_ != Header::kUnknownKick || !lastKickEnd_) {
        return;
    }
    // Goes backwards from the last kick's end, and writes that kick's identifier into each record that has none. Stops
    // at the first record that has one. A magic number marks where a record begins.
    for (size_t next = lastKickEnd_->writeOffset + kWordBytes; next > 0; next -= kWordBytes) {
        const size_t offset = next - kWordBytes;
        if (offset == client_.size() ||
            Header::kMagic.get(loadUnaligned<uint64_t>(&client_[offset])) != Header::kMagicValue) {
            continue;
        }
        std::byte* kickId = &client_[(offset + offsetof(Header, kickId)) % client_.size()];
        if (loadUnaligned<uint32_t>(kickId) != Header::kUnknownKick) {
            return;
        }
        storeUnaligned(kickId, lastKickEnd_->kickId);
    }
}

}  // namespace ZQV
