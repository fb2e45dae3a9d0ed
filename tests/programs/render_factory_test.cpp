#include "tests/programs/render_pipeline_fixture.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Token = _ZQKStreamToken;

constexpr char kTessellated[] = "mesh: {}, tessellation: {post_tessellation: 1}";

class RenderFactoryTest : public RenderPipelineTest {
protected:
    /// The kinds of program that have been asked for since the last call.
    std::vector<Token> takeRequests() {
        std::vector<Token> tokens;
        for (const CompilerRequestRecord& request : probe.requests()) {
            tokens.push_back(request.token());
        }
        probe.clearRequests();
        return tokens;
    }
};

TEST_F(RenderFactoryTest, CompilesEachStageOnceAgainstTheFlowOfADraw) {
    const auto classic = render("", "");
    EXPECT_TRUE(impl(make(classic)).fragment_variant());
    EXPECT_TRUE(probe.requests()[1].archiverId);
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Fragment, Token::Vertex));
    make(classic);
    EXPECT_THAT(takeRequests(), ElementsAre());
    make(render());
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Vertex));

    make(meshRender());
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Mesh, Token::Fragment, Token::Mesh, Token::Object));
    const State first = make(meshRender(nullptr));
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Mesh, Token::Fragment, Token::Mesh, Token::PassthroughObject));
    const State second = make(meshRender(nullptr, "", nullptr));
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Mesh));
    EXPECT_EQ(impl(first).object_variant(), impl(second).object_variant());

    make(render(kTessellated, ""));
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Fragment, Token::Vertex, Token::TessellationObject));
    make(tile());
    EXPECT_THAT(takeRequests(), ElementsAre(Token::Tile));
}

}  // namespace
}  // namespace ZQV
