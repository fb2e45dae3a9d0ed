/*
 * Feeds raw samples into a counter source and checks the records that arrive in a client's ring of
 * 64-bit words. The fixture offers a source group, maps the ring, adds the samples and unmaps,
 * after which the ring is read and the service has to be free again. Start and end samples write
 * no record, but supply the kick that records name in the high half of their third word.
 */
#include "device/profiling/zqvs_sample_records.h"
#include "device/profiling/zqvs_shader_sampling.h"
#include "platform/nyxel/raw_counters.h"
#include "platform/system/recorder.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Words = std::vector<uint64_t>;

constexpr uint64_t kStart = 2, kEnd = 3, kTimer = 6;
// Stands in front of a record with one payload word, which takes five words in all.
constexpr uint64_t kOneWordHeader = 0xFEEDFFFFFFFFC043;

class ShaderSamplingTest : public testing::Test {
protected:
    void offer(std::vector<VQKSource> sources) {
        group = std::make_shared<VQKSourceGroup>(VQKSourceGroup{.sources = std::move(sources)});
        VQKSetCounterSourceGroups({group});
    }

    Words collect(size_t clientWords, const std::vector<Words>& samples) {
        offer({{.name = "Firmware"}});
        Words client(clientWords);
        EXPECT_TRUE(sampling.map(std::as_writable_bytes(std::span(client))));
        sampling.nextIdentifier();
        sampling.nextIdentifier();
        std::ranges::for_each(samples, [&](const Words& sample) { group->sources[0].addSample(sample); });
        sampling.unmap();
        EXPECT_FALSE(sampling.isMapped() || group->sampling || VQKServiceIsInUse());
        return client;
    }

    std::shared_ptr<VQKSourceGroup> group;
    ShaderSampling sampling;
    std::array<std::byte, 20000> buffer{};
};

TEST_F(ShaderSamplingTest, SizesTheRingByTheKindOfSource) {
    offer({{.name = "Firmware"}, {.name = "RDE_1"}});
    ASSERT_TRUE(sampling.map(std::span(buffer).first(12000)));
    EXPECT_EQ(group->sources[1].options, (VQKOptions{{"ShaderProfiler", 1}, {"BufferSizeInKB", 48}}));
    EXPECT_EQ(group->options, (VQKOptions{{"DisableOverlap", 1}, {"DisableMCH", 0}}));
    EXPECT_TRUE(sampling.isMapped() && group->sampling);

    // A second map succeeds while the first one stands, and a single unmap takes back only the
    // second.
    EXPECT_TRUE(sampling.map({}));
    sampling.unmap();
    EXPECT_TRUE(sampling.isMapped() && !sampling.isEmptyMapping());
}

TEST_F(ShaderSamplingTest, AnyRefusalReleasesTheService) {
    // Refused are no source at all, RDE without Firmware, two Firmware sources and a source with
    // two rings. The loop below adds a refusal at each step of the setup.
    std::vector<std::vector<VQKSource>> cases{{},
                                              {{.name = "RDE"}},
                                              {{.name = "Firmware"}, {.name = "Firmware"}},
                                              {{.name = "Firmware", .ringBufferCount = 2}}};
    for (const auto step :
         {VQKStep::RequestTriggers, VQKStep::RequestCounters, VQKStep::Enable, VQKStep::StartSampling}) {
        cases.push_back({{.name = "Firmware", .refusedStep = step}});
    }
    for (const auto& sources : cases) {
        offer(sources);
        EXPECT_FALSE(sampling.map(buffer) || sampling.isMapped() || VQKServiceIsInUse());
    }
}

TEST_F(ShaderSamplingTest, RecordsCarryTheCurrentKickAndWrapAround) {
    // Identifier 2 was never handed out. The second record's last two words overwrite the start of the first.
    const Words client =
        collect(8, {{1, 1, kStart, 1}, {10, 11, kTimer, 0, 12}, {2, 2, kStart, 2}, {20, 21, kTimer, 0, 22}});
    // The second record starts at word 5 and goes on at word 0. Its third word, 1 << 32 | 21,
    // still names kick 1.
    EXPECT_THAT(client, ElementsAre(0, 22, 0x10000000B, 0, 12, kOneWordHeader, 20, 0x100000015));
    // A record of five words does not fit a ring of four and is dropped whole.
    EXPECT_THAT(collect(4, {{10, 11, kTimer, 0, 12}}), ElementsAre(0, 0, 0, 0));
}

TEST_F(ShaderSamplingTest, AKickEndNamesTheRecordsOfAKickThatBeganUnseen) {
    // Words 2 and 7 belong to records that came before any kick was known; the end sample names
    // kick 1 for both.
    const Words client = collect(15, {{10, 0, kTimer, 0, 0}, {20, 0, kTimer, 0, 0}, {0, 0, kEnd, 1}});
    EXPECT_EQ(client[2] >> 32, 1u);
    EXPECT_EQ(client[7] >> 32, 1u);
}

TEST_F(ShaderSamplingTest, SamplesSurviveTheEdgesOfTheWorkArea) {
    // The ring has room for exactly 8000 records of five words, so a lost one would lower the
    // count of headers.
    const Words client = collect(5 * 8000, std::vector<Words>(8000, {7, 0, kTimer, 0, 0}));
    EXPECT_EQ(std::ranges::count(client, kOneWordHeader), 8000);
}

TEST_F(ShaderSamplingTest, TheLengthOfALongRecordWraps) {
    std::array<std::byte, kMaxRawSampleBytes> record{};
    // 4608 bytes are 576 words, 4 of them ahead of 572 payload words. The length field keeps 572 -
    // 512 = 60, and the returned size follows from it: (4 + 60) * 8 = 512.
    EXPECT_EQ(generateLegacyFormatSample(0, std::span(buffer).first(4608), record), 512u);
    EXPECT_EQ(SampleRecordHeader::kPayloadWords.get(loadUnaligned<uint64_t>(record.data())), 60u);
    const sys::Recorder recorder;
    // One word more is refused, with size 0 and a message.
    EXPECT_EQ(generateLegacyFormatSample(0, std::span(buffer).first(4616), record), 0u);
    EXPECT_THAT(recorder.messages(), ElementsAre(testing::HasSubstr("insufficient sample buffer space")));
}

}  // namespace
}  // namespace ZQV
