// The labelled pipelines of a device, kept weakly so that a trace that starts later can still name them.
#pragma once

#include "platform/system/lock.h"
#include "support/zqvs_base.h"

#include <nyxel/device_object.h>

#include <vector>

namespace ZQV {

/// A second base of the pipeline objects.
class LabelAnnouncer {
public:
    /// Emits the pipeline's label with the identities of its programs. The caller has checked that somebody listens.
    virtual void emitLabelSignpost() const = 0;

protected:
    ~LabelAnnouncer() = default;
};

class PipelineStateList {
public:
    static constexpr size_t kMaxEntries = 32768;

    /// Only internal builds keep the list.
    explicit PipelineStateList(bool isKept) : isKept_(isKept) {}

    /// Ignores null, a pipeline without a label, and whatever the list has no room for.
    void add(NYQDeviceObject* pipeline);
    /// Also drops the entries of the pipelines that have gone.
    void announce();

private:
    std::vector<Ref<NYQDeviceObject>> takeSnapshot();

    const bool isKept_;
    sys::UnfairLock lock_;
    std::vector<WeakRef<NYQDeviceObject>> pipelines_;
};

}  // namespace ZQV
