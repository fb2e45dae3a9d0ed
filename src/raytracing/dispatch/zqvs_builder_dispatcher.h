// Encodes the kernel launches of acceleration-structure commands, with their arguments, bindings and barriers.
#pragma once

#include "compute/zqvs_held_resources.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "raytracing/dispatch/zqvs_builder_kernels.h"
#include "submission/zqvs_resource_usage.h"

#include <nyxel/buffer.h>

#include <algorithm>
#include <cstring>

namespace ZQV {

class ComputeContext;
class ComputePipeline;
class Device;

/// Memory that the CPU fills and kernels read. It lives until the command buffer completes.
template <class T>
struct BuilderBuffer {
    GpuAddress address = 0;
    T* cpu = nullptr;
    const NYQResource* resource = nullptr;

    T* operator->() const { return cpu; }
    T& operator*() const { return *cpu; }
    T& operator[](size_t index) const { return cpu[index]; }
};

/// An address to bind for a kernel. `resource` is the buffer to make resident, or null if the buffer is resident
/// already.
struct BuilderView {
    BuilderView(GpuAddress address = 0, const NYQResource* resource = nullptr) : address(address), resource(resource) {}
    template <class T>
    BuilderView(const BuilderBuffer<T>& buffer) : address(buffer.address), resource(buffer.resource) {}

    BuilderView from(uint64_t offset) const { return {address + offset, resource}; }

    GpuAddress address;
    const NYQResource* resource;
};

/// Memory that kernels write comes from another pool than memory that they only read.
enum class KernelAccess : bool { Read, ReadWrite };

/// An array's address and length, for kernels. They read `count` as a value of type `Count`.
template <class Count>
struct GpuArray {
    GpuArray() = default;
    GpuArray(GpuAddress address, uint64_t count) : address(address), count(static_cast<Count>(count)) {}
    template <class Other>
    GpuArray(const GpuArray<Other>& other) : GpuArray(other.address, other.count) {}

    GpuAddress address;
    uint64_t count;
};
using GpuArray16 = GpuArray<uint16_t>;
using GpuArray32 = GpuArray<uint32_t>;
using GpuArray64 = GpuArray<uint64_t>;

/// The sizes of an indirect launch. An earlier kernel writes them.
struct IndirectThreads {
    uint32_t threadsPerGrid[3] = {0, 1, 1};
    uint32_t threadsPerThreadgroup[3] = {32, 1, 1};
};
static_assert(sizeof(IndirectThreads) == 24);

/// How a count in GPU memory becomes a number of threads.
struct ThreadCountRule {
    uint32_t divisor = 1;
    uint32_t addend = 0;
    uint32_t multiplier = 1;
};

struct KernelChoice {
    KernelChoice(BuilderKernel kernel, bool alternative = false) : kernel(kernel), alternative(alternative) {}

    BuilderKernel kernel;
    bool alternative;  ///< Selects the variant of a refit kernel for instance structures, if it has one.
};

/// An indirect launch, with its sizes at index `block` of an array of IndirectThreads that earlier kernels write.
struct PlannedPass {
    BuilderKernel kernel;
    uint32_t block;
};

class BuilderDispatcher {
public:
    explicit BuilderDispatcher(ComputeContext& context);

    ComputeContext& context() const { return context_; }
    Device& device() const;
    NYQBuffer& qtbTablesBuffer() const { return qtbTablesBuffer_; }

    /// Allocates a zeroed record. Ends the process if there is no memory.
    template <class T>
    BuilderBuffer<T> newRecord(KernelAccess access = KernelAccess::Read) {
        return zeroed<T>(allocateInline(sizeof(T), access), 1);
    }
    template <class T>
    BuilderBuffer<T> put(const T& value, KernelAccess access = KernelAccess::Read) {
        const BuilderBuffer<T> record = typed<T>(allocateInline(sizeof(T), access));
        *record = value;
        return record;
    }
    /// Allocates at least one zeroed element. Ends the process if there is no memory.
    template <class T>
    BuilderBuffer<T> newArray(size_t count, KernelAccess access = KernelAccess::Read) {
        count = std::max<size_t>(count, 1);
        return zeroed<T>(BuilderBufferForPrivateAllocation(count * sizeof(T), access), count);
    }

    /// Keeps a resource resident until RayTracingGPUBuilderGen1::flush() ends, even in new kernel commands.
    void use(const NYQResource* resource, ResourceUsage usage);
    void useQtbTables() { use(&qtbTablesBuffer_, kUsageRead); }

    /// Resources that are used or allocated from now on stay resident until the result is destroyed.
    [[nodiscard]] HeldResources::Scope beginLaunches() const;

    // Bindings stay until they are replaced, even after a launch.

    void bind(uint32_t index, BuilderView view);
    /// Binds a buffer of the application, or none if it is null.
    void bindBuffer(uint32_t index, NYQBuffer* buffer, uint64_t offset = 0);
    template <class T>
    void bindValue(uint32_t index, const T& value) {
        bind(index, put(value));
    }
    void setThreadgroupMemory(uint32_t index, uint32_t bytes);

    const ComputePipeline& getOrCreatePipeline(KernelChoice kernel) const;
    uint32_t maxThreadgroupSize(KernelChoice kernel) const;
    // Each launch ends with a barrier. So later ones wait for it, unless a nextVirtualSubstream() lies between them.
    void runThreads(KernelChoice kernel, uint32_t threads, uint32_t threadgroupSize, uint32_t rows = 1);
    void runOneThread(KernelChoice kernel) { runThreads(kernel, 1, 1); }
    void runThreadgroups(KernelChoice kernel, uint32_t threadgroups, uint32_t threadgroupSize);
    /// `shape` holds an IndirectThreads.
    void runIndirect(KernelChoice kernel, BuilderView shape);
    /// `blocks` is an array of IndirectThreads.
    void runPlanned(PlannedPass pass, GpuAddress blocks) {
        runIndirect(pass.kernel, blocks + pass.block * sizeof(IndirectThreads));
    }
    /// Launches threads for a count that only the GPU knows. Rebinds the buffers 0 to 3.
    void dispatchWithIndirectThreadCountExtended(KernelChoice kernel, BuilderView count, ThreadCountRule rule = {},
                                                 BuilderView secondCount = {});
    /// In a concurrent pass, encodes a barrier in addition to the one that ends each launch.
    void barrier();

    // Call these only between ComputeContext::beginVirtualSubstream() and endVirtualSubstream().
    uint32_t nextVirtualSubstream();
    void waitForVirtualSubstream(uint32_t substream);

private:
    class KernelScope;

    BuilderBuffer<std::byte> allocateInline(size_t size, KernelAccess access);
    BuilderBuffer<std::byte> BuilderBufferForPrivateAllocation(size_t size, KernelAccess access);

    template <class T>
    static BuilderBuffer<T> typed(BuilderBuffer<std::byte> bytes) {
        return {bytes.address, reinterpret_cast<T*>(bytes.cpu), bytes.resource};
    }
    template <class T>
    static BuilderBuffer<T> zeroed(BuilderBuffer<std::byte> bytes, size_t count) {
        std::memset(bytes.cpu, 0, count * sizeof(T));
        return typed<T>(bytes);
    }

    ComputeContext& context_;
    NYQBuffer& qtbTablesBuffer_;
};

}  // namespace ZQV
