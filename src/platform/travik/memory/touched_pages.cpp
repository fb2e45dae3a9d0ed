#include "platform/travik/memory/touched_pages.h"

#include "platform/system/fork.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <optional>

namespace nyxel {
namespace {

using Visitor = sys::FunctionRef<bool(std::span<uint8_t>)>;

/// Tells whether a descriptor is still the same file, as an application may close it and open another in its place.
struct OpenFile {
    static OpenFile of(int descriptor) {
        struct stat status;
        const bool isOpen = fstat(descriptor, &status) == 0;
        return {descriptor, isOpen ? static_cast<uint32_t>(status.st_ino * 0x9E3779B1u + status.st_dev) | 1 : 0};
    }
    bool isStillOpen() const { return identity != 0 && of(descriptor).identity == identity; }

    int descriptor;
    uint32_t identity;
};

std::atomic<OpenFile> sharedPageMap{OpenFile{-1, 0}};

/// In a forked process, the open page map would still describe the parent's pages.
const sys::InForkedProcess closePageMap([] {
    if (const OpenFile parents = sharedPageMap.exchange({-1, 0}); parents.isStillOpen()) {
        close(parents.descriptor);
    }
});

/// A descriptor of this process's page map, or -1 if the host has none free. It stays open, as opening it is slow.
int pageMap() {
    OpenFile current = sharedPageMap.load();
    if (current.isStillOpen()) {
        return current.descriptor;
    }
    const OpenFile fresh = OpenFile::of(open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC));
    if (fresh.identity == 0 || sharedPageMap.compare_exchange_strong(current, fresh)) {
        return fresh.descriptor;
    }
    close(fresh.descriptor);
    return current.descriptor;
}

/// The argument of PAGEMAP_SCAN, which Linux has had since 6.7.
struct ScanRequest {
    static constexpr uint64_t kPresent = 1 << 3;
    static constexpr uint64_t kSwapped = 1 << 4;
    static constexpr uint64_t kOnlyRead = 1 << 5;  ///< Pages that were only read: they all share one page of zeros.

    struct Run {
        uint64_t start;
        uint64_t end;
        uint64_t categories;
    };

    uint64_t size = sizeof(ScanRequest);
    uint64_t flags = 0;
    uint64_t start = 0;
    uint64_t end = 0;
    uint64_t reached = 0;  ///< Where the scan has ended. Written by the kernel.
    uint64_t runs = 0;
    uint64_t mostRuns = 0;
    uint64_t mostPages = 0;
    uint64_t absentCategories = kOnlyRead;
    uint64_t allOf = kOnlyRead;
    uint64_t anyOf = kPresent | kSwapped;
    uint64_t told = 0;
};
static_assert(sizeof(ScanRequest) == 96);

/// Calls `visit` with written pages. Returns false at once if `visit` does, and nothing if the kernel can't scan.
std::optional<bool> scanRuns(int pageMap, std::span<uint8_t> memory, Visitor visit) {
    constexpr auto kScan = _IOWR('f', 16, ScanRequest);
    std::array<ScanRequest::Run, 32> runs{};  // Zeroed for memory checkers, which miss that the kernel fills it.
    ScanRequest request{.end = reinterpret_cast<uintptr_t>(memory.data()) + memory.size(),
                        .reached = reinterpret_cast<uintptr_t>(memory.data()),
                        .runs = reinterpret_cast<uintptr_t>(runs.data()),
                        .mostRuns = runs.size()};
    while (request.reached < request.end) {
        request.start = request.reached;
        const int count = ioctl(pageMap, kScan, &request);
        if (count < 0) {
            return std::nullopt;
        }
        for (const auto& run : std::span(runs).first(count)) {
            if (!visit({reinterpret_cast<uint8_t*>(run.start), run.end - run.start})) {
                return false;
            }
        }
    }
    return true;
}

}  // namespace

bool TravikForEachTouchedRun(std::span<uint8_t> memory, Visitor visit) {
    const std::optional<bool> scanned = scanRuns(pageMap(), memory, visit);
    return scanned ? *scanned : TravikForEachTouchedRunByPage(memory, visit);
}

bool TravikForEachTouchedRunByPage(std::span<uint8_t> memory, Visitor visit) {
    const auto pageSize = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    constexpr uint64_t kPresentOrSwapped = uint64_t{3} << 62;
    std::array<uint64_t, 2048> states;
    const auto isTouched = [](uint64_t state) { return (state & kPresentOrSwapped) != 0; };
    const int map = pageMap();
    while (!memory.empty()) {
        const auto known = std::span(states).first(std::min(states.size(), memory.size() / pageSize));
        const auto place = reinterpret_cast<uintptr_t>(memory.data()) / pageSize * sizeof(uint64_t);
        if (pread(map, known.data(), known.size_bytes(), static_cast<off_t>(place)) !=
            static_cast<ssize_t>(known.size_bytes())) {
            return false;
        }
        for (auto next = known.begin(); next != known.end();) {
            const auto first = std::find_if(next, known.end(), isTouched);
            next = std::find_if_not(first, known.end(), isTouched);
            if (first != next &&
                !visit(memory.subspan((first - known.begin()) * pageSize, (next - first) * pageSize))) {
                return false;
            }
        }
        memory = memory.subspan(known.size() * pageSize);
    }
    return true;
}

}  // namespace nyxel
