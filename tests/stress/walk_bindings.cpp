/*
 * Binds random stock resources to a stage's slots and keeps a matching record of addresses and
 * IDs, from which the test predicts what a launch will read and write. change() alters or empties
 * one slot at a time. complete() then fills the empty slots that a stage reads and returns what it
 * should find there, and workOf() reads the same record, so it must come after complete() for the
 * same kernel. The calls go through set_, which hides whether a classic encoder or an argument
 * table receives them. The record owns nothing: the recording keeps the objects alive.
 */
#include "submission/zqvs_resource_usage.h"
#include "tests/stress/walk.h"

#include <gtest/gtest.h>

namespace nyxel::test {

// The setters capture the table by reference, so it must outlive these bindings. `offset` and
// `bytes` stay empty here, and bindBuffer() tests for that before it picks either.
Bindings::Bindings(Walk& walk, Recording& recording, NYQ4ArgumentTable& table) : walk_(walk), recording_(recording) {
    set_.buffer = [&table](NYQBuffer* buffer, uint64_t offset, uint32_t slot) {
        table.setAddress(buffer ? buffer->gpuAddress() + offset : 0, slot);
    };
    set_.texture = [&table](NYQTexture* texture, uint32_t slot) {
        table.setTexture(texture ? texture->gpuResourceID() : 0, slot);
    };
    set_.sampler = [&table](NYQSamplerState* sampler, uint32_t slot) {
        table.setSamplerState(sampler ? sampler->gpuResourceID() : 0, slot);
    };
    // Unlike the other setters, this one takes no null: all three pointers are dereferenced.
    set_.rays = [&table](auto* structure, auto* visible, auto* intersection) {
        table.setResource(structure->gpuResourceID(), Function::kStructureSlot);
        table.setResource(visible->gpuResourceID(), Function::kVisibleTableSlot);
        table.setResource(intersection->gpuResourceID(), Function::kIntersectionTableSlot);
    };
    set_.use = [](NYQResource*) {};  // The recording's residency set has it.
}

void Bindings::bindBuffer(uint32_t slot) {
    Dice& dice = walk_.dice;
    BoundBuffer& bound = buffers_[slot];
    const uint64_t offset = 16 * dice.below(32);
    // A base of 0 means that the slot is new or holds bytes, so there is no buffer whose offset
    // could change.
    if (set_.offset && bound.base != 0 && dice.oneIn(3)) {
        set_.offset(offset, slot);
        // The new offset counts from the start of the buffer, not from the former offset: after
        // 32, an offset of 48 gives base + 48.
        bound.expected.address = bound.base + offset;
        // If this was an argument buffer, its arguments are not at the new offset. Without
        // members, complete() will bind fresh ones.
        bound.memberIDs.clear();
    } else if (set_.bytes && dice.oneIn(3)) {
        // One nonzero word, repeated up to 1024 times, so that the first word identifies the whole
        // content.
        const std::vector<uint32_t> words(dice.upTo(1024), dice.between(1, UINT32_MAX));
        set_.bytes(std::as_bytes(std::span(words)), slot);
        // Base and resource ID fall back to 0, which later keeps the slot out of the resource
        // lists.
        bound = {{.firstWord = words[0]}};
    } else {
        NYQBuffer* buffer = recording_.hold(walk_.stock.buffer());
        set_.buffer(buffer, offset, slot);
        bound = {{buffer->gpuAddress() + offset}, buffer->gpuAddress(), Recording::idOf(*buffer)};
    }
}

void Bindings::bindArguments(uint32_t slot) {
    const auto [layout, encoded, offset, buffer, texture, sampler] = walk_.stock.arguments();
    // The device's tables may have grown, or changed their form, since it was encoded.
    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(Arguments::kBuffer, *encoded, offset), buffer->gpuAddress());
    EXPECT_EQ(layout->uniqueIdentifierForTextureAtIndex(Arguments::kTexture, *encoded, offset),
              texture->gpuResourceID());
    EXPECT_EQ(layout->uniqueIdentifierForSamplerAtIndex(Arguments::kSampler, *encoded, offset),
              sampler->gpuResourceID());

    // Held but not marked as used, because binding alone does not make the GPU touch anything.
    // complete() reports the IDs once a stage reads them.
    set_.buffer(recording_.hold(encoded), offset, slot);
    // The encoded buffer names these two only by address and identifier, so the encoder has to be
    // told of them separately.
    set_.use(recording_.hold(buffer));
    set_.use(recording_.hold(texture));
    // hold() would put it into `passing` when references are retained, and there it need not
    // outlast the next call.
    recording_.kept.push_back(sampler);  // No call tells the encoder of it.
    buffers_[slot] = {{encoded->gpuAddress() + offset},
                      encoded->gpuAddress(),
                      Recording::idOf(*encoded),
                      {Recording::idOf(*buffer), Recording::idOf(*texture)}};
}

void Bindings::bindTexture(uint32_t slot, const Ref<NYQTexture>& texture) {
    set_.texture(recording_.hold(texture), slot);
    textures_[slot] = {Recording::idOf(*texture), ZQV::TextureResidency::of(*texture)->isCompressed};
}

void Bindings::bindSampler(uint32_t slot) {
    set_.sampler(recording_.hold(walk_.stock.sampler()), slot);
    samplers_.insert(slot);
}

void Bindings::change() {
    Dice& dice = walk_.dice;
    const uint32_t buffer = dice.pickFrom(Function::kBufferSlots);
    const uint32_t texture = dice.pickFrom(Function::kTextureSlots);
    const uint32_t sampler = dice.pickFrom(Function::kSamplerSlots);
    if (dice.oneIn(8)) {
        // The record is erased along with the binding, or complete() would take the emptied slot
        // for a filled one.
        dice.choose([&] { set_.buffer(nullptr, 0, buffer), buffers_.erase(buffer); },
                    [&] { set_.texture(nullptr, texture), textures_.erase(texture); },
                    [&] { set_.sampler(nullptr, sampler), samplers_.erase(sampler); });
    } else {
        dice.choose([&] { dice.oneIn(4) ? bindArguments(buffer) : bindBuffer(buffer); },
                    [&] { bindTexture(texture, walk_.stock.texture()); }, [&] { bindSampler(sampler); });
    }
}

std::vector<ExpectedBuffer> Bindings::complete(const Stage& stage, std::set<uint32_t>& resourceIDs) {
    const Function& function = stage.function;
    if (const auto slot = function.argumentSlot) {
        // A slot that is empty, or that holds bytes or a plain buffer, has no members, so it is
        // bound again before the stage reads arguments from it.
        if (buffers_[*slot].memberIDs.empty()) {
            bindArguments(*slot);
        }
        resourceIDs.insert(buffers_[*slot].memberIDs.begin(), buffers_[*slot].memberIDs.end());
    }
    std::vector<ExpectedBuffer> expected;
    for (const uint32_t slot : function.buffers) {
        // Presence decides, not the address, since a slot with bytes is filled although its base
        // is 0.
        if (!buffers_.contains(slot)) {
            bindBuffer(slot);
        }
        expected.push_back(buffers_[slot].expected);
        resourceIDs.insert(buffers_[slot].resourceID);
    }
    for (const uint32_t slot : function.textures) {
        if (!textures_.contains(slot)) {
            bindTexture(slot, walk_.stock.texture());
        }
        resourceIDs.insert(textures_[slot].resourceID);
    }
    for (const uint32_t slot : function.samplers) {
        if (!samplers_.contains(slot)) {
            bindSampler(slot);
        }
    }
    // These are bound anew each time and not recorded, so change() never empties them. For the
    // structure, it is the buffer beneath it that gets listed.
    if (function.tracesRays) {
        NYQAccelerationStructure* structure = recording_.hold(walk_.stock.structure());
        set_.rays(structure, recording_.hold(stage.visibleTable), recording_.hold(stage.intersectionTable));
        resourceIDs.insert({Recording::idOf(structure->buffer()), Recording::idOf(*stage.visibleTable),
                            Recording::idOf(*stage.intersectionTable)});
    }
    // Slots with bytes have added 0, which names no resource.
    resourceIDs.erase(0);
    return expected;
}

// The kernel lists the slots it reads first: of three buffers with a readBufferCount of 2, indices
// 0 and 1 are read and 2 is written. at() throws for a slot that complete() has not filled.
ComputeWork Bindings::workOf(const Function& kernel) const {
    ComputeWork work;
    for (size_t index = 0; index < kernel.buffers.size(); ++index) {
        work.uses.push_back({buffers_.at(kernel.buffers[index]).resourceID, index >= kernel.readBufferCount});
    }
    for (size_t index = 0; index < kernel.textures.size(); ++index) {
        const BoundTexture& texture = textures_.at(kernel.textures[index]);
        const bool written = index >= kernel.readTextureCount;
        work.uses.push_back({texture.resourceID, written});
        work.writesCompressedTexture |= written && texture.isCompressed;
    }
    std::erase_if(work.uses, [](const ComputeWork::Use& use) { return use.resourceID == 0; });
    return work;
}

}  // namespace nyxel::test
