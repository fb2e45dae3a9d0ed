// Whatever the compiler reports of a function arrives in the words that it is for, and changes no other.
#include "hardware/raster/zqvs_pass_info.h"
#include "tests/programs/pipeline_work.h"

namespace ZQV {
namespace {

using Work = PipelineWork;

// Each entry of the table pairs reported fields with a hand-written edit of the work that the
// program produces without them. For each function and field text, the test runs the pipeline once
// plain and once with the fields, applies the edit to a copy of the plain result, and asks for no
// difference between that copy and what was found. Changes of the direct draw are carried over to
// the indirect one, and grown spill pools are taken from the found work before comparing. Plain
// results are kept by function name and shared between entries. A second check then compares the
// pass set up for indirect commands with what the draw turned out to need.
constexpr uint32_t kBytes = 64;
// Sizes are reported in bytes but expected in words of four bytes, so a reported 64 has to arrive
// as 16.
constexpr uint32_t kWords = kBytes / 4;

// One entry stands for every pairing of its functions with its field texts, each run separately,
// so the same edit has to hold for all of them.
struct Effect {
    // These strings choose the function in the run and are also the keys under which plain results
    // are kept, so "Mesh" and "Mesh alone" have separate ones. The test also looks for "Tile" by
    // this spelling.
    std::vector<const char*> functions;
    /// Each of them has the effect by itself.
    std::vector<const char*> fields;
    // A plain function pointer, so the lambdas of the table cannot capture anything. It edits a
    // copy of the plain result and must touch each thing that the fields change, since whatever it
    // leaves out shows up as a difference.
    void (*apply)(Work&);
    /// The spill pool grows as well, by what its own tests say.
    bool growsSpill = false;
};

// Separate strings in a field list are tried one after another, while keys joined by a comma
// within one string are reported together. An edit with |= can only add bits to the plain value,
// so a field that must drop or replace bits goes through set or a plain assignment. Expected
// numbers are written out where they differ from the reported ones: 60 bytes of threadgroup memory
// are answered as 64, and 6 imageblock bytes per thread of a kernel count as 8.
const Effect kEffects[] = {
    // Flags of the command.
    {{"Vertex", "Object", "Mesh"},
     {"program: {sets_command_flag: true}"},
     [](Work& work) { work.render.tiling.firstProgramFlag = 1; }},
    {{"Vertex", "Object", "Mesh"},
     {"linker: {sets_second_command_flag: true}"},
     [](Work& work) { work.render.tiling.secondProgramFlag = 1; }},
    {{"Fragment"},
     {"program: {sets_command_flag: true}"},
     [](Work& work) { work.render.render.common.firstProgramFlag = 1; }},
    {{"Fragment"},
     {"linker: {sets_second_command_flag: true}"},
     [](Work& work) { DepthStencilWords::kSkipsCleanDepth.set(work.render.render.common.depthStencil.control, 0); }},
    {{"Fragment"},
     {"program: {sets_fragment_flag: true}"},
     [](Work& work) { work.render.render.common.fragmentFlag = 1; }},
    {{"Fragment"},
     {"program: {has_buffer_stores: true}", "program: {has_texture_stores: true}", "program: {has_atomics: true}",
      "program: {has_other_stores: true}", "program: {accesses_memory: true}"},
     [](Work& work) { work.render.render.common.fragmentFeature = FragmentFeature::MemoryAccess; }},
    {{"Vertex"},
     {"program: {has_buffer_stores: true}", "program: {has_texture_stores: true}", "program: {has_other_stores: true}"},
     [](Work& work) { work.vertex.control |= VertexShaderWords::kHasStores(1); }},

    // Memory: what the program spills, and what its state load does.
    {{"Vertex"},
     {"program: {spill_bytes: 64}"},
     [](Work& work) {
         work.loads[RenderStage::Vertex].spillWords = kWords;
         // The word already holds the total of the plain run, so that is read and raised by one.
         // Combining a 1 into it with |= would change nothing whenever the plain total is odd.
         OutputSizesWord::kTotalWords.set(work.vertex.outputSizes,
                                          OutputSizesWord::kTotalWords.get(work.vertex.outputSizes) + 1);
     }},
    {{"Fragment"},
     {"program: {spill_bytes: 64}"},
     [](Work& work) {
         work.loads[RenderStage::Fragment].spillWords = kWords;
         // Spilling alone moves the fragment feature to the same value that reported stores and
         // atomics lead to, so this entry has two effects where the object, tile and kernel ones
         // have one.
         work.render.render.common.fragmentFeature = FragmentFeature::MemoryAccess;
     }},
    {{"Object"},
     {"program: {spill_bytes: 64}", "program: {base_spill_bytes: 64}"},
     [](Work& work) { work.loads[RenderStage::Object].spillWords = kWords; }},
    {{"Tile"},
     {"program: {spill_bytes: 64}", "program: {base_spill_bytes: 64}"},
     [](Work& work) { work.loads[RenderStage::Tile].spillWords = kWords; }},
    {{"Kernel"},
     {"program: {spill_bytes: 64}", "program: {base_spill_bytes: 64}"},
     [](Work& work) { work.kernelLoad.spillWords = kWords; }},
    {{"Vertex"},
     {"program: {invariant_spill_bytes: 65536}"},
     [](Work& work) { work.vertex.program.countAndAddressHigh |= StageProgramWords::kSpillWords(65536 / 4); },
     true},
    {{"Object"},
     {"program: {invariant_spill_bytes: 65536}"},
     [](Work& work) { work.geometry.objectProgram.countAndAddressHigh |= StageProgramWords::kSpillWords(65536 / 4); },
     true},
    {{"Mesh"},
     {"program: {invariant_spill_bytes: 65536}"},
     [](Work& work) { work.geometry.meshProgram.countAndAddressHigh |= StageProgramWords::kSpillWords(65536 / 4); },
     true},
    {{"Fragment"},
     {"program: {invariant_spill_bytes: 65536}"},
     [](Work& work) {
         // The invariant part of the spill goes into the program's own words, not into the state
         // load: 65536 bytes become 16384 words. The |= keeps the rest of the word, which holds
         // other things beside the count.
         work.fragment.program.countAndAddressHigh |= StageProgramWords::kSpillWords(65536 / 4);
         work.render.render.common.fragmentFeature = FragmentFeature::MemoryAccess;
     },
     true},
    {{"Tile"},
     {"program: {invariant_spill_bytes: 65536}"},
     [](Work& work) { work.fragment.program.countAndAddressHigh |= StageProgramWords::kSpillWords(65536 / 4); },
     true},
    {{"Kernel"},
     {"program: {invariant_spill_bytes: 65536}"},
     [](Work& work) { work.launch.program |= CDM::LaunchProgramWord::kInvariantSpillWords(65536 / 4); },
     true},

    // Interface registers.
    {{"Vertex"}, {"program: {ipr_bytes: 64}"}, [](Work& work) { work.loads[RenderStage::Vertex].iprWords = kWords; }},
    {{"Fragment"},
     {"program: {ipr_bytes: 64}"},
     [](Work& work) { work.loads[RenderStage::Fragment].iprWords = kWords; }},
    {{"Kernel"}, {"program: {ipr_bytes: 64}"}, [](Work& work) { work.kernelLoad.iprWords = kWords; }},
    {{"Vertex"},
     {"program: {invariant_ipr_bytes: 64}"},
     [](Work& work) { work.vertex.sizes |= VertexShaderWords::kIprWords(kWords); }},
    {{"Object"},
     {"program: {invariant_ipr_bytes: 64}"},
     [](Work& work) { work.geometry.sizes |= ObjectStageWords::kIprWords(kWords); }},
    {{"Mesh"},
     {"program: {invariant_ipr_bytes: 64}"},
     [](Work& work) { work.geometry.sizes |= MeshStageWords::kIprWords(kWords); }},
    {{"Fragment", "Tile"},
     {"program: {invariant_ipr_bytes: 64}"},
     [](Work& work) { work.fragment.sizes |= FragmentStateWords::kIprWords(kWords); }},
    {{"Kernel"},
     {"program: {invariant_ipr_bytes: 64}"},
     [](Work& work) { work.launch.header |= CDM::LaunchHeaderWord::kInvariantIprWords(kWords); }},
    {{"Fragment", "Tile"}, {"program: {launch_flags: 1}"}, [](Work& work) { work.fragment.launchFlags = 1; }},
    {{"Kernel"},
     {"program: {launch_flags: 1}"},
     [](Work& work) { work.launch.header |= CDM::LaunchHeaderWord::kLaunchFlag(1); }},

    // What a fragment function reads, and how it is drawn.
    {{"Fragment"},
     {"fragment_link: {reads_depth: true}"},
     [](Work& work) { work.outputs.outputs |= FragmentInputWord::kDepth(1); }},
    {{"Fragment"},
     {"fragment_link: {needs_multisample_buffer: true}"},
     [](Work& work) { work.raster.control |= PipelineRasterRecord::MsFsBufferNeeded(1); }},
    {{"Fragment"},
     {"fragment: {iterations: [{kind: 7, component_count: 1}]}"},
     [](Work& work) {
         // A single iteration reaches beyond the fragment function: the raster record and the
         // control word of the vertex stage change along with the fragment's own counts and
         // varyings.
         work.outputs.outputs |= FragmentInputWord::kHasInputs(1);
         work.raster.control |= PipelineRasterRecord::PrimitiveIdPres(1);
         work.vertex.control |= VertexShaderWords::kPrimitiveId(1);
         // Assigned, not combined, so the expected word holds a leading count of one and nothing
         // else from the plain run.
         work.fragment.varyingCounts = FragmentStateWords::kLeadingCount(1);
         work.fragmentVaryings = {0x101, 0x60};
     }},
    {{"Fragment"},
     {"fragment: {iterations: [{kind: 8, component_count: 1}]}"},
     [](Work& work) {
         // This entry and the next differ only in the source of the iteration. Source 1 sets the
         // second barycentric bit in place of the first, and the last varying word becomes 0x1AD
         // instead of 0x1BD; the other expectations are the same.
         work.outputs.outputs |= FragmentInputWord::kHasInputs(1) | FragmentInputWord::kFirstBarycentric(1);
         work.fragment.varyingCounts = FragmentStateWords::kLeadingCount(1);
         work.fragmentVaryings = {0x203, 0x1BD};
     }},
    {{"Fragment"},
     {"fragment: {iterations: [{kind: 8, source: 1, component_count: 1}]}"},
     [](Work& work) {
         work.outputs.outputs |= FragmentInputWord::kHasInputs(1) | FragmentInputWord::kSecondBarycentric(1);
         work.fragment.varyingCounts = FragmentStateWords::kLeadingCount(1);
         work.fragmentVaryings = {0x203, 0x1AD};
     }},
    {{"Fragment"},
     {"fragment_link: {has_unlinked_varyings: true}"},
     [](Work& work) { work.vertexKey.manufactureUnlinkedVaryings = 1; }},
    {{"Fragment"},
     {"fragment: {pass_kind: 1}"},
     [](Work& work) {
         // The pass kind brings the disabled triangle merge with it, so both are expected although
         // only the kind is reported. The entry after this one reports the merge alone and expects
         // only that bit.
         work.fragments.control |=
             FragmentControlBits::kPasstype(PassType::Feedback) | FragmentControlBits::kTriMergeDisable(1);
     }},
    {{"Fragment"},
     {"fragment_pass: {disables_triangle_merge: true}"},
     [](Work& work) { work.fragments.control |= FragmentControlBits::kTriMergeDisable(1); }},
    {{"Fragment"},
     {"fragment_pass: {shared_components: 1}"},
     [](Work& work) { work.fragments.control |= FragmentControlBits::kPasstype(PassType::Translucent); }},
    {{"Fragment"}, {"fragment_pass: {pass_components: 1}"}, [](Work& work) { work.fragments.passMask = 1; }},
    {{"Fragment"},
     {"arch: {fragment: {sample_mask_select: true}}"},
     [](Work& work) { work.fragments.control |= FragmentControlBits::kSampleMaskSelect(1); }},
    {{"Fragment"}, {"load_shader: {trailer: 1}"}, [](Work& work) { work.loads[RenderStage::Fragment].trailer = 1; }},
    {{"Fragment"}, {"fragment: {coefficient_registers: 64}"}, [](Work&) {}, true},
    {{"Fragment"},
     {"program: {spill_bytes: 64}, load_shader: {second_fragment: {spill_coefficient_registers: 64}}"},
     [](Work& work) {
         // The first two edits are those of the entry that reports only the spilled bytes. The
         // coefficient registers of the second fragment add the two-pass bit and the growth of the
         // pool.
         work.loads[RenderStage::Fragment].spillWords = kWords;
         work.render.render.common.fragmentFeature = FragmentFeature::MemoryAccess;
         work.fragments.control |= FragmentControlBits::kTwoPassFbOpa(1);
     },
     true},

    // What a function before the rasteriser puts out.
    {{"Vertex"},
     {"vertex: {writes_point_size: true}"},
     [](Work& work) { work.outputs.outputs |= OutputState::kPointSize(1); }},
    {{"Mesh"},
     {"mesh: {writes_point_size: true}"},
     [](Work& work) { work.outputs.outputs |= OutputState::kPointSize(1); }},
    {{"Mesh"},
     {"mesh: {topology: 1}"},
     [](Work& work) {
         // The topology is spread over four places, and the merge bit is needed in the control
         // words of both the tests and the fragments. Leaving out either would be reported as a
         // difference.
         work.tests.control |= ISPControlWord::TriMergeDisable(1);
         work.fragments.control |= ISPControlWord::TriMergeDisable(1);
         work.fragments.setFaces(ISPFaceWord::Objtype, ISPObjectType::Line);
         // The primitive is a field with a value of its own in the plain draw, so it is replaced;
         // combining the two values with |= could give a third primitive.
         VDM::DrawWord::kPrimitive.set(work.draw[0], VDM::Primitive::Line);
     }},
    {{"Object"},
     {"object: {payload_bytes: 64}"},
     [](Work& work) {
         work.render.tiling.usesObjectPayload = 1;
         // The payload is counted in whole KiB, and 64 bytes are expected to take up one, not
         // zero.
         work.geometry.payload |= VDM::GeometryState::kPayloadKiB(1);
     }},
    {{"Mesh"}, {"mesh: {needs_threadgroup_counts: true}"}, [](Work& work) { work.objectKey.meshNeedsTGCounts = 1; }},
    {{"Mesh"},
     {"mesh: {needs_object_grid_position: true}"},
     [](Work& work) { work.objectKey.meshNeedsOSGridPosition = 1; }},
    {{"Mesh alone"}, {"mesh: {needs_threadgroup_counts: true}"}, [](Work& work) { work.passThroughKey = 1; }},
    {{"Mesh alone"}, {"mesh: {needs_object_grid_position: true}"}, [](Work& work) { work.passThroughKey = 2; }},
    {{"Object"},
     {"threadgroup: {memory_words: 64}"},
     [](Work& work) { work.loads[RenderStage::Object].localMemoryBytes = 4 * 64; },
     true},
    {{"Kernel"},
     {"threadgroup: {memory_words: 64}", "program: {lm_spill_bytes: 8}"},
     [](Work& work) { work.kernelLoad.localMemoryBytes = 4 * 64; },
     true},

    // What only the application is told.
    {{"Kernel"}, {"program: {threadgroup_memory_bytes: 60}"}, [](Work& work) { work.answers.threadgroupBytes = 64; }},
    {{"Fragment"},
     {"arch: {fragment: {imageblock_sample_bytes: 6}}"},
     [](Work& work) { work.answers.imageblockBytes = 4 * 2 * 6; }},
    {{"Tile"},
     {"arch: {tile: {imageblock_sample_bytes: 6}}"},
     [](Work& work) { work.answers.imageblockBytes = 4 * 2 * 6; }},
    {{"Tile"}, {"arch: {tile: {max_threads_per_threadgroup: 512}}"}, [](Work& work) { work.answers.maxThreads = 512; }},
    {{"Kernel"},
     {"arch: {compute: {imageblock_bytes_per_thread: 6}}"},
     [](Work& work) { work.answers.imageblockBytes = 4 * 2 * 8; }},
};

/// An indirect draw differs from the plain one in the same bits as a direct draw.
void followDirectDraw(Work& changed, const Work& plain) {
    // Words equal to a default-made record mean that the plain run had no indirect draw. They must
    // then stay as they are, or the direct draw's changes would make up a record that the found
    // work lacks.
    const bool hasRecord = plain.indirect != SharedDrawWords{};
    for (size_t word = 0; word < changed.indirect.size() && hasRecord; ++word) {
        // The inner XOR leaves just the bits that the effect changed in the direct draw, and the
        // outer one flips those in the indirect words. If a direct word goes from 0x5 to 0x7, the
        // difference is 0x2, and an indirect 0x15 becomes 0x17. Bits in which the two draws differ
        // anyway are kept.
        changed.indirect[word] ^= changed.direct()[word] ^ plain.direct()[word];
    }
}

/// Takes over what the spill pool of `found` has grown to.
void takeSpill(Work& expected, const Work& found) {
    // Gathered over the three pools, so growth in one of them is enough.
    bool grown = false;
    const auto take = [&](ZQVUMADescRec& pool, const ZQVUMADescRec& larger) {
        // The sizes have to be compared before the next line overwrites the pool, because
        // afterwards both would be equal.
        grown |= larger.minimumPoolBytes > pool.minimumPoolBytes || larger.idealPoolBytes > pool.idealPoolBytes;
        pool = larger;
    };
    take(expected.render.tiling.spill, found.render.tiling.spill);
    take(expected.render.render.common.spill, found.render.render.common.spill);
    take(expected.compute.spill, found.compute.spill);
    // With the pools copied, the later comparison can no longer tell whether they changed, so
    // growth has to be asked for here. A failure is recorded without stopping, and the remaining
    // words are still compared.
    EXPECT_TRUE(grown) << "the spill pool is no larger";
}

/// An encoder does not know which pipelines its indirect commands will run, so their pass allows for all of them.
std::string lacksOfCommandPass(const Work& work) {
    std::string text;
    // Only a smaller value for the commands is a lack; allowing for more than the draw needs is
    // fine. Flags are compared as 0 and 1, so a flag set for the draw but not for the commands is
    // reported, and the reverse is not.
    const auto compare = [&](const char* name, uint64_t ofDraw, uint64_t ofCommand) {
        text += ofCommand < ofDraw ? sys::format("\n  %s: %lu in place of %lu", name, ofCommand, ofDraw) : "";
    };
    // The pool of commands counts with the usual tile memory, where a draw's counts with that of its pass.
    constexpr uint64_t kTileBytes = 64 * 4096;
    const auto compareSpill = [&](const char* name, const ZQVUMADescRec& ofDraw, const ZQVUMADescRec& ofCommand) {
        // The 262144 bytes of tile memory are added to the commands' side to make both pools
        // comparable: a draw's minimum of 1000000 is covered from 737856 on. The ideal size is not
        // compared.
        compare(name, ofDraw.minimumPoolBytes, ofCommand.minimumPoolBytes + kTileBytes);
    };
    const auto& [tiling, render] = work.render;
    const auto& [commandTiling, commandRender] = work.renderOfCommand;
    compare("first flag", tiling.firstProgramFlag, commandTiling.firstProgramFlag);
    compare("second flag", tiling.secondProgramFlag, commandTiling.secondProgramFlag);
    compare("object payload", tiling.usesObjectPayload, commandTiling.usesObjectPayload);
    compare("first fragment flag", render.common.firstProgramFlag, commandRender.common.firstProgramFlag);
    compare("fragment flag", render.common.fragmentFlag, commandRender.common.fragmentFlag);
    // Features are compared by their numeric value, so one with a higher number counts as covering
    // those below it. The order of the enumerators therefore matters here.
    compare("fragment feature", toUnderlying(render.common.fragmentFeature),
            toUnderlying(commandRender.common.fragmentFeature));
    constexpr auto kSkipsCleanDepth = DepthStencilWords::kSkipsCleanDepth;
    // The bit says that the store is skipped, so it is negated to make the greater demand the
    // larger number. A draw that stores gives 1, commands that skip give 0, and 0 < 1 is reported.
    compare("store of clean depth", !kSkipsCleanDepth.get(render.common.depthStencil.control),
            !kSkipsCleanDepth.get(commandRender.common.depthStencil.control));
    compareSpill("geometry spill", tiling.spill, commandTiling.spill);
    compareSpill("fragment spill", render.common.spill, commandRender.common.spill);
    compareSpill("compute spill", work.compute.spill, work.computeOfCommand.spill);
    return text;
}

TEST(ReplyFields, EachArrivesInTheWordsThatItIsFor) {
    // Filled on demand and kept across entries, so a function's plain run is normally made once
    // however many fields are tried on it.
    std::map<std::string, Work> plain;
    for (const Effect& effect : kEffects) {
        for (const std::string function : effect.functions) {
            for (const char* fields : effect.fields) {
                SCOPED_TRACE(function + ", " + fields);
                // Declared outside the lambda because the check of the command pass reads the
                // result of the last run after the lambda has returned.
                Work found;
                // Each call runs the function with its fields afresh, but makes the plain run only
                // if none is stored.
                const auto differences = [&] {
                    if (!plain.contains(function)) {
                        plain[function] = PipelineRun().withFunction(function, "");
                    }
                    found = PipelineRun().withFunction(function, fields);
                    // A copy, since the edits below would otherwise spoil the plain result for
                    // later entries.
                    Work expected = plain[function];
                    effect.apply(expected);
                    // This has to come after the effect, as it derives the indirect bits from what
                    // the effect did to the direct draw.
                    followDirectDraw(expected, plain[function]);
                    if (effect.growsSpill) {
                        takeSpill(expected, found);
                    }
                    return differencesOf(found, expected);
                };
                // The driver compiles programs for its passes on other threads, which seldom, but now and then, moves
                // what follows to other addresses. A real difference comes back.
                for (int tries = 0; tries < 4 && differences() != ""; ++tries) {
                    // Dropping the stored result makes the next call repeat the plain run too, so
                    // that both sides are made close together and see the same addresses.
                    plain.erase(function);
                }
                // If a try came out equal, the plain result is still stored and nothing is run
                // again. After four failed tries it has been erased, so a fifth run decides, and
                // its differences become the message.
                EXPECT_EQ(plain.contains(function) ? "" : differences(), "");
                // Tile functions are left out of the comparison with the commands' pass; the
                // others, kernels included, go through it.
                EXPECT_EQ(function == "Tile" ? "" : lacksOfCommandPass(found), "");
            }
        }
    }
}

}  // namespace
}  // namespace ZQV
