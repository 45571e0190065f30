// What is sent for a change must leave the GPU as if everything had been built and sent anew.
#include <map>
#include <memory>
#include <random>

#include "dovr3d/runtime/resources/blend_state.h"
#include "dovr3d/runtime/resources/depth_stencil_state.h"
#include "dovr3d/runtime/resources/rasterizer_state.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "services/adapter_flag.h"
#include "support/pipeline_test.h"
#include "support/seeds.h"

namespace {

using namespace Dovr3D;
using sim::ECommand;

// One of the vertex shaders the random changes switch between. It reads c0 and c5 and none of the
// registers between them. What is pushed for it starts with c0, so
// OneConstantSendsOneCommandAndAllocatesNothing finds that register's fourth component in word 3.
constexpr std::string_view kOtherVertexShader = R"(
    dcl v0, position0
    dcl c0
    dcl c5
    dcl o0, position0
    dcl o1, specular0
    dcl o2, texcoord0
    dcl o3.x, fog0
    mul o0, v0, c0
    mov o1, c5
    mov o2, v0
    mov o3.x, v0.z
    end)";
// Texture and sampler are both in slot 1 and there are two colour outputs, so what is bound to the
// second slots matters while this shader is set. DescribePixelBindings reads two samplers for it
// instead of one for the same reason.
constexpr std::string_view kOtherPixelShader = R"(
    dcl v0, color0, default
    dcl v1, texcoord0, linear
    dcl c2
    dcl t1, 2d
    dcl s1
    dcl r0
    dcl o0, color0
    dcl o1, color1
    sample r0, v1, t1, s1
    mul o0, r0, c2
    mov o1, v0
    end)";

// A Change is a setter waiting for a number: whatever number it gets, it reduces to arguments in
// its own range. TryRandomChanges draws the numbers, emits, and compares the simulated GPU with
// one that was sent the state again. Describe makes two such states comparable although their data
// lie at different heap addresses.
class Emission : public PipelineTest {
protected:
    using Change = std::function<void(uint32_t)>;

    // The number picks the value by its remainder, and what is left after dividing by 64 goes to
    // the setter, mostly to pick a slot. With four values, 131 picks values[3] and passes on 2,
    // which a setter taking n % 2 reads as slot 0.
    template <class Value>
    static Change OneOf(std::vector<Value> values, auto set) {
        // The lambda holds copies of the values and the setter, since the Change is called long
        // after OneOf has returned.
        return [=](uint32_t n) { set(values[n % values.size()], n / 64); };
    }

    // It lives as long as the change.
    template <class Object>
    static Change BindOrNot(CPublicStateProcessor* s, auto fill,
        Object* (CPublicStateProcessor::*create)(Object&),
        void (CPublicStateProcessor::*set)(Object*),
        void (CPublicStateProcessor::*destroy)(Object*)) {
        // The object is needed just for its description: fill edits it, create makes the
        // processor's own object from it, and it is released right after. An even number later
        // binds null in place of the created object, an odd one binds the object.
        Object* object = nullptr;
        EXPECT_EQ(Object::Create(object), kSuccess);
        fill(object->description);
        // The deleter goes through s, so s must still exist when the last copy of the change is
        // destroyed. TryRandomChanges keeps its list in a local variable, so the objects go before
        // the next seed reopens the context.
        const std::shared_ptr<Object> created(
            (s->*create)(*object), [=](Object* owned) { (s->*destroy)(owned); });
        SafeRelease(object);
        return [=](uint32_t n) { (s->*set)(n % 2 ? created.get() : nullptr); };
    }

    // Makes the views, samplers and buffers once for a seed, gives the state a common start and
    // returns the changes. A change is known by its place in the list: the random numbers pick it
    // by index and the failure trace prints that index. Adding or moving an entry therefore alters
    // what a given seed does.
    std::vector<Change> ListChanges() {
        CPublicStateProcessor* s = state;
        constexpr uint32_t kColor = ResourceUsage::kRenderTarget | ResourceUsage::kShaderRead;
        // Null stands among the views so that unbinding is tried too. Colour and depth views are
        // picked independently, and each list has a view with 4 samples, so pairs whose sample
        // counts differ come up as well.
        const std::vector<CSurfaceState*> colors{target, nullptr,
            MakeView(kColor, EFormat::B8G8R8X8Unorm, 32),
            MakeView(kColor, EFormat::R16G16B16A16Float),
            MakeView(kColor, EFormat::B8G8R8A8Unorm, kSide, 4)};
        const std::vector<CSurfaceState*> depths{depth, nullptr,
            MakeView(ResourceUsage::kDepthBuffer, EFormat::R16Unorm),
            MakeView(ResourceUsage::kDepthBuffer, EFormat::D24X8, kSide, 4)};
        const std::vector samplers{MakeSampler({.magFilter = EFilter::Linear}),
            MakeSampler({.addressV = EAddressMode::Border, .borderColor = {1, 0, 1, 0}}),
            MakeSampler({.colorKeyEnable = true})};
        CResource* buffer =
            MakeBuffer(1024, ResourceUsage::kVertexBuffer | ResourceUsage::kIndexBuffer);
        // These are set before the record is copied below, so both records start with them. Slot 1
        // needs a sampler from the beginning because kOtherPixelShader samples with s1, and the
        // change that sets samplers may not have reached that slot yet.
        s->SetSamplerState(samplers[0], EStage::Pixel, 1);
        s->SetShadeMode(EInterpolationMode::Linear);
        s->SetOtherInterpolation(EInterpolationMode::Linear);
        s->SetIndexFormat(EFormat::R16Uint);

        // For setters that take a bool: odd numbers switch on, even ones off.
        const auto flag = [s](void (CPublicStateProcessor::*set)(bool)) -> Change {
            return [=](uint32_t n) { (s->*set)(n % 2); };
        };
        // For setters that take an enumeration or a mask: the number becomes a value from 0 to
        // count - 1. A count of 16 for the sample mask thus covers each combination of four bits,
        // and 512 for the statistics mask each combination of nine.
        const auto code = [s]<class Code>(
                              void (CPublicStateProcessor::*set)(Code), uint32_t count) -> Change {
            return [=](uint32_t n) { (s->*set)(static_cast<Code>(n % count)); };
        };
        // The new record has to be current before the copy, since CopyRecordToCurrent writes into
        // the current one. It stays current when the list is returned. The first change switches
        // between it and the processor's own record, and the other changes go to whichever is
        // current, so the two drift apart and a switch has to send the differences.
        SStateRecord* const copy = s->CreateRecord();
        s->SetCurrentRecord(copy);
        s->CopyRecordToCurrent(s->GetOwnRecord());
        using P = CPublicStateProcessor;
        return {
            [=](uint32_t n) { s->SetCurrentRecord(n % 2 ? copy : s->GetOwnRecord()); },
            OneOf<CVertexShader*>({vertexShader, MakeVertexShader(kOtherVertexShader), nullptr},
                [s](auto shader, uint32_t) { s->SetVertexShader(shader); }),
            OneOf<CPixelShader*>({pixelShader, MakePixelShader(kOtherPixelShader), nullptr},
                [s](auto shader, uint32_t) { s->SetPixelShader(shader); }),
            OneOf(colors, [s](auto view, uint32_t n) { s->SetRenderTarget(view, n % 2); }),
            OneOf(colors,
                [s](auto view, uint32_t n) { s->SetStageTexture(view, EStage::Pixel, n % 2); }),
            OneOf(depths, [s](auto view, uint32_t) { s->SetDepthStencilView(view); }),
            OneOf(samplers, [s](auto sampler,
                                uint32_t n) { s->SetSamplerState(sampler, EStage::Pixel, n % 2); }),
            OneOf<CResource*>({vertices, buffer, nullptr},
                [s](auto resource, uint32_t n) {
                    // Here n is already the number divided by 64. The product binds from the left,
                    // (n % 2) * 32, so the slot is 0 or 32.
                    s->SetVertexBufferResource(n % 2 * 32, resource);
                }),
            OneOf<CResource*>(
                {buffer, nullptr}, [s](auto resource, uint32_t) { s->SetIndexBuffer(resource); }),
            [s](uint32_t n) { s->SetVertexBufferStride(0, 16 + n % 4 * 8); },
            [s](uint32_t n) { s->SetVertexBufferOffset(0, n % 4 * 24); },
            [s](uint32_t n) {
                // The lowest bit picks the stage and the rest the register, 0 to 5, which covers
                // c0 and c5 of the other vertex shader and c2 of the other pixel shader. The
                // number 11 writes {11, 1, 2, 3} to vertex register 5. The number itself is the
                // first component, so two different numbers never write the same value.
                const SFloat4 value{float(n), 1, 2, 3};
                s->SetShaderConstant(n % 2 ? EStage::Vertex : EStage::Pixel, n / 2 % 6, &value);
            },
            [s](uint32_t n) {
                // The divisors 5, 3, 7 and 2 have no common factor, so the four varying arguments
                // change independently and repeat after 210 numbers. The last one is 1 or 0.5.
                s->SetViewport(0, n % 5, n % 3, 20 + n % 7, 30, 0, 1.f / (1 + n % 2));
            },
            [s](uint32_t n) { s->SetDepthRange(0, 0, 1.f / (1 + n % 4)); },
            [s](uint32_t n) {
                s->SetScissorRect(0, {int32_t(n % 4), 1, 40, int32_t(20 + n % 3)});
            },
            [s](uint32_t n) {
                s->SetDrawingRectangle({0, 0, int32_t(30 + n % 9), 50});
            },
            [s](uint32_t n) {
                // The cast comes before the multiplication because -8 times an unsigned number
                // would wrap around. The first edge is 0, -8, -16 or -24.
                s->SetGuardBand({-8 * int32_t(n % 4), -16, 128, 128});
            },
            [s](uint32_t n) { s->SetBlendEnable(n / 2 % 2, n % 2); },
            [s](uint32_t n) { s->SetSrcColorBlend(0, static_cast<EBlendFactor>(n % 15)); },
            [s](uint32_t n) {
                // Bit 2 picks the target, bits 0 and 1 the first two channels. The number 6 leaves
                // target 1 with its second channel alone.
                s->SetColorWriteMask(n / 4 % 2, {bool(n & 1), bool(n & 2), false, false});
            },
            [s](uint32_t n) {
                s->SetBlendFactor({float(n % 2), 0, 0, 1});
            },
            [s](uint32_t n) { s->SetAlphaTestReference(n % 4 / 4.f); },
            [s](uint32_t n) {
                s->SetFogColor({float(n % 3), 0, 0, 0});
            },
            [s](uint32_t n) { s->SetDepthBiasConstant(n % 3); },
            [s](uint32_t n) { s->SetPointSize(1 + n % 3); },
            [s](uint32_t n) {
                s->SetShadeMode(n % 2 ? EInterpolationMode::Constant : EInterpolationMode::Linear);
            },
            [s](uint32_t n) {
                s->SetChromaKey(n % 4, {}, {1, n % 3 / 2.f, 1, 1});
            },
            [s](uint32_t n) { s->SetProvokingVertexMode(static_cast<EProvokingVertex>(n % 2)); },
            [s](uint32_t n) { s->SetDitherOffsets(n % 4, n / 4 % 4); },
            [s](uint32_t n) { s->SetDepthCoordinateOffset(n % 3, n / 3 % 3); },
            [s](uint32_t n) { s->SetColorInputForce(n % 2, n / 2 % 2); },
            [s](uint32_t n) { s->SetMonochromeFilterSize(1 + n % 7, 1 + n / 7 % 7); },
            BindOrNot<CBlendState>(
                s,
                [](SBlendDescription& blend) {
                    blend.targets[0] = {.blendEnable = true, .writeMask = {true, true}};
                },
                &P::CreateBlendState, &P::SetBlendState, &P::DestroyBlendState),
            BindOrNot<CDepthStencilState>(
                s,
                [](SDepthStencilDescription& depth) {
                    depth.depthTest = depth.stencilTest = true;
                    depth.front.testMask = 0x5A;
                },
                &P::CreateDepthStencilState, &P::SetDepthStencilState,
                &P::DestroyDepthStencilState),
            BindOrNot<CRasterizerState>(
                s,
                [](SRasterizerDescription& rasterizer) {
                    // Culling and depth bias can also be set one by one, through SetCullMode and
                    // SetDepthBiasConstant in this same list. The object may therefore be bound
                    // before or after them, and both orders have to come out like a fresh start.
                    rasterizer.cullMode = ECullMode::Clockwise;
                    rasterizer.depthBias = 2;
                },
                &P::CreateRasterizerState, &P::SetRasterizerState, &P::DestroyRasterizerState),
            [s](uint32_t) { s->RequestCacheFlushes(); },
            flag(&P::SetScissorEnable),
            flag(&P::SetGuardBandClipTest),
            flag(&P::SetDepthTestEnable),
            flag(&P::SetDepthWriteEnable),
            flag(&P::SetStencilTestEnable),
            flag(&P::SetAlphaTestEnable),
            flag(&P::SetFogEnable),
            flag(&P::SetMultisampleEnable),
            flag(&P::SetRenderTargetWriteEnable),
            flag(&P::SetStatisticsEnable),
            flag(&P::SetAntialiasedLineEnable),
            flag(&P::SetIndexCutEnable),
            flag(&P::SetPointSpriteOrigin),
            flag(&P::SetAlphaToOneEnable),
            flag(&P::SetLogicOpEnable),
            code(&P::SetLineAntialiasRegion, 4),
            code(&P::SetLineEndRegion, 4),
            code(&P::SetLogicOp, 16),
            code(&P::SetStatisticsMask, 512),
            code(&P::SetSampleMask, 16),
            code(&P::SetStencilReference, 4),
            code(&P::SetCullMode, 4),
            code(&P::SetFrontWinding, 2),
            code(&P::SetFillMode, 3),
            code(&P::SetDepthFunction, 8),
            code(&P::SetPrimitiveTopology, 22),
            code(&P::SetPositionTransformMode, 3),
            code(&P::SetFogTableMode, 4),
            code(&P::SetFogVertexMode, 3),
        };
    }

    // What a draw would find: the commands, and in place of each pointer what it points to.
    std::map<std::string, Words> Describe() {
        // Keys are the command's name with its index, or a name of our own for what a pointer
        // leads to. Two descriptions can be compared by key even if one of them lacks an entry.
        std::map<std::string, Words> found;
        // This relies on the order of the enumerators: the commands to compare lie between these
        // two, and those with pointers form one run among them.
        for (auto kind = ECommand::FilterTopology; kind <= ECommand::BindStreamOutputBuffer;
             kind = Nth(kind, 1)) {
            // These commands hold heap offsets, which change when the same data are written a
            // second time. They are left out here, and the data behind them are read further down.
            const bool isPointer =
                kind >= ECommand::PushVertexConstants && kind <= ECommand::BindPixelSamplers;
            // The number of vertex buffers serves as the limit for each kind of command. An index
            // that was never sent gives null and gets no entry.
            for (uint32_t index = 0; index < kVertexBufferCount && !isPointer; ++index) {
                if (const Words* words = gpu.Find(kind, index))
                    found[sim::NameOf(kind) + std::to_string(index)] = *words;
            }
        }
        const auto pointTo = [&](const char* name, ECommand kind, uint32_t word, uint32_t bytes) {
            // Generation 6 keeps pointers with a bit for "changed" apart.
            const Words* whole = gpu.Find(kind);
            // The low five bits are cut off, as they may hold flags and the data begin on a
            // multiple of 32 bytes: 0x1241 leads to 0x1240.
            const uint32_t pointer = whole ? whole->at(word) : gpu.Get(kind, word).back();
            found[name] = ReadHeap(EStatePool::Dynamic, pointer & ~31u, bytes);
        };
        pointTo("scissor", ECommand::PointToScissor, 1, 8);
        // Generation 6 has a single command for blend, depth and colour state, with their pointers
        // in words 1, 2 and 3. Later ones have a command for each, with the pointer in word 1. The
        // viewport pointers below are split in the same way.
        pointTo("blend", IsVorn6() ? ECommand::PointToMergeStates : ECommand::PointToBlendStates, 1,
            64);
        pointTo("depth", IsVorn6() ? ECommand::PointToMergeStates : ECommand::PointToDepthStencil,
            IsVorn6() ? 2 : 1, 12);
        pointTo("colour", IsVorn6() ? ECommand::PointToMergeStates : ECommand::PointToColorState,
            IsVorn6() ? 3 : 1, 24);
        pointTo("range", IsVorn6() ? ECommand::PointToViewports : ECommand::PointToDepthRanges,
            IsVorn6() ? 3 : 1, 8);
        // The data differ in size too: generation 6 keeps blocks of 16 and 32 bytes behind two
        // pointers, later ones a single block of 64 bytes.
        pointTo("viewport", ECommand::PointToViewports, 1, IsVorn6() ? 16 : 64);
        if (IsVorn6())
            pointTo("transform", ECommand::PointToViewports, 2, 32);
        found["vertex constants"] = ReadPushConstants(EStage::Vertex);
        found["pixel constants"] = ReadPushConstants(EStage::Pixel);
        DescribePixelBindings(found);
        return found;
    }

    void DescribePixelBindings(std::map<std::string, Words>& found) {
        const CVorn6KernelProgram* program = state->GetCache().GetProgram(EStage::Pixel);
        // Without a pixel program there is no table whose length is known. Neither surfaces nor
        // samplers are entered then, so leftovers from an earlier shader are not compared.
        if (!program)
            return;
        for (const auto& surface : ReadTable(EStage::Pixel, program->GetBindingTableEntryCount())) {
            if (surface)
                found["surfaces"].insert(
                    found["surfaces"].end(), surface->words, std::end(surface->words));
        }
        const uint32_t count = state->GetRecord().GetPixelShader() == pixelShader ? 1 : 2;
        Words& samplers = found["samplers"] =
            ReadHeap(EStatePool::Dynamic, GetSamplerOffset(EStage::Pixel), 16 * count);
        // A sampler is four words and the third points to its border colour: word 2 of one
        // sampler, word 6 of two. The pointer is replaced by the first word of the colour, since
        // the address may differ where the colour does not.
        uint32_t& border = samplers[4 * count - 2];
        border = ReadHeap(EStatePool::Dynamic, border, 4)[0];
    }

    // Each step emits after one to three changes and keeps the result. It is compared first word
    // for word, pointers included, with what Emit(true) leaves. After InvalidateAllState the data
    // may lie elsewhere, so that comparison goes through Describe.
    void TryRandomChanges(uint32_t seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        std::mt19937 random(seed);
        const std::vector<Change> changes = ListChanges();
        // Stops at the first failure, because later steps would start from a state that is already
        // wrong.
        for (uint32_t step = 0; step < 60 && !HasFailure(); ++step) {
            // Clears what is still outstanding, on the first step the settings made by
            // ListChanges, so that the second Emit has just this step's changes to send.
            Emit();
            std::string made = "changes";
            for (uint32_t count = 1 + random() % 3; count--;) {
                const size_t change = random() % changes.size();
                changes[change](random() % 4096);
                made += " " + std::to_string(change);
            }
            // The trace copies the text when it is made, so it has to come after the loop that
            // fills it in.
            SCOPED_TRACE(made);
            Emit();
            const size_t batchCount = device.batches.size();
            // A copy, because the next two emissions go to the same simulated GPU. Describe has to
            // run now for the same reason.
            const sim::CPipelineState stepwise = gpu;
            const auto found = Describe();

            Emit(true);
            // If the emission began a new batch, addresses need not match any more and the exact
            // comparison is left out.
            if (device.batches.size() == batchCount) {
                EXPECT_EQ(stepwise.DifferencesFrom(gpu), "");
            }
            state->InvalidateAllState();
            Emit();
            // A new batch lists its allocations in another order.
            if (device.batches.size() != batchCount)
                continue;
            // A name that the stepwise state lacks counts as no words, so a command that was left
            // out shows up as a difference instead of an exception.
            for (const auto& [name, words] : Describe())
                EXPECT_EQ(found.contains(name) ? found.at(name) : Words{}, words) << name;
        }
    }
};
ON_EACH_CONTEXT_GENERATION(Emission);

// Each seed starts on a reopened context, so a failing one can be run alone with the same result.
TEST_P(Emission, RandomChangesLeaveWhatAFreshStartWould) {
    for (const uint32_t seed : GetSeeds(6)) {
        Reopen();
        TryRandomChanges(seed);
    }
}

// The flags are set before the first Reopen, so that the context finds them when it starts. They
// are all on together, which also tries the commands they add next to each other.
TEST_P(Emission, SoTheyDoWithTheAdaptersWorkarounds) {
    using enum EAdapterFlag;
    for (const EAdapterFlag flag : {DepthStallsAroundDepthState, StallOnDepthState,
             DepthStallAfterPixelState, FewPixelThreadsWithDiscards, StallOnDepthBias,
             SamplerRegisterKnowsHullStage, StallOnStreamOutput, FlushAfterLargeDraws,
             EarlyCullOfTriangleListsOnly, StallOnOptionalStages, StoresAfterCompleteFlush,
             HalfConfiguration, AlignMultisampledRectangles, StallOnUnpipelinedState,
             PixelStageWithConstants, BlockAbsentChannels, SpacedBindingTable})
        device.SetFlag(flag);
    for (const uint32_t seed : GetSeeds(4)) {
        Reopen();
        TryRandomChanges(seed);
    }
}

// In all 1988 bytes on generation 6 and 2828 on the others, which is 497 and 707 words.
TEST_P(Emission, TheFirstDrawOfABatchSendsEverythingOnce) {
    // Two elements; the tables and surfaces of one texture and one target.
    EXPECT_EQ(Emit().size() * 4, (IsVorn6() ? 1740 : 2580) + 16 + 232);
    // Where so much no longer fits, a batch ends.
    EXPECT_LT(state->GetFullStateSize(), 5u << 10);
}

TEST_P(Emission, ARecordThatWasNeverValidatedHoldsTheDefaults) {
    using enum ECommand;
    state->SetCurrentRecord(state->CreateRecord());
    context->GetCommandTransport()->AcquireCommandBuffer();
    // EmitState is called directly, without validation before it, so what comes out is what the
    // new record was created with.
    const Words words =
        Append(state->GetStateSize(), [&](uint8_t*& cursor) { state->EmitState(cursor); });
    EXPECT_EQ(words.size() * 4, IsVorn6() ? 1784u : 2632u);

    // The rest of each command is 0.
    using Defaults = std::vector<std::pair<ECommand, Words>>;
    Defaults defaults{{SetLineSmoothing, {0x790A0001, 0x00540092, 0x00350092}},
        {SetSampleMask, {0x78180000, 1}}, {ConfigureVertexStage, {0x78100004, 0, 0x00010000}}};
    const Defaults own =
        IsVorn6()
            ? Defaults{{BindDepthBuffer, {0x79050005, 0xE4000000}},
                  {DrawRectangle, {0x79000002, 0, 0x1FFF1FFF}},
                  {SetSamplePositions, {0x790D0001, 0x10}}, {ConfigureGeometryStage, {0x78110005}},
                  {ConfigureClipper, {0x78120002, 0, 0x40000001, 0x20}},
                  {ConfigureRasterizer, {0x78130012, 0, 0x801, 0x20020000, 0x02004808}},
                  {ConfigurePixelStage, {0x78140007, 0, 0x00010000, 0, 0, 0x020A8000}},
                  {PushPixelConstants, {0x78170003}}}
            : Defaults{{BindDepthBuffer, {0x78050005, 0xE0000000}},
                  {DrawRectangle, {0x79000002, 0, 0x3FFF3FFF}},
                  {SetSamplePositions, {0x790D0002, 0x10}},
                  {ConfigureGeometryStage, {0x78110005, 0, 0, 0, 0x00020000}},
                  {ConfigureTessellator, {0x781C0002, 0, 0x427C0000, 0x42800000}},
                  {ConfigureClipper, {0x78120002, 0x00150000, 0x40000001, 0x20}},
                  {ConfigureRasterizer, {0x78130005, 0x801, 0x20020000, 0x02004808}},
                  {MapPixelInputs, {0x781F000C, 0x00200000}},
                  {ConfigurePixelTests, {0x78140001, 0x20000280}},
                  {ConfigurePixelStage, {0x78200006, 0, 0x04010000, 0, 0x07000000}},
                  {PushPixelConstants, {0x78170005, 0, 0, 3}},
                  {ReserveVertexUrb, {0x78300000, 0x20}},
                  {ClearUrbRange, {0x0C800000, 20 << 16 | (8192 - 20)}}};
    defaults.insert(defaults.end(), own.begin(), own.end());
    // Taken by value, because resize changes the list: it fills up with zeros, and so only the
    // leading words are written out above.
    for (auto [kind, expected] : defaults) {
        // If the command was not sent at all, at(0) throws and the test fails here.
        const Words sent = FindAll(words, kind).at(0);
        expected.resize(sent.size());
        EXPECT_EQ(sent, expected) << sim::NameOf(kind);
    }

    // Beside the addresses. The kernel-mode driver sets the last bit of the third.
    Words bases = FindAll(words, SetHeapBases).at(0);
    // Keeps the low twelve bits, where the flags are, and drops the addresses. The header goes
    // through the same mask, so the first expected word is just 8.
    for (uint32_t& word : bases)
        word &= 0xFFF;
    EXPECT_EQ(bases, (IsVorn6() ? Words{8, 0x331, 1, 1, 1, 1, 1, 1, 1, 1}
                                : Words{8, 0x331, 0x301, 0x301, 0x301, 0x301, 1, 1, 1, 1}));
}

TEST_P(Emission, ADrawWithNothingChangedSendsAndAllocatesNothing) {
    Emit();
    // What is set to what it was, or set back, is no change.
    state->SetPixelShader(pixelShader);
    state->SetStageTexture(texture, EStage::Pixel, 0);
    state->SetCullMode(ECullMode::Clockwise);
    // Back to the value from before the line above, so the two calls together change nothing
    // although each of them alone would.
    state->SetCullMode(ECullMode::None);
    for (int draw = 0; draw < 20; ++draw) {
        // The next allocation would fail. StopFailingAllocations then tells whether one was
        // attempted, so false means that Emit got by without any.
        sim::FailAllocation(1);
        EXPECT_THAT(Emit(), testing::IsEmpty());
        EXPECT_FALSE(sim::StopFailingAllocations());
        // Twenty draws go past the sixteenth, where generation 7 reports its progress if a pointer
        // has changed. None has here, so nothing may be sent there either.
        context->GetResourceManager()->AdvanceSequence();
    }
}

TEST_P(Emission, OneConstantSendsOneCommandAndAllocatesNothing) {
    state->SetVertexShader(MakeVertexShader(kOtherVertexShader));
    // Sends the new shader with all that depends on it, so the constant is the one thing left for
    // the measured Emit.
    Emit();
    const SFloat4 value{1, 2, 3, 4};
    state->SetVertexShaderConstantF(0, &value);
    sim::FailAllocation(1);
    const Words words = Emit();
    EXPECT_FALSE(sim::StopFailingAllocations());
    EXPECT_THAT(KindsOf(words), testing::ElementsAre(ECommand::PushVertexConstants));
    EXPECT_EQ(ReadPushConstants(EStage::Vertex).at(3), std::bit_cast<uint32_t>(4.f));
}

} // namespace
