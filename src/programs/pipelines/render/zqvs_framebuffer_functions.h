// The functions through which a fragment program reads and writes its render targets if their formats and blending were
// open when it was compiled. They are compiled once these are known.
#pragma once

#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/linker/zqvs_dynamic_library.h"
#include "programs/render_targets/zqvs_specializable_state.h"
#include "programs/variants/zqvs_fragment_variants.h"

namespace ZQV {

enum class FramebufferAccess : uint8_t { Read, Write };

/// The functions that a pipeline's fragment stage calls. Each render target has a slot to read and one to write.
struct SpecializableRenderPipelineLinkerState {
    static constexpr size_t kSlots = 2 * kMaxDrawBuffers;
    static constexpr size_t slotOf(unsigned target, FramebufferAccess access) {
        return 2 * target + toUnderlying(access);
    }

    void place(size_t slot, std::shared_ptr<DynamicLibrary> library, std::string_view function);
    /// The images of the distinct libraries.
    std::vector<DynamicLoader::ModuleInfo> getReferencedDylibs() const;

    std::array<DynamicLibrary::Use, kSlots> libraries;
    std::array<GpuAddress, kSlots> functionAddresses{};
};

/// The key of a framebuffer function. `state` must have no open parts, and `drawBuffers` is its layout.
StatelessPSODynamicLibraryKey makeFramebufferFunctionKey(const FramebufferFunctionDescription& program,
                                                         const SpecializableRenderPipelineState& state,
                                                         const _ZQKDrawBufferState& drawBuffers, uint8_t target,
                                                         FramebufferAccess access);

}  // namespace ZQV
