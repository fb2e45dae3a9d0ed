// A fragment program whose colour state is open reads and writes its render targets through small functions, which are
// compiled for the formats and the blending once those are known.
#pragma once

#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/linker/zqvs_dynamic_library.h"
#include "programs/render_targets/zqvs_specializable_state.h"
#include "programs/variants/zqvs_fragment_variants.h"

namespace ZQV {

enum class FramebufferAccess : uint8_t { Read, Write };

/// The functions that a pipeline's fragment stage calls: for each render target one that reads, then one that writes.
struct SpecializableRenderPipelineLinkerState {
    static constexpr size_t kSlots = 2 * kMaxDrawBuffers;
    static constexpr size_t slotOf(unsigned target, FramebufferAccess access) {
        return 2 * target + toUnderlying(access);
    }

    void place(size_t slot, std::shared_ptr<DynamicLibrary> library, std::string_view function);
    /// The images of the libraries, each once.
    std::vector<DynamicLoader::ModuleInfo> getReferencedDylibs() const;

    std::array<DynamicLibrary::Use, kSlots> libraries;
    std::array<GpuAddress, kSlots> functionAddresses{};
};

/// Nothing of `state` is open, and `drawBuffers` is its layout.
StatelessPSODynamicLibraryKey makeFramebufferFunctionKey(const FramebufferFunctionDescription& program,
                                                         const SpecializableRenderPipelineState& state,
                                                         const _ZQKDrawBufferState& drawBuffers, uint8_t target,
                                                         FramebufferAccess access);

}  // namespace ZQV
