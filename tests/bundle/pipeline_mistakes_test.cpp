// What an application gets wrong when it makes a pipeline: a function's name, or the formats of the targets.
#include "platform/system/recorder.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <nyxel/nyxel.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using enum NYQPixelFormat;
using testing::ElementsAre;
using testing::IsEmpty;

// Provokes mistakes in pipelines and in the passes they are bound to, and compares the exact texts
// that come back. The fixture makes a device and a small library, builds passes from pixel
// formats, and records what is reported while a pass draws. Mistakes in a descriptor surface as an
// error when the pipeline is made; a mismatch with the pass surfaces only when an encoder binds
// the pipeline. A Recorder must therefore exist before the call whose reports it is to collect.
class PipelineMistakes : public testing::Test {
protected:
    Ref<NYQTexture> newTarget(NYQPixelFormat format) const {
        // Invalid stands for an absent attachment: the texture stays null, so passWith(RGBA8,
        // Invalid) gives a pass without depth.
        return format == Invalid
                   ? nullptr
                   : device->newTextureWithDescriptor(
                         {.pixelFormat = format, .width = 64, .height = 64, .usage = NYQTextureUsageRenderTarget});
    }
    NYQRenderPassDescriptor passWith(NYQPixelFormat color, NYQPixelFormat depth) const {
        NYQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = newTarget(color);
        pass.depthAttachment.texture = newTarget(depth);
        return pass;
    }
    /// What is reported when a pass binds the pipeline and draws with it three times.
    std::vector<std::string> reportsOf(const Ref<NYQRenderPipelineState>& pipeline,
                                       const NYQRenderPassDescriptor& pass) {
        const sys::Recorder log;
        const auto commandBuffer = device->newCommandQueue()->commandBuffer();
        const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(pass);
        // With the three in the loop this makes four bindings of one pipeline. The tests expect a
        // mismatch to appear once in the result, so binding again what is already bound must not
        // repeat it.
        encoder->setRenderPipelineState(pipeline.get());
        for (int draw = 0; draw < 3; ++draw) {
            encoder->setRenderPipelineState(pipeline.get());
            encoder->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        }
        encoder->endEncoding();
        commandBuffer->commit();
        // The failures are read only after the work has completed, so that reports made during
        // execution count too.
        commandBuffer->waitUntilCompleted();
        return log.failures();
    }

    // Members are initialised in the order of their declaration, so the device has to stand before
    // the library that is made from it.
    Ref<NYQDevice> device = newTestDevice();
    /// What a specialised pipeline writes is up to the `fragment_link` of its function.
    Ref<NYQLibrary> library = device->newLibraryWithSource(
        R"({functions: [{name: "place", type: Vertex}, {name: "filter", type: Kernel},
            {name: "shade", type: Fragment, fragment_link: {fb_write_target_mask: 1}},
            {name: "discard", type: Fragment, fragment_link: {fb_write_target_mask: 1}, fragment: {pass_kind: 1}},
            {name: "count", type: Fragment, written_buffers: [0]}]})",
        nullptr);
};

// The expected part is a whole phrase, as it may be "no format", while the actual part is a bare
// name. For example, "color attachment 0", "no format" and "RGBA8" give "The render pipeline has
// no format for the pass's color attachment 0, which has pixel format RGBA8".
std::string misfit(const char* attachment, const char* expected, const char* actual) {
    return std::string("The render pipeline has ") + expected + " for the pass's " + attachment +
           ", which has pixel format " + actual;
}

TEST_F(PipelineMistakes, AMissingFunctionIsNamed) {
    const sys::Recorder log;
    EXPECT_FALSE(library->newFunctionWithName("shadow"));
    EXPECT_THAT(log.failures(), ElementsAre("The library has no function shadow"));

    const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
    NYQ4RenderPipelineDescriptor descriptor;
    descriptor.vertexFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "place");
    // The vertex function alone makes a valid pipeline, so the failures below come from the
    // fragment function that is added.
    EXPECT_TRUE(compiler->newRenderPipelineStateWithDescriptor(descriptor, {}, nullptr));
    const std::pair<Ref<NYQLibrary>, std::string> mistakes[] = {
        {library, "There is no function shadow"}, {nullptr, "There is no function shadow, as its library is null"}};
    for (const auto& [from, text] : mistakes) {
        // A fresh error for each round keeps the text of the first mistake from passing for that
        // of the second.
        Ref<NYQError> error;
        descriptor.fragmentFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(from, "shadow");
        EXPECT_FALSE(compiler->newRenderPipelineStateWithDescriptor(descriptor, {}, &error));
        EXPECT_EQ(error->localizedDescription(), text);
    }
}

TEST_F(PipelineMistakes, AnErrorThatNobodyTakesGoesToStandardError) {
    Ref<NYQError> error;
    NYQComputePipelineDescriptor missed;
    missed.computeFunction = library->newFunctionWithName("filter");
    // The only archive is null, so the lookup must miss.
    missed.binaryArchives = {nullptr};
    const auto fail = [&](Ref<NYQError>* errorOut) {
        const sys::Recorder log;
        device->newLibraryWithFile("/none", errorOut);
        device->newComputePipelineStateWithDescriptor({}, errorOut);
        // This third request adds no message even when errorOut is null: the list expected below
        // has entries for the unreadable file and the absent function, but none for the archive
        // miss.
        device->newComputePipelineStateWithDescriptor(missed, NYQPipelineOption::kFailOnBinaryArchiveMiss, nullptr,
                                                      errorOut);
        return log.messages(sys::LogLevel::Default);
    };
    EXPECT_THAT(fail(nullptr),
                ElementsAre("Nyxel error: Cannot read /none\n", "Nyxel error: computeFunction must not be nil\n"));
    EXPECT_THAT(fail(&error), IsEmpty());
}

TEST_F(PipelineMistakes, SampleCountsMustSuitTheDeviceAndThePass) {
    // The descriptor is taken by value, so the counts tried here don't leak into the caller's
    // copy. An empty string means that the pipeline was made, and the error is read only if it
    // wasn't.
    const auto errorOf = [&](auto descriptor, uint32_t raster, uint32_t color = 0) -> std::string {
        descriptor.rasterSampleCount = raster;
        descriptor.colorSampleCount = color;
        Ref<NYQError> error;
        return device->newRenderPipelineStateWithDescriptor(descriptor, &error) ? "" : error->localizedDescription();
    };
    NYQRenderPipelineDescriptor drawing;
    drawing.vertexFunction = library->newFunctionWithName("place");
    EXPECT_EQ(errorOf(drawing, 4), "");
    EXPECT_EQ(errorOf(drawing, 8), "the device does not support 8 samples");
    // The raster count of 4 is accepted above, so the color count of 3 must be checked on its own.
    EXPECT_EQ(errorOf(drawing, 4, 3), "the device does not support 3 samples");

    drawing.colorAttachments[0].pixelFormat = RGBA8;
    drawing.rasterSampleCount = 4;
    // The device supports 4 samples and the color format fits, so making the pipeline succeeds.
    // Only binding it to a pass whose target has one sample shows the mistake.
    EXPECT_THAT(reportsOf(device->newRenderPipelineStateWithDescriptor(drawing, nullptr), passWith(RGBA8, Invalid)),
                ElementsAre("The render pipeline has 4 samples for a pass with 1"));
}

TEST_F(PipelineMistakes, FormatsThatDoNotFitThePassAreReportedOnceForEachBinding) {
    struct Case {
        NYQPixelFormat color, depth;
        std::vector<std::string> reports;
        bool hasFragmentFunction = true;
    };
    // Each pipeline meets the same pass, RGBA8 with D32. A color format of Invalid is reported if
    // there is a fragment function but not without one, and an unspecialised format is left
    // unreported. The depth format is compared as well: Invalid against D32 gives one report.
    const Case cases[] = {
        {RGBA8, D32, {}},
        {RGBA16F, D32, {misfit("color attachment 0", "pixel format RGBA16F", "RGBA8")}},
        {Invalid, D32, {misfit("color attachment 0", "no format", "RGBA8")}},
        {Invalid, D32, {}, false},
        {RGBA8, Invalid, {misfit("depth attachment", "no format", "D32")}},
        {NYQPixelFormatUnspecialized, D32, {}},
    };
    for (const Case& c : cases) {
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction = library->newFunctionWithName("place");
        descriptor.fragmentFunction = c.hasFragmentFunction ? library->newFunctionWithName("shade") : nullptr;
        descriptor.colorAttachments[0].pixelFormat = c.color;
        descriptor.depthAttachmentPixelFormat = c.depth;
        const auto pipeline = device->newRenderPipelineStateWithDescriptor(descriptor, nullptr);
        EXPECT_EQ(reportsOf(pipeline, passWith(RGBA8, D32)), c.reports);
    }
}

/// A switch for work on the compiler makes each draw look for its targets, as if their order were open.
TEST_F(PipelineMistakes, ATargetThatIsBoundLateIsInItsPlace) {
    // Deriving from the fixture gives this object a device and a library of its own, made when it
    // is constructed. The enclosing test's device already exists by then and can't be made under
    // the changed environment.
    struct OnNewDevice : PipelineMistakes {
        void TestBody() override {
            NYQ4RenderPipelineDescriptor descriptor;
            descriptor.vertexFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "place");
            descriptor.fragmentFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "shade");
            // Only attachment 0 is left open in the general pipeline. The specialised one fills it
            // in later, after attachment 1 already had its format, which is the late binding that
            // the test is about.
            descriptor.colorAttachments[0].pixelFormat = NYQPixelFormatUnspecialized;
            descriptor.colorAttachments[1].pixelFormat = RGBA8;
            const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
            const auto general = compiler->newRenderPipelineStateWithDescriptor(descriptor, {}, nullptr);
            descriptor.colorAttachments[0].pixelFormat = RGBA8;
            const auto pipeline =
                compiler->newRenderPipelineStateBySpecializationWithDescriptor(descriptor, *general, nullptr);
            NYQRenderPassDescriptor pass = passWith(RGBA8, Invalid);
            // Both places refer to the same texture, so both have the RGBA8 format that the
            // pipeline declares.
            pass.colorAttachments[1] = pass.colorAttachments[0];
            EXPECT_THAT(reportsOf(pipeline, pass), IsEmpty());
        }
    };
    test::runInChildProcess([] {
        // The variable must be set before OnNewDevice is constructed, since its member
        // initialisers make the device. The child process keeps the setting away from the other
        // tests.
        const test::ScopedEnvironment variable("ZQK_RTV", "translator");
        OnNewDevice().TestBody();
    });
}

TEST_F(PipelineMistakes, AColorAttachmentThatWouldLandInAnothersPlaceIsReported) {
    const auto lacking = [](const char* format, int attachment) {
        return sys::format("The render pipeline has pixel format %s for color attachment %d, which the pass lacks",
                           format, attachment);
    };
    // A gap is fine if pipeline and pass share it, as in the first case. In the second, R8 at
    // attachment 1 has no counterpart and is reported as lacking. In the third, the gap at
    // attachment 0 faces an RGBA8 target. In the last, the pass has no color attachments at all,
    // and nothing is reported.
    const struct {
        std::vector<NYQPixelFormat> drawn, present;
        std::vector<std::string> reports;
    } cases[] = {
        {{RGBA8, Invalid, R8}, {RGBA8, Invalid, R8}, {}},
        {{RGBA8, R8}, {RGBA8}, {lacking("R8", 1)}},
        {{Invalid, R8}, {RGBA8, R8}, {misfit("color attachment 0", "no format", "RGBA8")}},
        {{RGBA8, R8}, {}, {}},
    };
    // The descriptor is a copy, so one base serves all cases without keeping formats from the case
    // before.
    const auto withFormats = [](auto descriptor, const std::vector<NYQPixelFormat>& formats) {
        for (size_t i = 0; i < formats.size(); ++i) {
            descriptor.colorAttachments[i].pixelFormat = formats[i];
        }
        return descriptor;
    };
    NYQRenderPipelineDescriptor drawing;
    drawing.vertexFunction = library->newFunctionWithName("place");
    const auto withoutFragments = device->newRenderPipelineStateWithDescriptor(withFormats(drawing, {R8}), nullptr);
    drawing.fragmentFunction = library->newFunctionWithName("shade");
    NYQTileRenderPipelineDescriptor tile;
    tile.tileFunction = library->newFunctionWithName("filter");
    const auto tileWithoutFormats = device->newRenderPipelineStateWithTileDescriptor(tile, nullptr);
    NYQ4RenderPipelineDescriptor closed;
    closed.vertexFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "place");
    closed.fragmentFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "shade");
    const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
    // All attachments are left open, so this one general pipeline can be specialised to the
    // formats of each case.
    const auto general = compiler->newRenderPipelineStateWithDescriptor(
        withFormats(closed, std::vector(closed.colorAttachments.size(), NYQPixelFormatUnspecialized)), {}, nullptr);

    for (const auto& [drawn, present, reports] : cases) {
        SCOPED_TRACE(testing::PrintToString(reports));
        // A case may have no textures to take a size or sample count from, so the pass states them
        // itself.
        NYQRenderPassDescriptor pass{.renderTargetWidth = 64, .renderTargetHeight = 64, .defaultRasterSampleCount = 1};
        for (size_t i = 0; i < present.size(); ++i) {
            pass.colorAttachments[i].texture = newTarget(present[i]);
        }
        const Ref<NYQRenderPipelineState> pipelines[] = {
            device->newRenderPipelineStateWithDescriptor(withFormats(drawing, drawn), nullptr),
            device->newRenderPipelineStateWithTileDescriptor(withFormats(tile, drawn), nullptr),
            compiler->newRenderPipelineStateBySpecializationWithDescriptor(withFormats(closed, drawn), *general,
                                                                           nullptr)};
        const auto bindAll = [&](const auto& encoder) {
            for (const auto& pipeline : pipelines) {
                // A new Recorder for each binding shows that each of the three pipelines gives the
                // full list of reports by itself, rather than one of them speaking for the rest.
                const sys::Recorder log;
                encoder->setRenderPipelineState(pipeline.get());
                EXPECT_EQ(log.failures(), reports);
            }
            // These suit every pass.
            encoder->setRenderPipelineState(withoutFragments.get());
            encoder->setRenderPipelineState(tileWithoutFormats.get());
            encoder->endEncoding();
        };
        bindAll(device->newCommandQueue()->commandBuffer()->renderCommandEncoderWithDescriptor(pass));
        const auto newer = device->newCommandBuffer();
        newer->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        // The same bindings run again through the newer kind of command buffer, which has to begin
        // with an allocator before it can encode. The reports must be equal in both.
        bindAll(newer->renderCommandEncoderWithDescriptor(pass));
        newer->endCommandBuffer();
    }
}

/// The rasteriser drops fragments behind opaque ones, even if these don't draw to all attachments of the pass.
TEST_F(PipelineMistakes, AnAttachmentThatThePipelineLacksIsReportedIfItWouldLoseWhatItHolds) {
    using enum NYQBlendingState;
    // The pass holds attachment 1, for which none of these pipelines has a format. A report is due
    // only in the first two cases, where color is written without blending. With blending enabled,
    // or with no color format, the pipeline must pass unreported, whichever fragment function it
    // has.
    const struct {
        const char* function;
        NYQPixelFormat drawn;
        NYQBlendingState blending;
        bool isReported;
    } cases[] = {{"shade", RGBA8, Disabled, true},
                 {"discard", RGBA8, Disabled, true},
                 {"shade", RGBA8, Enabled, false},
                 {"discard", Invalid, Disabled, false},
                 {"count", Invalid, Disabled, false}};
    NYQRenderPassDescriptor pass = passWith(RGBA8, Invalid);
    pass.colorAttachments[1].texture = newTarget(R8);
    const auto encoder = device->newCommandQueue()->commandBuffer()->renderCommandEncoderWithDescriptor(pass);
    const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
    for (const auto& [function, drawn, blending, isReported] : cases) {
        NYQ4RenderPipelineDescriptor descriptor;
        descriptor.vertexFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "place");
        descriptor.fragmentFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, function);
        auto& color = descriptor.colorAttachments[0];
        // The format and the blending state are both left open, as both differ between the cases.
        // The reference changes the descriptor itself, so the assignment after the general
        // pipeline is made sets the final values.
        color = {.pixelFormat = NYQPixelFormatUnspecialized, .blendingState = Unspecialized};
        const auto general = compiler->newRenderPipelineStateWithDescriptor(descriptor, {}, nullptr);
        color = {.pixelFormat = drawn, .blendingState = blending};
        // A pipeline compiled in full and one specialised from the general pipeline must be judged
        // alike.
        for (const auto& pipeline :
             {compiler->newRenderPipelineStateWithDescriptor(descriptor, {}, nullptr),
              compiler->newRenderPipelineStateBySpecializationWithDescriptor(descriptor, *general, nullptr)}) {
            const sys::Recorder log;
            encoder->setRenderPipelineState(pipeline.get());
            EXPECT_EQ(!log.failures().empty(), isReported) << function << ' ' << int(drawn) << ' ' << int(blending);
        }
    }
    NYQTileRenderPipelineDescriptor tile;
    tile.tileFunction = library->newFunctionWithName("filter");
    tile.colorAttachments[0].pixelFormat = RGBA8;
    // The tile pipeline has a format for attachment 0 alone, and is bound to the same pass with
    // two. It shares the encoder with the cases above, which therefore stays open until here.
    encoder->setRenderPipelineState(device->newRenderPipelineStateWithTileDescriptor(tile, nullptr).get());
    encoder->endEncoding();
}

TEST_F(PipelineMistakes, ANewerPipelineTakesItsDepthFormatFromThePass) {
    const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
    NYQ4RenderPipelineDescriptor descriptor;
    descriptor.vertexFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "place");
    descriptor.fragmentFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "shade");
    descriptor.colorAttachments[0].pixelFormat = RGBA8;
    const auto pipeline = compiler->newRenderPipelineStateWithDescriptor(descriptor, {}, nullptr);
    // The newer descriptor is given no depth format here, so the same pipeline must suit a pass
    // with D32 and one without depth.
    EXPECT_THAT(reportsOf(pipeline, passWith(RGBA8, D32)), IsEmpty());
    EXPECT_THAT(reportsOf(pipeline, passWith(RGBA8, Invalid)), IsEmpty());
    // Color formats are still compared: the pipeline's RGBA8 is named as expected and the pass's
    // RGBA16F as actual.
    EXPECT_THAT(reportsOf(pipeline, passWith(RGBA16F, D32)),
                ElementsAre(misfit("color attachment 0", "pixel format RGBA8", "RGBA16F")));

    NYQ4RenderPipelineDescriptor open = descriptor;
    open.colorAttachments[0].pixelFormat = NYQPixelFormatUnspecialized;
    // The general pipeline has 4 samples, but the descriptor used to specialise it doesn't ask for
    // them. No report for a pass with one sample means that the 4 wasn't carried over, and that
    // the depth format still follows the pass.
    open.rasterSampleCount = 4;
    const auto general = compiler->newRenderPipelineStateWithDescriptor(open, {}, nullptr);
    EXPECT_THAT(reportsOf(compiler->newRenderPipelineStateBySpecializationWithDescriptor(descriptor, *general, nullptr),
                          passWith(RGBA8, D32)),
                IsEmpty());
}

}  // namespace
}  // namespace ZQV
