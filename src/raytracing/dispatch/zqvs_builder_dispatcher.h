// What every pass of the builder is written in: records in GPU memory, bindings, kernel launches and barriers on one
// compute context. It is the only place that knows how the two interface generations bind.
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

/// An address for a kernel, with the buffer that holds it when the command is to list that.
struct BuilderView {
    BuilderView(GpuAddress address = 0, const NYQResource* resource = nullptr) : address(address), resource(resource) {}
    template <class T>
    BuilderView(const BuilderBuffer<T>& buffer) : address(buffer.address), resource(buffer.resource) {}

    BuilderView from(uint64_t offset) const { return {address + offset, resource}; }

    GpuAddress address;
    const NYQResource* resource;
};

/// What kernels write lies in another pool than what they only read.
enum class KernelAccess : bool { Read, ReadWrite };

/// An array in a kernel's record. The count is a `Count`, and the rest of its word is zero.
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

/// The shape of a launch that a kernel decides.
struct IndirectThreads {
    uint32_t threadsPerGrid[3] = {0, 1, 1};
    uint32_t threadsPerThreadgroup[3] = {32, 1, 1};
};
static_assert(sizeof(IndirectThreads) == 24);

/// How the count kernel turns a count into threads.
struct ThreadCountRule {
    uint32_t divisor = 1;
    uint32_t addend = 0;
    uint32_t multiplier = 1;
};

struct KernelChoice {
    KernelChoice(BuilderKernel kernel, bool alternative = false) : kernel(kernel), alternative(alternative) {}

    BuilderKernel kernel;
    bool alternative;  ///< Ignored by the kernels that have none.
};

/// A launch whose shape the passes before it leave in a block of that number.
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

    // Memory. Failure ends the process.

    /// A zeroed record in the context's pools.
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
    /// Zeroed elements, at least one, in the pools or in a buffer of their own.
    template <class T>
    BuilderBuffer<T> newArray(size_t count, KernelAccess access = KernelAccess::Read) {
        count = std::max<size_t>(count, 1);
        return zeroed<T>(BuilderBufferForPrivateAllocation(count * sizeof(T), access), count);
    }

    /// Makes a resource resident, also in the commands that the pass goes on in before the next flush has ended. Null
    /// is passed over.
    void use(const NYQResource* resource, ResourceUsage usage);
    void useQtbTables() { use(&qtbTablesBuffer_, kUsageRead); }

    /// No launch behind the result's end needs what is allocated or used before it.
    [[nodiscard]] HeldResources::Scope beginLaunches() const;

    // Bindings. They stay until they are replaced.

    void bind(uint32_t index, BuilderView view);
    /// One of the application's buffers, or none.
    void bindBuffer(uint32_t index, NYQBuffer* buffer, uint64_t offset = 0);
    template <class T>
    void bindValue(uint32_t index, const T& value) {
        bind(index, put(value));
    }
    void setThreadgroupMemory(uint32_t index, uint32_t bytes);

    // Launches. On a concurrent context each is followed by a barrier.

    const ComputePipeline& getOrCreatePipeline(KernelChoice kernel) const;
    uint32_t maxThreadgroupSize(KernelChoice kernel) const;
    void runThreads(KernelChoice kernel, uint32_t threads, uint32_t threadgroupSize, uint32_t rows = 1);
    void runOneThread(KernelChoice kernel) { runThreads(kernel, 1, 1); }
    void runThreadgroups(KernelChoice kernel, uint32_t threadgroups, uint32_t threadgroupSize);
    /// `shape` holds an IndirectThreads.
    void runIndirect(KernelChoice kernel, BuilderView shape);
    /// `blocks` is an array of IndirectThreads.
    void runPlanned(PlannedPass pass, GpuAddress blocks) {
        runIndirect(pass.kernel, blocks + pass.block * sizeof(IndirectThreads));
    }
    /// For a count that only the GPU knows. It rebinds the indices 0 to 3.
    void dispatchWithIndirectThreadCountExtended(KernelChoice kernel, BuilderView count, ThreadCountRule rule = {},
                                                 BuilderView secondCount = {});
    /// Everything that follows in this virtual substream sees what was launched before.
    void barrier();

    // Virtual substreams, inside the section that the builder has opened.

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
