// The arenas in which a device places small buffers.
#pragma once

#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/arena.h"

#include <array>
#include <map>
#include <vector>

namespace nyxel {

/// Skips full arenas until a piece is freed in them. Not thread-safe, but pieces can be freed on any thread.
class TravikArenaPool {
public:
    static constexpr uint64_t kArenaSize = 16 * kTravikPageSize;

    /// Empty if no arena with these options has room.
    Ref<TravikSubResource> allocate(uint64_t size, NYQResourceOptions options, uint64_t alignment);
    void add(Ref<TravikArena> arena);
    std::vector<Ref<TravikArena>> takeUnused();

private:
    /// For requests of up to 256 bytes, 512 bytes, and so on.
    static constexpr size_t kSizeClasses = 11;
    static size_t sizeClassOf(uint64_t size, uint64_t alignment);

    void open(TravikArena& arena);
    void reopenArenas();

    std::vector<Ref<TravikArena>> arenas_;
    /// For each size class, the arenas that may have room. The last one is tried first.
    std::map<NYQResourceOptions, std::array<std::vector<TravikArena*>, kSizeClasses>> open_;
    std::shared_ptr<TravikArena::Returns> returns_ = std::make_shared<TravikArena::Returns>();
};

}  // namespace nyxel
