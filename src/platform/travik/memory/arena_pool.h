// The arenas in which a device places small buffers.
#pragma once

#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/arena.h"

#include <array>
#include <map>
#include <vector>

namespace nyxel {

/// An arena that has refused a size is passed over for such sizes until a piece comes back to it. So a search costs the
/// same among few arenas and among thousands of full ones. It is not thread-safe, but pieces may go on any thread.
class TravikArenaPool {
public:
    static constexpr uint64_t kArenaSize = 16 * kTravikPageSize;

    /// Empty if no arena with these options has room.
    Ref<TravikSubResource> allocate(uint64_t size, NYQResourceOptions options, uint64_t alignment);
    void add(Ref<TravikArena> arena);
    /// Those that hold nothing leave the pool.
    std::vector<Ref<TravikArena>> takeUnused();

private:
    /// Requests of up to 256 bytes, 512 bytes, and so on.
    static constexpr size_t kSizeClasses = 11;
    static size_t sizeClassOf(uint64_t size, uint64_t alignment);

    void open(TravikArena& arena);
    void reopenArenas();

    std::vector<Ref<TravikArena>> arenas_;
    /// Those that may have room for each class, the one to try first at the end.
    std::map<NYQResourceOptions, std::array<std::vector<TravikArena*>, kSizeClasses>> open_;
    std::shared_ptr<TravikArena::Returns> returns_ = std::make_shared<TravikArena::Returns>();
};

}  // namespace nyxel
