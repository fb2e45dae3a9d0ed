// What higher folders keep per device. The core cannot name their classes, so each class names its own slot
// (`static constexpr auto kSlot = DeviceSlot::Compiler;`) and the core only owns it and destroys it in order.
#pragma once

#include <array>
#include <atomic>
#include <cassert>
#include <cstddef>
#include <memory>
#include <mutex>

namespace ZQV {

/// In order of destruction. All of them go before the device's pools and heaps, in which they live.
enum class DeviceSlot : size_t {
    ProgramCaches,
    DriverPipelines,
    DriverObjectPrograms,
    CommonShaderFactory,
    TileShaderFactory,
    Compiler,
    IndirectState,
    DriverIntersectionTable,
    DriverRenderObjects,
    StatelessLibraries,
    FragmentSyncLibrary,
    DepthStencilStates,
    DivideTable,
    QtbTables,
    StateLoader,
    IntersectionEmulationTable,
    SubstreamProcessor,
    Count,
};

class DeviceSlots {
public:
    ~DeviceSlots() { clear(); }

    /// Null while the slot is empty.
    template <class T>
    T* find() const {
        return static_cast<T*>(entry<T>().object.load(std::memory_order_acquire));
    }

    template <class T>
    T& get() const {
        assert(find<T>());
        return *find<T>();
    }

    /// For start-up, when no other thread looks at the slot.
    template <class T>
    T& install(std::unique_ptr<T> object) {
        assert(!find<T>());
        entry<T>().destroy = [](void* installed) { delete static_cast<T*>(installed); };
        entry<T>().object.store(object.release(), std::memory_order_release);
        return get<T>();
    }

    template <class T, class... Arguments>
    T& emplace(Arguments&&... arguments) {
        return install(std::make_unique<T>(std::forward<Arguments>(arguments)...));
    }

    /// Constructs the object on first use; callers that arrive meanwhile wait for it.
    template <class T, class... Arguments>
    T& getOrCreate(Arguments&&... arguments) {
        if (T* object = find<T>()) {
            return *object;
        }
        const std::lock_guard guard(entry<T>().creating);
        return find<T>() ? get<T>() : emplace<T>(std::forward<Arguments>(arguments)...);
    }

    /// An object can still be found while its destructor runs, so that the work it waits for can finish.
    void clear() {
        for (Entry& entry : entries_) {
            if (void* object = entry.object.load()) {
                entry.destroy(object);
                entry.object = nullptr;
            }
        }
    }

private:
    struct Entry {
        std::atomic<void*> object = nullptr;
        void (*destroy)(void*) = nullptr;
        std::mutex creating;
    };

    template <class T>
    Entry& entry() const {
        return entries_[static_cast<size_t>(T::kSlot)];
    }

    mutable std::array<Entry, static_cast<size_t>(DeviceSlot::Count)> entries_;
};

}  // namespace ZQV
