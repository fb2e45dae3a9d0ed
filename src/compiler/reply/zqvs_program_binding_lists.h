// Copies of a reply's lists of bindings, for use when the reply is gone.
#pragma once

#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/shader/zqvs_argument_mask.h"
#include "support/zqvs_string_map.h"

namespace ZQV {

struct ProgramBindingsAndDMAList {
    struct Binding {
        uint8_t kind;
        uint32_t slot;  ///< A BindingWord.
        uint32_t index;
        bool written;

        bool operator==(const Binding&) const = default;
    };

    /// Consecutive uniform registers that the state-load program fills.
    struct DMA {
        uint8_t kind;
        uint32_t buffer;
        uint32_t count;
        uint32_t destination;
        uint32_t offset;

        bool operator==(const DMA&) const = default;
    };

    ProgramBindingsAndDMAList() = default;
    /// `deferred` selects the lists for ProgramVariantType::DeferredAttributes, which are empty if the reply has none.
    explicit ProgramBindingsAndDMAList(const ZQKDeserializedReply& reply, bool deferred = false);

    std::vector<Binding> textures;
    std::vector<Binding> samplers;
    std::vector<Binding> buffers;
    std::vector<Binding> driverConstants;
    uint32_t driverConstantBytes = 0;
    GlobalBindingTableLayout globalBindings;
    std::vector<DMA> dmaList;
};

GlobalBindingTableLayout globalBindingsOf(const metadata::ProgramInfo& program);

/// The addresses of the functions that other programs call through visible-function tables.
class VisibleFunctionsMap {
public:
    static constexpr uint64_t kNotFound = ~uint64_t{0};

    /// `base` is the address of the reply's code. Of functions with the same name, the first counts.
    void populate(const ZQKDeserializedReply& reply, uint64_t base);
    uint64_t getVisibleFunctionOffset(const char* name) const;
    /// Adjusts the addresses for a copy of the code that is `distance` bytes further on.
    void move(uint64_t distance);
    const StringMap<uint64_t>& functions() const { return addresses_; }

private:
    StringMap<uint64_t> addresses_;
};

}  // namespace ZQV
