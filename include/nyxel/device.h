// A GPU: what it can do, and the maker of every other object.
#pragma once

#include <nyxel/data.h>
#include <nyxel/error.h>
#include <nyxel/forward.h>
#include <nyxel/ref.h>

namespace nyxel {

class NYQDevice : public NYQObject {
public:
    virtual uint64_t registryID() const = 0;
    /// The bytes of GPU memory that the device and its objects hold.
    virtual uint64_t currentAllocatedSize() const = 0;

    // Libraries.

    /// docs/function-descriptions.md gives the form of the source.
    virtual Ref<NYQLibrary> newLibraryWithSource(const std::string& source, Ref<NYQError>* error) = 0;
    virtual Ref<NYQLibrary> newLibraryWithData(NYQData data, Ref<NYQError>* error) = 0;

    // Synchronisation.

    /// Empty when 65,536 fences exist already.
    virtual Ref<NYQFence> newFence() = 0;
    virtual Ref<NYQSharedEvent> newSharedEvent() = 0;
};

}  // namespace nyxel
