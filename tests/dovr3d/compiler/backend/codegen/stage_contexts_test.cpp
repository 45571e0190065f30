// Where each stage's context finds surfaces and registers.
#include <gmock/gmock.h>

#include <set>

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/backend/codegen/compute_context.h"
#include "dovr3d/compiler/backend/codegen/geometry_context.h"
#include "dovr3d/compiler/backend/codegen/pixel_context.h"
#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/backend/codegen/vertex_context.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

template <class Context>
class CStageContext {
public:
    template <class... Arguments>
    explicit CStageContext(const Arguments&... arguments) {
        EXPECT_EQ(Context::Create(arguments..., context_), kSuccess);
    }
    ~CStageContext() { SafeRelease(context_); }
    CStageContext(const CStageContext&) = delete;

    Context* operator->() const { return context_; }
    Context& operator*() const { return *context_; }

private:
    Context* context_ = nullptr;
};

using CPixelContext = CStageContext<CVorn4PixelShaderCodeGeneratorContext>;
using CVertexContext = CStageContext<CVorn6VertexShaderCodeGeneratorContext>;
using CComputeContext = CStageContext<CVorn5_75ComputeShaderCodeGeneratorContext>;
using CGeometryContext = CStageContext<CVorn4GeometryShaderCodeGeneratorContext>;
using CChannelParallelContext = CStageContext<CVorn7ChannelParallelCodeGeneratorContext>;

class StageContexts : public testing::Test {
protected:
    SStageSetup Setup(
        uint32_t generation, const SShaderBindings& bindings = {}, uint32_t first = 0) const {
        return {adapter_.GetFlags(), PlatformOf(generation), MakeTestCaps(), bindings, first};
    }

    CTestAdapter adapter_;
    CShaderInputDecl inputs_{32};
};

TEST_F(StageContexts, ListThePixelShadersSurfaces) {
    const SShaderBindings bindings = {.resources = 4,
        .constantBuffers = 2,
        .writableResources = 2,
        .renderTargets = 2,
        .traceBuffers = 1};
    CPixelContext pixel(Setup(kGeneration7, bindings), inputs_);
    EXPECT_EQ(pixel->GetResourceBindingTableIndex(2), 2u);
    EXPECT_EQ(pixel->GetConstantBufferBindingTableIndex(1), 5u);
    EXPECT_EQ(pixel->GetUavBindingTableIndex(1), 8u);
    EXPECT_EQ(pixel->GetUavCounterBindingTableIndex(1), 9u);
    EXPECT_EQ(pixel->GetRenderTargetBindingTableIndex(0), 10u);
    EXPECT_EQ(pixel->GetTraceBufferBindingTableIndex(0), 12u);
    EXPECT_EQ(pixel->GetTraceCounterBindingTableIndex(0), 13u);
    EXPECT_EQ(pixel->GetResourceCount(), 3u);
    EXPECT_EQ(pixel->GetBindingTableLimit(), 1u);
    EXPECT_EQ(pixel->GetSharedMemoryBindingTableIndex(), 0u);

    CPixelContext pixel6(Setup(kGeneration6, bindings, 10), inputs_);
    EXPECT_EQ(pixel6->GetResourceBindingTableIndex(2), 12u);
    EXPECT_EQ(pixel6->GetConstantBufferBindingTableIndex(1), 15u);
    EXPECT_EQ(pixel6->GetUavBindingTableIndex(1), 0u);
    EXPECT_EQ(pixel6->GetRenderTargetBindingTableIndex(1), 17u);
    EXPECT_EQ(pixel6->GetBindingTable().GetEntryCount(), 18u);
}

TEST_F(StageContexts, TakeTheirSurfacesFromTheShader) {
    CPixelShader* shader;
    ASSERT_EQ(CPixelShader::Create(CShader::kHighestLevel, shader), kSuccess);
    shader->DeclareResource(3, EResourceDimension::Texture2D, EResourceReturnKind::Typed);
    shader->DeclareConstantBuffer(1);
    shader->DeclareWritableRawResource(0, false);
    shader->DeclareTraceBuffer(0, 16);
    for (const uint32_t target : {0u, 1u})
        shader->DeclareOutput(target, EShaderUsage::RenderTarget, target, 15);
    ASSERT_EQ(shader->Finalize(), kSuccess);
    const SShaderBindings bindings = GetShaderBindings(*shader);
    EXPECT_EQ(bindings.resources, 4u);
    EXPECT_EQ(bindings.constantBuffers, 2u);
    EXPECT_EQ(bindings.writableResources, 1u);
    EXPECT_EQ(bindings.renderTargets, 2u);
    EXPECT_EQ(bindings.traceBuffers, 1u);
    EXPECT_FALSE(bindings.indexesResources || bindings.indexesConstantBuffers);
    EXPECT_FALSE(bindings.hasGroupMemory || bindings.hasThreadMemory);
    SafeRelease(shader);
}

TEST_F(StageContexts, LeaveRoomForWhatAnIndexReaches) {
    const SShaderBindings indexed = {.indexesResources = true, .indexesConstantBuffers = true};
    struct SCase {
        const char* text;
        uint32_t generation;
        SShaderBindings bindings;
        uint32_t constantBuffer;
        uint32_t renderTarget;
        uint32_t lastResource;
    };
    const SCase cases[] = {
        {"indexed", kGeneration7, indexed, 129 + 5, 129 + 17 + 5, 128},
        {"nothing declared", kGeneration7, {}, 5, 5, 0},
        {"generation 6 cannot index", kGeneration6, indexed, 5, 5, 0},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(test.text);
        CPixelContext pixel(Setup(test.generation, test.bindings, 5), inputs_);
        EXPECT_EQ(pixel->GetConstantBufferBindingTableIndex(0), test.constantBuffer);
        EXPECT_EQ(pixel->GetRenderTargetBindingTableIndex(0), test.renderTarget);
        EXPECT_EQ(pixel->GetResourceCount(), test.lastResource);
    }
}

TEST_F(StageContexts, GiveEachSurfaceAnEntryOfItsOwn) {
    for (uint32_t number = 0; number < 256; ++number) {
        SCOPED_TRACE(number);
        const auto choose = [&](uint32_t bit, uint32_t count) {
            return number >> bit & 1 ? count : 0;
        };
        const SShaderBindings bindings = {.resources = choose(0, 5),
            .constantBuffers = choose(1, 3),
            .writableResources = choose(2, 2),
            .renderTargets = choose(3, 4),
            .traceBuffers = choose(4, 1),
            .indexesResources = choose(5, 1) != 0,
            .hasGroupMemory = choose(6, 1) != 0,
            .hasThreadMemory = choose(7, 1) != 0};
        const auto check = [&](const CVorn4CodeGeneratorContext& context,
                               std::initializer_list<uint32_t> others) {
            std::multiset<uint32_t> entries(others);
            for (uint32_t i = 0; i < bindings.resources; ++i)
                entries.insert(context.GetResourceBindingTableIndex(i));
            for (uint32_t i = 0; i < bindings.constantBuffers; ++i)
                entries.insert(context.GetConstantBufferBindingTableIndex(i));
            for (uint32_t i = 0; i < bindings.writableResources; ++i)
                entries.insert({context.GetUavBindingTableIndex(i),
                    context.GetUavCounterBindingTableIndex(i)});
            for (uint32_t i = 0; i < bindings.traceBuffers; ++i)
                entries.insert({context.GetTraceBufferBindingTableIndex(i),
                    context.GetTraceCounterBindingTableIndex(i)});
            entries.erase(0); // what the stage doesn't have
            for (uint32_t entry : entries) {
                EXPECT_EQ(entries.count(entry), 1u) << entry;
                EXPECT_LT(entry, context.GetBindingTable().GetEntryCount());
            }
        };
        for (uint32_t generation : kEUGenerations) {
            const SStageSetup setup = Setup(generation, bindings, 1);
            CPixelContext pixel(setup, inputs_);
            check(*pixel, {pixel->GetRenderTargetBindingTableIndex(0)});
            CComputeContext compute(setup);
            check(*compute,
                {compute->GetScratchSurfaceBindingTableIndex(),
                    bindings.hasThreadMemory ? compute->GetExtraSurfaceBindingTableIndex() : 0});
            CVertexContext vertex(setup);
            check(*vertex, {});
            CChannelParallelContext parallel(setup);
            check(*parallel, {});
        }
    }
}

TEST_F(StageContexts, ListTheSurfacesOfOtherStages) {
    CVertexContext vertex(Setup(kGeneration6, {.resources = 1}, 5));
    EXPECT_EQ(vertex->GetConstantBufferBindingTableIndex(0), 5u);
    EXPECT_EQ(vertex->GetResourceBindingTableIndex(0), 21u);

    CComputeContext compute(Setup(kGeneration7, {.writableResources = 2, .traceBuffers = 1}));
    EXPECT_EQ(compute->GetSharedMemoryBindingTableIndex(), 254u);
    EXPECT_EQ(compute->GetUavCounterBindingTableIndex(1), 3u);
    EXPECT_EQ(compute->GetTraceBufferBindingTableIndex(0), 4u);
    CComputeContext compute6(
        Setup(kGeneration6, {.resources = 1, .writableResources = 1, .hasGroupMemory = true}));
    EXPECT_EQ(compute6->GetSharedMemoryBindingTableIndex(), 2u);
    EXPECT_EQ(compute6->GetUavBindingTableIndex(0), 1u);
    EXPECT_EQ(compute6->GetExtraSurfaceBindingTableIndex(), 3u);
    compute6->SetScratchSpacePerThread(2048);
    EXPECT_EQ(compute6->GetScratchSpacePerThread(), 2048u);

    const SStreamOutputBindings streamOutput = {.isPresent = true, .buffers = 2, .declarations = 3};
    CGeometryContext geometry(
        Setup(kGeneration6, {.resources = 2, .constantBuffers = 1}), streamOutput);
    EXPECT_EQ(geometry->GetStreamOutputBindingTableBase(), 3u);
    EXPECT_EQ(geometry->GetStreamOutputBufferBindingTableIndex(0), 4u);
    EXPECT_EQ(geometry->GetSvbBindingTableIndex(0), 6u);
    EXPECT_EQ(geometry->GetBindingTableEntryCount(), 9u);
}

TEST_F(StageContexts, SkipEverySixteenthEntryWhereTheGeometryStageMust) {
    adapter_ = CTestAdapter{EAdapterFlag::SpacedBindingTable, EAdapterFlag::AlwaysBindStreamOutput};
    CGeometryContext geometry(Setup(kGeneration6, {.resources = 40}), SStreamOutputBindings{});
    constexpr uint32_t kEntries[][2] = {{0, 1}, {14, 15}, {15, 17}, {29, 31}, {30, 33}};
    for (const auto& [resource, entry] : kEntries)
        EXPECT_EQ(geometry->GetResourceBindingTableIndex(resource), entry);
    EXPECT_EQ(geometry->GetStreamOutputBindingTableBase(), 43u);
    EXPECT_EQ(geometry->GetBindingTableEntryCount(), 44u);
}

TEST_F(StageContexts, PutTwoNarrowRegistersIntoOne) {
    const auto check = [](const CVorn4CodeGeneratorContext& context, bool areHalves) {
        EXPECT_EQ(context.GetRegisterNumber(5), areHalves ? 2u : 5u);
        EXPECT_EQ(context.GetSubRegister(5), areHalves ? 4u : 0u);
        EXPECT_EQ(context.GetSubRegister(4), 0u);
        EXPECT_EQ(context.GetChannelsPerRegister(), areHalves ? 4u : 8u);
        EXPECT_EQ(context.GetFlagRegisterNumber(3), 1u);
        EXPECT_EQ(context.GetFlagSubRegister(3), 1u);
    };
    check(*CGeometryContext(Setup(kGeneration6), SStreamOutputBindings{}), true);
    check(*CPixelContext(Setup(kGeneration7), inputs_), false);
    CChannelParallelContext parallel(Setup(kGeneration7));
    check(*parallel, true);
    parallel->SetSimd8Mode(true);
    check(*parallel, false);
    parallel->SetSimd8Mode(false);
    check(*parallel, true);
}

TEST_F(StageContexts, KnowWhichInputsAnIndexPicks) {
    ASSERT_EQ(inputs_.Initialize(), kSuccess);
    inputs_.Declare(2);
    inputs_.Declare(7);
    inputs_.SetIndexable(2, true);
    CPixelContext pixel(Setup(kGeneration7), inputs_);
    EXPECT_TRUE(pixel->IsInputSlotUsed(2));
    EXPECT_FALSE(pixel->IsInputSlotUsed(7));
    EXPECT_FALSE(pixel->IsInputSlotUsed(99));
    EXPECT_EQ(pixel->GetLastInputSlot(), 7u);
}

TEST_F(StageContexts, ExistForKnownGenerationsAlone) {
    CVorn4PixelShaderCodeGeneratorContext* pixel;
    EXPECT_FALSE(Succeeded(
        CVorn4PixelShaderCodeGeneratorContext::Create(Setup(kGeneration5_75), inputs_, pixel)));
    EXPECT_EQ(pixel, nullptr);
}

} // namespace
} // namespace Dovr3D
