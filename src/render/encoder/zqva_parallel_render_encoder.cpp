/*
 * Lets several threads encode parts of one render pass and joins the parts when it ends. Each
 * sub-encoder has its own command buffer, but all share one framebuffer. Two lists, of encoders
 * and of command buffers, describe the parts, and the same index must mean the same part in both,
 * so they are changed on a serial queue. At the end, open sub-encoders are closed, parts without a
 * context are removed, store actions are applied, and the joined commands go to the parent before
 * anything is freed.
 */
#include "render/encoder/zqva_parallel_render_encoder.h"

#include "render/context/zqvs_sub_encoder_chain.h"
#include "render/encoder/zqva_sampled_render_encoder.h"
#include "support/zqvs_diagnostics.h"

#include <ranges>

namespace ZQV {
namespace {

/// Sets `label` for all commands in `storage` that have none.
void labelSegments(TravikNyxelCommandBufferStorage& storage, std::string_view label) {
    for (const TravikSegmentInfo& segment : storage.segments()) {
        // A reference to the array, not a pointer, so that `sizeof field` below is 128.
        char(&field)[128] =
            reinterpret_cast<SegmentHead*>(storage.kernelCommands.start + segment.offset)->command.label;
        if (field[0] == '\0') {
            // The last byte is never written, so a label of 200 characters is cut to its first
            // 127.
            label.copy(field, sizeof field - 1);
        }
    }
}

}  // namespace

bool ZQVQ7TFamilyThreadedRenderPass::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                           const NYQRenderPassDescriptor& descriptor) {
    constexpr size_t kUsualSubEncoderCount = 16;
    if (!TravikNyxelParallelRenderCommandEncoder::initWithCommandBuffer(commandBuffer, descriptor)) {
        return false;
    }
    // Sub-encoders may be requested from several threads at once. The serial queue creates them
    // one at a time, which fixes their order in the pass.
    dispatchQueue = sys::WorkQueue::serial("org.nyxel.ParallelRenderCommandEncoder");
    _subRenderCommandEncoderObjects.reserve(kUsualSubEncoderCount);
    // No place for store actions is passed, so those of the descriptor stay in the framebuffer's
    // configuration.
    framebuffer_ = newFramebuffer(commandBuffer.core().blocks.framebuffers, commandBuffer, descriptor, /*patchMode=*/0);
    const bool isReady = dispatchQueue && framebuffer_;
    if (!isReady) {
        // The base class has already started the encoder in the command buffer, which a failure
        // here must undo.
        leaveCommandBuffer();
    }
    return isReady;
}

// Returns null if the pass has ended or a part cannot be made.
template <class Encoder, class... Arguments>
Ref<NYQRenderCommandEncoder> ZQVQ7TFamilyThreadedRenderPass::newSubEncoder(const Arguments&... arguments) {
    if (!isEncoding("A sub-encoder")) {
        return nullptr;
    }
    return dispatchQueue->sync([&]() -> Ref<NYQRenderCommandEncoder> {
        // This also appends the new buffer to `subCommandBuffers_`, on which the index and the
        // removal below rely.
        auto* subCommandBuffer = static_cast<ZQVQ7TFamilyCommandBuffer*>(_renderCommandEncoderCommon());
        if (!subCommandBuffer) {
            return nullptr;
        }
        subCommandBuffer->takeResourceGroupsOf(*static_cast<ZQVQ7TFamilyCommandBuffer*>(commandBuffer()));
        if constexpr (std::same_as<Encoder, ZQVQ7TFamilySampledRenderContext>) {
            subCommandBuffer->checkCanBeginSampledEncoder("Render");
        }
        const auto encoder = makeRef<Encoder>();
        const size_t index = subCommandBuffers_.size() - 1;
        // The first sub-encoder writes data about the framebuffer's layers that the others use, so it begins at once.
        const bool placesData = index == 0 && (framebuffer_->rateMap || framebuffer_->layerCount > 1);
        // With a plain framebuffer of two layers, sub-encoder 0 begins at once and sub-encoder 1
        // later. A sampled one always begins at once, as only that path takes its arguments. A
        // part that begins later may never get a context, which settleFailedSubEncoders() handles.
        const bool beginsLater = std::same_as<Encoder, ZQVQ7TFamilyRenderContext> && !placesData;
        if (!(beginsLater ? encoder->initWithoutBeginning(*subCommandBuffer, descriptor_, index, framebuffer_.get())
                          : encoder->initWithCommandBuffer(*subCommandBuffer, descriptor_, index, framebuffer_.get(),
                                                           arguments...))) {
            // The encoder is not in its list yet, so removing the buffer makes the two lists
            // equally long again.
            subCommandBuffers_.pop_back();
            return nullptr;
        }
        traceSubEncoder(*encoder);
        _subRenderCommandEncoderObjects.push_back(encoder);
        encoder->holdDeviceThrough(*commandBuffer()->commandQueue());
        return encoder;
    });
}

Ref<NYQRenderCommandEncoder> ZQVQ7TFamilyThreadedRenderPass::renderCommandEncoder() {
    return newSubEncoder<ZQVQ7TFamilyRenderContext>();
}

Ref<NYQRenderCommandEncoder> ZQVQ7TFamilyThreadedRenderPass::sampledRenderCommandEncoderWithProgramInfoBuffer(
    void* programInfoBuffer, uint64_t capacity) {
    return newSubEncoder<ZQVQ7TFamilySampledRenderContext>(
        ProgramInfoRing{programInfoBuffer, narrow<uint32_t>(capacity)});
}

void ZQVQ7TFamilyThreadedRenderPass::endEncoding() {
    // Null after a failed start or an earlier call, in which case only the base class's part runs.
    if (framebuffer_) {
        if (subCommandBuffers_.empty()) {
            // The attachments must be loaded and stored even without sub-encoders.
            if (const Ref<NYQRenderCommandEncoder> encoder = renderCommandEncoder()) {
                encoder->endEncoding();
            }
        }
        // Must come before commit(), which reads the contexts of all sub-encoders.
        endForgottenSubEncoders();
        framebuffer_->device.telemetry.merge(usage_);
        // Runs on the queue because it may erase from both lists. The call waits, so destroyImpl()
        // cannot free contexts that are still being joined.
        dispatchQueue->sync([this] { commit(); });
        destroyImpl();
    }
    TravikNyxelParallelRenderCommandEncoder::endEncoding();
}

void ZQVQ7TFamilyThreadedRenderPass::endForgottenSubEncoders() {
    for (const auto& encoder : _subRenderCommandEncoderObjects) {
        if (encoder->isOpen()) {
            sys::reportFailure("A parallel encoder ends while a sub-encoder is encoding");
            encoder->endEncoding();
        }
    }
}

/// Removes sub-encoders that were never used or had no memory. Returns false if the pass cannot run.
bool ZQVQ7TFamilyThreadedRenderPass::settleFailedSubEncoders() {
    auto& encoders = _subRenderCommandEncoderObjects;
    if (encoders.empty()) {
        return false;  // There was no memory for any sub-encoder.
    }
    // The first sub-encoder must begin even if it was never used, since it loads and clears the attachments.
    if (!encoders[0]->getImpl() &&
        encoders[0]->initWithCommandBuffer(static_cast<ZQVQ7TFamilyCommandBuffer&>(*subCommandBuffers_[0]), descriptor_,
                                           0, framebuffer_.get())) {
        encoders[0]->endEncoding();
    }
    // A sub-encoder's context must survive its endEncoding(), since this check and commit() still
    // read it.
    if (!encoders[0]->getImpl()) {
        ZQV_ERROR("There is no memory for a parallel render pass, which will not run");
        return false;
    }
    // Goes backwards so that an erasure does not move parts still to be visited, and stops before
    // part 0, which must exist. With four parts of which 1 and 3 have no context, it erases 3,
    // then 1, and the old part 2 becomes part 1.
    for (auto index = static_cast<ptrdiff_t>(encoders.size()); --index > 0;) {
        if (!encoders[static_cast<size_t>(index)]->getImpl()) {
            encoders.erase(encoders.begin() + index);
            subCommandBuffers_.erase(subCommandBuffers_.begin() + index);
        }
    }
    return true;
}

void ZQVQ7TFamilyThreadedRenderPass::commit() {
    if (!settleFailedSubEncoders()) {
        return;
    }
    auto& parent = *static_cast<ZQVQ7TFamilyCommandBuffer*>(commandBuffer());
    // Handles a run of `count` parts whose commands are in the buffer of part `head`. For head 0
    // and count 3, only buffer 0 is copied, but the encoders of buffers 0 to 2 are reported. The
    // label is set before the copy so that the copy has it.
    const auto append = [&](size_t head, size_t count) {
        labelSegments(subCommandBuffers_[head]->commandBufferStorage(), label());
        parent.appendCommandsOf(*subCommandBuffers_[head]);
        parent.reportEncodersOf(std::span(subCommandBuffers_).subspan(head, count),
                                _subRenderCommandEncoderObjects[head]->getDriverUniqueID(), getDriverUniqueID());
    };
    // Plain pointers in the order of the parts. None is null after settleFailedSubEncoders(), and
    // they stay valid until destroyImpl().
    std::vector<RenderContext*> subRenderCommandEncoders(_subRenderCommandEncoderObjects.size());
    std::ranges::transform(_subRenderCommandEncoderObjects, subRenderCommandEncoders.begin(),
                           [](const auto& encoder) { return encoder->getImpl(); });
    // Store actions set on the parallel encoder overrule those of its sub-encoders.
    for (const PassDecision& decision : std::exchange(decisions_, {})) {
        // The last part exists, since settleFailedSubEncoders() always leaves part 0.
        subRenderCommandEncoders.back()->decide(decision);
    }
    JoinedPass pass;
    SubEncoderChainingContext::join(subRenderCommandEncoders, pass, /*endsPass=*/true, append);
}

// Called by endEncoding() and again by the destructor, which then finds empty lists. The
// framebuffer goes last because the contexts use it.
void ZQVQ7TFamilyThreadedRenderPass::destroyImpl() {
    // The application may keep a sub-encoder, but its context cannot outlive the framebuffer. The contexts' memory is
    // returned in reverse order, so that in the next parallel pass each thread gets the memory that it has used before.
    for (const auto& encoder : std::views::reverse(_subRenderCommandEncoderObjects)) {
        encoder->destroyImpl();
    }
    _subRenderCommandEncoderObjects.clear();
    subCommandBuffers_.clear();
    framebuffer_.reset();
}

void ZQVQ7TFamilyThreadedRenderPass::setStoreAction(uint32_t attachment, NYQStoreAction action) {
    // Only recorded here, because the last sub-encoder, which receives the decision, is not known
    // before commit().
    decisions_.push_back({attachment, action});
    usage_.set(usageOfStoreAction(attachment, action));
}

void ZQVQ7TFamilyThreadedRenderPass::setColorStoreAction(NYQStoreAction action, uint64_t index) {
    if (isEncoding() && checkIndex(index, kColorAttachmentCount, "color attachments")) {
        setStoreAction(narrow<uint32_t>(index), action);
    }
}

void ZQVQ7TFamilyThreadedRenderPass::setDepthStoreAction(NYQStoreAction action) {
    // Depth and stencil share the list with the color attachments and are told apart by their
    // attachment numbers.
    whileEncoding([&] { setStoreAction(kDepthAttachment, action); });
}

void ZQVQ7TFamilyThreadedRenderPass::setStencilStoreAction(NYQStoreAction action) {
    whileEncoding([&] { setStoreAction(kStencilAttachment, action); });
}

}  // namespace ZQV
