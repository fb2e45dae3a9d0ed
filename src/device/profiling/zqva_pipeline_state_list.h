// Weak references to a device's labelled pipelines, so that a trace that starts later can still name them.
#pragma once

#include "platform/system/lock.h"
#include "support/zqvs_base.h"

#include <nyxel/device_object.h>

#include <vector>

namespace ZQV {

class LabelAnnouncer {
public:
    /// Emits a signpost with the pipeline's label and its programs' identifiers. Only call it if signposts are on.
    virtual void emitLabelSignpost() const = 0;

protected:
    ~LabelAnnouncer() = default;
};

class PipelineStateList {
public:
    static constexpr size_t kMaxEntries = 32768;

    /// Only internal builds keep the list.
    explicit PipelineStateList(bool isKept) : isKept_(isKept) {}

    /// Ignores null and pipelines without a label, and all pipelines once the list is full.
    void add(NYQDeviceObject* pipeline);
    /// Emits the signposts of all live pipelines.
    void announce();

private:
    std::vector<Ref<NYQDeviceObject>> takeSnapshot();

    const bool isKept_;
    sys::UnfairLock lock_;
    std::vector<WeakRef<NYQDeviceObject>> pipelines_;
};

}  // namespace ZQV
