// What a draw takes from its pipeline besides the stages' programs.

#include "tests/render/render_fixture.h"

namespace ZQV {
namespace {

using PipelineUse = RenderTest;

TEST_F(PipelineUse, AMeshDrawWithoutSizesHasThoseOfThePipeline) {
    const auto state = meshPipeline("object: {threads_per_threadgroup: {x: 4, y: 2, z: 1}}",
                                    "mesh: {threads_per_threadgroup: {x: 32, y: 1, z: 1}}");
    const KernelCommand command = encode(state, [](Encoder& encoder) { encoder.drawMeshThreadgroups({3, 1, 1}); })[0];

    const auto steps = test::walkRenderStream(command);
    const auto draw = test::stepsOfKind(steps, RenderStep::Kind::Draw).at(0).as<VDM::MeshDraw>();
    EXPECT_EQ(draw.objectThreads, (VDM::Extent{12, 2, 1}));
    EXPECT_EQ(draw.objectThreadgroupSize, (VDM::Extent{4, 2, 1}));
}

}  // namespace
}  // namespace ZQV
