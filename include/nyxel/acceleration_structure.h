// Acceleration structures: the trees that ray-tracing shaders traverse. Encoders build them.
#pragma once

#include <nyxel/buffer.h>

namespace nyxel {

struct NYQAccelerationStructureAllocationDescriptor {
    NYQStorageMode storageMode = NYQStorageMode::Private;
    bool forceResourceIndex = false;
    uint32_t resourceIndex = 0;  ///< Ignored unless `forceResourceIndex` is set.
};

/// An instance structure neither keeps the structures alive that it refers to, nor makes them resident. Declare them
/// with useResource() in each pass that traverses it, or put them into a residency set.
class NYQAccelerationStructure : public NYQResource {
public:
    virtual uint64_t size() const = 0;
    /// Identifies the structure in shaders and in indirect instance descriptors.
    uint64_t gpuResourceID() const { return resourceIndex(); }

    // Not for applications, but for tools and the Nyxel framework.

    virtual NYQBuffer& buffer() const = 0;
    virtual uint64_t bufferOffset() const = 0;
    uint64_t gpuAddress() const { return buffer().gpuAddress() + bufferOffset(); }
    virtual uint32_t resourceIndex() const = 0;
    virtual uint64_t accelerationStructureUniqueIdentifier() const = 0;
};

}  // namespace nyxel
