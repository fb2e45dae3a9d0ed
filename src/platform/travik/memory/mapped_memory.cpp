#include "platform/travik/memory/mapped_memory.h"

#include "platform/system/per_thread.h"
#include "support/zqvs_math.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <span>

namespace nyxel {
namespace {

/// From here on memory is mapped in large pages if the host has them, because textures are accessed all over the place.
constexpr uint64_t kLargeMemorySize = 8 * ZQV::MiB;
constexpr uint64_t kMostKeptPerThread = 32 * ZQV::MiB;

struct Mapping {
    void* memory;
    uint64_t size;
    bool isUnused;  ///< Since the last trim.
};

struct Kept {
    std::vector<Mapping> mappings;  ///< The last that came back is at the end.
    uint64_t bytes = 0;
};

sys::PerThread<Kept>& keptMemory() {
    static auto& kept = *new sys::PerThread<Kept>;
    return kept;
}

void unmap(const std::vector<Mapping>& mappings) {
    for (const Mapping& mapping : mappings) {
        munmap(mapping.memory, mapping.size);
    }
}

/// An application may close any descriptor, and open another file in its place. So this tells them apart.
struct OpenFile {
    static OpenFile of(int descriptor) {
        struct stat status;
        const bool isOpen = fstat(descriptor, &status) == 0;
        return {descriptor, isOpen ? static_cast<uint32_t>(status.st_ino * 0x9E3779B1u + status.st_dev) | 1 : 0};
    }
    bool isStillOpen() const { return identity != 0 && of(descriptor).identity == identity; }

    int descriptor;
    uint32_t identity;  ///< 0 for none.
};

/// What tells of this process's pages, or -1 while the host has no descriptor to give. It stays open, since to open it
/// takes longer than to read it.
int pageMap() {
    static std::atomic<OpenFile> shared{OpenFile{-1, 0}};
    OpenFile current = shared.load();
    if (current.isStillOpen()) {
        return current.descriptor;
    }
    // A child would read of its parent's pages.
    static const int atFork = pthread_atfork(nullptr, nullptr, [] {
        if (const OpenFile parents = shared.exchange({-1, 0}); parents.isStillOpen()) {
            close(parents.descriptor);
        }
    });
    const OpenFile fresh = OpenFile::of(atFork == 0 ? open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC) : -1);
    if (fresh.identity == 0 || shared.compare_exchange_strong(current, fresh)) {
        return fresh.descriptor;
    }
    close(fresh.descriptor);
    return current.descriptor;
}

/// Clears the pages that have ever been written. False when the host does not tell which.
bool clearTouchedPages(void* memory, uint64_t size) {
    static const auto pageSize = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    constexpr uint64_t kSmallestPageSize = 4 * ZQV::KiB;
    constexpr uint64_t kPresentOrSwapped = uint64_t{3} << 62;

    auto* page = static_cast<uint8_t*>(memory);
    std::array<uint64_t, kLargeMemorySize / kSmallestPageSize> states;
    const auto known = std::span(states).first(ZQV::divideRoundingUp(size, pageSize));
    const auto place = static_cast<off_t>(reinterpret_cast<uintptr_t>(page) / pageSize * sizeof(uint64_t));
    const ssize_t bytesRead = pread(pageMap(), known.data(), known.size_bytes(), place);
    if (bytesRead != static_cast<ssize_t>(known.size_bytes())) {
        return false;
    }
    for (const uint64_t state : known) {
        if (state & kPresentOrSwapped) {
            std::memset(page, 0, pageSize);
        }
        page += pageSize;
    }
    return true;
}

}  // namespace

void* TravikMapMemory(uint64_t size) {
    void* memory = nullptr;
    if (size <= kMostKeptPerThread) {
        keptMemory().withOwn([&](Kept& kept) {
            const auto found = std::ranges::find(kept.mappings, size, &Mapping::size);
            if (found != kept.mappings.end()) {
                memory = found->memory;
                kept.bytes -= size;
                kept.mappings.erase(found);
            }
        });
    }
    if (memory) {
        return memory;
    }
    const auto map = [size] {
        return mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    };
    if ((memory = map()) == MAP_FAILED) {
        TravikTrimMappedMemory(true);
        if ((memory = map()) == MAP_FAILED) {
            return nullptr;
        }
    }
    if (size >= kLargeMemorySize) {
        madvise(memory, size, MADV_HUGEPAGE);
    }
    return memory;
}

void TravikUnmapMemory(void* memory, uint64_t size) {
    std::vector<Mapping> surplus{{memory, size, false}};
    if (size < kLargeMemorySize && clearTouchedPages(memory, size)) {
        keptMemory().withOwn([&](Kept& kept) {
            kept.mappings.push_back(surplus.back());
            surplus.clear();
            kept.bytes += size;
            while (kept.bytes > kMostKeptPerThread) {
                surplus.push_back(kept.mappings.front());
                kept.bytes -= kept.mappings.front().size;
                kept.mappings.erase(kept.mappings.begin());
            }
        });
    }
    unmap(surplus);
}

void TravikTrimMappedMemory(bool all) {
    std::vector<Mapping> unused;
    keptMemory().forEach([&](Kept& kept) {
        std::erase_if(kept.mappings, [&](Mapping& mapping) {
            if (!all && !std::exchange(mapping.isUnused, true)) {
                return false;
            }
            unused.push_back(mapping);
            kept.bytes -= mapping.size;
            return true;
        });
    });
    unmap(unused);
}

}  // namespace nyxel
