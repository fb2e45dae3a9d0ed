// Mistakes in the life of pipelines, encoders and command buffers.
#include "tests/bundle/mistakes.h"

#include <latch>
#include <thread>

namespace ZQV {
namespace {

// Reports are compared whole and in order, so these texts must match the reporter's to the letter.
const std::string kReleased = "A command encoder is released without endEncoding";
const std::string kForgotten = "A command buffer ends while a command encoder is encoding";
const std::string kSecondEncoder = "A command encoder is already encoding to this command buffer";
const std::string kCommitted = "The command buffer has already been committed";
const std::string kNotBegun = "The command buffer has not begun";
const std::string kEnded = "The command buffer has already ended";
const std::string kNoDispatch = "A dispatch without a pipeline has no effect";
const std::string kNoDraw = "A draw without a pipeline for it has no effect";
const std::string kNothingInherited = "Commands that inherit their pipeline have no effect without one";
const std::string kUnfitInherited =
    "Commands that inherit their pipeline have no effect without one that was created with "
    "supportIndirectCommandBuffers";

// The argument is the name of the call as it is reported, so "setRenderPipelineState" gives
// "setRenderPipelineState with a null pipeline has no effect; ...".
std::string nullPipeline(const std::string& call) {
    return call + " with a null pipeline has no effect; the error of the pipeline's creation tells more";
}

// The name is the one that the report uses, which need not be that of the method: setVertexBuffer
// is reported as "setBuffer" and fillBuffer as "A blit".
std::string late(const std::string& call) {
    return call + " after endEncoding has no effect";
}

// Makes room for a single command that brings neither pipeline nor buffers of its own. Whether it
// has any effect depends on the pipeline set in the encoder that executes it.
Ref<NYQIndirectCommandBuffer> newInheritingCommands(const Application& app, NYQIndirectCommandType type) {
    return app.device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = type, .inheritPipelineState = true, .inheritBuffers = true}, 1, 0);
}

// Encodes one copy, which the totals of the table count as two dispatches: "LiveEncoders" expects
// 3, of which one is the kernel's and two come from here. The structure itself is let go on
// return.
void addSmallStructure(NYQAccelerationStructureCommandEncoder& encoder, const Application& app) {
    const auto structure = app.device->newAccelerationStructureWithSize(4096);
    encoder.copyAccelerationStructure(*structure, nullptr);
}

/// Dispatches and draws without a pipeline in either interface, and then does sound work.
void useNullPipelines(const Application& app, auto& commandBuffer) {
    const auto compute = commandBuffer.computeCommandEncoder();
    compute->setComputePipelineState(nullptr);
    // Both forms of dispatch are reported, so kNoDispatch stands twice in the expected list.
    compute->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
    compute->dispatchThreads({32, 1, 1}, {32, 1, 1});
    // Sound work in the same encoder, after the refused calls. It gives the single dispatch that
    // the table expects and shows that the encoder has stayed usable.
    app.dispatch(*compute);
    compute->endEncoding();
    const auto render = commandBuffer.renderCommandEncoderWithDescriptor(app.pass);
    render->setRenderPipelineState(nullptr);
    render->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
    app.draw(*render);
    render->endEncoding();
}

// An entry has a name, the program, its reports in order, and the dispatches and draws that reach
// the kernel; counts left out are 0. The programs must not capture anything, because Mistake::make
// is a plain function pointer, so what they need comes from `app`.
const Mistake kLifeMistakes[] = {
    // Pipelines.
    {"NullPipeline",
     [](Application& app) {
         useNullPipelines(app, *app.commandBuffer);
         app.commandBuffer->commit();
     },
     {nullPipeline("setComputePipelineState"), kNoDispatch, kNoDispatch, nullPipeline("setRenderPipelineState"),
      kNoDraw},
     1,
     1},
    {"NullPipelineInTheNewerInterface",
     [](Application& app) {
         // The newer interface has to give the same reports and counts as the classic one above.
         // Just the command buffer and the way to commit it differ.
         useNullPipelines(app, *app.commandBuffer4);
         app.commit4();
     },
     {nullPipeline("setComputePipelineState"), kNoDispatch, kNoDispatch, nullPipeline("setRenderPipelineState"),
      kNoDraw},
     1,
     1},
    {"DrawsWithoutAPipelineForThem",
     [](Application& app) {
         const auto render = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         const auto commands = newInheritingCommands(app, NYQIndirectCommandTypeDraw);
         for (int round = 0; round < 2; ++round) {  // The second must not take the first's state for settled.
             render->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
         }
         // The first four reports are the two draws of the loop, this one and drawPatches.
         // Executing the inherited commands then gives a report of its own.
         render->drawIndexedPrimitives(NYQPrimitiveType::Triangle, 3, NYQIndexType::UInt16, *app.buffer, 0);
         render->drawPatches(3, 0, 1, nullptr, 0, 1, 0);
         render->executeCommandsInBuffer(*commands, {0, 1});
         // The one draw that counts. It also sets a pipeline, but not one for meshes or tiles, so
         // the three calls after it are still reported, each with a text for its kind.
         app.draw(*render);
         render->drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1});
         render->drawMeshThreadgroups({1, 1, 1});
         render->dispatchThreadsPerTile({16, 16, 1});
         render->endEncoding();
         app.commandBuffer->commit();
     },
     {kNoDraw, kNoDraw, kNoDraw, kNoDraw, kNothingInherited,
      "drawMeshThreadgroups without a mesh pipeline has no effect",
      "drawMeshThreadgroups without a mesh pipeline has no effect",
      "A tile dispatch without a tile pipeline has no effect"},
     0,
     1},
    {"DispatchesWithoutAPipeline",
     [](Application& app) {
         const auto compute = app.commandBuffer->computeCommandEncoder();
         const auto commands = newInheritingCommands(app, NYQIndirectCommandTypeConcurrentDispatch);
         compute->dispatchThreads({32, 1, 1}, {32, 1, 1});
         compute->dispatchThreadgroupsWithIndirectBuffer(app.buffer.get(), 0, {32, 1, 1});
         // Commands that inherit have their own report. That is why kNoDispatch is expected twice
         // for the three calls without a pipeline.
         compute->executeCommandsInBuffer(commands.get(), {0, 1});
         app.dispatch(*compute);
         compute->endEncoding();
         app.commandBuffer->commit();
     },
     {kNoDispatch, kNoDispatch, kNothingInherited},
     1},

    {"PipelinesThatIndirectCommandsCannotInherit",
     [](Application& app) {
         const auto kernels = newInheritingCommands(app, NYQIndirectCommandTypeConcurrentDispatch);
         const auto compute = app.commandBuffer->computeCommandEncoder();
         // Sets a kernel that was created without supportIndirectCommandBuffers. There is a
         // pipeline to inherit now, but an unfit one, and the report for the next call has to say
         // so.
         app.dispatch(*compute);
         compute->executeCommandsInBuffer(kernels.get(), {0, 1});
         compute->endEncoding();
         const auto draws = newInheritingCommands(app, NYQIndirectCommandTypeDraw);
         const auto render = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         const auto meshDraws = newInheritingCommands(app, NYQIndirectCommandTypeDrawMeshThreadgroups);
         app.draw(*render);
         render->executeCommandsInBuffer(*draws, {0, 1});
         // The pipeline that is set is for ordinary draws. For mesh commands that is as good as
         // none, hence kNothingInherited here and kUnfitInherited for the draws before.
         render->executeCommandsInBuffer(*meshDraws, {0, 1});
         render->endEncoding();
         app.commandBuffer->commit();
     },
     {kUnfitInherited, kUnfitInherited, kNothingInherited},
     1,
     1},

    // Calls after the end of encoding, while the pass is still open and when it has gone.
    {"LateComputeCalls",
     [](Application& app) {
         const auto encoder = app.commandBuffer->computeCommandEncoder();
         app.dispatch(*encoder);
         encoder->endEncoding();
         encoder->setBuffer(app.buffer.get(), 0, 0);
         encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
         // Divides the late calls: two come before the commit and three after it. The encoder
         // object is still held by the program, and must answer with a report even when its pass
         // has gone.
         app.commandBuffer->commit();
         encoder->setComputePipelineState(app.kernel.get());
         encoder->memoryBarrierWithScope(NYQBarrierScopeBuffers);
         // A second endEncoding has a text of its own and is not reported through the wording of
         // late().
         encoder->endEncoding();
     },
     {late("setBuffer"), late("dispatchThreadgroups"), late("setComputePipelineState"), late("memoryBarrierWithScope"),
      "endEncoding has already been called"},
     1},
    {"LateRenderCalls",
     [](Application& app) {
         const auto encoder = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         app.draw(*encoder);
         encoder->endEncoding();
         // The report speaks of "setBuffer", without the stage. This call and the next come while
         // the command buffer is still open, the other three after its commit.
         encoder->setVertexBuffer(app.buffer.get(), 0, 0);
         encoder->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
         app.commandBuffer->commit();
         encoder->setCullMode(NYQCullMode::Back);
         encoder->drawIndexedPrimitives(NYQPrimitiveType::Triangle, 3, NYQIndexType::UInt16, *app.buffer, 0);
         encoder->drawMeshThreadgroups({1, 1, 1});
     },
     {late("setBuffer"), late("drawPrimitives"), late("setCullMode"), late("drawIndexedPrimitives"),
      late("drawMeshThreadgroups")},
     0,
     1},
    {"LateListsInAComputeAndARenderPass",
     [](Application& app) {
         // Null entries will do for these lists. The reports expected are about the late call
         // alone and say nothing of what the lists contain.
         NYQBuffer* const buffers[3]{};
         NYQTexture* const textures[3]{};
         NYQSamplerState* const samplers[3]{};
         NYQVisibleFunctionTable* const tables[3]{};
         const uint64_t offsets[3]{};
         const float clamps[3]{};
         const auto compute = app.commandBuffer->computeCommandEncoder();
         compute->endEncoding();
         compute->setBuffers(buffers, offsets, 0);
         compute->setTextures(textures, 0);
         compute->setSamplerStates(samplers, clamps, clamps, 0);
         compute->setVisibleFunctionTables(tables, 0);
         const auto render = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         render->endEncoding();
         render->setVertexBuffers(buffers, offsets, 0);
         render->setVertexTextures(textures, 0);
         render->setVertexSamplerStates(samplers, clamps, clamps, 0);
         render->setVertexVisibleFunctionTables(tables, 0);
         app.commandBuffer->commit();
     },
     [] {
         // Built on the spot: 2 encoders times 4 calls make 8 reports. The vertex forms go by the
         // same names as the compute ones, so one inner list serves both.
         std::vector<std::string> reports;
         for (int encoder = 0; encoder < 2; ++encoder) {
             for (const char* call : {"setBuffers", "setTextures", "setSamplerStates", "setVisibleFunctionTables"}) {
                 reports.push_back(late(call));  // Once, whatever the list's length.
             }
         }
         return reports;
     }()},
    {"LateCallsOfOtherEncoders",
     [](Application& app) {
         const auto blit = app.commandBuffer->blitCommandEncoder();
         blit->endEncoding();
         blit->fillBuffer(app.buffer.get(), {0, 4096}, 1);
         const auto mapping = app.commandBuffer->resourceStateCommandEncoder();
         mapping->endEncoding();
         mapping->waitForFence(app.device->newFence().get());
         const auto parallel = app.commandBuffer->parallelRenderCommandEncoderWithDescriptor(app.pass);
         const auto part = parallel->renderCommandEncoder();
         part->endEncoding();
         parallel->endEncoding();
         // A part of a parallel pass reports late calls in the same words as an ordinary render
         // encoder.
         part->setCullMode(NYQCullMode::Back);
         // The late request gives null as well as a report, in which the part is called "A
         // sub-encoder".
         EXPECT_FALSE(parallel->renderCommandEncoder());
         parallel->setDepthStoreAction(NYQStoreAction::Store);
         const auto structures = app.commandBuffer->accelerationStructureCommandEncoder();
         structures->endEncoding();
         // Made once before the commit and once after it, so "copyAccelerationStructure" stands
         // twice in the list, with the blit's updateFence in between.
         addSmallStructure(*structures, app);
         app.commandBuffer->commit();
         blit->updateFence(app.device->newFence().get());
         addSmallStructure(*structures, app);
         // Reported under the plural "useResources", though a single resource is given.
         structures->useResource(app.buffer.get(), NYQResourceUsageRead);
     },
     {late("A blit"), late("waitForFence"), late("setCullMode"), late("A sub-encoder"), late("setDepthStoreAction"),
      late("copyAccelerationStructure"), late("updateFence"), late("copyAccelerationStructure"), late("useResources")}},
    {"LateCallsInTheNewerInterface",
     [](Application& app) {
         const auto compute = app.commandBuffer4->computeCommandEncoder();
         app.dispatch(*compute);
         compute->endEncoding();
         // The null table is not a matter for the report; that the call is late is all it tells.
         compute->setArgumentTable(nullptr);
         compute->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
         compute->fillBuffer(app.buffer.get(), {0, 4096}, 1);
         compute->copyAccelerationStructure(*app.device->newAccelerationStructureWithSize(4096), nullptr);
         // A mere question, with its result unused, but it is reported like the commands. It
         // therefore has its place in the list, between the copy and setCullMode.
         compute->stages();
         const auto render = app.commandBuffer4->renderCommandEncoderWithDescriptor(app.pass);
         app.draw(*render);
         render->endEncoding();
         render->setCullMode(NYQCullMode::Back);
         render->setDepthStoreAction(NYQStoreAction::Store);
         render->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
         const auto learning = app.commandBuffer4->machineLearningCommandEncoder();
         learning->endEncoding();
         learning->waitForFence(app.device->newFence().get(), NYQStageDispatch);
         app.commit4();
     },
     {late("setArgumentTable"), late("dispatchThreadgroups"), late("A blit"), late("copyAccelerationStructure"),
      late("stages"), late("setCullMode"), late("setDepthStoreAction"), late("drawPrimitives"), late("waitForFence")},
     1,
     1},

    // Encoders that the application has let go of, or still has, when it commits.
    {"ReleasedEncoders",
     [](Application& app) {
         // The encoder is a temporary and goes at the end of the statement without endEncoding.
         // That is reported, yet the work stays: one dispatch from this line, one draw from the
         // next and two dispatches from the copy make up the counts.
         app.dispatch(*app.commandBuffer->computeCommandEncoder());
         app.draw(*app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass));
         addSmallStructure(*app.commandBuffer->accelerationStructureCommandEncoder(), app);
         // An encoder without any commands is reported like the rest, but adds nothing to the
         // counts. Hence 4 reports.
         app.commandBuffer->blitCommandEncoder();
         app.commandBuffer->commit();
     },
     {kReleased, kReleased, kReleased, kReleased},
     3,
     1},
    {"ReleasedEncodersInTheNewerInterface",
     [](Application& app) {
         app.dispatch(*app.commandBuffer4->computeCommandEncoder());
         app.draw(*app.commandBuffer4->renderCommandEncoderWithDescriptor(app.pass));
         // Encodes nothing, so it shows in the third report but not in the counts.
         app.commandBuffer4->machineLearningCommandEncoder();
         app.commit4();
     },
     {kReleased, kReleased, kReleased},
     1,
     1},
    {"LiveEncoders",
     [](Application& app) {
         const auto compute = app.commandBuffer->computeCommandEncoder();
         app.dispatch(*compute);
         app.commandBuffer->commit();
         // A command buffer can be committed once, so the next case takes a new one from the
         // queue. The old encoder lives on until the program returns, and its end must not add a
         // report that it was released.
         app.commandBuffer = app.queue->commandBuffer();
         const auto parallel = app.commandBuffer->parallelRenderCommandEncoderWithDescriptor(app.pass);
         const auto part = parallel->renderCommandEncoder();
         app.draw(*part);
         // Gives two reports, first kForgotten for the parallel encoder and then the one about its
         // part, which is still encoding. The part's draw must reach the kernel nevertheless.
         app.commandBuffer->commit();
         app.commandBuffer = app.queue->commandBuffer();
         const auto structures = app.commandBuffer->accelerationStructureCommandEncoder();
         addSmallStructure(*structures, app);
         app.commandBuffer->commit();
         const auto newer = app.commandBuffer4->renderCommandEncoderWithDescriptor(app.pass);
         app.draw(*newer);
         // The fifth report. With it the draws come to 2, one from the part of the parallel pass
         // and one from this command buffer.
         app.commit4();
     },
     {kForgotten, kForgotten, "A parallel encoder ends while a sub-encoder is encoding", kForgotten, kForgotten},
     3,
     2},

    // Encoders that the command buffer cannot have.
    {"SecondEncoders",
     [](Application& app) {
         const auto first = app.commandBuffer->computeCommandEncoder();
         // Six requests while `first` is encoding give null and six times the same report,
         // whatever kind of encoder is asked for.
         EXPECT_FALSE(app.commandBuffer->computeCommandEncoder());
         EXPECT_FALSE(app.commandBuffer->blitCommandEncoder());
         EXPECT_FALSE(app.commandBuffer->resourceStateCommandEncoder());
         EXPECT_FALSE(app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass));
         EXPECT_FALSE(app.commandBuffer->parallelRenderCommandEncoderWithDescriptor(app.pass));
         EXPECT_FALSE(app.commandBuffer->accelerationStructureCommandEncoder());
         // The refused requests must leave the first encoder usable; its dispatch is the one
         // expected.
         app.dispatch(*first);
         first->endEncoding();
         app.commandBuffer->commit();
     },
     std::vector(6, kSecondEncoder), 1},
    {"LateEncoders",
     [](Application& app) {
         app.commandBuffer->commit();
         EXPECT_FALSE(app.commandBuffer->computeCommandEncoder());
         EXPECT_FALSE(app.commandBuffer->blitCommandEncoder());
         EXPECT_FALSE(app.commandBuffer->resourceStateCommandEncoder());
         EXPECT_FALSE(app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass));
         EXPECT_FALSE(app.commandBuffer->parallelRenderCommandEncoderWithDescriptor(app.pass));
         EXPECT_FALSE(app.commandBuffer->accelerationStructureCommandEncoder());
         // Signals and commits are refused like encoders once the command buffer is committed. Six
         // encoders, this signal and the second commit make the 8 equal reports.
         app.commandBuffer->encodeSignalEvent(app.device->newSharedEvent().get(), 1);
         app.commandBuffer->commit();
     },
     std::vector(8, kCommitted)},
    {"CallsOutsideANewerCommandBuffersTime",
     [](Application& app) {
         const auto heap = app.device->newCounterHeapWithDescriptor({.entryCount = 1}, nullptr);
         const auto residency = app.device->newResidencySetWithDescriptor({});
         // Makes 7 calls, three for encoders and four others. A command buffer outside its time
         // must answer the former with null, and report all of them.
         const auto callAll = [&](NYQ4CommandBuffer& commandBuffer) {
             EXPECT_FALSE(commandBuffer.computeCommandEncoder());
             EXPECT_FALSE(commandBuffer.renderCommandEncoderWithDescriptor(app.pass));
             EXPECT_FALSE(commandBuffer.machineLearningCommandEncoder());
             commandBuffer.useResidencySet(residency.get());
             commandBuffer.writeTimestampIntoHeap(heap.get(), 0);
             commandBuffer.resolveCounterHeap(heap.get(), {0, 1}, app.buffer.get(), 0, nullptr, nullptr);
             commandBuffer.setPrivateData(app.buffer.get(), 0);
         };
         // Fresh from the device, so it has not begun. The application's own has begun in its
         // constructor and is ended before its turn, so the same calls give the other text.
         callAll(*app.device->newCommandBuffer());
         app.commandBuffer4->endCommandBuffer();
         callAll(*app.commandBuffer4);
     },
     [] {
         std::vector<std::string> reports(7, kNotBegun);
         // Keeps the first seven reports and fills places 7 to 13 with kEnded.
         reports.resize(14, kEnded);
         return reports;
     }()},
    {"CommitsOutsideANewerCommandBuffersTime",
     [](Application& app) {
         NYQ4CommandBuffer* const committed[] = {app.commandBuffer4.get()};
         const auto encoder = app.commandBuffer4->computeCommandEncoder();
         app.dispatch(*encoder);
         encoder->endEncoding();
         // Refused, as the command buffer has not ended. Its dispatch must survive this and the
         // next refusal.
         app.queue4->commit(committed);
         // The application's constructor has begun it already. Were this call to start afresh, the
         // dispatch encoded above would be lost and the count would be 0.
         app.commandBuffer4->beginCommandBufferWithAllocator(app.allocator.get());
         // Ends the command buffer and commits it properly, which gives the one dispatch expected.
         // The commit after it is then the second one and is reported as such.
         app.commit4();
         app.queue4->commit(committed);
         // The report expected names the missing allocator, and not a command buffer in the wrong
         // state.
         app.commandBuffer4->beginCommandBufferWithAllocator(nullptr);
     },
     {"A command buffer is committed before it has ended", "The command buffer has already begun",
      "A command buffer is committed twice, or without having begun",
      "A command buffer cannot begin without an allocator"},
     1},

    {"OneCommandBufferTwiceInACommit",
     [](Application& app) {
         const auto encoder = app.commandBuffer4->computeCommandEncoder();
         app.dispatch(*encoder);
         encoder->endEncoding();
         app.commandBuffer4->endCommandBuffer();
         NYQ4CommandBuffer* const twice[] = {app.commandBuffer4.get(), app.commandBuffer4.get()};
         // Refused as a whole, not cut down to one entry. Had this commit used up the command
         // buffer, the last one would be reported as a second commit.
         app.queue4->commit(twice);
         NYQ4CommandBuffer* const withNothing[] = {app.commandBuffer4.get(), nullptr};
         app.queue4->commit(withNothing);
         // Takes just the first entry of the list. It gives no report and brings the one dispatch,
         // so the two refused commits have left the command buffer as it was.
         app.queue4->commit(std::span(twice).first(1));
     },
     {"A command buffer is named twice in one commit", "commit with a null command buffer has no effect"},
     1},

    // Waits that nothing would end.
    {"AnEventThatIsToBeginAnew",
     [](Application& app) {
         const auto event = app.device->newSharedEvent();
         // The first 0 equals the value of a new event and passes in silence. 5 raises it, 4 is
         // ignored without a report, and the last 0 is reported with the value that stands, 5.
         for (const uint64_t value : {0, 5, 4, 0}) {
             event->setSignaledValue(value);
         }
         EXPECT_EQ(event->signaledValue(), 5u);
         app.commandBuffer->encodeSignalEvent(event.get(), 0);
         app.queue4->signalEvent(event.get(), 0);
     },
     {"setSignaledValue(0) has no effect: the value only grows, and is 5",
      "encodeSignalEvent with the value 0 holds nobody up: every event begins with it, and only grows",
      "signalEvent with the value 0 holds nobody up: every event begins with it, and only grows"}},
    {"WaitBeforeTheCommit",
     [](Application& app) {
         // This inner recorder takes the report, so the one in makeAndCheck finds none and the
         // entry's own list is empty.
         const sys::Recorder log;
         std::jthread waiting([&] { app.commandBuffer->waitUntilCompleted(); });
         // Waits for the report, which shows that the other thread called waitUntilCompleted
         // before the commit. The loop has no limit and would spin for ever if the report never
         // came.
         while (log.failures().empty()) {
             std::this_thread::yield();
         }
         // The early wait is reported but goes on waiting, and the commit is what lets it end. The
         // join must therefore come after it.
         app.commandBuffer->commit();
         waiting.join();
         EXPECT_THAT(log.failures(), testing::ElementsAre("waitUntilCompleted is called before commit"));
     },
     {}},
    {"WaitForWhatNeverComes",
     [](Application& app) {
         sys::ManualClock clock;
         // Runs `wait` on its own thread, moves the clock until `count` messages have come, then
         // calls letGoOn to end the wait and returns the messages. letGoOn must come before the
         // join, or the join would never return.
         const auto toldUntil = [&](size_t count, auto wait, auto letGoOn) {
             const sys::Recorder log;
             std::jthread waiting(wait);
             // The number of steps is left open, because the thread may not have begun to wait
             // when the clock first moves. The clock is the test's own, so nobody sits through the
             // ten seconds.
             while (log.messages(sys::LogLevel::Default).size() < count) {
                 clock.advance(std::chrono::seconds(10));
             }
             letGoOn();
             waiting.join();
             // Read after the join, so a message beyond the number awaited would be seen too.
             return log.messages(sys::LogLevel::Default);
         };
         const auto frame = app.device->newSharedEvent();
         const auto done = app.device->newSharedEvent();
         frame->setLabel("\"frame\"");
         frame->setSignaledValue(1);
         // The event is at 1 and the queue wants 2, so the signal behind it is stuck and `done`
         // stays at 0. Two waits hang on this, one in the queue and one in the thread below.
         app.queue4->waitForEvent(frame.get(), 2);
         app.queue4->signalEvent(done.get(), 1);
         // Raising "frame" to 2 frees the queue, which then signals `done` with 1 and ends the
         // second wait. The two messages may come in either order.
         EXPECT_THAT(toldUntil(
                         2, [&] { EXPECT_TRUE(done->waitUntilSignaledValue(1, UINT64_MAX)); },
                         [&] { frame->setSignaledValue(2); }),
                     testing::UnorderedElementsAre(
                         "Nyxel: A command queue still waits for an event \"frame\" to reach 2. It is at 1\n",
                         "Nyxel: waitUntilSignaledValue still waits for an event to reach 1. It is at 0\n"));

         // Both begin at 0, so a handler that acquires one stays inside until the test releases
         // it.
         std::binary_semaphore lock(0), lockOfCompiler(0);
         std::latch handlersToCome(2);  // Nothing is told of work that still runs.
         const auto acquire = [&](std::binary_semaphore& taken) {
             // Counted down before the handler blocks. The other way round, the latch would wait
             // for handlers that wait for the test.
             handlersToCome.count_down();
             taken.acquire();
         };
         app.commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { acquire(lock); });
         app.commandBuffer->commit();
         const auto compiler = app.device->newCompilerWithDescriptor({}, nullptr);
         const auto library =
             app.device->newLibraryWithSource("{functions: [{name: \"main\", type: Vertex}]}", nullptr);
         const auto task = compiler->newDynamicLibrary(
             *library, [&](Ref<NYQDynamicLibrary>, Ref<NYQError>) { acquire(lockOfCompiler); });
         handlersToCome.wait();
         const std::string isLong =
             "Nyxel: waitUntilCompleted still waits for a handler or a deallocator to return. Either it takes long, or "
             "it needs a lock that the caller holds\n";
         // The handler is inside acquire by now, so the wait has nothing but its return to wait
         // for. One message is due, and releasing the lock lets the handler return and the wait
         // end.
         EXPECT_THAT(toldUntil(
                         1, [&] { app.commandBuffer->waitUntilCompleted(); }, [&] { lock.release(); }),
                     testing::ElementsAre(isLong));
         // The same for a compiler's task: its handler holds up waitUntilCompleted in the same
         // way, and the message has the same words.
         EXPECT_THAT(toldUntil(
                         1, [&] { task->waitUntilCompleted(); }, [&] { lockOfCompiler.release(); }),
                     testing::ElementsAre(isLong));
     },
     {}},
    {"HandlerWithoutACommit",
     [](Application& app) {
         // What is expected here is an ordinary message and not a failure, so the entry lists no
         // reports.
         const sys::Recorder log;
         app.queue->commandBuffer();  // Without any, nobody waits for them.
         app.queue->commandBuffer()->addCompletedHandler([](NYQCommandBuffer&) {});
         EXPECT_THAT(log.messages(sys::LogLevel::Default),
                     testing::ElementsAre(
                         "Nyxel: A command buffer is released before its commit, so its handlers never run\n"));
     },
     {}},
    {"HandlerAfterTheCommit",
     [](Application& app) {
         // They are called all the same, as somebody may wait for that.
         int calls = 0;
         // Holds the work back, so that the first handler is added between commit and completion.
         // The second one is added when everything has completed. Both must run, and both are
         // reported.
         travikControl().holdCompletions();
         app.commandBuffer->commit();
         app.commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { ++calls; });
         travikControl().releaseCompletions();
         app.commandBuffer->waitUntilCompleted();
         EXPECT_EQ(calls, 1);
         app.commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { ++calls; });
         // The late handler need not have run when addCompletedHandler returns, so the count of 2
         // is read after another wait.
         app.commandBuffer->waitUntilCompleted();
         EXPECT_EQ(calls, 2);
     },
     std::vector<std::string>(2, "addCompletedHandler is called after commit; the handler still runs")},
    {"WaitInAHandler",
     [](Application& app) {
         const auto later = app.queue->commandBuffer();
         // Gives `later` a handler on the same queue. A wait for it from inside the other handler
         // could never end if the queue runs its handlers one after another.
         later->addCompletedHandler([](NYQCommandBuffer&) {});
         app.commandBuffer->addCompletedHandler([&](NYQCommandBuffer& self) {
             self.waitUntilCompleted();  // No mistake: the work is done.
             later->commit();
             // The one wait that is reported. It returns when the work is done, as the next line
             // checks, without a promise that the handler of `later` has run.
             later->waitUntilCompleted();
             EXPECT_EQ(later->status(), NYQCommandBufferStatus::Completed);
         });
         app.commandBuffer->commit();
         app.commandBuffer->waitUntilCompleted();
         // Outside any handler this is an ordinary wait, so the list stays at one report.
         later->waitUntilCompleted();
     },
     {"In a completion handler, waitUntilCompleted does not wait for other handlers of the same queue"}},
};

// The entry's name becomes part of the test's name, so names in the table must be unique and made
// of letters and digits.
INSTANTIATE_TEST_SUITE_P(Lives, Mistakes, testing::ValuesIn(kLifeMistakes), nameOfMistake);

}  // namespace
}  // namespace ZQV
