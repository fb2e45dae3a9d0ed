#include "compiler/reply/zqvs_program_binding_lists.h"

#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {
namespace {

using namespace metadata;

std::vector<ProgramBindingsAndDMAList::Binding> copyBindings(
    const flatbuffers::Vector<flatbuffers::Offset<Binding>>* list) {
    std::vector<ProgramBindingsAndDMAList::Binding> bindings;
    bindings.reserve(items(list).size());
    for (const Binding* binding : items(list)) {
        bindings.push_back({binding->kind(), binding->slot(), binding->index(), binding->written()});
    }
    return bindings;
}

}  // namespace

GlobalBindingTableLayout globalBindingsOf(const ProgramInfo& program) {
    return {.global_binding_buffers = program.global_buffers(),
            .global_binding_textures = {program.global_textures_low(), program.global_textures_high()},
            .global_binding_samplers = program.global_samplers(),
            .global_binding_tgbuffers = program.global_threadgroup_buffers()};
}

ProgramBindingsAndDMAList::ProgramBindingsAndDMAList(const ZQKDeserializedReply& reply, bool deferred) {
    const ProgramRoot* root =
        deferred ? reply.getBackendMetadataFBPtr(reply.kDeferredAttributesKey) : &reply.programRoot();
    const ProgramInfo& program = orEmpty(orEmpty(root).program());
    textures = copyBindings(program.textures());
    samplers = copyBindings(program.samplers());
    buffers = copyBindings(program.buffers());
    driverConstants = copyBindings(program.driver_constants());
    driverConstantBytes = program.driver_constant_bytes();
    globalBindings = globalBindingsOf(program);

    dmaList.reserve(items(program.loads()).size());
    for (const LoadRecord* load : items(program.loads())) {
        dmaList.push_back({load->kind(), load->buffer(), load->count(), load->destination(), load->offset()});
    }
}

void VisibleFunctionsMap::populate(const ZQKDeserializedReply& reply, uint64_t base) {
    for (const VisibleFunction* function : items(reply.linkerInfo().visible_functions())) {
        addresses_.emplace(text(function->name()), base + function->offset());
    }
}

uint64_t VisibleFunctionsMap::getVisibleFunctionOffset(const char* name) const {
    const auto found = name ? addresses_.find(std::string_view(name)) : addresses_.end();
    return found == addresses_.end() ? kNotFound : found->second;
}

void VisibleFunctionsMap::move(uint64_t distance) {
    for (auto& [name, address] : addresses_) {
        address += distance;
    }
}

}  // namespace ZQV
