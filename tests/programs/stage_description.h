// What a pipeline's stage has become, as text without addresses: equal stages read the same wherever their memory lies.
#pragma once

#include "programs/pipelines/zqvs_linked_stage.h"
#include "programs/variants/zqvs_fragment_variants.h"
#include "programs/variants/zqvs_geometry_variants.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "tests/support/every_variant.h"
#include "tests/support/record_words.h"
#include "tests/support/state_load_decoder.h"

#include <sstream>

namespace ZQV {

/// The program, its intersection functions and its libraries.
inline std::vector<DynamicLoader::ModuleInfo> imagesOf(const LinkedStage& stage) {
    // The order is fixed: the stage's own program is image 0, then come the intersection pipelines
    // set by set, then the libraries. placeOf() prints these positions, so another order here
    // would change the text.
    std::vector<DynamicLoader::ModuleInfo> images{stage.stageVariant()->moduleInfo()};
    for (const auto& set : stage.intersection_pipeline_sets) {
        for (size_t i = 0; i < set->pipelines().size(); ++i) {
            images.push_back(set->moduleInfo(i));
        }
    }
    for (const DynamicLibrary::Use& library : stage.dylib_resources) {
        images.push_back(library->moduleInfo());
    }
    return images;
}

class StageDescription {
public:
    // The images are gathered before the body runs, because describeProgram() looks addresses up
    // in them through placeOf(). The body then writes the whole text at once, and text() only
    // returns it.
    explicit StageDescription(const LinkedStage& stage) : images_(imagesOf(stage)) {
        describeProgram(*stage.stageVariant());
        describeState(stage.loader_runtime_state);
        for (const auto& set : stage.intersection_pipeline_sets) {
            // The count comes before the programs, so an empty set still leaves a line, and it
            // stays clear where one set ends and the next begins.
            line("intersection function", set->hasFunctionHandle(), set->pipelines().size());
            for (const IntersectionPipeline& pipeline : set->pipelines()) {
                describeProgram(*pipeline.variant);
                describeState(pipeline.runtimeState);
            }
        }
        for (const DynamicLibrary::Use& library : stage.dylib_resources) {
            // A library is told by its name and code size; its address stays out of the text.
            line("library", library->name(), library->codeSize());
        }
    }

    std::string text() const { return text_.str(); }

private:
    // The values follow in the order of the arguments, each after a space: line("uses", 1, 2)
    // writes "uses: 1 2" and ends the line.
    void line(const char* name, const auto&... values) {
        text_ << name << ':';
        (put(values), ...);
        text_ << '\n';
    }
    void list(const char* name, const auto& values) {
        text_ << name << ':';
        std::ranges::for_each(values, [this](const auto& value) { this->put(value); });
        text_ << '\n';
    }
    template <class Value>
    void put(const Value& value) {
        if constexpr (std::is_arithmetic_v<Value>) {
            // The unary plus promotes narrow types to int. Without it a uint8_t of 65 would be
            // written as the letter A and not as 65.
            text_ << ' ' << +value;
        } else {
            text_ << ' ' << value;
        }
    }

    /// The image and the section that an address lies in, or else the number itself.
    std::string placeOf(uint64_t address) const {
        for (size_t image = 0; image < images_.size(); ++image) {
            const auto& [code, constants, strings, data, common] = images_[image].sections;
            for (const auto& [name, section] : {std::pair{"code", code},
                                                {"constants", constants},
                                                {"strings", strings},
                                                {"data", data},
                                                {"common", common}}) {
                // The subtraction is unsigned, so one comparison checks both ends. For a section
                // of 0x100 bytes at 0x1000, address 0x1010 gives 0x10 and matches, while 0x0FF0
                // wraps to a huge number and does not. A section of size 0 matches nothing.
                if (address - section.gpuAddress < section.size) {
                    return sys::format("image %zu's %s + %lu", image, name, address - section.gpuAddress);
                }
            }
        }
        // An address outside these sections is written as it is, in decimal, so it must be the
        // same number in two stages for their texts to agree.
        return std::to_string(address);
    }

    void describeProgram(const LinkedProgramVariant& program) {
        line("program", program.function_name, program.request_hash, program.code().size());
        const ProgramUse use = program.use();
        for (const ArgumentMask& mask : {use.buffers, use.writtenBuffers, use.textures, use.writtenTextures}) {
            line("uses", mask.low, mask.high);
        }
        const ProgramNeeds& needs = program.view().needs;
        line("needs", needs.spill_and_tls_bytes, needs.ipr_buffer_bytes);
        list("threadgroup buffers", program.view().threadgroupBuffers);
        describeStageWords(program);
        // An intersection program ends here, with its sizes, masks and needs. What follows binds a
        // program to an argument block and traces its state load, which is done for the other
        // types only.
        if (program.row().type == ProgramVariantType::Intersection) {
            return;
        }

        const test::BoundProgram bound(program);
        list("arguments", bound.block);
        const ProgramBlock& data = program.esl_state.data().block();
        // The trace can read two ranges: the bound argument block, as an index of 32-bit words,
        // and the program's own data block, by byte offset. Any other address reads as 0. An
        // address below either start wraps to a large unsigned number and so fails the size check.
        const auto readMemory = [&](uint64_t address) {
            const uint64_t word = (address - bound.kBlockAddress) / 4;
            return word < bound.block.size() ? bound.block[word]
                   : address - data.address() < data.size()
                       ? loadUnaligned<uint32_t>(data.data() + (address - data.address()))
                       : 0;
        };
        const test::StateLoadTrace loads = test::traceStateLoad(
            bound.program, {.readMemory = readMemory, .inlineCodeOffset = bound.view.encoder.inlineCodeOffset()});
        // Values that the program does not load are written as 0, and missing local memory as the
        // encoding of a default SpecLM, so the line has the same number of fields for each
        // program. The shader's address goes through placeOf(), since the number itself depends on
        // where the code was placed.
        line("loads", placeOf(loads.shaderAddress.value_or(0)), loads.codeSizeClass, loads.spillWords, loads.iprWords,
             loads.profileControl.value_or(0), loads.trailer.value_or(0),
             loads.localMemory.value_or(SpecLM()).encode());
        list("instructions", loads.listing);
        for (const auto& [index, word] : loads.uniforms) {
            // A word from the program's own data block is given by its offset there, because the
            // block's address may differ between equal stages. With the block at 0x5000, address
            // 0x5010 is written as 16. Words from elsewhere keep their full address.
            const bool isOwnData = word.address - data.address() < data.size();
            line("register", index, toUnderlying(word.origin), word.value,
                 word.address - (isOwnData ? data.address() : 0));
        }
        line("runs indirectly", program.esl_state.hasExecuteIndirectProgram(), program.esl_state.indirectProgramSize(),
             program.esl_state.gatherTableSize());
    }

    /// What the program's kind adds.
    void describeStageWords(const LinkedProgramVariant& program) {
        // The first cast that succeeds decides. A class that derives from another one in this
        // chain must therefore be tested before its base. A kind that matches none of them adds
        // nothing to the text.
        if (const auto* kernel = dynamic_cast<const ComputeProgramVariant*>(&program)) {
            list("launch", test::wordsOf(kernel->launchTemplate));
            line("threads", kernel->max_total_threads_per_threadgroup, kernel->compiler_max_total_threads);
        } else if (const auto* fragment = dynamic_cast<const FragmentProgramVariant*>(&program)) {
            line("pass", fragment->isp_control_bits, fragment->logical_input_mrt_mask,
                 fragment->logical_output_mrt_mask, fragment->needsSpecialization(), fragment->fragment_input_word,
                 fragment->coefficientRegisters, fragment->sample_count, fragment->color_sample_count);
            list("fragment", test::wordsOf(fragment->fragmentStateWords));
        } else if (const auto* tile = dynamic_cast<const TileProgramVariant*>(&program)) {
            line("tile", tile->max_total_threads_per_threadgroup, tile->imageblockSampleBytes, tile->passControlMask);
        } else if (const auto* vertex = dynamic_cast<const VertexProgramVariant*>(&program)) {
            line("outputs", vertex->output_state, vertex->patchFragmentVaryings);
            list("vertex", test::wordsOf(vertex->vertexShaderWords));
        } else if (const auto* mesh = dynamic_cast<const MeshProgramVariant*>(&program)) {
            line("outputs", mesh->output_state, mesh->mesh_size_word, mesh->max_threads);
            list("mesh", test::wordsOf(mesh->mesh_load_record));
        } else if (const auto* object = dynamic_cast<const ObjectProgramVariant*>(&program)) {
            line("object", object->payloadBytes, object->max_threads);
            list("object", test::wordsOf(object->stageWords));
        }
    }

    // The binding below names each member of the state, so a member added to RuntimeState stops
    // this from compiling until someone decides whether it belongs in the text. Four members are
    // left out on purpose and are cast to void at the end.
    void describeState(const DynamicLoader::RuntimeState& state) {
        // The tables' sizes depend on the images that the process has placed before.
        const auto& [got, constructors, gotSize, constructorCount, usesIndirectHeaps, registers, spill, baseSpill, ipr,
                     baseIpr, depth, spillEach, builtinSpillEach, iprEach, lm, sgprLm, lmEach, sgprLmEach, dataArea,
                     threadLocal, payload, emulation, sideEffects, readsTgsrs, usesDpg, textureStores, threads,
                     bindings] = state;
        line("state", constructorCount, usesIndirectHeaps, registers, spill, baseSpill, ipr, baseIpr, depth, spillEach,
             builtinSpillEach, iprEach, lm, sgprLm, lmEach, sgprLmEach, dataArea, threadLocal, emulation, sideEffects,
             readsTgsrs, usesDpg, textureStores, threads);
        line("rays", payload.user_payload_align, payload.max_traversal_depth, payload.scs_layout.word());
        (void)got, (void)constructors, (void)gotSize, (void)bindings;
    }

    // A position in this list is the image number that placeOf() prints.
    const std::vector<DynamicLoader::ModuleInfo> images_;
    std::ostringstream text_;
};

}  // namespace ZQV
