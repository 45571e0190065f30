// Which program a draw gets, and that its code is where the commands say.
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/state/cache/pixel_key.h"
#include "services/adapter_flag.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using SKey = SVorn6PixelShaderKernelProgramCacheKey;

// The texture is t0 and the sampler s3, so tests bind them at different slots, and code that took
// one number for the other would show. The last operand, v0.z, is the value that the depth is
// compared with.
constexpr std::string_view kShadowShader = R"(
    dcl v0, texcoord0, linear
    dcl t0, 2d
    dcl s3
    dcl r0
    dcl o0, color0
    sample_c r0, v0, t0, s3, v0.z
    mul o0, r0.x, v0
    end)";

class KernelPrograms : public PipelineTest {
protected:
    // Builds the key from the current record without a draw, so a test can look at single fields.
    // A result other than the expected one is reported, and the key is returned all the same.
    SKey GetKey(uint32_t expected = kSuccess) {
        SKey key;
        EXPECT_EQ(PreparePixelKey(state->GetRecord(), state->GetAdapter(), key), expected);
        return key;
    }

    // Needs an earlier Emit: the address comes from the vertex stage command that was sent, the
    // expected words from the program that the cache holds now. A stale address fails here just as
    // missing code does.
    void ExpectVertexKernelInTheHeap() {
        using V6HDL::ConfigureVertexStage;
        auto& binary =
            const_cast<CVorn6KernelProgram*>(state->GetCache().GetProgram(EStage::Vertex))
                ->GetKernelBinary();
        // GetSize counts bytes and Words holds 32-bit words, hence the division by 4 below.
        const auto* code = reinterpret_cast<const uint32_t*>(binary.GetLinearBuffer());
        const auto stage = Sent<ConfigureVertexStage>(sim::ECommand::ConfigureVertexStage);
        EXPECT_EQ(ReadHeap(EStatePool::Instructions, stage.Get(ConfigureVertexStage::kKernel),
                      binary.GetSize()),
            Words(code, code + binary.GetSize() / 4));
    }
};
ON_EACH_CONTEXT_GENERATION(KernelPrograms);

TEST_P(KernelPrograms, AShaderHasOneProgramForEachStateThatIsPartOfItsCode) {
    // The pointer that comes back stands for the program, so equal pointers mean that the draw
    // found an existing one.
    const auto draw = [&](const SSamplerDescription& sampler, uint32_t slot) {
        state->SetSamplerState(MakeSampler(sampler), EStage::Pixel, slot);
        Emit();
        return state->GetCache().GetPixelProgram();
    };
    const auto* plain = draw({}, 0);
    EXPECT_EQ(draw({.magFilter = EFilter::Linear}, 0), plain);
    EXPECT_EQ(draw({.colorKeyEnable = true}, 1), plain) << "the shader does not declare it";
    // Enabling the colour key is not enough to get another program: in this mode the draw keeps
    // the plain one.
    EXPECT_EQ(draw({.colorKeyEnable = true, .colorKeyMode = EColorKeyMode::Transparent}, 0), plain);
    const auto* keyed = draw({.colorKeyEnable = true}, 0);
    EXPECT_NE(keyed, plain);
    // Going back to either state has to find the program made before, so both stay in the cache
    // side by side.
    EXPECT_EQ(draw({}, 0), plain);
    EXPECT_EQ(draw({.colorKeyEnable = true}, 0), keyed);
}

// The fixture's pixel shader declares s0. A refused validation leaves no current pixel program,
// and binding a sampler is all it takes for the next one to succeed.
TEST_P(KernelPrograms, ADeclaredSamplerMustBeBound) {
    state->SetSamplerState(nullptr, EStage::Pixel, 0);
    EXPECT_EQ(Validate(), kInvalidRequest);
    EXPECT_EQ(state->GetCache().GetPixelProgram(), nullptr);
    state->SetSamplerState(MakeSampler({}), EStage::Pixel, 0);
    EXPECT_EQ(Validate(), kSuccess);
}

// Each case puts one declaration in front of the fixture's vertex shader and one in front of its
// pixel shader, then reads from the key where fog is found. Components count from x = 0, so "v2.y,
// fog0" gives register 2, component 1. Where the pixel shader does not read the value itself, it
// arrives in register 3, one past v2, in the component that the vertex shader wrote: "o2.z, fog0"
// gives 3 and 2.
TEST_P(KernelPrograms, FogComesFromTheFirstWhoHasIt) {
    using enum EFogTableMode;
    // Without a table mode, the order is the fog input, the fog output, then the w of specular0.
    // An input that is declared as xyz lacks that w, so it comes from register 3 instead. With a
    // table mode, fogcoord0 takes the place of fog0, and a fog0 output alone gives no fog.
    const struct {
        const char* input;
        const char* output;
        EFogTableMode mode;
        bool hasFog;
        uint32_t reg, component;
    } kCases[] = {
        {"v2.y, fog0", "o2.z, fog0", None, true, 2, 1},
        {"v2, specular0", "o2.z, fog0", None, true, 3, 2},
        {"v2, specular0", "o2, color0", None, true, 2, 3},
        {"v2.xyz, specular0", "o2, color0", None, true, 3, 3},
        {"v2.x, fogcoord0", "o2.z, fog0", Linear, true, 2, 0},
        {"v2, color0", "o2.w, fogcoord0", Linear, true, 3, 3},
        {"v2, color0", "o2.z, fog0", Linear, false, 0, 0},
    };
    state->SetFogEnable(true);
    state->SetFogVertexMode(EFogSource::Input);
    for (const auto& fog : kCases) {
        SCOPED_TRACE(std::string(fog.input) + " / " + fog.output);
        state->SetFogTableMode(fog.mode);
        state->SetVertexShader(
            MakeVertexShader(std::string("dcl ") + fog.output + std::string(kVertexShader)));
        state->SetPixelShader(MakePixelShader(
            std::string("dcl ") + fog.input + ", linear" + std::string(kPixelShader)));
        const SKey key = GetKey();
        EXPECT_EQ(std::tuple(bool(key.hasFog), +key.fogRegister, +key.fogComponent),
            std::tuple(fog.hasFog, int(fog.reg), int(fog.component)));
    }
}

TEST_P(KernelPrograms, DerivativesRunAsSamplesDo) {
    // None of the shaders below declares a sampler, so where this bit is set, the derivative
    // instruction is the cause.
    constexpr uint32_t kHasSamplers = 1 << 30;
    const auto draw = [&](const std::string& line) {
        state->SetPixelShader(
            MakePixelShader("dcl v0, texcoord0, linear \n dcl o0, color0 \n" + line + "\n end"));
        Emit();
        return gpu.Get(sim::ECommand::ConfigurePixelStage).at(2) & kHasSamplers;
    };
    EXPECT_FALSE(draw("mov o0, v0"));
    EXPECT_TRUE(draw("dsx o0, v0"));
    EXPECT_TRUE(draw("dsy o0, v0"));
}

TEST_P(KernelPrograms, OnlyTheFirstSetOfSamplersWithoutLevelsGetsAKernel) {
    // The flag is set before Reopen, and the shader and samplers are made after it, so that all of
    // them belong to the state that runs with the flag.
    device.SetFlag(EAdapterFlag::KernelsForSamplersWithoutMips);
    Reopen();
    CPixelShader* shader = MakePixelShader("dcl s1" + std::string(kPixelShader));
    // Written straight into the shader's data before the first key is made. The bits of 3 stand
    // for s0 and s1.
    shader->GetData().lodSamplers = 3;
    state->SetPixelShader(shader);
    state->SetSamplerState(
        MakeSampler({.mipFilter = EMipFilter::Linear, .lodMax = 5}), EStage::Pixel, 1);
    // Sampler 1 filters between levels, so s0 alone is left, which is bit 0.
    EXPECT_EQ(GetKey().samplersWithoutMips, 1);
    // The level that the shader states chooses between these filters.
    state->SetSamplerState(MakeSampler({.minFilter = EFilter::Linear}), EStage::Pixel, 1);
    EXPECT_EQ(GetKey().samplersWithoutMips, 1);
    state->SetSamplerState(MakeSampler({}), EStage::Pixel, 1);
    // Now both samplers do without levels, which would make the set 3. The first set was 1, and
    // another one gets no kernel of its own, so the key holds 0.
    EXPECT_EQ(GetKey().samplersWithoutMips, 0);
}

// With these two functions the result does not depend on the depth, so there is nothing for a
// kernel to compare.
constexpr uint32_t kNever = 1, kAlways = 8;

TEST_P(KernelPrograms, TheKernelComparesDepthsItselfWhereTheFilterAllows) {
    device.SetFlag(EAdapterFlag::EmulateSamplerComparison);
    Reopen();
    state->SetPixelShader(MakePixelShader(kShadowShader));
    // Changes the sampler at slot 3 and the texture at slot 0, then takes the specialization from
    // a fresh key. Nothing is drawn.
    const auto specialize = [&](EFilter magnify, EFilter minify, EFormat format,
                                uint32_t function = 4) {
        state->SetSamplerState(
            MakeSampler({.magFilter = magnify, .minFilter = minify, .compareFunction = function}),
            EStage::Pixel, 3);
        state->SetStageTexture(MakeView(ResourceUsage::kShaderRead, format), EStage::Pixel, 0);
        return GetKey().specialization;
    };
    // The fields are: valid, sampler slot 3, comparison 4, and 1 because both filters are linear.
    // Filters that differ, a format without depth, or a constant comparison each leave the
    // specialization invalid.
    EXPECT_EQ(specialize(EFilter::Linear, EFilter::Linear, EFormat::D24X8),
        (SSamplerSpecialization{1, 3, 4, 1}));
    EXPECT_FALSE(specialize(EFilter::Linear, EFilter::Point, EFormat::D24X8).isValid);
    EXPECT_FALSE(specialize(EFilter::Linear, EFilter::Linear, EFormat::R32Float).isValid);
    for (const uint32_t function : {kNever, kAlways})
        EXPECT_FALSE(
            specialize(EFilter::Linear, EFilter::Linear, EFormat::D24X8, function).isValid);
}

TEST_P(KernelPrograms, AKernelThatComparesDepthsGoesWithItsTexture) {
    device.SetFlag(EAdapterFlag::EmulateSamplerComparison);
    Reopen();
    state->SetPixelShader(MakePixelShader(kShadowShader));
    state->SetSamplerState(MakeSampler({.compareFunction = 4}), EStage::Pixel, 3);
    // Shader and sampler stay the same, so the texture's format alone has to change the program.
    // The third round returns to the depth format to show that the choice also goes back.
    for (const EFormat format : {EFormat::D24X8, EFormat::R32Float, EFormat::D24X8}) {
        state->SetStageTexture(MakeView(ResourceUsage::kShaderRead, format), EStage::Pixel, 0);
        Emit();
        EXPECT_EQ(state->GetCache().GetPixelProgram()->GetKey().specialization.isValid,
            format == EFormat::D24X8);
    }
}

TEST_P(KernelPrograms, AProgramThatWasMadeAheadGetsItsComparisonIfItHasLeftItOpen) {
    device.SetFlag(EAdapterFlag::EmulateSamplerComparison);
    Reopen();
    // The two differ in the comparison alone, 2 against 5, so any difference in the code comes
    // from it.
    const SSamplerSpecialization less{1, 3, 2, 0}, greater{1, 3, 5, 0};
    // Makes a shader with a specialization requested at creation, before any sampler or texture is
    // bound for it.
    const auto makeAhead = [&](SSamplerSpecialization request) {
        CPixelShader* shader =
            state->CreatePixelShader(*Parse<CPixelShader>(kShadowShader), &request);
        // A lambda cannot capture the member state by its plain name, so an initializer copies the
        // pointer. Keep gets the call that destroys the shader.
        return Keep(shader, [shader, state = state] { state->DestroyPixelShader(shader); });
    };
    // Returns a copy of the code in the heap, not the program, because one program object may hold
    // different code later.
    const auto draw = [&](CPixelShader* shader, SSamplerSpecialization wanted) {
        state->SetPixelShader(shader);
        state->SetSamplerState(
            MakeSampler({.compareFunction = wanted.comparison}), EStage::Pixel, 3);
        Emit();
        const CVorn6StateProcessorCache& cache = state->GetCache();
        auto* program = const_cast<CVorn6KernelProgram*>(cache.GetProgram(EStage::Pixel));
        return ReadHeap(EStatePool::Instructions, cache.GetKernelStartAddress(EStage::Pixel),
            program->GetKernelBinary().GetSize());
    };
    state->SetStageTexture(MakeView(ResourceUsage::kShaderRead, EFormat::D24X8), EStage::Pixel, 0);
    CPixelShader* open = makeAhead({1, 3, CVorn6PixelShaderKernelProgram::kOpenComparison, 0});
    // The fixture's shader was made without a request, so there is no program to change. For one
    // made ahead, generation 6 answers no as well, and the test ends there.
    EXPECT_FALSE(state->RespecializePixelProgram(pixelShader, less, nullptr));
    ASSERT_EQ(state->RespecializePixelProgram(open, less, nullptr), !IsVorn6());
    if (IsVorn6())
        return;

    const Words lessCode = draw(open, less);
    const auto* program = state->GetCache().GetPixelProgram();
    // With a second specialization passed along, the next draw runs the code for greater in the
    // same program object: the words in the heap change while the pointer stays.
    EXPECT_TRUE(state->RespecializePixelProgram(open, less, &greater));
    EXPECT_NE(draw(open, greater), lessCode);
    EXPECT_EQ(state->GetCache().GetPixelProgram(), program) << "nothing was compiled";

    // A constant comparison is accepted but changes nothing, so the key still says greater.
    for (const uint32_t function : {kNever, kAlways}) {
        EXPECT_TRUE(state->RespecializePixelProgram(open, {1, 3, function, 0}, nullptr));
        EXPECT_EQ(program->GetKey().specialization, greater) << "it compares as before";
    }

    // This one was made for a given comparison instead of an open one. After the change its code
    // must equal that of a shader which was made without a request and drawn with greater.
    CPixelShader* fixed = makeAhead(less);
    EXPECT_TRUE(state->RespecializePixelProgram(fixed, greater, nullptr));
    EXPECT_EQ(draw(fixed, greater), draw(MakePixelShader(kShadowShader), greater));
}

TEST_P(KernelPrograms, TheSystemKernelIsNamedFromWhenItIsChosenAndMovesWithTheHeap) {
    // Reads through the address in the command sent last, so it follows the kernel when that
    // moves.
    const auto readKernel = [&] {
        const Words& command = gpu.Get(sim::ECommand::SetSystemKernel);
        EXPECT_EQ(command.at(0), 0x61020000u);
        return ReadHeap(EStatePool::Instructions, command.at(1), 256);
    };
    Emit();
    EXPECT_EQ(gpu.Find(sim::ECommand::SetSystemKernel), nullptr);
    ASSERT_EQ(state->GetCache().SelectSystemInstructionProgram(), kSuccess);
    EXPECT_THAT(KindsOf(Emit()), testing::Contains(sim::ECommand::SetSystemKernel));
    const Words code = readKernel();

    CSurfaceState* scratch = nullptr;
    ASSERT_EQ(state->GetCache().GetSystemInstructionScratchBuffer(scratch), kSuccess);
    ASSERT_NE(scratch, nullptr);
    // The least size is 16 * 5 * 128 * 32 = 327680 bytes on generation 6 and 524288 on the others.
    EXPECT_GE(scratch->resource->size, 16 * (IsVorn6() ? 5u : 8u) * 128 * 32)
        << "the registers of every thread";

    CIndirectState* block = nullptr;
    // A block this large makes the instruction heap start anew. The next Emit has to name the
    // kernel's new place, where the same 256 bytes must be found.
    state->GetCache().GetMemoryManager().Allocate(EStatePool::Instructions, 0x80000, 64, block);
    Emit();
    EXPECT_EQ(readKernel(), code);
}

TEST_P(KernelPrograms, ProgramsAreUploadedAgainWhenTheirBlocksAreGone) {
    Emit();
    ExpectVertexKernelInTheHeap();

    CIndirectState* block = nullptr;
    // The result is a set of flags, so kHeapFull is tested as a bit.
    EXPECT_TRUE(state->GetCache().GetMemoryManager().Allocate(
                    EStatePool::Instructions, 0x80000, 64, block) &
                kHeapFull);
    Emit();
    ExpectVertexKernelInTheHeap();

    // The other shader's program was made, but never used.
    MakeVertexShader(kVertexShader);
    // The draws from here on use other vertex shaders, which makes the fixture's program older in
    // use than theirs by the time Trim is called.
    state->SetVertexShader(MakeVertexShader(kVertexShader));
    Emit();
    state->SetVertexShader(MakeVertexShader(kVertexShader));
    Emit();
    state->InvalidateAllState();
    Emit();
    EXPECT_TRUE(state->GetCache().Trim());
    // The program comes back into use after the trim, and its code must be in the heap at the
    // address that the new command carries.
    state->SetVertexShader(vertexShader);
    Emit();
    ExpectVertexKernelInTheHeap();
}

// Destroying a bound shader also unbinds it. The next draw has to go through without a pixel
// shader, and its pixel stage then dispatches nothing.
TEST_P(KernelPrograms, ADestroyedShaderTakesItsProgramsAlong) {
    CPixelShader* shader = state->CreatePixelShader(*Parse<CPixelShader>(kPixelShader));
    state->SetPixelShader(shader);
    Emit();
    state->DestroyPixelShader(shader);
    EXPECT_EQ(state->GetCache().GetPixelProgram(), nullptr);
    Emit();
    EXPECT_FALSE(state->GetRecord().pixelStage.dispatches);
}

TEST_P(KernelPrograms, AKernelThatIndexesTemporariesGetsScratchSpaceForAllItsThreads) {
    using V6HDL::ConfigureVertexStage;
    // The index into r0 is known only when the kernel runs. The 200 registers of 32 bytes need at
    // least 6400 bytes for each thread.
    state->SetVertexShader(MakeVertexShader(R"(
        dcl v0, position0
        dcl r0[200]
        dcl r1
        dcl o0, position0
        mov r1, v0
        mov r0[r1.x], v0
        mov o0, r0[r1.y]
        end)"));
    Emit();
    const uint32_t size = state->GetCache().GetScratchSizePerThread(EStage::Vertex);
    const auto stage = Sent<ConfigureVertexStage>(sim::ECommand::ConfigureVertexStage);
    ASSERT_GE(size, 200u * 32);
    // The field holds a power of two in units of 1024 bytes: the smallest size that holds 6400
    // bytes is 8192, which is field value 3.
    EXPECT_EQ(1024u << stage.Get(ConfigureVertexStage::kScratchSize), size);
    // The command holds the number of the last thread, so one is added to get the count.
    const uint32_t all = size * (stage.Get(ConfigureVertexStage::kLastThread) + 1);
    // Words of a given length start as zeros, so the space of all threads must read as zero. It
    // lies in the same pool as the kernel, which is why the kernel is compared once more
    // afterwards.
    EXPECT_EQ(ReadHeap(EStatePool::Instructions, stage.Get(ConfigureVertexStage::kScratch), all),
        Words(all / 4));
    ExpectVertexKernelInTheHeap();
}

} // namespace
