// A collection of compiled functions, from which later pipelines, also those of later runs, are made without compiling.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

struct NYQBinaryArchiveDescriptor {
    std::string url;  ///< The path of a serialized archive to start from; empty for a new one.
};

class NYQBinaryArchive : public NYQDeviceObject {
public:
    virtual bool serializeToURL(const std::string& path, Ref<NYQError>* error) const = 0;
};

}  // namespace nyxel
