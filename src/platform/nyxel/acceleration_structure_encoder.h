// The framework's base of acceleration-structure encoders. A command that an encoder does not override logs an error.
#pragma once

#include "platform/system/log.h"

#include <nyxel/acceleration_structure_encoder.h>

namespace nyxel {

class _NYQAccelerationStructureCommandEncoder : public NYQAccelerationStructureCommandEncoder {
public:
    void refitAccelerationStructure(Structure&, const Descriptor&, Structure*, NYQBuffer*, uint64_t,
                                    NYQAccelerationStructureRefitOptions) override {
        doesNotRecognizeSelector(__func__);
    }
    void copyAccelerationStructure(Structure&, Structure*) override { doesNotRecognizeSelector(__func__); }
    void writeCompactedAccelerationStructureSize(Structure&, NYQBuffer&, uint64_t, NYQDataType) override {
        doesNotRecognizeSelector(__func__);
    }
    void serializeInstanceAccelerationStructure(Structure&, NYQAccelerationStructures, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void deserializePrimitiveAccelerationStructure(Structure&, NYQBuffer&, uint64_t, const Descriptor*) override {
        doesNotRecognizeSelector(__func__);
    }
    void deserializeInstanceAccelerationStructure(Structure&, NYQAccelerationStructures, NYQBuffer&, uint64_t,
                                                  const Descriptor*) override {
        doesNotRecognizeSelector(__func__);
    }
    void writeAccelerationStructureSerializationData(Structure&, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void writeAccelerationStructureTraversalDepth(Structure&, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    bool writeGenericBVHStructureSizesOfAccelerationStructure(Structure*, NYQGenericBVHDescriptor*) override {
        return doesNotRecognizeSelector(__func__);
    }
    bool writeGenericBVHStructureOfAccelerationStructure(Structure*, NYQGenericBVHDescriptor*) override {
        return doesNotRecognizeSelector(__func__);
    }
    void serializeAccelerationStructure(Structure&, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void deserializeAccelerationStructure(Structure&, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void deserializeAccelerationStructure(Structure&, NYQAccelerationStructures, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void writeDeserializedPrimitiveAccelerationStructureSizes(NYQBuffer&, uint64_t, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void writeGeometrySizeOfAccelerationStructure(Structure&, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void writeGeometryOfAccelerationStructure(Structure&, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void writeGenericBVHStructureSizesOfAccelerationStructure(Structure&, NYQBuffer&, uint64_t) override {
        doesNotRecognizeSelector(__func__);
    }
    void writeGenericBVHStructureOfAccelerationStructure(Structure&, std::span<const NYQBufferAndOffset, 7>) override {
        doesNotRecognizeSelector(__func__);
    }

private:
    static bool doesNotRecognizeSelector(const char* selector) {
        sys::reportUnrecognizedSelector("NYQAccelerationStructureCommandEncoder", selector);
        return false;
    }
};

}  // namespace nyxel
