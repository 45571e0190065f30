// What the programs tell the state processor, and what holds for every compile.

#include <gmock/gmock.h>

#include <cfenv>
#include <sstream>
#include <thread>

#include "dovr3d/compiler/kernels/shader_limits.h"
#include "services/adapter_flag.h"
#include "simulator/system/host.h"

#include "support/shader_run/pixel_kernel.h"
#include "support/shader_run/vertex_kernel.h"

namespace shader_run {
namespace {

using namespace Dovr3D;
using testing::ElementsAre;
using CBytes = std::vector<uint8_t>;

const std::string kDeclarations = "dcl v0, texcoord0, linear \n dcl o0, color0 \n";
const std::string kCopy = kDeclarations + "mov o0, v0";
// Something for most passes, and constants whose folding must round.
const std::string kMixed = kDeclarations + R"(
    dcl r0-r2
    dcl r0[2]
    dcl c0
    mov r0, 0.1
    add r0, r0, 0.7
    mul r0, r0, 1.3
    mov r0[0], v0
    mov r0[1], c0
    rep r1.x, 0, 2, 1
        add r0, r0, r0[r1.x]
        call l1
    endrep
    ftoi r2, v0
    switch r2.x
    case 1
        mul r0, r0, r0
        break
    default
        add r0, r0, c0
        break
    endswitch
    mov o0, r0
    ret
    label l1
    ifc_lt r0.x, 0.0
        ret
    endif
    rcp r0.y, r0.x
    ret)";

// Copies the bytes, so that the program may belong to a temporary kernel that ends with the
// calling expression.
CBytes GetBytes(CKernelProgram& program) {
    CKernelProgram::CKernelStream& binary = program.GetKernelBinary();
    const uint8_t* const bytes = binary.GetLinearBuffer();
    return {bytes, bytes + binary.GetSize()};
}

// So many vectors are alive across a loop, each of whose two passes adds v0 to them. Vector n
// begins as n + 1 times v0, and the shader answers their sum.
std::string MakeCrowded(uint32_t vectors) {
    // The register behind the vectors counts the loop. Its limit comes from c0.x, which the caller
    // has to set to 2, so the compiler doesn't know it. The additions behind the loop read every
    // vector and so keep all of them alive through it.
    std::ostringstream text;
    text << kDeclarations << "dcl c0 \n dcl r0-r" << vectors << '\n';
    for (uint32_t i = 0; i < vectors; ++i)
        text << "mul r" << i << ", v0, " << i + 1 << ".0\n";
    text << "rep r" << vectors << ".x, 0, c0.x, 1\n";
    for (uint32_t i = 0; i < vectors; ++i)
        text << "add r" << i << ", r" << i << ", v0\n";
    text << "endrep\n";
    for (uint32_t i = 1; i < vectors; ++i)
        text << "add r0, r0, r" << i << '\n';
    text << "mov o0, r0";
    return text.str();
}
SVector GetCrowdedSum(uint32_t vectors, float first) {
    // The first factors, 1 to n, add up to n * (n + 1) / 2, and the two passes add 2 * n: 1035 +
    // 90 = 1125 for 45 vectors. The products are whole numbers small enough for a float to hold
    // exactly.
    const auto factor = float(vectors * (vectors + 1) / 2 + 2 * vectors);
    return Floats(factor * first, factor * (first + 1), factor * (first + 2), factor * (first + 3));
}

class KernelPrograms : public testing::TestWithParam<uint32_t> {
protected:
    SSetup Setup(std::vector<EAdapterFlag> flags = {}) const { return {GetParam(), flags}; }
};
INSTANTIATE_TEST_SUITE_P(Generations, KernelPrograms, testing::ValuesIn(kGenerations));

// ---- Every compile

TEST_P(KernelPrograms, SpillPixelsAndThenHaveNoWiderKernel) {
    constexpr uint32_t kVectors = 45;
    CPixelKernel kernel(MakeCrowded(kVectors), Setup());
    ASSERT_THAT(kernel.GetWidths(), ElementsAre(8));
    // Scratch memory is counted in registers of 32 bytes and reported as the next power of two, so
    // a need of 1056 bytes would give 2048.
    const uint32_t needed = 32 * kernel.GetProgram().GetKernel(EPixelWidth::Simd8).scratchRegisters;
    EXPECT_GT(needed, 1024u);
    EXPECT_EQ(kernel.GetProgram().GetScratchSpaceSize(), std::bit_ceil(needed));
    kernel.constants[0] = Ints(2);
    // Pixel i gets (i, i + 1, i + 2, i + 3), the form that GetCrowdedSum expects with i as its
    // first value.
    kernel.inputs[0] = {.at0 = Floats(0, 1, 2, 3), .perX = Floats(1)};
    std::vector<SPixel> pixels = kernel.Run(8);
    for (uint32_t i = 0; i < 8; ++i)
        EXPECT_EQ(pixels[i].colors[0], GetCrowdedSum(kVectors, float(i))) << i;
}

// With sixteen pixels the branch is longer than a jump reaches.
TEST_P(KernelPrograms, DoWithoutAWiderKernelWhoseJumpsAreTooLong) {
    std::string text = kDeclarations + "dcl r0 \n mov r0, 0.0 \n ifc_gt v0.x, 2.0 \n";
    for (uint32_t i = 0; i < 2600; ++i)
        text += "mad r0, r0, v0.yzwx, v0 \n";
    CPixelKernel kernel(text + "endif \n mov o0, r0", Setup());
    ASSERT_THAT(kernel.GetWidths(), ElementsAre(8));
    // x goes from 0 to 7, so pixels 3 to 7 run the branch and the others jump over it. The y, z
    // and w of v0 are 0, which keeps r0.y at 0 on both ways.
    kernel.inputs[0] = {.at0 = Floats(0), .perX = Floats(1, 0, 0, 0)};
    for (SPixel& pixel : kernel.Run(8))
        EXPECT_EQ(pixel.colors[0][1], 0u);
}

// The branch uses components with a gap between them, and the sample in front of it answers all.
TEST_P(KernelPrograms, SampleForSixteenPixelsWhatOnlyABranchNeeds) {
    // The first leaves out y and the second z.
    for (const std::string swizzle : {"xzww", "xyww"}) {
        const CPixelKernel kernel(
            kDeclarations +
                "dcl t0, 2d \n dcl s0 \n dcl r0-r1 \n sample r1, v0, t0, s0 \n"
                "mov r0, v0 \n ifc_gt v0.x, 1.0 \n mul r0, r1." +
                swizzle + ", v0 \n endif \n mov o0, r0",
            Setup());
        EXPECT_THAT(kernel.GetWidths(), ElementsAre(8, 16)) << swizzle;
    }
}

// The second sample is the first one again, and leaves out what only the first is asked for.
TEST_P(KernelPrograms, SampleForSixteenPixelsWhatABranchSamplesAgain) {
    // The r1 read at the end comes from the first sample, from v0 or from the second sample,
    // depending on the pixel. Its y is read ahead of the branches, and x, z and w behind them.
    const CPixelKernel kernel(
        kDeclarations +
            "dcl t0, 2d \n dcl s0 \n dcl r0-r1 \n sample r1, v0, t0, s0 \n mov r0, r1.y \n"
            "ifc_gt v0.x, 1.0 \n mov r1, v0 \n endif \n"
            "ifc_gt v0.y, 1.0 \n sample r1, v0, t0, s0 \n endif \n"
            "add r0, r0, r1.xzww \n mov o0, r0",
        Setup());
    EXPECT_THAT(kernel.GetWidths(), ElementsAre(8, 16));
}

TEST_P(KernelPrograms, SpillVertices) {
    // More vectors than the 128 registers of a thread, even at one register for each.
    constexpr uint32_t kVectors = 135;
    CVertexKernel kernel(MakeCrowded(kVectors), Setup());
    EXPECT_GE(kernel.GetProgram().GetScratchSpaceSize(), 1024u);
    kernel.constants[0] = Ints(2);
    auto vertices = kernel.RunPair({{0, Floats(1, 2, 3, 4)}}, {{0, Floats(5, 6, 7, 8)}});
    EXPECT_EQ(vertices[0].outputs[0], GetCrowdedSum(kVectors, 1));
    EXPECT_EQ(vertices[1].outputs[0], GetCrowdedSum(kVectors, 5));
}

TEST_P(KernelPrograms, RefuseWhatCannotBecomeAKernel) {
    // Each level calls the next four times.
    std::string explosive = kCopy + "\n call l1 \n ret \n";
    // Inlined, the last subroutine would appear 4 to the power of 19 times, some 275 billion.
    // Level 20 calls nothing, so this text does end, unlike the other one, whose l1 calls itself.
    for (uint32_t level = 1; level <= 20; ++level) {
        explosive += "label l" + std::to_string(level) + "\n add o0, v0, v0 \n";
        for (uint32_t call = 0; level < 20 && call < 4; ++call)
            explosive += "call l" + std::to_string(level + 1) + '\n';
        explosive += "ret \n";
    }
    for (const std::string& text :
        {explosive, kCopy + "\n call l1 \n ret \n label l1 \n call l1 \n ret"}) {
        EXPECT_EQ(CVertexKernel(text, Setup()).GetResult(), kInvalidRequest);
        EXPECT_EQ(CPixelKernel(text, Setup()).GetResult(), kInvalidRequest);
    }
    // The state leaves the mode of an input open, as the shader does.
    EXPECT_EQ(CPixelKernel("dcl v0, texcoord0, default \n dcl o0, color0 \n mov o0, v0", Setup(),
                  CPixelKernel::CProgram::SKey())
                  .GetResult(),
        kInvalidRequest);
}

TEST_P(KernelPrograms, GiveTheSameBytesOnEveryThreadAndInEveryRoundingMode) {
    const auto compile = [&] {
        return std::pair{GetBytes(CVertexKernel(kMixed, Setup()).GetProgram()),
            GetBytes(CPixelKernel(kMixed, Setup()).GetProgram())};
    };
    const auto first = compile();
    EXPECT_EQ(compile(), first);
    {
        const auto again = [&] { EXPECT_EQ(compile(), first); };
        // Both threads are joined where the block ends, before the rounding mode changes.
        const std::jthread one(again), other(again);
    }
    for (const int mode : {FE_UPWARD, FE_TOWARDZERO}) {
        // Once the text has been read.
        SSetup setup = Setup();
        setup.prepare = [&](CShader&) { std::fesetround(mode); };
        const auto compileIn = [&]<class Kernel>(std::type_identity<Kernel>) {
            Kernel kernel(kMixed, setup);
            // The compile has to leave the mode as it found it, while its own folding must not
            // depend on it, as the bytes show.
            EXPECT_EQ(std::fegetround(), mode);
            // Back to the default, so that the next text is read and later tests run in it.
            std::fesetround(FE_TONEAREST);
            return GetBytes(kernel.GetProgram());
        };
        // The tag object carries the type, since a plain call of a generic lambda has no place for
        // a template argument.
        EXPECT_EQ(compileIn(std::type_identity<CVertexKernel>()), first.first);
        EXPECT_EQ(compileIn(std::type_identity<CPixelKernel>()), first.second);
    }
}

// A failure may go unreported only if it changes nothing. What fails for another reason than the
// memory is never tried again.
template <class Kernel>
void FailEachAllocation(SSetup setup) {
    const std::string text = kDeclarations +
                             "dcl r0 \n mov r0, v0 \n call l1 \n mov o0, r0 \n ret \n"
                             "label l1 \n retc_z r0.x \n add r0, r0, r0 \n ret";
    // Compiled before prepare is replaced, so that no allocation fails here.
    const CBytes whole = GetBytes(Kernel(text, setup).GetProgram());
    // Goes up with each compile, so the first allocation fails, then the second, and so on. The
    // loop ends at the first compile that makes fewer allocations than this number, and that one
    // has to succeed.
    uint32_t number = 0;
    setup.prepare = [&](CShader&) { sim::FailAllocation(++number); };
    for (bool hasFailed = true; hasFailed;) {
        Kernel kernel(text, setup);
        // Says whether the chosen allocation was reached, and ends the failing before GetBytes and
        // the next compile.
        hasFailed = sim::StopFailingAllocations();
        // A compile that succeeds must give the same bytes, even if an allocation failed on the
        // way. One that fails must have had an allocation fail and has to say so in its result.
        if (Succeeded(kernel.GetResult()))
            ASSERT_EQ(GetBytes(kernel.GetProgram()), whole) << number;
        else
            ASSERT_TRUE(hasFailed && kernel.GetResult() & kOutOfMemory) << number;
    }
    // Without this the test would also pass if no failure ever took effect.
    EXPECT_GT(number, 20u);
}

TEST(KernelProgramsWithoutMemory, FailCleanly) {
    FailEachAllocation<CVertexKernel>({.generation = kGeneration7});
    FailEachAllocation<CPixelKernel>({.generation = kGeneration6});
}

// Whatever an application computes for an index, nothing else is read or written.
TEST_P(KernelPrograms, KeepIndicesAmongWhatTheyPickFrom) {
    CVertexKernel kernel(R"(
        dcl v0-v2
        dcl o0-o1, texcoord0
        dcl o3, texcoord3
        dcl r0-r2
        dcl r0[3]
        ftoi r1, v0
        mov r0[0], v1
        mov r0[1], v1
        mov r0[2], v1
        mov r0[r1.x], v2
        mov r2, r0[r1.x]
        mov o0[r1.x + 1].xyz, r2
        mov o3, v1[r1.x])",
        Setup());
    const SVector first = Floats(1, 2, 3, 4), second = Floats(5, 6, 7, 8);
    // Index 0 puts v2 into o1, whose w is not in the mask and stays 1. Index 1 already means
    // o0[2], behind the declared range, so that write is dropped, as are those of the other
    // indices here. Reading v1[r1.x] gives v1 for 0 and the last register, v2, for all the others,
    // negative ones included.
    for (const float index : {-5000.0f, -20.0f, 0.0f, 1.0f, 2.0f, 100.0f, 5000.0f}) {
        const auto outputs = kernel.Run({{0, Floats(index)}, {1, first}, {2, second}}).outputs;
        EXPECT_EQ(outputs.at(0), Floats(0, 0, 0, 1)) << index;
        EXPECT_EQ(outputs.at(1), index ? Floats(0, 0, 0, 1) : Floats(5, 6, 7, 1)) << index;
        EXPECT_EQ(outputs.at(3), index ? second : first) << index;
    }
}

// ---- What the state processor asks

TEST_P(KernelPrograms, PushTheDeclaredConstantsInPairs) {
    // Each constant brings its neighbour along: 1 brings 0, 4 brings 5, and 31 brings 30. The six
    // vectors fill three registers, which the flag for even counts raises to 4.
    const std::string text = kDeclarations + "dcl c1 \n dcl c4 \n dcl c31 \n mad o0, c1, c4, c31";
    CVertexKernel plain(text, Setup());
    EXPECT_THAT(plain.GetProgram().GetPushConstants(), ElementsAre(0, 1, 4, 5, 30, 31));
    CVertexKernel padded(text, Setup({EAdapterFlag::EvenPushConstants}));
    EXPECT_EQ(padded.GetProgram().GetPushConstantRegisterCount(), 4u);
    for (CVertexKernel* kernel : {&plain, &padded}) {
        kernel->constants = {{1, Floats(2)}, {4, Floats(3)}, {31, Floats(4)}};
        // 2 * 3 + 4 = 10, so the shader finds its constants with and without the padding.
        EXPECT_EQ(kernel->Run().outputs[0], Floats(10));
    }

    // The register of the fog parameters counts.
    auto key = CPixelKernel::MakeKey();
    key.hasFog = true;
    CPixelKernel foggy(text, Setup({EAdapterFlag::EvenPushConstants}), key);
    EXPECT_EQ(foggy.GetProgram().GetPushConstantPrologueCount(), 1u);
    // One register for the fog and three for constants make 4, which is even already, so none is
    // added.
    EXPECT_EQ(foggy.GetProgram().GetPushConstantRegisterCount(), 3u);
}

TEST_P(KernelPrograms, MeasureAVertexInRows) {
    // The read length counts inputs in pairs, rounded up and at least 1: none give 1, three give 2
    // and nine give 5. The last case writes the same single output as the first, yet its entry is
    // 5 long and not 2, so an entry must have room for the inputs as well.
    const struct {
        const char* text;
        uint32_t readLength;
        uint32_t entryLength;
    } kCases[] = {
        {"dcl o0, position0 \n mov o0, 1.0", 1, 2},
        {"dcl v0-v2 \n dcl o0-o2, texcoord0 \n mov o0, v0", 2, 3},
        {"dcl v0-v8 \n dcl o0, position0 \n mov o0, v8", 5, 5},
    };
    for (const auto& [text, readLength, entryLength] : kCases) {
        CVertexKernel kernel(text, Setup());
        EXPECT_EQ(kernel.GetProgram().GetInputReadLength(), readLength) << text;
        EXPECT_EQ(kernel.GetProgram().GetOutputEntryLength(), entryLength) << text;
    }
}

TEST_P(KernelPrograms, LayThePixelKernelsOutByWidth) {
    SSetup setup = Setup();
    setup.wantsWidest = true;
    CPixelKernel kernel(kCopy, setup);
    CPixelKernel::CProgram& program = kernel.GetProgram();
    // Generation 6 has a kernel for 32 pixels beside those for 8 and 16.
    EXPECT_EQ(kernel.GetWidths().size(), GetParam() == kGeneration6 ? 3u : 2u);
    EXPECT_TRUE(program.IsSingleProgramFlow());
    EXPECT_EQ(program.GetScratchSpaceSize(), 0u);

    CBytes expected = GetBytes(program);
    uint32_t end = 0;
    for (const EPixelWidth width : kPixelWidths) {
        const SPixelKernel& one = program.GetKernel(width);
        // The kernels follow one another without gaps in the order of kPixelWidths, and each size
        // is a multiple of 64 bytes.
        EXPECT_EQ(one.offset, end);
        EXPECT_EQ(one.size % 64, 0u);
        end += one.size;
        if (!one.isPresent)
            continue;
        // Bit 29 of an instruction marks the compact form, which has its breakpoint flag in bit 7;
        // the full form has it in bit 30. So one bit in the first instruction of each kernel
        // changes, and no other byte may.
        const bool isCompact = expected[one.offset + 3] & 0x20;
        expected[one.offset + (isCompact ? 0 : 3)] |= isCompact ? 0x80 : 0x40;
    }
    EXPECT_EQ(end, expected.size());
    program.SetBreakpoints();
    EXPECT_EQ(GetBytes(program), expected);

    // A branch rules out the kernel for 32 pixels, even where the widest is wanted.
    const std::string branching = kCopy + "\n ifc_gt v0.x, 0.0 \n mov o0, 1.0 \n endif";
    EXPECT_THAT(CPixelKernel(branching, setup).GetWidths(), ElementsAre(8, 16));
}

// Where the kernels for 8 and 16 pixels end dead threads early, the one for 32 has no branch.
TEST_P(KernelPrograms, AreOnlyStraightWhenEachWidthIs) {
    SSetup setup = Setup();
    setup.wantsWidest = true;
    std::string text = kDeclarations + "discardc_lt v0.x, 0.0";
    // Twelve instructions behind the discard are enough for the early discard hint, which needs
    // more than ten.
    for (uint32_t i = 0; i < 12; ++i)
        text += "\n add o0, v0, " + std::to_string(i) + ".0";
    CPixelKernel kernel(text, setup);
    EXPECT_EQ(kernel.GetWidths().size(), GetParam() == kGeneration6 ? 3u : 2u);
    EXPECT_FALSE(kernel.GetProgram().IsSingleProgramFlow());
}

TEST_P(KernelPrograms, CountScratchMemoryInKilobytesWhereTheAdapterDoes) {
    // For 8 pixels an element has four components of 32 bytes, 128 in all. 20 elements take 2560
    // bytes, which gives 3 KB here and would give 4 KB as a power of two. 200 take 25600 bytes and
    // are refused.
    const auto compile = [&](uint32_t elements) {
        return CPixelKernel(kDeclarations + "dcl r0 \n dcl r0[" + std::to_string(elements) +
                                "] \n ftou r0, v0 \n mov r0[r0.x], v0 \n mov o0, r0[r0.y]",
            {GetParam(), {EAdapterFlag::LinearScratchSizes}, kAsWritten});
    };
    EXPECT_EQ(compile(20).GetProgram().GetScratchSpaceSize(), 3 * 1024u);
    EXPECT_EQ(compile(200).GetResult(), kInvalidRequest);
}

TEST_P(KernelPrograms, WrapAPrecompiledKernel) {
    const CBytes code(96, 0x5A);
    SSetup setup = Setup();
    setup.prepare = [&](CShader& shader) {
        // The arrays go from 32 pixels down to 8, but the code begins with the narrowest kernel.
        // The 32 bytes for 8 pixels come first, so the 64 bytes for 16 pixels start at offset 32,
        // with start register 6.
        shader.SetPrecompiledKernel({.code = code.data(),
            .codeSize = 96,
            .bindingTableEntryCount = 2,
            .hasWidth = {0, 1, 1},
            .kernelSizes = {0, 64, 32},
            .startRegisters = {0, 6, 4}});
    };
    CPixelKernel kernel(kCopy, setup);
    CPixelKernel::CProgram& program = kernel.GetProgram();
    EXPECT_EQ(GetBytes(program), code);
    EXPECT_THAT(kernel.GetWidths(), ElementsAre(8, 16));
    EXPECT_EQ(program.GetKernel(EPixelWidth::Simd16).offset, 32u);
    EXPECT_EQ(program.GetKernel(EPixelWidth::Simd16).dispatchStartRegister, 6u);
    EXPECT_EQ(program.GetBindingTableEntryCount(), 2u);
}

TEST(PixelProgram, TakesOneComparisonAfterAnother) {
    constexpr uint32_t kLess = 2, kEqual = 3, kNotKnownYet = 8;
    auto key = CPixelKernel::MakeKey();
    // The comparison is left open here, so the kernel is compiled once and gets each comparison by
    // a patch.
    key.specialization = {.isValid = 1, .comparison = kNotKnownYet};
    CPixelKernel kernel(kDeclarations + "dcl t0, 2d \n dcl s0 \n dcl r0 \n"
                                        "sample_c_lz r0, v0, t0, s0, v0.x \n mov o0, r0.x",
        {.flags = {EAdapterFlag::EmulateSamplerComparison}}, key);
    // All texels are 0, and dark where the comparison with the reference holds.
    kernel.onMessage = [](const eu::SMessage& message) {
        std::ranges::fill(message.response, 0);
        return !message.response.empty();
    };
    kernel.inputs[0] = {.at0 = Floats(-3), .perX = Floats(1)};
    // Less comes again after equal, so a patch has to replace what an earlier one wrote.
    for (const uint32_t comparison : {kLess, kEqual, kLess}) {
        ASSERT_EQ(
            kernel.GetProgram().PatchSamplerComparison({.isValid = 1, .comparison = comparison}),
            kSuccess);
        for (const uint32_t width : kernel.GetWidths()) {
            std::vector<SPixel> pixels = kernel.Run(width);
            // The reference of pixel i is i - 3. Less is dark where 0 < i - 3, from pixel 4 on.
            // Equal is dark for pixels 0 to 3, so references below 0 compare as 0.
            for (uint32_t i = 0; i < width; ++i)
                EXPECT_EQ(pixels[i].colors[0][0], comparison == kLess ? i <= 3 : i > 3) << i;
        }
    }
}

TEST(ShaderCompiler, HintsAtDiscardsThatElevenInstructionsFollow) {
    for (const uint32_t rest : {5, 15}) {
        std::string text = kDeclarations + "discardc_lt v0.x, 0.0";
        for (uint32_t i = 0; i < rest; ++i)
            text += "\n mov o0, v0";
        EXPECT_EQ(CPixelKernel(text).GetShader().GetData().hasEarlyDiscardHint, rest > 10);
    }
}

TEST(ShaderLimits, FollowGenerationAndAdapter) {
    const auto get = [](uint32_t generation, std::initializer_list<EAdapterFlag> flags) {
        std::array<uint8_t, CAdapterFlags::kBlockSize> block{};
        // Flag n is bit n % 8 of byte n / 8: flag 10, for example, is bit 2 of byte 1.
        for (const EAdapterFlag flag : flags)
            block[uint32_t(flag) / 8] |= 1 << uint32_t(flag) % 8;
        return GetShaderLimits(generation, CAdapterFlags(block.data()));
    };
    using enum EAdapterFlag;
    EXPECT_EQ(get(kGeneration6, {}).hullThreads.maximum, 0u);
    EXPECT_EQ(get(kGeneration7_5, {}).pixelThreads.maximum, 172u);
    // A generation behind the last one known gets 0 and not the values of its predecessor.
    EXPECT_EQ(get(kGeneration7_5 + 1, {}).urbSize, 0u);
    // The later adjustment wins.
    EXPECT_EQ(
        get(kGeneration6, {HalfConfiguration, FewGeometryThreads}).geometryThreads.maximum, 29u);
    EXPECT_EQ(get(kGeneration7, {HalfConfiguration, SmallestConfiguration}).urbSize, 0x18000u);
}

} // namespace
} // namespace shader_run
