/*
 * Builds the driver's framebuffer libraries on demand and keeps them in a table in the device's
 * slots. A request first searches the table under its lock, then compiles with the lock released,
 * and locks again to store the result. Threads that miss together may each compile the same key.
 */
#include "programs/driver/zqvs_stateless_libraries.h"

#include "device/zqvs_device.h"
#include "hardware/zqvs_reply_metadata.h"
#include "programs/driver/zqvs_driver_compile.h"

namespace ZQV {
namespace {

struct StatelessLibraries {
    static constexpr auto kSlot = DeviceSlot::StatelessLibraries;

    sys::UnfairLock lock;
    std::unordered_map<StatelessPSODynamicLibraryKey, StatelessPSODynamicLibrary, ProgramKeyHash> libraries;
};

StatelessPSODynamicLibrary libraryFrom(Device& device, const ZQKDeserializedReply& reply) {
    // These masks stay when the reply has no linker metadata: 0xF is binary 1111, so all four
    // components count as read and written.
    constexpr uint32_t kAllComponents = 0xF;
    StatelessPSODynamicLibrary result{
        ZQVQ7TFamilyDynamicLibrary::initWithCompilerReply(reply, "driver-install-name", device.object), kAllComponents,
        kAllComponents};
    if (!reply.bytes(ReplySection::LinkerMetadata).empty()) {
        const auto& list =
            metadata::items(metadata::orEmpty(reply.linkerRoot().builtin_state()).framebuffer_components());
        const auto& components = metadata::orEmpty(list.size() != 0 ? list[0] : nullptr);
        result.inputComponents = components.read();
        result.outputComponents = components.written();
    }
    return result;
}

}  // namespace

StatelessPSODynamicLibrary getStatelessPSODynamicLibrary(Device& device, const StatelessPSODynamicLibraryKey& key) {
    StatelessLibraries& cache = device.slots.getOrCreate<StatelessLibraries>();
    {
        const std::lock_guard guard(cache.lock);
        if (const auto entry = cache.libraries.find(key); entry != cache.libraries.end()) {
            return entry->second;
        }
    }
    // Declared before the guard: if another thread has stored the library, this copy is destroyed after unlocking.
    StatelessPSODynamicLibrary result;
    compileDriverProgram(
        device, key, [&](const ZQKDeserializedReply& reply) { result = libraryFrom(device, reply); },
        FailureReport::MessageOnly);
    const std::lock_guard guard(cache.lock);
    // emplace keeps an entry that is already there, so callers that raced on one key all get the
    // library that was stored first.
    return cache.libraries.emplace(key, result).first->second;
}

}  // namespace ZQV
