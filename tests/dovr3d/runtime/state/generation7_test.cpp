// The commands and surfaces that generation 7 has of its own.
#include "commands/vorn7_indirect_state.h"
#include "dovr3d/runtime/processors/compute_group_processor.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/generation7/stream_output_list.h"
#include "dovr3d/runtime/state/processor/generation7/urb_partition.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn7_state_stream.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/event_trace.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using namespace V6HDL::Vorn7;
using sim::ECommand;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;
using V6HDL::SurfaceState;

// The tests read back what the simulated GPU holds after Emit, rather than the words as they were
// sent. The value may therefore come from an earlier emission if the last one did not repeat the
// command.
class Generation7 : public PipelineTest {
protected:
    // Word 0 is the header, so this is the first word of content. A command that is too short
    // makes at() throw.
    uint32_t SecondWord(ECommand kind, uint32_t index = 0) const {
        return gpu.Get(kind, index).at(1);
    }
    // Registers are kept by address, and the value is the last word of the command that set them.
    uint32_t Register(uint32_t address) const {
        return gpu.Get(ECommand::SetRegister, address).back();
    }
};
FROM_GENERATION_7(Generation7);

TEST_P(Generation7, TheStagesShareTheUrbAndTheSpaceOfConstants) {
    Emit();
    EXPECT_EQ(SecondWord(ECommand::ReserveVertexUrb), 0x040002C0u);
    EXPECT_EQ(SecondWord(ECommand::ReserveVertexPush), 0x00000008u);
    EXPECT_EQ(SecondWord(ECommand::ReservePixelPush), 0x00080008u);
    EXPECT_EQ(Register(0xB020), 0x00800040u);

    // Without a pixel shader the vertex stage takes over its share of the space for constants, and
    // the size goes from 8 to 15. The constants themselves did not change but must be sent again
    // all the same.
    state->SetPixelShader(nullptr);
    EXPECT_THAT(KindsOf(Emit()), Contains(ECommand::PushVertexConstants))
        << "its space has changed";
    EXPECT_EQ(SecondWord(ECommand::ReserveVertexPush), 15u);
    EXPECT_TRUE(Sent<ConfigureStreamOutput>(ECommand::ConfigureStreamOutput)
                    .Get(ConfigureStreamOutput::kRenderingOff));
}

TEST(UrbPartition, NoTwoStagesOverlapAndAllFit) {
    // The three bits say which of the other stages are present, while the vertex stage always is.
    // 5 means the vertex stage with the second and the fourth.
    for (uint32_t stages = 0; stages < 8; ++stages) {
        for (const uint32_t size : {1, 3, 9, 10}) {
            const SUrbRequest request{0x40000, 10,
                {{{true, size, 32, 704}, {bool(stages & 1), 7 * size, 0, 64},
                    {bool(stages & 2), size, 0, 448}, {bool(stages & 4), 20 * size, 0, 320}}}};
            const auto parts = PartitionUrb(request);
            // The first two blocks must stay free of entries, so the first stage may not begin
            // before them.
            uint32_t end = 2 * kUrbBlockSize;
            for (uint32_t stage = 0; stage < kUrbStageCount; ++stage) {
                SCOPED_TRACE(testing::Message() << stages << ' ' << size << ' ' << stage);
                const SUrbStageRequest& asked = request.stages[stage];
                // A stage gets entries exactly if it was asked for. This is an assertion because
                // the checks below make no sense for a stage that has none.
                ASSERT_EQ(parts[stage].entryCount != 0, asked.isPresent);
                if (!asked.isPresent)
                    continue;
                EXPECT_LE(parts[stage].entryCount, asked.maxEntryCount);
                // A stage may begin later than the one before it ends, since it starts on a whole
                // block, but never earlier.
                EXPECT_GE(parts[stage].startBlock * kUrbBlockSize, end);
                end = parts[stage].startBlock * kUrbBlockSize +
                      parts[stage].entryCount * asked.entrySize * kUrbRowSize;
            }
            // The rows asked for at the tail have to stay free behind the last stage too.
            EXPECT_LE(end, request.urbSize - request.tailRows * kUrbRowSize);
        }
    }
}

TEST(UrbPartition, WhatTheVertexStageCannotFillGoesToTheGeometryStage) {
    // Of 30 blocks the vertex stage gets 12 and needs 6.
    const auto parts =
        PartitionUrb({0x40000, 0, {{{true, 1, 32, 704}, {}, {}, {true, 16, 0, 320}}}});
    // The two free blocks and the 6 of the vertex stage come first, so the geometry stage begins
    // at 8. It gets the other 24 of the 30 blocks. A block holds 8 of its entries of 16 rows, 192
    // in all and still below its limit of 320. A block thus has 128 rows, which is why 704 entries
    // of one row need 5.5, rounded up to 6.
    EXPECT_EQ(parts[kGeometryUrb].startBlock, 8u);
    EXPECT_EQ(parts[kGeometryUrb].entryCount, 24u * 8);
}

TEST_P(Generation7, DepthStencilAndHierarchicalDepthAreBoundAndUnboundTogether) {
    Emit();
    const auto bound = Sent<BindDepthBuffer>(ECommand::BindDepthBuffer);
    EXPECT_EQ(bound.Get(BindDepthBuffer::kFormat), V6HDL::EDepthFormat::Unorm24);
    EXPECT_EQ(bound.Get(BindDepthBuffer::kLastColumn), kSide - 1);
    EXPECT_TRUE(bound.Get(BindDepthBuffer::kHierarchical));
    EXPECT_NE(SecondWord(ECommand::BindStencilBuffer), 0u);
    EXPECT_NE(SecondWord(ECommand::BindHierarchicalDepth), 0u);
    EXPECT_EQ(SecondWord(ECommand::ConfigureRasterizer) >> 12 & 7, 3u);

    // Half of the largest 24-bit value, 16777215, is 8388607.5, which is rounded up to 0x800000.
    state->SetDepthClearValue(0.5f, EFormat::D24X8);
    Emit();
    EXPECT_THAT(gpu.Get(ECommand::SetDepthClearValue), ElementsAre(0x78040001, 0x800000, 1));

    state->SetDepthStencilView(nullptr);
    Emit();
    // The same word that a record with nothing bound sends, see
    // ARecordThatWasNeverValidatedHoldsTheDefaults.
    EXPECT_EQ(SecondWord(ECommand::BindDepthBuffer), 0xE0000000u);
    EXPECT_EQ(SecondWord(ECommand::BindStencilBuffer), 0u);
    EXPECT_EQ(SecondWord(ECommand::BindHierarchicalDepth), 0u);

    // A view made for colour is refused as a depth buffer. This comes last because the state
    // cannot be validated afterwards.
    state->SetDepthStencilView(target);
    EXPECT_EQ(Validate(), kInvalidRequest);
}

TEST_P(Generation7, EverySixteenthDrawThatChangesAPointerReportsTheProgress) {
    Emit();
    // Both have the same description. Switching from one object to the other is enough to send
    // something on each draw, which back() below needs, as it must not be called on an empty list.
    CSamplerState* samplers[] = {MakeSampler({}), MakeSampler({})};
    for (uint32_t draw = 0; draw < 20; ++draw) {
        context->GetResourceManager()->AdvanceSequence();
        state->SetSamplerState(samplers[draw % 2], EStage::Pixel, 0);
        EXPECT_EQ(KindsOf(Emit()).back() == ECommand::FlushAndWrite,
            context->GetResourceManager()->GetCurrentSequence() == 16);
    }
}

TEST_P(Generation7, AMultisampledTargetHasControlDataBesideIt) {
    CSurfaceState* view = MakeView(ResourceUsage::kRenderTarget, EFormat::B8G8R8A8Unorm, kSide, 8);
    // Set before the first Emit with this view, because the clear colour becomes part of the
    // surface state.
    view->resource->GetAuxiliary()->fastClear.EditForGood().color = 0b1001;
    state->SetRenderTarget(view, 0);
    Emit();
    // Entry 0 of the table is the texture and entry 1 the target.
    const SurfaceState surface = *ReadTable(EStage::Pixel, 2)[1];
    // The code is the base-2 logarithm of the count: 8 samples give 3.
    EXPECT_EQ(surface.Get(SurfaceFields::kSampleCountCode), 3u);
    EXPECT_TRUE(surface.Get(SurfaceFields::kPacksSlices));
    EXPECT_TRUE(surface.Get(SurfaceFields::kAuxiliaryEnable));
    EXPECT_NE(surface.Get(SurfaceFields::kAuxiliaryAddress), 0u);
    // The clear colour 0b1001 is the 9 in the top four bits. The buffer in the next test, which
    // has none, has 0 there.
    EXPECT_EQ(surface.words[7], 0x99770000u);
}

TEST_P(Generation7, BuffersAndSamplersAreEncodedInItsOwnWords) {
    CBufferState* view = nullptr;
    CBufferState::Create(EFormat::R32Float, 0, 4000000, vertices, view);
    const SurfaceState buffer =
        state->BuildSurfaceState(Adopt(view), false, EDrawMode::Ordinary).state;
    // 4000000 bytes are 1000000 elements of four bytes. The index of the last, 999999, is split
    // after seven bits into 7812 * 128 + 63. The 3 in the following word is the element size less
    // one.
    EXPECT_THAT(buffer.words, ElementsAre(0x83612000, 0, 7812 << 16 | 63, 3, 0, 3 << 16, 0, 0x09770000));

    const V6HDL::SamplerState sampler = state->EncodeSamplerState({.addressU = EAddressMode::Clamp,
        .minFilter = EFilter::Anisotropic,
        .lodMax = 2.5f,
        .lodBias = -1,
        .maxAnisotropy = 16});
    // Levels of detail are fixed-point numbers with eight fractional bits. The bias of -1 is -256,
    // or 0x1F00 in 13 bits, and begins at bit 1 of word 0. The maximum of 2.5 is 640, or 0x280,
    // and begins at bit 8 of word 1. The anisotropy of 16 is stored as (16 - 2) / 2 = 7 from bit
    // 19 of word 3.
    EXPECT_THAT(sampler.words, ElementsAre(0x2000BE01, 0x00028003, 0, 0x003AA080));
    // Without anisotropy both filters are linear.
    EXPECT_EQ(state
                  ->EncodeSamplerState({.magFilter = EFilter::Anisotropic,
                      .minFilter = EFilter::Anisotropic,
                      .maxAnisotropy = 1})
                  .words[0],
        0x20024001u);
}

TEST_P(Generation7, AStructuredViewHasItsCounterForAsLongAsItLives) {
    CStructuredBufferResource* buffer = nullptr;
    CStructuredBufferResource::Create(
        {.allocationHandle = vertices->allocationHandle, .size = 256, .stride = 16}, buffer);
    CStructuredBufferState* view = nullptr;
    CStructuredBufferState::Create(EFormat::Unknown, 0, 16, true, buffer, view);
    // From here on the test reaches the buffer through the view alone, so the view has to keep it
    // alive.
    SafeRelease(buffer);
    CSurfaceState* handle = Adopt(view);

    state->SetPixelShader(
        MakePixelShader("dcl u0, buffer, structured, 16\ndcl o0, color0\nmov o0, 1.0\nend"));
    state->BindPixelUav(handle, 0);
    Emit();
    const auto table = ReadTable(EStage::Pixel, 3);
    // One bound view takes two entries: its elements first, then the counter as an ordinary
    // buffer.
    EXPECT_EQ(table[0]->Get(SurfaceState::kType), V6HDL::ESurfaceType::StructuredBuffer);
    EXPECT_EQ(table[1]->Get(SurfaceState::kType), V6HDL::ESurfaceType::Buffer);
    EXPECT_THAT(KindsOf(Emit()), ElementsAre(ECommand::FlushAndWrite))
        << "what it wrote is flushed";

    // Room for exactly the two commands. Both writers move the cursor on, and the check that it
    // ends at the last word shows that the announced sizes are right.
    Words words((state->GetBufferCounterWriteSize() + state->GetCopyBufferValueSize()) / 4);
    auto* cursor = reinterpret_cast<uint8_t*>(words.data());
    EXPECT_EQ(state->WriteBufferCounterValue(*handle, 7, cursor), kSuccess);
    EXPECT_EQ(state->CopyBufferValue(*vertices, 8, *handle, cursor), kSuccess);
    EXPECT_EQ(cursor, reinterpret_cast<uint8_t*>(words.data() + words.size()));
    EXPECT_EQ(KindsOf(words).back(), ECommand::SaveRegister);
}

class Instrumented : public Generation7 {
protected:
    // The first context of a process has found that no tool listens.
    void SetUp() override {
        // The order matters: the first context sets the obstacle, it is cleared after that, and
        // the context made by Reopen then finds a process in which somebody listens.
        Open();
        eventTraceState.obstacles &= ~SEventTraceState::NoCollection;
        Reopen();
    }
    // The trace state belongs to the whole process, so the obstacle is put back for the tests that
    // run after this one.
    ~Instrumented() override { eventTraceState.obstacles |= SEventTraceState::NoCollection; }
};
FROM_GENERATION_7(Instrumented);

TEST_P(Instrumented, TheKernelThatPreparesATraceIsMadeOnce) {
    const CComputeShader* shader = CVorn7StateProcessor::Of(*context).GetInstrumentationShader();
    ASSERT_NE(shader, nullptr);
    EXPECT_TRUE(shader->GetInfo().synchronizesThreads);
    // The same pointer comes back, so the second call did not compile the kernel again.
    EXPECT_EQ(CVorn7StateProcessor::Of(*context).GetInstrumentationShader(), shader);
}

TEST_P(Instrumented, AComputeShaderIsCompiledAndReadyToBeDispatched) {
    CVorn7StateProcessor& processor = CVorn7StateProcessor::Of(*context);
    Emit();
    state->SetComputeShader(processor.GetInstrumentationShader());
    processor.SetPipelineMode(EPipelineMode::Compute);
    EXPECT_THAT(KindsOf(Emit()), Contains(ECommand::LoadComputeDescriptors));
    // With a kernel set the dispatch can begin. Without one it is refused, as
    // TheOtherPipelineIsSelectedWithItsShareOfTheCache shows.
    EXPECT_EQ(context->GetComputeGroupProcessor()->BeginDispatch(), kSuccess);
    state->SetComputeShader(nullptr);
}

TEST_P(Instrumented, TheOffsetOfGroupMemoryComesBeforeTheNumbersOfTheChannels) {
    CVorn7StateProcessor& processor = CVorn7StateProcessor::Of(*context);
    processor.SetPipelineMode(EPipelineMode::Compute);
    for (const uint32_t blocks : {1u, 2u}) {
        const auto text = Parse<CComputeShader>("dcl v0.x, threadindex \n end");
        // Sixteen threads in a group, so the numbers of the channels run from 0 to 15.
        text->SetThreadGroupSize(16, 1, 1);
        for (uint32_t block = 0; block < blocks; ++block)
            text->DeclareExternalGroupMemory(block, 4);
        CComputeShader* const shader = state->CreateComputeShader(*text);
        ASSERT_NE(shader, nullptr);
        state->SetComputeShader(shader);
        // Nobody tells where a second block begins.
        EXPECT_EQ(Validate(), blocks == 1 ? kSuccess : kInvalidRequest);
        uint32_t offset, size;
        if (blocks == 1) {
            EXPECT_EQ(processor.GetVorn7Stream().GetComputeThreadPayload(offset, size), kSuccess);
            const Words payload = ReadHeap(EStatePool::Dynamic, offset, size);
            // Eight words with the offset of the group memory in front, here 0, then one word for
            // each of the 16 threads: 24 words or 96 bytes.
            EXPECT_EQ(payload.size(), 8u + 16u);
            EXPECT_EQ(payload.front(), 0u);
            EXPECT_EQ(payload.back(), 15u);
        }
        // Unbound before it is destroyed, so that the state does not keep a pointer to a shader
        // that is gone. The next round binds another one.
        state->SetComputeShader(nullptr);
        state->DestroyComputeShader(shader);
    }
}

TEST_P(Instrumented, TheOtherPipelineIsSelectedWithItsShareOfTheCache) {
    ASSERT_NE(context->GetComputeGroupProcessor(), nullptr);
    Emit();

    CVorn7StateProcessor::Of(*context).SetPipelineMode(EPipelineMode::Compute);
    const auto kinds = KindsOf(Emit());
    EXPECT_THAT(kinds, Contains(ECommand::LoadComputeDescriptors));
    EXPECT_THAT(kinds, Not(Contains(ECommand::ConfigureVertexStage)));
    EXPECT_EQ(gpu.Get(ECommand::SelectPipeline)[0], 0x69040002u);
    // The cache is divided differently for compute work. Going back to rendering below has to
    // restore the value from the first test.
    EXPECT_NE(Register(0xB020), 0x00800040u);
    EXPECT_THAT(Emit(), testing::IsEmpty());
    EXPECT_EQ(context->GetComputeGroupProcessor()->BeginDispatch(), kInvalidRequest) << "no kernel";

    // Changed while the compute pipeline is selected, where this Emit has no use for it. The
    // change must not be lost but has to be sent once rendering is selected again.
    state->SetCullMode(ECullMode::Clockwise);
    Emit();
    CVorn7StateProcessor::Of(*context).SetPipelineMode(EPipelineMode::Render);
    Emit();
    EXPECT_EQ(gpu.Get(ECommand::SelectPipeline)[0], 0x69040000u);
    EXPECT_EQ(Register(0xB020), 0x00800040u);
    // Bits 16 and 17 hold the cull mode. A default record has 0x00150000 in this word, which reads
    // as 1, so 2 shows that the change has arrived.
    EXPECT_EQ(SecondWord(ECommand::ConfigureClipper) >> 16 & 3, 2u);
}

TEST_P(Instrumented, ABatchThatBeginsWithADispatchNamesTheMemoryOfItsDrawsAgain) {
    Emit();
    // Ends the batch, so the next one begins with compute state and has not yet named any memory
    // of the render state. Nothing in that state changes afterwards, yet its buffers and surfaces
    // have to be bound again.
    Flush();
    CVorn7StateProcessor::Of(*context).SetPipelineMode(EPipelineMode::Compute);
    Emit();
    CVorn7StateProcessor::Of(*context).SetPipelineMode(EPipelineMode::Render);
    EXPECT_THAT(KindsOf(Emit()), testing::IsSupersetOf({ECommand::BindDepthBuffer,
                                     ECommand::BindStencilBuffer, ECommand::BindHierarchicalDepth,
                                     ECommand::BindVertexBuffers, ECommand::BindPixelSurfaces}));
}

TEST_P(Generation7, StreamOutputIsDeclaredByRowsOfTheVertex) {
    constexpr uint32_t kHole = SStreamOutputDeclaration::kHole;
    // Register 5 is the output that two of the cases below write. It appears in their entries as
    // row 2, since an entry names the row in the vertex and not the register.
    const CVertexShader* shader = MakeVertexShader("dcl o5, color0" + std::string(kVertexShader));
    // An entry has the component mask in its low four bits, then the row, 0x800 for a hole and the
    // first number of the declaration from bit 12. Neighbours are joined if the components go on
    // in order: masks 3 and 12 become F, but 12 before 3 stays two entries. Holes of 1 and 2
    // components become one of 3, while 2 and 3 are more than four and stay apart. By component,
    // mask 5 becomes 1 and 4, and a hole of two becomes two holes.
    const struct {
        std::vector<SStreamOutputDeclaration> declared;
        bool isByComponent;
        std::vector<uint16_t> expected;
    } kCases[] = {
        {{{0, 5, 3, 0}, {0, 5, 12, 0}}, false, {0x002F}},
        {{{0, 5, 12, 0}, {0, 5, 3, 0}}, false, {0x002C, 0x0023}},
        {{{1, 1, 5, 0}, {1, kHole, 3, 0}}, true, {0x1011, 0x1014, 0x1801, 0x1801}},
        {{{0, kHole, 3, 0}, {0, kHole, 7, 0}}, false, {0x0803, 0x0807}},
        {{{0, kHole, 1, 0}, {0, kHole, 3, 0}}, false, {0x0807}},
    };
    for (const auto& [declared, isByComponent, expected] : kCases) {
        SStreamOutputDeclarationList list;
        BuildStreamOutputList(
            declared, shader->GetData().outputs, {.isByComponent = isByComponent}, list);
        // The entries are copied bit by bit into plain numbers, so they can be compared with the
        // expected ones and printed if they differ.
        std::vector<uint16_t> entries(list.entryCount);
        for (uint32_t entry = 0; entry < list.entryCount; ++entry)
            std::memcpy(&entries[entry], &list.entries[entry], sizeof(uint16_t));
        EXPECT_EQ(entries, expected);
        // Each entry takes two words of the command, and the length in the header grows with them:
        // four entries give 0x79170009.
        EXPECT_EQ(list.command.words[0], 0x79170001 + 2 * expected.size());
    }
}

} // namespace
