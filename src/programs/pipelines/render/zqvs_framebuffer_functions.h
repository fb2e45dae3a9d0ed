// Functions that access render targets for fragment programs that were compiled before formats and blending were known.
#pragma once

#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/linker/zqvs_dynamic_library.h"
#include "programs/render_targets/zqvs_specializable_state.h"
#include "programs/variants/zqvs_fragment_variants.h"

namespace ZQV {

enum class FramebufferAccess : uint8_t { Read, Write };

/// The functions through which a fragment stage accesses its render targets: one to read and one to write each target.
struct SpecializableRenderPipelineLinkerState {
    static constexpr size_t kSlots = 2 * kMaxDrawBuffers;
    static constexpr size_t slotOf(unsigned target, FramebufferAccess access) {
        return 2 * target + toUnderlying(access);
    }

    void place(size_t slot, std::shared_ptr<DynamicLibrary> library, std::string_view function);
    /// The machine code of `libraries`, without duplicates.
    std::vector<DynamicLoader::ModuleInfo> getReferencedDylibs() const;

    std::array<DynamicLibrary::Use, kSlots> libraries;
    std::array<GpuAddress, kSlots> functionAddresses{};
};

/// The key of a function that reads or writes a render target. `state` must be fully specialised.
StatelessPSODynamicLibraryKey makeFramebufferFunctionKey(const FramebufferFunctionDescription& program,
                                                         const SpecializableRenderPipelineState& state,
                                                         const _ZQKDrawBufferState& drawBuffers, uint8_t target,
                                                         FramebufferAccess access);

}  // namespace ZQV
