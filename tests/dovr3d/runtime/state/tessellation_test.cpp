// Hull and domain shaders from their creation to the commands of a draw.
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/shaders/domain_shader.h"
#include "dovr3d/shaders/hull_shader.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using namespace V6HDL::Vorn7;
using sim::ECommand;
using Hull = ConfigureHullStage;
using Domain = ConfigureDomainStage;

class Tessellation : public PipelineTest {
protected:
    CShader* KeepHull(CShader* shader) {
        return Keep(shader, [=, this] { state->DestroyHullShader(shader); });
    }
    CShader* MakeHullShader(std::string_view text, uint32_t inputs, uint32_t outputs) {
        const auto shader = Parse<CHullShader>(text);
        shader->SetInputPatchSize(inputs);
        shader->SetOutputPatchSize(outputs);
        shader->SetTessellator({ETessellationDomain::Triangle, 2, 3});
        return KeepHull(state->CreateHullShader(*shader));
    }
    CShader* MakeDomainShader(uint32_t points) {
        const auto parsed = Parse<CDomainShader>(R"(
            dcl v0-v1
            dcl pc2
            dcl c0
            dcl o0, position0
            dcl o1, texcoord0
            mad o0, v0{0}, sv0.x, pc2
            add o1, v1{1}, c0
            end)");
        parsed->SetControlPointCount(points);
        CShader* shader = state->CreateDomainShader(*parsed);
        return Keep(shader, [=, this] { state->DestroyDomainShader(shader); });
    }
    void Bind(CShader* hull, CShader* domain, uint32_t points) {
        state->SetHullShader(hull);
        state->SetDomainShader(domain);
        state->SetPrimitiveTopology(Nth(EPrimitiveTopology::FirstPatchList, points - 1));
    }

    void ExpectKernelAt(uint32_t offset, const CVorn6KernelProgram* program) {
        auto& binary = const_cast<CVorn6KernelProgram*>(program)->GetKernelBinary();
        const auto* code = reinterpret_cast<const uint32_t*>(binary.GetLinearBuffer());
        EXPECT_EQ(ReadHeap(EStatePool::Instructions, offset, binary.GetSize()),
            Words(code, code + binary.GetSize() / 4));
    }
    const CVorn7StateProcessorCache& Cache() const {
        return static_cast<const CVorn7StateProcessorCache&>(state->GetCache());
    }
};
FROM_GENERATION_7(Tessellation);

TEST_P(Tessellation, BothStagesAreToldWhatTheirKernelsNeed) {
    CShader* hullShader = MakeHullShader(R"(
        dcl v0-v15
        dcl t1, 2d
        dcl s0
        dcl c0
        phase control
        dcl v1
        dcl o0-o1
        sample_l o1, v1{8}, t1, s0
        mov o0, c0
        phase fork 3
        dcl o2
        retc_nz fork0.x
        mov o2, 1.0)",
        9, 4);
    Bind(hullShader, MakeDomainShader(4), 9);
    state->SetStageTexture(texture, EStage::Hull, 1);
    state->SetSamplerState(MakeSampler({}), EStage::Hull, 0);
    Emit();

    const auto hull = Sent<Hull>(ECommand::ConfigureHullStage);
    EXPECT_TRUE(hull.Get(Hull::kEnable));
    EXPECT_TRUE(hull.Get(Hull::kPullsInputs));
    EXPECT_NE(hull.Get(Hull::kUrbTailRow), 0u);
    EXPECT_EQ(hull.Get(Hull::kLastInstance), 2u);
    EXPECT_EQ(hull.Get(Hull::kFirstRegister), 3u);
    EXPECT_EQ(hull.Get(Hull::kSamplerGroups), 1u);
    ExpectKernelAt(hull.Get(Hull::kKernel), Cache().GetHullProgram());
    EXPECT_TRUE(ReadTable(EStage::Hull, 2)[1]);
    EXPECT_EQ(gpu.Get(ECommand::PushHullConstants).at(1), 1u);
    // Header, two rows of constants and one for each point, in rows of twice that size.
    EXPECT_EQ(gpu.Get(ECommand::ReserveHullUrb).at(1) >> 16 & 0x1FF, 4u - 1);

    const auto domain = Sent<Domain>(ECommand::ConfigureDomainStage);
    EXPECT_TRUE(domain.Get(Domain::kEnable));
    EXPECT_EQ(domain.Get(Domain::kFirstRegister), 2u);
    EXPECT_EQ(domain.Get(Domain::kUrbReadOffset), 1u);
    EXPECT_EQ(domain.Get(Domain::kUrbReadLength), 2u + 4);
    ExpectKernelAt(domain.Get(Domain::kKernel), Cache().GetDomainProgram());
    EXPECT_EQ(gpu.Get(ECommand::PushDomainConstants).at(1), 1u);
    EXPECT_NE(gpu.Get(ECommand::ReserveDomainUrb).at(1) & 0xFFFF, 0u);

    EXPECT_EQ(gpu.Get(ECommand::ConfigureTessellator).at(1), 0x1311u);
    EXPECT_EQ(state->GetRecord().image.vorn7.topologyFilter.Get(V6HDL::FilterTopology::kTopology),
        0x20u + 9 - 1);
    EXPECT_EQ(Sent<V6HDL::ConfigureClipper>(ECommand::ConfigureClipper)
                  .Get(V6HDL::ConfigureClipper::kMode),
        V6HDL::EClipMode::Clip)
        << "it gets triangles, not patches";
}

TEST_P(Tessellation, ProgramsAreKeptWhileTheirShadersAreUnbound) {
    CShader* hull = KeepHull(static_cast<CVorn7StateProcessor*>(state)->CreateDefaultHullShader(
        2, ETessellationDomain::Isoline, std::array{2.0f, 3.0f}));
    CShader* domain = MakeDomainShader(2);
    Bind(hull, domain, 2);
    Emit();
    const Words first = gpu.Get(ECommand::ConfigureHullStage);
    const CVorn6KernelProgram* program = Cache().GetHullProgram();
    EXPECT_EQ(gpu.Get(ECommand::ConfigureTessellator).at(1), 0x21u);

    Bind(nullptr, nullptr, 2);
    Emit();
    EXPECT_FALSE(Sent<Hull>(ECommand::ConfigureHullStage).Get(Hull::kEnable));
    EXPECT_FALSE(Sent<Domain>(ECommand::ConfigureDomainStage).Get(Domain::kEnable));
    EXPECT_EQ(gpu.Get(ECommand::ConfigureTessellator).at(1), 0u);

    Bind(hull, domain, 2);
    Emit();
    EXPECT_EQ(gpu.Get(ECommand::ConfigureHullStage), first);
    EXPECT_EQ(Cache().GetHullProgram(), program);
}

TEST_P(Tessellation, AShaderWithoutAKernelFailsItsDraw) {
    EXPECT_FALSE(state->CreateHullShader(*Parse<CHullShader>("phase fork \n mov o0, 1.0")));
    EXPECT_FALSE(state->CreateHullShader(*Parse<CDomainShader>("end")));
    Bind(MakeHullShader("phase fork 17 \n retc_z fork0.x", 3, 3), MakeDomainShader(3), 3);
    EXPECT_EQ(Validate(), kInvalidRequest);
}

} // namespace
