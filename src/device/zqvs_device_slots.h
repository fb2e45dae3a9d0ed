// Device-wide objects whose classes the Device class does not know. Each class names its slot
// (`static constexpr auto kSlot = DeviceSlot::Compiler;`). The device owns the objects.
#pragma once

#include <array>
#include <atomic>
#include <cassert>
#include <cstddef>
#include <memory>
#include <mutex>

namespace ZQV {

/// The slots for device-wide objects, in order of destruction. The device's heaps are destroyed after them all.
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

    /// Null if no `T` is installed.
    template <class T>
    T* find() const {
        return static_cast<T*>(entry<T>().object.load(std::memory_order_acquire));
    }

    template <class T>
    T& get() const {
        assert(find<T>());
        return *find<T>();
    }

    /// Other threads must not install a `T` at the same time.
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

    /// Thread-safe.
    template <class T, class... Arguments>
    T& getOrCreate(Arguments&&... arguments) {
        if (T* object = find<T>()) {
            return *object;
        }
        const std::lock_guard guard(entry<T>().creating);
        return find<T>() ? get<T>() : emplace<T>(std::forward<Arguments>(arguments)...);
    }

    /// An object can still be found while its destructor runs: the destructor may wait for work that uses the object.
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
