// A separately compiled library of functions for pipelines to link with. It is in GPU memory only while a pipeline uses
// it. Pipelines share that memory, and never change it. A pipeline that needs other addresses or constants in the
// library uses a copy.
#pragma once

#include "compiler/linker/zqvs_dynamic_loader.h"
#include "platform/system/lock.h"

namespace ZQV {

class DynamicLibrary {
public:
    class Use;

    /// Null if the data is not a valid image, or the sampler heap has no room for its samplers.
    static std::shared_ptr<DynamicLibrary> initialize(Device& device, std::span<const uint8_t> binaryData,
                                                      std::string name);
    /// The implementation behind one of this driver's library objects.
    static const std::shared_ptr<DynamicLibrary>& of(const NYQDynamicLibrary& library);

    DynamicLibrary(Device& device, const ZQKDeserializedReply& reply, std::string name);
    /// Creates a library from code that the driver has generated, which has no symbols and no data.
    DynamicLibrary(Device& device, std::vector<uint8_t> code, std::string name, std::string typeName, uint32_t debugId);
    /// The copy gets its own GPU memory and use count, but shares the LinkInfo.
    DynamicLibrary(const DynamicLibrary& other);
    ~DynamicLibrary();

    uint64_t uniqueId() const { return contents_->uniqueId; }
    uint32_t debugId() const { return contents_->linkInfo.functionId; }
    const std::string& name() const { return contents_->linkInfo.name; }
    const DynamicLoader::LinkInfo& linkInfo() const { return contents_->linkInfo; }
    uint64_t codeSize() const { return contents_->sections[toUnderlying(ReplySection::Text)].size(); }
    /// The compiler's output, in which a copy of the linked code from GPU memory replaces the original code. Empty
    /// unless shaders are being debugged.
    std::vector<uint8_t> debugImage() const;
    uint32_t useCount() const;

    /// Writes the values that an application gives the library's constants, now and whenever the library is loaded into
    /// GPU memory again. Only for a library that no other pipeline uses.
    void applySPIRelocations(std::vector<NYQRelocation> relocations);
    /// Updates debugImage() after a link has changed the code.
    void refreshDebugImage();

    // The library's GPU addresses are only valid while the caller holds a DynamicLibrary::Use.
    const DynamicLoader::ModuleInfo& moduleInfo() const { return module_; }
    GpuAddress codeAddress() const { return module_.sections.code.gpuAddress; }
    void enumResources(sys::FunctionRef<void(NYQResource&)> visit) const;

private:
    /// The number of sections with initial contents. The common section, which has none, follows them.
    static constexpr size_t kInitializedSections = toUnderlying(ReplySection::Common);

    struct Contents {
        Device* device;
        uint64_t uniqueId;
        std::string typeName{};
        std::string requestHash{};
        size_t codeOffsetInImage = 0;
        DynamicLoader::LinkInfo linkInfo{};
        std::array<std::vector<uint8_t>, kInitializedSections> sections{};
        uint64_t commonSize = 0;
    };
    struct Placement;

    void initializeDebugInfo(const ZQKDeserializedReply& reply, bool keepImage);
    void initializeCodeHeap(const ZQKDeserializedReply& reply);
    void allocateCodeHeap();
    void deallocateCodeHeap();
    void place();
    void keepPlacedCode();
    void reportPlacement() const;

    mutable sys::UnfairLock lock_;
    /// The parsed image. Only changes when it is first loaded into GPU memory, and gets its global offset table slots.
    const std::shared_ptr<Contents> contents_;
    std::vector<uint8_t> debugImage_;
    std::vector<NYQRelocation> relocations_;
    uint32_t useCount_ = 0;
    std::unique_ptr<Placement> placement_;
    DynamicLoader::ModuleInfo module_;
};

/// Keeps a library alive and in GPU memory.
class DynamicLibrary::Use {
public:
    Use() = default;
    explicit Use(std::shared_ptr<DynamicLibrary> library) : library_(std::move(library)) {
        if (library_) {
            library_->allocateCodeHeap();
        }
    }
    Use(const Use& other) : Use(other.library_) {}
    Use(Use&&) noexcept = default;
    Use& operator=(Use other) noexcept {
        library_.swap(other.library_);
        return *this;
    }
    ~Use() {
        if (library_) {
            library_->deallocateCodeHeap();
        }
    }

    /// Replaces the library by a copy, which a link may modify.
    const DynamicLoader::ImageSections& copyImage() {
        *this = Use(std::make_shared<DynamicLibrary>(*library_));
        return library_->moduleInfo().sections;
    }
    /// If `relocations` would change constants, replaces the library by a copy with the new values, and returns true.
    bool applySPIRelocations(const std::vector<NYQRelocation>& relocations) {
        const bool changes = library_->linkInfo().isChangedBy(relocations, library_->moduleInfo().sections);
        if (changes) {
            copyImage();
            library_->applySPIRelocations(relocations);
        }
        return changes;
    }

    explicit operator bool() const { return library_ != nullptr; }
    DynamicLibrary* operator->() const { return library_.get(); }
    DynamicLibrary& operator*() const { return *library_; }
    const std::shared_ptr<DynamicLibrary>& shared() const { return library_; }

private:
    std::shared_ptr<DynamicLibrary> library_;
};

}  // namespace ZQV
