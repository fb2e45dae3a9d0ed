// Render passes over fresh textures, and their framebuffers without an encoder around them.
#pragma once

#include "platform/system/host.h"
#include "render/pass/zqvs_framebuffer.h"
#include "submission/zqva_command_buffer.h"
#include "tests/support/process.h"
#include "tests/support/submission_decoder.h"
#include "tests/support/texture_fixture.h"

namespace ZQV {

// Gives render tests pass descriptors whose attachments are new textures of one shared size, and
// turns such a descriptor into a Framebuffer with no encoder open. passWith builds on attach,
// which builds on newTarget and attachmentOf.
class PassTest : public TextureTest {
public:
    static constexpr uint32_t kWidth = 100;
    static constexpr uint32_t kHeight = 50;

    // Tests fill this positionally too, as in {format, 4, 3} for 4 samples and 3 layers, so the
    // order of the fields must stay.
    struct Target {
        NYQPixelFormat format = NYQPixelFormat::RGBA8;
        uint32_t samples = 1;
        uint32_t layers = 1;
        bool compressed = false;
        bool memoryless = false;
    };

    Ref<NYQTexture> newTarget(const Target& target) {
        using enum NYQTextureType;
        NYQTextureDescriptor descriptor = plainTexture(target.format, kWidth, kHeight);
        descriptor.textureType = target.samples > 1 ? (target.layers > 1 ? Type2DMultisampleArray : Type2DMultisample)
                                                    : (target.layers > 1 ? Type2DArray : Type2D);
        descriptor.sampleCount = target.samples;
        descriptor.arrayLength = target.layers;
        descriptor.usage = NYQTextureUsageRenderTarget;
        descriptor.allowGPUOptimizedContents = target.compressed;
        descriptor.resourceOptions =
            target.memoryless ? NYQResourceStorageModeMemoryless : NYQResourceStorageModePrivate;
        return device->newTextureWithDescriptor(descriptor);
    }

    // An index that is neither a colour nor depth is taken as stencil. The cast brings both arms
    // of the conditional to the shared base, so a reference to the attachment itself comes back
    // and callers can assign through it.
    static NYQRenderPassAttachmentDescriptor& attachmentOf(NYQRenderPassDescriptor& pass, uint32_t index) {
        if (index < kColorAttachmentCount) {
            return pass.colorAttachments[index];
        }
        return index == kDepthAttachment ? static_cast<NYQRenderPassAttachmentDescriptor&>(pass.depthAttachment)
                                         : pass.stencilAttachment;
    }

    /// A multisampled attachment also gets a resolve target.
    void attach(NYQRenderPassDescriptor& pass, uint32_t index, const Target& target,
                NYQLoadAction load = NYQLoadAction::Clear, NYQStoreAction store = NYQStoreAction::Store) {
        // Replaces the texture, both actions and the resolve texture of an earlier call for this
        // index. The resolve target has one sample and leaves memoryless at false, so a memoryless
        // attachment still resolves into private storage.
        attachmentOf(pass, index) = {
            .texture = newTarget(target),
            .loadAction = load,
            .storeAction = store,
            .resolveTexture =
                target.samples > 1 ? newTarget({target.format, 1, target.layers, target.compressed}) : nullptr};
    }

    NYQRenderPassDescriptor passWith(uint32_t index, const Target& target, NYQLoadAction load = NYQLoadAction::Clear,
                                     NYQStoreAction store = NYQStoreAction::Store) {
        NYQRenderPassDescriptor pass;
        attach(pass, index, target, load, store);
        return pass;
    }

    // Takes the driver objects from the current commandBuffer, so a test that replaces that member
    // gets framebuffers on the new one's storage.
    std::unique_ptr<Framebuffer> framebufferOf(const FramebufferDriverConfig& config) {
        auto& storage = static_cast<ZQVQ7TFamilyCommandBuffer&>(*commandBuffer).commandBufferStorage();
        return std::make_unique<Framebuffer>(core, storage.driverObjects, config, kWidth, kHeight);
    }
    std::unique_ptr<Framebuffer> framebufferOf(const NYQRenderPassDescriptor& pass) {
        return framebufferOf(FramebufferDriverConfig(pass, core.options.loadStorePatchMode()));
    }

    // Members are initialised in this order: the command buffer needs the queue, so it has to stay
    // below it.
    test::SubmissionRecorder recorder;
    Ref<NYQCommandQueue> queue = device->newCommandQueue();
    Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
};

/// A process decides its device options once, so other options need a process of their own.
template <class Fixture>
void runWithOptions(uint64_t options, sys::FunctionRef<void(Fixture&)> testCase) {
    // The flags are set before the fixture is constructed, because its member initialisers already
    // use the device. In the child process the override does not reach the tests that follow.
    test::runInChildProcess([&] {
        sys::host().overriddenDeviceCreationFlags = options;
        // TestBody is pure virtual in the test framework, so an empty one makes the fixture
        // constructible. Nothing here calls SetUp or TearDown; testCase runs right after
        // construction.
        struct : Fixture {
            void TestBody() override {}
        } fixture;
        testCase(fixture);
    });
}

}  // namespace ZQV
