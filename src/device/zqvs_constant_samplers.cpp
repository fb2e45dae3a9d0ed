#include "device/zqvs_constant_samplers.h"

namespace ZQV {

ConstantSamplerList::~ConstantSamplerList() {
    if (!tables_) {
        return;
    }
    const std::lock_guard guard(tables_->lock_);
    tables_->lists_.erase(entry_);
}

Ref<NYQSamplerState> SamplerTables::findOrCreateSampler(const SamplerDescriptor& key, uint32_t resourceIndex) {
    const std::lock_guard guard(lock_);
    CachedSampler& cached = samplers_[key];
    if (Ref<NYQSamplerState> live = cached.object.lock()) {
        return live;
    }

    const auto record = std::make_shared<SamplerGen3>(heap_, key, notification_, resourceIndex);
    if (record->index() == 0) {
        return nullptr;
    }
    Ref<NYQSamplerState> sampler = holdingDevice(makeRef<ZQVQ7TFamilySampler>(device_, record));
    cached = {sampler, record};
    return sampler;
}

Ref<NYQSamplerState> SamplerTables::findOrCreateSamplerWithOverride(const NYQSamplerState& sampler, float lodMinClamp,
                                                                    float lodMaxClamp) {
    SamplerDescriptor key = ZQVQ7TFamilySampler::implOf(sampler).descriptor();
    key.lodMinClamp = lodMinClamp;
    key.lodMaxClamp = lodMaxClamp;
    return findOrCreateSampler(key);
}

std::shared_ptr<SamplerGen3> SamplerTables::allocateBindlessConstantSampler(const SamplerDescriptor& key) {
    const std::lock_guard guard(lock_);
    std::weak_ptr<SamplerGen3>& cached = bindless_[key];
    std::shared_ptr<SamplerGen3> record = cached.lock();
    // A record that got no slot is not handed out again.
    if (!record || record->index() == 0) {
        cached = record = std::make_shared<SamplerGen3>(heap_, key, notification_);
    }
    return record;
}

ConstantSamplerList SamplerTables::registerConstantSamplerList(std::vector<uint64_t*> words) {
    const std::lock_guard guard(lock_);
    patch(words);
    return {*this, lists_.insert(lists_.end(), std::move(words))};
}

size_t SamplerTables::registeredListCount() {
    const std::lock_guard guard(lock_);
    return lists_.size();
}

void SamplerTables::applyNotification(uint32_t value) {
    const std::lock_guard guard(lock_);
    notification_ = value;
    const auto update = [value](const std::weak_ptr<SamplerGen3>& record) {
        if (const auto live = record.lock()) {
            live->setQosOverride(value);
        }
    };
    for (const auto& [key, cached] : samplers_) {
        update(cached.record);
    }
    for (const std::vector<uint64_t*>& words : lists_) {
        patch(words);
    }
    for (const auto& [key, record] : bindless_) {
        update(record);
    }
}

void SamplerTables::patch(std::span<uint64_t* const> words) const {
    for (uint64_t* word : words) {
        const std::atomic_ref shared(*word);  // Encoders copy it meanwhile.
        shared.store(SamplerStateEncoderGen4::SamplerStateFields::withQosOverride(*word, notification_),
                     std::memory_order_relaxed);
    }
}

}  // namespace ZQV
