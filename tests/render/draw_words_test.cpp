// Each setter, and each member of a descriptor, changes the words that it is for and no others. One of them at a time
// changes between two draws.
#include "tests/render/pass_parts_fixture.h"
#include "tests/render/small_tables.h"

#include <nyxel/depth_stencil.h>

#include <sstream>

namespace ZQV {
namespace {

/// All that a draw finds, by "record[word]".
using Found = std::map<std::string, uint32_t>;

// Walks the later draw only, so a word that is found before but not after goes unreported. The map
// sorts by name, and expected texts must follow that order: "bias" before "tests", and "pixel
// code" before "pixel[4]", since a space sorts before a bracket.
std::string changesOf(const Found& before, const Found& after) {
    std::string text;
    for (const auto& [name, word] : after) {
        // A name that the first draw lacked counts as changed even if its word is zero. That is
        // why turning on a depth bias of 2 lists "bias[1]=0 bias[2]=0" beside "bias[0]=40000000".
        if (const auto old = before.find(name); old == before.end() || old->second != word) {
            // Indexed words print their new value in hexadecimal without leading zeros. The two
            // code addresses have names without a bracket and print as the name alone, so that
            // expected texts do not depend on where programs lie in memory.
            text += (text.empty() ? "" : " ") + name + (name.ends_with(']') ? sys::format("=%X", word) : "");
        }
    }
    return text;
}

// Fixture that encodes two draws with one difference between them, gathers the words that each
// draw finds, and compares the difference as text.
class DrawWords : public PassPartsTest {
protected:
    // This body runs after the members below have been initialized, so the plain pipeline already
    // exists when the pass gets its attachments. Nothing in describe() may rely on what is set
    // here.
    DrawWords() {
        useSmallPassTables();
        pass = passWith(0, {});
        attach(pass, kDepthAttachment, {NYQPixelFormat::D32});
        attach(pass, kStencilAttachment, {NYQPixelFormat::S8});
        // The visibility cases among the setters give offsets of 8 and 24 bytes, which need a
        // result buffer in the pass.
        pass.visibilityResultBuffer = newBuffer();
        pass.visibilityResultType = NYQVisibilityResultType::Accumulate;
    }

    // Flattens the state of one draw into named words. Scissor, depth bias, varyings and
    // tessellation words are added only if the draw uses them, so switching one on shows all its
    // words, while switching one off shows only in the word that enables it.
    static Found findingsOf(const KernelCommand& command, const RenderStep& draw) {
        Found found;
        const auto add = [&](const char* name, const Words& words) {
            for (size_t index = 0; index < words.size(); ++index) {
                found[sys::format("%s[%zu]", name, index)] = words[index];
            }
        };
        const test::RenderStreamState& state = *draw.state;
        // Kept in a variable because its control word decides further down whether the scissor and
        // the depth bias are looked up at all.
        const auto tests = state.record<ISPMainRecord>();
        add("tests", test::wordsIn(tests));
        add("fragment", test::wordsIn(state.record<ISPFragmentRecord>()));
        add("winding", test::wordsIn(state.record<WindingRecord>()));
        add("raster", test::wordsIn(state.record<PipelineRasterRecord>()));
        add("outputs", test::wordsIn(state.record<VertexOutputRecord>()));
        add("viewport", state.recordWords(state.kRasterToken));
        add("geometry", state.items.at(VDM::kGeometryControl));
        add("views", state.items.at(VDM::kAmplification));
        // Only draws of patches have these two items. The geometry and amplification items above
        // are read with at(), so a draw without them fails the test instead of passing with fewer
        // words.
        if (state.items.contains(VDM::kTessellationControl)) {
            add("patches", state.items.at(VDM::kTessellationControl));
            add("scale", state.items.at(VDM::kTessellationScale));
        }
        using Fragment = FragmentStateWords;
        const auto fragment = state.record<Fragment>();
        // The array holds one word ahead of the counted ones, hence 1 + count below. With a count
        // of zero the address is not followed.
        if (const uint32_t count = Fragment::kLeadingCount.get(fragment.varyingCounts)) {
            // The type matters: the shift by 32 below must happen in the width of an address, not
            // in that of a 32-bit word.
            const GpuAddress high = Fragment::kVaryingAddressHigh.get(fragment.varyingCounts);
            add("varyings",
                test::readArrayAt<uint32_t>(command.memoryFrom(high << 32 | fragment.varyingAddress), 0, 1 + count));
        }
        if (ISPControlWord::Scenable.get(tests.control)) {
            add("scissor", test::wordsIn(scissorOf(command, draw)));
        }
        if (ISPControlWord::Dbenable.get(tests.control)) {
            // The draw holds only an index, and the biases themselves lie in a table of the whole
            // command. Comparing the entries rather than the index shows the values that the draw
            // gets.
            const uint32_t index = state.record<TableIndexRecord>().depthBias;
            add("bias", test::wordsIn(command.read<DepthBiasBits>(recordOf(command).render.common.depthBiasTable +
                                                                  index * sizeof(DepthBiasBits))));
        }
        // The last member is the number of leading registers to compare: two for the constants of
        // vertexFunction() and nine for those of fragmentFunction(). If either list of constants
        // grows, its number must grow too, or the new registers are dropped unseen.
        for (const auto& [name, program, words] :
             {std::tuple("vertex", state.vertexProgram(), 2u), {"pixel", state.fragmentProgram(), 9u}}) {
            const test::StateLoadTrace registers = registersAt(command, program);
            // Cut to the low 32 bits, which is enough to tell whether two draws run the same code.
            found[name + std::string(" code")] = static_cast<uint32_t>(registers.shaderAddress.value());
            for (const auto& [word, traced] : registers.uniforms) {
                if (word < words) {
                    found[sys::format("%s[%u]", name, word)] = traced.value;
                }
            }
        }
        return found;
    }

    // Expects both draws in the first command. The checked access fails if there are fewer than
    // two draws, and later ones are ignored.
    static std::string changeBetweenDraws(const Commands& commands) {
        const auto draws = test::drawsOf(commands.at(0));
        return changesOf(findingsOf(commands[0], draws.at(0)), findingsOf(commands[0], draws.at(1)));
    }

    // The text in more is joined after the list of constants, so it must hold further top-level
    // entries and no second list of constants.
    Ref<NYQFunction> vertexFunction(const std::string& more = "") {
        return function("Vertex", ("constants: [{kind: 84}, {kind: 85}], " + more).c_str());
    }
    // The constants fill the registers in the order listed: four words, then two, then one each,
    // nine in all. So the blend color is pixel[0] to pixel[3], sample coverage and mask are
    // pixel[4] and pixel[5], the alpha reference is pixel[6], and threadgroup memory of index 2 is
    // pixel[8].
    Ref<NYQFunction> fragmentFunction(const std::string& more = "") {
        return function("Fragment", ("constants: [{kind: 27, words: 4}, {kind: 28, words: 2}, {kind: 25}, {kind: 112}, "
                                     "{kind: 43, slot: 2}], " +
                                     more)
                                        .c_str());
    }

    NYQRenderPipelineDescriptor describe() {
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction = vertexFunction();
        descriptor.fragmentFunction = fragmentFunction();
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        descriptor.depthAttachmentPixelFormat = kDepthFormatOfPass;
        descriptor.stencilAttachmentPixelFormat = kStencilFormatOfPass;
        // Allows the setter case that amplifies to two views.
        descriptor.maxVertexAmplificationCount = 2;
        return descriptor;
    }

    // Must stay declared ahead of the pipeline below, which is built from it; members are
    // initialized in order of declaration.
    const NYQRenderPipelineDescriptor plain = describe();
    const Pipeline state = made(device->newRenderPipelineStateWithDescriptor(plain, &error));
};

template <class AnyEncoder>
struct Setter {
    // A plain function pointer, so the lambdas in the table cannot capture; each case carries its
    // values in its own body.
    void (*set)(AnyEncoder&);
    // The expected text of changesOf(), in its order. It is empty where the setter must leave
    // every gathered word alone.
    const char* changes;
};

template <class AnyEncoder>
std::vector<Setter<AnyEncoder>> setters() {
    using To = AnyEncoder&;
    // The expected words build on the scissor {10, 20, 30, 20} that the test sets first. It puts
    // 10000 into tests[1], and a bias adds 20000: 30200. A scissor word is the first pixel times
    // 10000 plus the end: the viewport {16, 24, 64, 20} cuts x to 16 up to 40, so 100028. Its
    // viewport words are center and half size, 48 and 32, then 34 and -10 with y turned over. A
    // stencil reference of 300 becomes FF, so it is clamped, not cut to its low byte 2C.
    std::vector<Setter<AnyEncoder>> all{
        {[](To encoder) { encoder.setCullMode(NYQCullMode::Front); }, "winding[1]=481"},
        {[](To encoder) { encoder.setCullMode(NYQCullMode::Back); }, "winding[1]=482"},
        {[](To encoder) { encoder.setFrontFacingWinding(NYQWinding::CounterClockwise); }, "winding[1]=10480"},
        {[](To encoder) { encoder.setDepthClipMode(NYQDepthClipMode::Clamp); }, "winding[1]=880"},
        {[](To encoder) { encoder.setTriangleFillMode(NYQTriangleFillMode::Lines); },
         "fragment[1]=4000200 fragment[2]=57E40000 fragment[3]=57E40000 tests[1]=4010200 tests[2]=7240F00 "
         "tests[4]=7240F00"},
        {[](To encoder) { encoder.setLineWidth(2); }, "tests[2]=7201F00 tests[4]=7201F00"},
        {[](To encoder) { encoder.setDepthBias(2, 0, 0); }, "bias[0]=40000000 bias[1]=0 bias[2]=0 tests[1]=30200"},
        {[](To encoder) { encoder.setDepthBias(0, 2, 0.5f); },
         "bias[0]=0 bias[1]=40000000 bias[2]=3F000000 tests[1]=30200"},
        {[](To encoder) { encoder.setDepthBias(0, 0, 2); }, ""},
        // The bias lifts the lines above the surface that they lie on.
        {[](To encoder) {
             // The one case with two setters. Both effects must add up in tests[1]: 4000000 for
             // lines and 20000 for the bias, on top of 10200, give 4030200.
             encoder.setTriangleFillMode(NYQTriangleFillMode::Lines);
             encoder.setDepthBias(2, 0, 0);
         },
         "bias[0]=40000000 bias[1]=0 bias[2]=0 fragment[1]=4000200 fragment[2]=57E40000 fragment[3]=57E40000 "
         "tests[1]=4030200 tests[2]=7240F00 tests[4]=7240F00"},
        {[](To encoder) { encoder.setStencilReferenceValue(5); }, "tests[2]=7200F05 tests[4]=7200F05"},
        {[](To encoder) { encoder.setStencilFrontReferenceValue(5, 0); }, "tests[2]=7200F05"},
        {[](To encoder) { encoder.setStencilFrontReferenceValue(0, 300); }, "tests[4]=7200FFF"},
        {[](To encoder) { encoder.setVisibilityResultMode(NYQVisibilityResultMode::Boolean, 8); },
         "tests[1]=1C200 tests[6]=20000"},
        {[](To encoder) { encoder.setVisibilityResultMode(NYQVisibilityResultMode::Counting, 24); },
         "tests[1]=18200 tests[6]=60000"},
        {[](To encoder) { encoder.setBlendColor(1, 0, 0, 0); }, "pixel[0]=3F800000"},
        {[](To encoder) { encoder.setBlendColor(0, 1, 2, 4); },
         "pixel[1]=3F800000 pixel[2]=40000000 pixel[3]=40800000"},
        {[](To encoder) { encoder.setViewport({0, 0, 100, 50, 1, 0.25}); },
         "viewport[8]=3F800000 viewport[9]=BF400000"},
        {[](To encoder) { encoder.setViewport({16, 24, 64, 20}); },
         "scissor[0]=100028 scissor[1]=180028 viewport[4]=42400000 viewport[5]=42000000 viewport[6]=42080000 "
         "viewport[7]=C1200000"},
        {[](To encoder) { encoder.setScissorRect({32, 33, 5, 6}); },
         "scissor[0]=200025 scissor[1]=210027 viewport[1]=80010001 viewport[2]=10001"},
        // The whole target needs no scissor test, nor do whole tiles, unless one edge lies inside them.
        {[](To encoder) { encoder.setScissorRect({0, 0, 100, 50}); }, "tests[1]=200 viewport[1]=80000003"},
        {[](To encoder) { encoder.setScissorRect({32, 0, 32, 32}); },
         "tests[1]=200 viewport[1]=80010001 viewport[2]=0"},
        {[](To encoder) { encoder.setScissorRect({33, 0, 31, 32}); },
         "scissor[0]=210040 scissor[1]=20 viewport[1]=80010001 viewport[2]=0"},
        {[](To encoder) { encoder.setScissorRect({32, 1, 32, 31}); },
         "scissor[0]=200040 scissor[1]=10020 viewport[1]=80010001 viewport[2]=0"},
        {[](To encoder) { encoder.setScissorRect({32, 0, 31, 32}); },
         "scissor[0]=20003F scissor[1]=20 viewport[1]=80010001 viewport[2]=0"},
        {[](To encoder) { encoder.setScissorRect({32, 0, 32, 31}); },
         "scissor[0]=200040 scissor[1]=1F viewport[1]=80010001 viewport[2]=0"},
        {[](To encoder) { encoder.setVertexAmplificationCount(2, nullptr); },
         "outputs[3]=1 vertex[0]=2 vertex[1]=3 views[0]=1"},
        {[](To encoder) { encoder.setThreadgroupMemoryLength(64, 128, 2); }, "pixel[8]=80000080"},
    };
    // These calls are compiled for the one encoder type only; for another type the branch is
    // discarded, so that type need not have such methods.
    if constexpr (std::is_same_v<AnyEncoder, NYQRenderCommandEncoder>) {
        // The provoking vertex sits in bits 7 and 8 of winding[1]. First is what the draw begins
        // with, so it changes nothing; Second turns 480 into 580 and Last into 500. The varyings
        // word changes along with it because the test's programs have a flat varying.
        const Setter<AnyEncoder> classic[] = {
            {[](To encoder) { encoder.setAlphaTestReferenceValue(1); }, "pixel[6]=3F800000"},
            {[](To encoder) { encoder.setViewportTransformEnabled(false); }, "winding[1]=4C0"},
            {[](To encoder) { encoder.setProvokingVertexMode(NYQProvokingVertexMode::First); }, ""},
            {[](To encoder) { encoder.setProvokingVertexMode(NYQProvokingVertexMode::Second); },
             "geometry[0]=2 varyings[1]=10B winding[1]=580"},
            {[](To encoder) { encoder.setProvokingVertexMode(NYQProvokingVertexMode::Last); },
             "geometry[0]=1 pixel[7]=1 varyings[1]=11B winding[1]=500"},
            {[](To encoder) { encoder.setPointSize(3); }, ""},
        };
        all.insert(all.end(), std::begin(classic), std::end(classic));
    }
    return all;
}

/// Leaves out the registers of programs.
std::string stateIn(const std::string& changes) {
    // For example, "outputs[3]=1 vertex[0]=2 vertex[1]=3 views[0]=1" becomes "outputs[3]=1
    // views[0]=1". Splitting at spaces suits the setter texts, in which no name contains a space;
    // "pixel code" would be kept as two words.
    std::istringstream words(changes);
    std::string text;
    for (std::string word; words >> word;) {
        const bool isRegister = word.starts_with("vertex[") || word.starts_with("pixel[");
        // A dropped register adds no space either, so a text that starts with registers does not
        // end up with a leading space.
        text += isRegister ? "" : (text.empty() ? "" : " ") + word;
    }
    return text;
}

// Runs the table of setters for both kinds of encoder, each with programs that read the constants
// and with programs that do not.
TEST_F(DrawWords, EachSetterChangesItsOwn) {
    // The varying is flat so that the choice of provoking vertex has something to act on.
    const char* varyings = "varyings: [{name: \"tint\", flat: true}]";
    const auto play = [](auto& encoder, const Pipeline& state, const auto& setter) {
        encoder.setRenderPipelineState(state.get());
        // Set ahead of the first draw so that both draws start from a scissor inside the target.
        // Otherwise the cases for the whole target and for whole tiles could not show the test
        // being switched off. All expected words of tests[1] assume it.
        encoder.setScissorRect({10, 20, 30, 20});
        encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        setter.set(encoder);
        encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
    };
    // Programs that read what a setter changes are sent again for that alone, so others must do without.
    for (const bool readsAll : {true, false}) {
        NYQRenderPipelineDescriptor descriptor = plain;
        descriptor.vertexFunction = readsAll ? vertexFunction(varyings) : function("Vertex", varyings);
        descriptor.fragmentFunction = readsAll ? fragmentFunction(varyings) : function("Fragment", varyings);
        const Pipeline drawn = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
        const auto check = [&](const auto& setter, const Commands& commands) {
            // Without constants in the programs, the same setter must still change the same state,
            // so only the register words are taken out of the expected text.
            EXPECT_EQ(changeBetweenDraws(commands), readsAll ? setter.changes : stateIn(setter.changes));
        };
        for (const auto& setter : setters<Encoder>()) {
            check(setter, encode(pass, [&](Encoder& encoder) { play(encoder, drawn, setter); }));
        }
        for (const auto& setter : setters<NYQ4RenderCommandEncoder>()) {
            check(setter, encodeMerged(1, [&](auto& encoder, uint32_t) { play(encoder, drawn, setter); }));
        }
    }
}

TEST_F(DrawWords, EachStencilMemberCountsForItsFace) {
    using enum NYQCompareFunction;
    using enum NYQStencilOperation;
    // This plain is a stencil face and hides the pipeline descriptor of the fixture. The members
    // of busy are the compare function, the operations for stencil failure, depth failure and
    // pass, then the read and write masks.
    const NYQStencilDescriptor plain, busy{Equal, Keep, Keep, Replace, 0xF0, 0x0F};
    const struct {
        NYQStencilDescriptor before;
        void (*change)(NYQStencilDescriptor&);
        // Packs the face as compare function from bit 25, stencil failure from 22, depth failure
        // from 19, pass from 16, read mask from 8 and write mask from 0. So busy is 0402F00F:
        // Equal is 2 and gives 04000000, Replace is 2 and gives 20000, and the masks give F00F.
        uint32_t word;
        // Any operation other than Keep makes the state read the stencil even where the comparison
        // is left at its default. Writing also needs a write mask that is not zero, as the last
        // case shows.
        bool reads, writes;
    } cases[] = {
        {plain, [](auto& face) { face.stencilCompareFunction = Less; }, 0x0200FFFF, true, false},
        {plain, [](auto& face) { face.stencilFailureOperation = Zero; }, 0x0E40FFFF, true, true},
        {plain, [](auto& face) { face.depthFailureOperation = IncrementClamp; }, 0x0E18FFFF, true, true},
        {plain, [](auto& face) { face.depthStencilPassOperation = IncrementWrap; }, 0x0E06FFFF, true, true},
        {busy, [](auto& face) { face.stencilCompareFunction = Never; }, 0x0002F00F, true, true},
        {busy, [](auto& face) { face.stencilFailureOperation = Zero; }, 0x0442F00F, true, true},
        {busy, [](auto& face) { face.depthFailureOperation = IncrementClamp; }, 0x041AF00F, true, true},
        {busy, [](auto& face) { face.depthStencilPassOperation = Keep; }, 0x0400F00F, true, false},
        {busy, [](auto& face) { face.readMask = 0x3C; }, 0x04023C0F, true, true},
        {busy, [](auto& face) { face.writeMask = 0; }, 0x0402F000, true, false},
    };
    std::vector<Ref<NYQDepthStencilState>> states;  // The device gives equal ones again.
    // Pairs each face with the index of its word in the tests record. The other face stays at its
    // default, and its word must not show up in the changes.
    for (const auto& [face, word] : {std::pair(&NYQDepthStencilDescriptor::frontFaceStencil, 3),
                                     {&NYQDepthStencilDescriptor::backFaceStencil, 5}}) {
        for (const auto& test : cases) {
            NYQDepthStencilDescriptor descriptor;
            descriptor.*face = test.before;
            // A copy of the reference on purpose: the second emplace_back() may move the vector's
            // elements, and a C++ reference to the first would then dangle.
            const auto before = states.emplace_back(device->newDepthStencilStateWithDescriptor(descriptor));
            test.change(descriptor.*face);
            const auto after = states.emplace_back(device->newDepthStencilStateWithDescriptor(descriptor));
            EXPECT_EQ(std::pair(after->readsStencil(), after->writesStencil()), std::pair(test.reads, test.writes));
            EXPECT_FALSE(after->readsDepth() || after->writesDepth());
            const Commands commands = encode(state, [&](Encoder& encoder) {
                encoder.setDepthStencilState(before.get());
                drawTriangle(encoder);
                encoder.setDepthStencilState(after.get());
                drawTriangle(encoder);
            });
            // True for the cases that start from plain, where the first draw does not use the
            // stencil yet. Then tests[1] changes as well, from 200 to C0200; the cases that start
            // from busy have those bits in both draws.
            const bool begins = test.before.depthStencilPassOperation == Keep;
            EXPECT_EQ(changeBetweenDraws(commands),
                      (begins ? "tests[1]=C0200 " : "") + sys::format("tests[%d]=%X", word, test.word));
        }
    }
}

// Draws with the plain pipeline and then with one that differs in a single member. "pixel code" in
// a text means that the member leads to another fragment program; the label must not even do that.
TEST_F(DrawWords, EachPipelineMemberChangesItsOwn) {
    using Descriptor = NYQRenderPipelineDescriptor&;
    const struct {
        void (*change)(Descriptor);
        const char* changes;
    } cases[] = {
        {[](Descriptor it) { it.isRasterizationEnabled = false; }, "geometry[0]=30 raster[2]=20080"},
        {[](Descriptor it) { it.sampleCoverage = 0.5f; }, "pixel code pixel[4]=3F000000"},
        {[](Descriptor it) { it.sampleMask = 5; }, "pixel code pixel[5]=5"},
        {[](Descriptor it) { it.explicitVisibilityGroupID = 3; }, "fragment[4]=3"},
        {[](Descriptor it) { it.colorAttachments[0].writeMask = NYQColorWriteMask::kRed; }, "fragment[4]=1 pixel code"},
        {[](Descriptor it) { it.colorAttachments[0].blendingState = NYQBlendingState::Enabled; },
         "fragment[1]=20000200 pixel code"},
        {[](Descriptor it) { it.isAlphaToCoverageEnabled = true; }, "pixel code"},
        {[](Descriptor it) { it.label = "other"; }, ""},
    };
    for (const auto& test : cases) {
        // A fresh copy for each case, so that changes do not pile up.
        NYQRenderPipelineDescriptor descriptor = plain;
        test.change(descriptor);
        const Pipeline other = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
        const Commands commands = encode(state, [&](Encoder& encoder) {
            drawTriangle(encoder);
            encoder.setRenderPipelineState(other.get());
            drawTriangle(encoder);
        });
        EXPECT_EQ(changeBetweenDraws(commands), test.changes);
    }
}

TEST_F(DrawWords, EachFlagThatTheCompilerReportsReachesItsWord) {
    // Shared by both tables below: builds the second pipeline from the descriptor and returns what
    // changes against the plain one.
    const auto changeTo = [&](const NYQRenderPipelineDescriptor& descriptor) {
        const Pipeline other = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
        return changeBetweenDraws(encode(state, [&](Encoder& encoder) {
            drawTriangle(encoder);
            encoder.setRenderPipelineState(other.get());
            drawTriangle(encoder);
        }));
    };
    // The text goes into the function's description, so the code address changes in each case. The
    // three kinds of stores share one bit, 4 in geometry[0], and each must set it alone.
    const std::pair<const char*, const char*> ofVertices[] = {
        {"program: {has_buffer_stores: true}", "geometry[0]=4 vertex code"},
        {"program: {has_texture_stores: true}", "geometry[0]=4 vertex code"},
        {"program: {has_other_stores: true}", "geometry[0]=4 vertex code"},
        {"vertex: {writes_point_size: true}", "outputs[1]=40000 vertex code"},
        {"vertex: {output_count: 3}", "outputs[1]=7 vertex code"},
        {"vertex: {output_words: 5}", "outputs[4]=5 vertex code"},
    };
    for (const auto& [flag, changes] : ofVertices) {
        NYQRenderPipelineDescriptor descriptor = plain;
        descriptor.vertexFunction = vertexFunction(flag);
        EXPECT_EQ(changeTo(descriptor), changes) << flag;
    }
    // What a fragment program reports may land outside the fragment record: reading depth changes
    // a word of the vertex outputs, and the multisample buffer one of the raster record.
    const std::pair<const char*, const char*> ofFragments[] = {
        {"fragment_link: {reads_depth: true}", "outputs[1]=200000 pixel code"},
        {"fragment_link: {needs_multisample_buffer: true}", "pixel code raster[2]=2080"},
        {"fragment_pass: {disables_triangle_merge: true}", "fragment[1]=4000200 pixel code"},
        {"arch: {fragment: {sample_mask_select: true}}", "fragment[1]=2000200 pixel code"},
        {"fragment: {pass_kind: 1}", "fragment[1]=44000200 pixel code"},
        {"fragment: {pass_kind: 2}, fragment_pass: {depth_qualifier: 1}",
         "fragment[1]=44000200 fragment[2]=7600000 fragment[3]=7600000 pixel code"},
    };
    for (const auto& [flag, changes] : ofFragments) {
        NYQRenderPipelineDescriptor descriptor = plain;
        descriptor.fragmentFunction = fragmentFunction(flag);
        EXPECT_EQ(changeTo(descriptor), changes) << flag;
    }
}

TEST_F(DrawWords, EachTessellationMemberChangesItsOwn) {
    using Descriptor = NYQRenderPipelineDescriptor&;
    // The expected patches[0] words differ from a common 7B00000. Bits 23 and up hold the largest
    // factor less one: 64 gives 63, hence 1FB00000. Partition mode 2 sets bit 31 and also lowers
    // that field from 15 to 14, hence 87300000. The step function starts at bit 17, so 3 adds
    // 60000.
    const struct {
        void (*change)(Descriptor);
        const char* changes;
    } cases[] = {
        {[](Descriptor it) { it.tessellationPartitionMode = 1; }, "patches[0]=47B00000 vertex code"},
        {[](Descriptor it) { it.tessellationPartitionMode = 2; }, "patches[0]=87300000 vertex code"},
        {[](Descriptor it) { it.tessellationOutputWindingOrder = 1; }, "patches[0]=27B00000"},
        {[](Descriptor it) { it.maxTessellationFactor = 64; }, "patches[0]=1FB00000"},
        {[](Descriptor it) { it.tessellationFactorStepFunction = 3; }, "patches[0]=7B60000 vertex code"},
        {[](Descriptor it) { it.tessellationFactorFormat = 1; }, "patches[0]=7B80000 vertex code vertex[1]=2"},
        {[](Descriptor it) { it.isTessellationFactorScaleEnabled = true; }, "scale[0]=3800"},
    };
    // Each instance has factors for four quads, or for two with floats, unless all instances share them.
    const auto describePatches = [&](uint32_t functionsStep) {
        NYQRenderPipelineDescriptor descriptor = plain;
        // The step is part of the function's description here, apart from the descriptor's own
        // tessellationFactorStepFunction, which the table changes separately. The second constant
        // is the one seen as vertex[1].
        descriptor.vertexFunction =
            function("Vertex", sys::format("constants: [{kind: 84}, {kind: 60, slot: 4}], tessellation: "
                                           "{post_tessellation: 1, patch_type: 1, factor_step_function: %u}",
                                           functionsStep)
                                   .c_str());
        return descriptor;
    };
    const auto factors = newBuffer();
    const auto draw = [&](const NYQRenderPipelineDescriptor& first, const NYQRenderPipelineDescriptor& second) {
        const std::array pipelines{made(device->newRenderPipelineStateWithDescriptor(first, &error)),
                                   made(device->newRenderPipelineStateWithDescriptor(second, &error))};
        return changeBetweenDraws(encode(pass, [&](Encoder& encoder) {
            // The stride of 48 bytes gives the counts named above: a quad has six factors, which
            // take 12 bytes as halves and 24 as floats, so 48 bytes hold four quads or two.
            encoder.setTessellationFactorBuffer(factors.get(), 0, 48);
            // Set for both draws, so that only the pipeline's flag decides whether it counts. With
            // the flag, the word is 3800, which is 0.5 as a half float.
            encoder.setTessellationFactorScale(0.5f);
            for (const Pipeline& each : pipelines) {
                encoder.setRenderPipelineState(each.get());
                encoder.drawPatches(4, 0, 1, nullptr, 0, 1, 0);
            }
        }));
    };
    const NYQRenderPipelineDescriptor patches = describePatches(3);
    for (const auto& test : cases) {
        NYQRenderPipelineDescriptor descriptor = patches;
        test.change(descriptor);
        EXPECT_EQ(draw(patches, descriptor), test.changes);
    }
    // Compared with step 3, steps 0 and 1 bring the count in vertex[1] to 0, while step 2 keeps
    // it, so there only the code address differs.
    for (const uint32_t step : {0, 1, 2}) {
        EXPECT_EQ(draw(patches, describePatches(step)), step == 2 ? "vertex code" : "vertex code vertex[1]=0");
    }
}

}  // namespace
}  // namespace ZQV
