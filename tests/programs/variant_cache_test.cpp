#include "platform/compiler_service/function_reflection.h"
#include "platform/nyxel/binary_archive.h"
#include "programs/factory/zqva_binary_archive.h"
#include "programs/factory/zqva_common_shader_factory.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/process.h"

namespace ZQV {
namespace {

using Message = CompilerRequestRecord::Message;

constexpr NYQPipelineOptions kBit16 = 1 << 16;
constexpr NYQPipelineOptions kBit17 = 1 << 17;

struct AnsweringArchive final : NYQArchiveSource {
    NYQArchiveReply newArchiveReplyForPipelineFunction(const NYQStageView&, const NYQHash&,
                                                       const NYQData&) const override {
        return reply;
    }
    NYQArchiveReply reply;
};

class VariantCache : public PipelineTest {
protected:
    UserCommonShaderFactory& factory() { return core.slots.get<UserCommonShaderFactory>(); }

    Pipeline lookUp(const NYQComputePipelineDescriptor& descriptor, const NYQArchiveSource& source) {
        Pipeline pipeline;
        factory().createComputePipeline_impl(descriptor, {.archiveLookup = &source}, [&](ComputePipelineResult result) {
            pipeline = result.pipeline;
            error = result.error;
        });
        return pipeline;
    }

    std::vector<std::pair<Message, NYQPipelineOptions>> takeRequests() {
        std::vector<std::pair<Message, NYQPipelineOptions>> sent;
        for (const CompilerRequestRecord& request : probe.requests()) {
            sent.emplace_back(request.message, request.options);
        }
        probe.clearRequests();
        return sent;
    }
};

TEST_F(VariantCache, ConcurrentRequestsShareOneCompile) {
    const NYQComputePipelineDescriptor descriptor = kernel();
    std::array<Pipeline, 16> pipelines;
    std::atomic<int> handlerCalls = 0;
    probe.hold();
    test::runOnThreads(9, [&](unsigned index) {
        if (index == 8) {
            // One compile, and a request for its reflection from everybody else.
            probe.waitForRequests(pipelines.size());
            return probe.release();
        }
        NYQComputePipelineDescriptor changing = descriptor;
        device->newComputePipelineStateWithDescriptor(changing, [&, index](Pipeline pipeline, Ref<NYQError>) {
            pipelines[8 + index] = pipeline;
            ++handlerCalls;
        });
        changing = {};
        pipelines[index] = device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    });
    sys::waitUntilIdle();

    EXPECT_EQ(handlerCalls, 8);
    EXPECT_EQ(std::ranges::count(probe.requests(), Message::Function, &CompilerRequestRecord::message), 1);
    for (const Pipeline& pipeline : pipelines) {
        ASSERT_TRUE(pipeline);
        EXPECT_EQ(&implOf(pipeline).variant(), &implOf(pipelines[0]).variant());
    }
}

TEST_F(VariantCache, APipelineKeepsItsVariantWhenTheFunctionHasGone) {
    const size_t before = core.heaps.liveBlockCount();
    for (int requests = 1; requests <= 3; ++requests) {  // A thread remembers what it has asked for again.
        Pipeline pipeline;
        {
            const NYQComputePipelineDescriptor descriptor = kernel();
            for (int i = 0; i < requests; ++i) {
                pipeline = create(descriptor);
            }
        }
        EXPECT_GT(core.heaps.liveBlockCount(), before);
        pipeline.reset();
        EXPECT_EQ(core.heaps.liveBlockCount(), before);
    }
}

TEST_F(VariantCache, ReflectionIsAskedForOnceAndNeverLosesBits) {
    using Sent = decltype(takeRequests());
    NYQComputePipelineDescriptor descriptor = kernel();
    create(descriptor);
    EXPECT_FALSE(reflection);
    EXPECT_EQ(takeRequests(), (Sent{{Message::Function, 0x8003}}));

    create(descriptor, kBit16);
    EXPECT_EQ(takeRequests(), (Sent{{Message::Reflection, 0x10003}}));
    create(descriptor, kBit16);
    EXPECT_EQ(takeRequests(), Sent{});

    descriptor.maxTotalThreadsPerThreadgroup = 64;
    create(descriptor, kBit17);
    EXPECT_EQ(takeRequests(), (Sent{{Message::Function, 0x30003}}));
    create(descriptor, kBit16);
    EXPECT_EQ(NYQFunctionReflectionInternal(reflection->compute.data).options, 0x30003u);
}

TEST(ReflectionCache, AThreadForgetsWhatALaterAnswerLacks) {
    ReflectionCache cache;
    const ReflectionKey key{};
    const NYQData answer = makeData({1});
    const auto ask = [&](NYQPipelineOptions options) { return cache.getOrCreateCompileOptions(options, key); };

    const NYQPipelineOptions failing = ask(NYQPipelineOption::kBindingInfo);
    const NYQPipelineOptions complete = ask(kBit16);
    cache.signalPending(failing, nullptr, key);
    const NYQPipelineOptions partial = ask(kBit17);
    cache.signalPending(complete, answer, key);
    EXPECT_EQ(ask(kBit16), 0u);
    cache.signalPending(partial, answer, key);
    EXPECT_NE(ask(kBit16), 0u);
    EXPECT_EQ(ask(kBit17), 0u);
}

TEST_F(VariantCache, CompilerErrorsStayCachedUnlessCompilationIsDisabled) {
    for (const auto& [compilerError, code] : {std::pair{1, "2"}, {2, "3"}, {3, "4"}, {7, "5"}}) {
        const NYQComputePipelineDescriptor descriptor = kernel();
        probe.fail(static_cast<NYQCompilerError>(compilerError), "no");
        EXPECT_FALSE(create(descriptor));
        probe.clearRules();
        for (int again = 0; again < 2; ++again) {
            EXPECT_FALSE(create(descriptor));
            EXPECT_EQ(outcome(), code + std::string(" no"));
            EXPECT_EQ(error->domain(), kBundleName);
        }
    }

    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.pipelineLibrary = {_NYQPipelineCache::initWithFilePath("", false, {}), true};
    probe.fail(NYQCompilerError::Timeout, "no");
    EXPECT_FALSE(create(descriptor));
    probe.clearRules();
    EXPECT_TRUE(create(descriptor));
}

TEST_F(VariantCache, AnUncachedVariantReplacesAFailureButNotAVariant) {
    const NYQComputePipelineDescriptor descriptor = kernel();
    probe.fail(NYQCompilerError::Timeout, "no");
    EXPECT_FALSE(create(descriptor));
    probe.clearRules();

    AnsweringArchive archive;
    archive.reply.type = NYQFunctionType::Kernel;
    archive.reply.binary = test::CompiledFunction(ComputeProgramKey(), "{name: \"kernel\"}").image();
    const Pipeline found = lookUp(descriptor, archive);
    ASSERT_TRUE(found);
    EXPECT_EQ(&implOf(create(descriptor)).variant(), &implOf(found).variant());
    EXPECT_EQ(&implOf(lookUp(descriptor, archive)).variant(), &implOf(found).variant());

    archive.reply.type = NYQFunctionType::Vertex;
    EXPECT_FALSE(lookUp(descriptor, archive));
    EXPECT_EQ(outcome(), "5 Internal error during archive lookup");
}

TEST_F(VariantCache, AnArchiveServesFreshFunctionsAndAMissIsNotCached) {
    const auto archive = makeRef<ZQVQ7TFamilyBinaryArchive>();
    EXPECT_FALSE(factory().addComputePipelineFunctions(kernel(), 0, archive));

    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.binaryArchives = {archive};
    EXPECT_TRUE(create(descriptor, Option::kFailOnBinaryArchiveMiss));
    EXPECT_EQ(probe.requests().back().source, CompilerRequestRecord::Source::BinaryArchive);
    EXPECT_TRUE(lookUp(kernel(), *archive));

    descriptor.maxTotalThreadsPerThreadgroup = 64;
    EXPECT_FALSE(create(descriptor, Option::kFailOnBinaryArchiveMiss));
    EXPECT_TRUE(create(descriptor));
}

}  // namespace
}  // namespace ZQV
