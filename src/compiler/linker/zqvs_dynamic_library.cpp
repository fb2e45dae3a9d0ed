/*
 * Holds a library's parsed image and puts its sections into GPU memory while the use count is
 * above zero. The first allocateCodeHeap() copies the sections into heap blocks, applies the
 * image's own relocations and then the application's constants, and brings the debug image up to
 * date; the last deallocateCodeHeap() frees the blocks. Each placement starts from the original
 * section bytes, so patches made in GPU memory are lost on release, and only what is kept here is
 * applied again. Copies share the contents, but each has its own lock, use count, relocations and
 * debug image.
 */
#include "compiler/linker/zqvs_dynamic_library.h"

#include "device/zqvs_device.h"
#include "hardware/zqvs_reply_metadata.h"
#include "support/zqva_trace_event.h"

namespace ZQV {
namespace {

#define ZQV_NEXT_FIELD " \t\t\t\t\t\t\t  "
// clang-format off
constexpr char kPlacementFormat[] =
    "Name=%{signpost.description:attribute}s" ZQV_NEXT_FIELD
    "Type=%{signpost.description:attribute}s" ZQV_NEXT_FIELD
    "ID=%{signpost.description:attribute}u" ZQV_NEXT_FIELD
    "UniqueID=%{signpost.description:attribute}u" ZQV_NEXT_FIELD
    "RequestHash=%{signpost.description:attribute}s" ZQV_NEXT_FIELD
    "Addr=%{signpost.description:attribute}llu" ZQV_NEXT_FIELD
    "Size=%{signpost.description:attribute}zu";
// clang-format on
#undef ZQV_NEXT_FIELD

}  // namespace

struct DynamicLibrary::Placement {
    std::vector<HeapAllocation> blocks;  ///< The library's GPU memory: a block for each section that isn't empty.

    /// Allocates `size` bytes, which begin with `bytes` and are otherwise zero.
    BufferView add(Heap& heap, uint64_t size, std::span<const uint8_t> bytes) {
        // An empty section gets an empty view and no block, so enumResources() doesn't visit it.
        if (size == 0) {
            return {};
        }
        const HeapAllocation& block = blocks.emplace_back(heap.allocateImpl(size));
        uint8_t* data = block.cpuAddress<uint8_t>();
        // `copy` returns the position after the last copied byte, and the fill covers the rest.
        // With empty `bytes`, as for the common section, the whole block becomes 0. `bytes` must
        // not be longer than `size`.
        std::fill(std::ranges::copy(bytes, data).out, data + size, uint8_t{0});
        return {block.gpuAddress(), data, size};
    }
};

std::shared_ptr<DynamicLibrary> DynamicLibrary::initialize(Device& device, std::span<const uint8_t> binaryData,
                                                           std::string name) {
    ZQKDeserializedReply reply;
    if (!reply.deserialize(binaryData)) {
        return nullptr;
    }
    auto library = std::make_shared<DynamicLibrary>(device, reply, std::move(name));
    // The samplers are known only once the constructor has filled the LinkInfo, so this check has
    // to follow construction.
    return lackPlaces(library->linkInfo().constantSamplers) ? nullptr : library;
}

DynamicLibrary::DynamicLibrary(Device& device, const ZQKDeserializedReply& reply, std::string name)
    : contents_(new Contents{&device, device.nextUniqueId()}) {
    initializeDebugInfo(reply, device.settings.shaderDebugInfoCaching);
    initializeCodeHeap(reply);
    contents_->linkInfo.initialize(reply, device, name, true);
}

DynamicLibrary::DynamicLibrary(Device& device, std::vector<uint8_t> code, std::string name, std::string typeName,
                               uint32_t debugId)
    : contents_(new Contents{&device, device.nextUniqueId(), std::move(typeName)}) {
    // All other sections stay empty and `commonSize` stays 0, so place() allocates at most the
    // code block.
    contents_->sections[toUnderlying(ReplySection::Text)] = std::move(code);
    contents_->linkInfo.name = std::move(name);
    contents_->linkInfo.functionId = debugId;
}

// Takes over only the contents, debug image and relocations. Use count and placement start out
// empty, so the copy is placed anew from the original sections on its first use. The other
// library's lock is needed because its relocations and debug image can change meanwhile.
DynamicLibrary::DynamicLibrary(const DynamicLibrary& other) : contents_(other.contents_) {
    const std::lock_guard guard(other.lock_);
    debugImage_ = other.debugImage_;
    relocations_ = other.relocations_;
}

DynamicLibrary::~DynamicLibrary() = default;

void DynamicLibrary::initializeDebugInfo(const ZQKDeserializedReply& reply, bool keepImage) {
    const metadata::LinkerInfo& linker = reply.linkerInfo();
    contents_->typeName = metadata::text(linker.function_type());
    contents_->requestHash = metadata::text(linker.request_hash());
    if (keepImage && linker.has_debug_info()) {
        debugImage_.assign(reply.image().begin(), reply.image().end());
        // Where the code begins within the image, so that keepPlacedCode() can overwrite it there.
        // This relies on the Text bytes being a part of the image, not a separate buffer.
        contents_->codeOffsetInImage =
            static_cast<size_t>(reply.bytes(ReplySection::Text).data() - reply.image().data());
    }
}

void DynamicLibrary::initializeCodeHeap(const ZQKDeserializedReply& reply) {
    // Copies the bytes, as initialize() destroys the reply when it returns. The common section has
    // no bytes to copy, and only its size is kept.
    for (size_t section = 0; section < kInitializedSections; ++section) {
        const std::span<const uint8_t> bytes = reply.bytes(static_cast<ReplySection>(section));
        contents_->sections[section].assign(bytes.begin(), bytes.end());
    }
    contents_->commonSize = reply.section(ReplySection::Common).size;
}

std::vector<uint8_t> DynamicLibrary::debugImage() const {
    const std::lock_guard guard(lock_);
    return debugImage_;
}

uint32_t DynamicLibrary::useCount() const {
    const std::lock_guard guard(lock_);
    return useCount_;
}

void DynamicLibrary::applySPIRelocations(std::vector<NYQRelocation> relocations) {
    const std::lock_guard guard(lock_);
    // The old list ends up in the parameter, which is destroyed after the guard, so its memory is
    // freed without holding the lock.
    relocations_.swap(relocations);
    // Without a placement the values are only stored, and allocateCodeHeap() writes them later.
    if (placement_) {
        linkInfo().applySPIRelocations(relocations_, module_.sections);
    }
}

void DynamicLibrary::refreshDebugImage() {
    const std::lock_guard guard(lock_);
    keepPlacedCode();
}

void DynamicLibrary::keepPlacedCode() {
    // An empty image means that none was kept. Otherwise the library must be placed, as the code
    // is read through `module_`.
    if (!debugImage_.empty()) {
        std::memcpy(debugImage_.data() + contents_->codeOffsetInImage, module_.sections.code.data, codeSize());
    }
}

void DynamicLibrary::enumResources(sys::FunctionRef<void(NYQResource&)> visit) const {
    if (!placement_) {
        return;
    }
    for (const HeapAllocation& block : placement_->blocks) {
        visit(*block.resource());
    }
}

void DynamicLibrary::allocateCodeHeap() {
    const std::lock_guard guard(lock_);
    // Only the step from 0 to 1 places the library. The lock is held until the end, so a second
    // user can't return before the relocations are applied.
    if (useCount_++ != 0) {
        return;
    }
    place();
    contents_->linkInfo.applyInternalRelocations(module_.sections, DynamicLoader::ImageRole::Callee);
    linkInfo().applySPIRelocations(relocations_, module_.sections);
    // Comes after both relocation steps, so that the debug image shows the code as the GPU gets
    // it.
    keepPlacedCode();
    reportPlacement();
}

void DynamicLibrary::deallocateCodeHeap() {
    const std::lock_guard guard(lock_);
    // Every call must pair with an allocateCodeHeap(), as the unsigned count would wrap around
    // below 0.
    if (--useCount_ != 0) {
        return;
    }
    placement_.reset();
    module_ = {};
}

void DynamicLibrary::place() {
    HeapSet& heaps = contents_->device->heaps;
    placement_ = std::make_unique<Placement>();
    const auto copy = [this](ReplySection section, Heap& heap) {
        const std::vector<uint8_t>& bytes = contents_->sections[toUnderlying(section)];
        return placement_->add(heap, bytes.size(), bytes);
    };
    module_ = {&contents_->linkInfo,
               {.code = copy(ReplySection::Text, heaps.indirectCode),
                .constants = copy(ReplySection::Constants, heaps.indirectGeneric),
                .strings = copy(ReplySection::Strings, heaps.indirectGeneric),
                .data = copy(ReplySection::Data, heaps.indirectGeneric),
                .common = placement_->add(heaps.indirectGeneric, contents_->commonSize, {})}};
    // Only the GPU address shifts. `data` still points to the block itself, so patches by the CPU
    // go to the right bytes.
    module_.sections.code.gpuAddress += HeapSet::kApertureOffset;
}

void DynamicLibrary::reportPlacement() const {
    if (!signpostEnabled(kShaderTimelineLog)) {
        return;
    }
    // The arguments must keep the order and types of kPlacementFormat. The unique ID is cut to 32
    // bits to suit its %u.
    sys::emitSignpost(kShaderTimelineLog, "FunctionCompiled", kPlacementFormat, name().c_str(),
                      contents_->typeName.c_str(), debugId(), static_cast<uint32_t>(uniqueId()),
                      contents_->requestHash.c_str(), codeAddress(), size_t{codeSize()});
}

}  // namespace ZQV
