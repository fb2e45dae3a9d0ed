// An application that makes valid calls at random, in both interface generations. Whatever it does may be interrupted
// by other things: releases, idle time, memory pressure, or another command buffer from its beginning to its commit.
#pragma once

#include "platform/system/clock.h"
#include "tests/stress/edges.h"
#include "tests/stress/stock.h"
#include "tests/stress/submission_check.h"

namespace nyxel::test {

enum class Generation { Classic, Newer };
/// The kinds of pass. In the newer generation, the compute encoder does the blits and the builds.
enum class Activity { Compute, Render, RenderInParts, Blit, SparseMapping, RayTracing, Last = RayTracing };

/// A build is dozens of launches, which would otherwise take most of the time.
inline constexpr uint32_t kStepsPerBuild = 10;

/// The command buffers of one commit: what they must turn into, and what the application holds until they have run.
struct Recording {
    /// Makes the object valid to encode, and returns it.
    template <class Object>
    Object* hold(const Ref<Object>& object) {
        if constexpr (std::is_base_of_v<NYQAllocation, Object>) {
            if (residency) {
                residency->addAllocation(object.get());
            }
        }
        // Retained objects need only last until the call that takes them has returned.
        (retainsReferences ? passing : kept).push_back(object);
        return object.get();
    }
    /// The same for a resource that the GPU is certain to touch.
    template <class Resource>
    Resource* use(const Ref<Resource>& resource, std::source_location where = std::source_location::current()) {
        expectListed(idOf(*resource), where);
        used.emplace_back(resource.get());
        return hold(resource);
    }
    void expectListed(uint32_t resourceID, std::source_location where = std::source_location::current());
    static uint32_t idOf(const NYQResource& resource);
    /// Takes over what another thread has encoded.
    void join(Recording&& part);

    bool retainsReferences = false;
    /// Where sampled encoders name their programs.
    static constexpr uint32_t kRingRecords = 4;
    std::array<std::array<uint32_t, 6>, kRingRecords> ring{};
    Ref<NYQResidencySet> residency;                     ///< In the newer generation.
    std::pair<Ref<NYQBuffer>, uint64_t> indirectSizes;  ///< With the end of what is taken.
    std::vector<Ref<NYQObject>> kept, passing;
    std::vector<WeakRef<const NYQObject>> used;  ///< Alive until the completed handlers have run.
    Expectations expected;
};

struct TexturePart;

class Walk {
public:
    /// With a clock, the walk lets time pass and posts memory pressure itself.
    Walk(NYQDevice& device, uint64_t seed, sys::ManualClock* clock = nullptr);
    /// Commits all that is encoded, and lets it complete.
    ~Walk();

    /// Takes over the other's classic queue, and those of its objects that several threads may use.
    void share(const Walk& other);
    /// Whether other threads use the device, so that no two runs are alike anyway.
    bool hasCompany() const { return hasCompany_; }
    /// Encodes parts of a pass at the same time. Each thread has a walk and a recording of its own.
    void onThreads(Recording& recording, unsigned count,
                   sys::FunctionRef<void(Walk& walk, Recording& recording, unsigned index)> encode);

    /// Does anything at all, until so many steps have been taken. A step is at least one call. Returns their number.
    uint64_t run(uint64_t stepCount);
    /// One command buffer with one pass, of `length` steps.
    void scene(Generation generation, Activity activity, uint32_t length);

    /// Repeats `step` for the length of one pass, with the interruptions between.
    void steps(Recording& recording, sys::FunctionRef<void()> step);
    void commitAll();
    /// Whether the next call shall have numbers at the edges of what it allows. Only one thread can expect reports.
    bool wantsEdges() { return clock_ && dice.oneIn(16); }
    bool wantsSampledEncoder() { return isWatched && dice.flip(); }
    uint32_t nextMark() { return nextMark_++; }

    NYQDevice& device;
    Dice dice;
    Stock stock{device, dice};
    bool playsBlits = false;  ///< And compares what they write.
    bool isWatched = false;   ///< By a tool that has mapped a buffer for samples, if only an empty one.

private:
    using Activities = std::span<const Activity>;

    void encodeAnything();
    void encodeClassic(Activities activities);
    void encodeNewer(Activities activities);
    void betweenClassicPasses(Recording& recording, NYQCommandBuffer& commandBuffer);
    void betweenNewerPasses(Recording& recording, NYQ4CommandBuffer& commandBuffer);
    uint32_t anyProtection();
    void interrupt();
    void replaceQueue();
    void commitOne();
    void accessTexture();
    void viewTexture(NYQTexture& texture, const TexturePart& part, const std::vector<uint8_t>& held);
    std::shared_ptr<Ref<NYQ4CommandAllocator>> idleAllocator();

    sys::ManualClock* const clock_;
    bool hasCompany_ = false;
    Ref<NYQCommandQueue> ownQueue_, otherQueue_;
    Ref<NYQ4CommandQueue> newerQueue_;
    /// Work waits for its next value, so that it completes long after its commit.
    const Ref<NYQSharedEvent> gate_;
    std::vector<std::shared_ptr<Ref<NYQ4CommandAllocator>>> allocators_;
    std::vector<Ref<NYQ4CommandBuffer>> spareCommandBuffers_;
    std::vector<std::function<void()>> commits_;

    uint64_t stepsTaken_ = 0;
    uint32_t nextMark_ = ExpectedWork::kFirstMark;
    uint32_t openCommandBuffers_ = 0;
    uint32_t sceneLength_ = 0;
};

/// What is bound to one stage, and the calls that change it. Like the driver's slots, it holds no object.
class Bindings {
public:
    /// The classic generation's calls.
    struct Setters {
        std::function<void(NYQBuffer*, uint64_t offset, uint32_t slot)> buffer;
        std::function<void(uint64_t offset, uint32_t slot)> offset;
        std::function<void(std::span<const std::byte>, uint32_t slot)> bytes;
        std::function<void(NYQTexture*, uint32_t slot)> texture;
        std::function<void(NYQSamplerState*, uint32_t slot)> sampler;
        std::function<void(NYQAccelerationStructure*, NYQVisibleFunctionTable*, NYQIntersectionFunctionTable*)> rays;
        std::function<void(NYQResource*)> use;
    };

    Bindings(Walk& walk, Recording& recording, Setters setters)
        : walk_(walk), recording_(recording), set_(std::move(setters)) {}
    Bindings(Walk& walk, Recording& recording, NYQ4ArgumentTable& table);

    /// Binds something else to a slot, or empties it.
    void change();
    void bindTexture(uint32_t slot, const Ref<NYQTexture>& texture);
    /// Fills the slots that the stage reads and that are empty. Returns its buffers, and adds to `resourceIDs`.
    std::vector<ExpectedBuffer> complete(const Stage& stage, std::set<uint32_t>& resourceIDs);
    /// What a kernel then does to the resources.
    ComputeWork workOf(const Function& kernel) const;

private:
    struct BoundBuffer {
        ExpectedBuffer expected;
        uint64_t base = 0;
        uint32_t resourceID = 0;
        std::vector<uint32_t> memberIDs{};  ///< Of the resources that an argument buffer names.
    };

    void bindBuffer(uint32_t slot);
    void bindArguments(uint32_t slot);
    void bindSampler(uint32_t slot);

    Walk& walk_;
    Recording& recording_;
    Setters set_;
    std::map<uint32_t, BoundBuffer> buffers_;
    struct BoundTexture {
        uint32_t resourceID = 0;
        bool isCompressed = false;
    };

    std::map<uint32_t, BoundTexture> textures_;
    std::set<uint32_t> samplers_;
};

/// One call outside a pass.
void callAtTheEdges(Walk& walk);

NYQPassSampleBufferAttachments anySamples(Walk& walk, Recording& recording);
/// One call that orders an encoder's work, of which `stages` are the encoder's own.
void orderStages(Walk& walk, Recording& recording, NYQ4CommandEncoder& encoder, NYQStages stages);
/// The same for the classic encoders that have no stages.
void orderPass(Walk& walk, Recording& recording, auto&& encoder) {
    walk.dice.choose([&] { encoder.updateFence(recording.hold(walk.stock.fence())); },
                     [&] { encoder.waitForFence(recording.hold(walk.stock.fence())); },
                     [&] { encoder.barrierAfterQueueStages(NYQStageAll, NYQStageDispatch | NYQStageBlit); });
}
/// Brings memory that nothing else names. `encoder` points to a classic one.
void useResidencySet(Walk& walk, Recording& recording, const auto& encoder,
                     std::source_location where = std::source_location::current()) {
    const auto set = madeOrExplained([&](auto error) { return walk.device.newResidencySetWithDescriptor({}, error); });
    set->addAllocation(recording.use(made([&] { return walk.device.newBufferWithLength(1 << 16); }), where));
    made([&] { return set->commit(); });
    encoder->useResidencySet(recording.hold(set));
}

// Whole passes.
void computePass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer);
/// Mostly of one activity, with some of the two others that the encoder has.
void computePass(Walk& walk, Recording& recording, NYQ4CommandBuffer& commandBuffer, Activity activity);
void renderPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer);
void parallelRenderPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer);
/// A pass in `partCount` parts. Each but the first is encoded into what `nextCommandBuffer` gives.
void renderPass(Walk& walk, Recording& recording, NYQ4CommandBuffer& commandBuffer, uint32_t partCount,
                sys::FunctionRef<NYQ4CommandBuffer&()> nextCommandBuffer);
/// A pass whose parts are encoded at the same time, each into one of the open command buffers.
void renderPass(Walk& walk, Recording& recording, std::span<const Ref<NYQ4CommandBuffer>> commandBuffers);
void blitPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer);
void mappingPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer);
void builderPass(Walk& walk, Recording& recording, NYQCommandBuffer& commandBuffer);

// Single steps of the newer generation.
void blitStep(Walk& walk, Recording& recording, NYQ4ComputeCommandEncoder& encoder);
void builderStep(Walk& walk, Recording& recording, NYQ4ComputeCommandEncoder& encoder);
void mappingStep(Walk& walk, Recording& recording, NYQ4CommandQueue& queue);

/// A part of one level, in whole blocks, with the layout that it has in a buffer.
struct TexturePart {
    TexturePart(Dice& dice, const NYQTexture& texture);

    uint64_t level, slice;
    NYQRegion region;
    uint64_t bytesPerRow, bytesPerImage, bytes;
};

}  // namespace nyxel::test
