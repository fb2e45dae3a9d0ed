// Reading the metadata of a compiler reply, where an absent table, list or string counts as empty.
#pragma once

#include "hardware/shader/zqvs_argument_mask.h"
#include "hardware/shader/zqvs_program_bindings.h"
#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/zqvs_reply_metadata_generated.h"

#include <span>
#include <string_view>

namespace ZQV::metadata {

/// The table or, if it is null, an empty one: `orEmpty(root.fragment()).pass_kind()`.
template <class Table>
const Table& orEmpty(const Table* table) {
    // An empty FlatBuffers table: its vtable of 4 bytes, followed by the table itself, which refers back to the vtable.
    alignas(4) static constexpr uint8_t kEmpty[8] = {4, 0, 4, 0, 4, 0, 0, 0};
    return table ? *table : *reinterpret_cast<const Table*>(kEmpty + 4);
}

/// The list or, if it is null, an empty one: `for (const Binding* binding : items(program.buffers()))`.
template <class T>
const flatbuffers::Vector<T>& items(const flatbuffers::Vector<T>* list) {
    alignas(8) static constexpr uint8_t kEmpty[8] = {};
    return list ? *list : *reinterpret_cast<const flatbuffers::Vector<T>*>(kEmpty + 4);
}

template <class T>
T itemOrZero(const flatbuffers::Vector<T>* list, size_t index) {
    return list && index < list->size() ? flatbuffers::EndianScalar(loadUnaligned<T>(list->Data() + index * sizeof(T)))
                                        : T{};
}

inline std::string_view text(const flatbuffers::String* string) {
    return string ? std::string_view(string->c_str(), string->size()) : std::string_view();
}

inline const char* cString(const flatbuffers::String* string) {
    return string ? string->c_str() : "";
}

/// The root of a verified buffer, or an empty table if the buffer is empty.
template <class Root>
const Root& rootOf(std::span<const uint8_t> buffer) {
    return orEmpty(buffer.empty() ? nullptr : flatbuffers::GetRoot<Root>(buffer.data()));
}

/// The offset of the program's constants in its metadata buffer. The buffer's size if there are none.
inline uint32_t constantsOffset(std::span<const uint8_t> buffer) {
    const auto* constants = orEmpty(rootOf<ProgramRoot>(buffer).program()).constants();
    return narrow<uint32_t>(constants ? static_cast<size_t>(constants->data() - buffer.data()) : buffer.size());
}

/// The size of a texture's descriptor in a program's texture table, in entries of 8 bytes.
inline constexpr uint32_t kTextureEntries = 4;

/// The sizes of a program's binding tables, in entries of 8 bytes. Driver constants have entries of 4 bytes.
struct BindingTableSizes {
    uint32_t textures;
    uint32_t samplers;
    uint32_t buffers;
    uint32_t driverConstants;
};

inline BindingTableSizes bindingTableSizes(const ProgramInfo& program) {
    return {(program.texture_table_bytes() + 7) / 8, (program.sampler_table_bytes() + 7) / 8,
            (program.buffer_table_bytes() + 7) / 8, (program.driver_constant_bytes() + 3) / 4};
}

inline bool hasSideEffects(const ProgramInfo& program) {
    return program.has_buffer_stores() || program.has_texture_stores() || program.has_atomics() ||
           program.has_other_stores();
}

inline ArgumentMask writableTextures(const LinkerInfo& linker) {
    return {uint64_t{linker.writable_textures_middle()} << 32 | linker.writable_textures_low(),
            linker.writable_textures_high()};
}

inline RayPayloadNeeds rayPayloadOf(const LinkerInfo& linker) {
    return {linker.ray_user_payload_bytes(), linker.ray_user_payload_alignment(), linker.ray_driver_payload_bytes(),
            linker.ray_instance_levels(), linker.ray_traversal_depth()};
}

inline RayPayloadNeeds rayPayloadOf(const IntersectionInfo& function) {
    return {.userBytes = function.user_payload_bytes(),
            .userAlignment = function.user_payload_alignment(),
            .driverBytes = function.driver_payload_bytes(),
            .instanceLevels = function.instance_levels()};
}

inline bool readsThreadgroupRegisters(const ProgramInfo& program) {
    constexpr uint64_t kThreadgroupRegisters = 0x3F000000000777;
    for (const uint32_t number : items(program.special_registers())) {
        if (number < 64 && testBit(kThreadgroupRegisters, number)) {
            return true;
        }
    }
    return false;
}

}  // namespace ZQV::metadata
