// Shader sampling for a profiling client. While the client's buffer is mapped, the raw counter service writes samples
// to a ring of its own. Unmapping converts them into the buffer. One thread maps and unmaps, while others may encode.
#pragma once

#include "support/zqvs_base.h"

#include <atomic>
#include <memory>
#include <span>

namespace nyxel {
struct VQKSource;
struct VQKSourceGroup;
}  // namespace nyxel

namespace ZQV {

class ShaderSampling {
public:
    ~ShaderSampling() { releaseService(); }

    /// Without a buffer, this takes no samples: encoders then only record which programs they run.
    bool map(std::span<std::byte> buffer);
    void unmap();

    bool isMapped() const { return hasClient_; }
    bool isEmptyMapping() const { return emptyMapping_; }
    /// The identifier for the next sampled encoder. It counts from 0 after map(). UINT32_MAX is left out, as it stands
    /// for an unknown encoder.
    uint32_t nextIdentifier();

private:
    void collectSamples();
    void releaseService();

    std::span<std::byte> client_;
    std::atomic<bool> hasClient_ = false;
    std::atomic<bool> emptyMapping_ = false;
    std::atomic<uint32_t> generation_ = 0;
    std::shared_ptr<VQKSourceGroup> group_;
    VQKSource* source_ = nullptr;
};

}  // namespace ZQV
