// The table of what opcodes mean, on the vertex side: text in, through translator, passes and
// machine, values out.
#include <gtest/gtest.h>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/translators/parallel/single_vertex_kernel.h"
#include "services/adapter_flag.h"
#include "support/il_meaning/trials.h"
#include "support/seeds.h"
#include "support/shader_run/vertex_kernel.h"

namespace Dovr3D {
namespace {

using namespace il_meaning;
using namespace shader_run;
using enum EShaderOpcode;

// Says which opcodes the vertex translator must take on a generation. An opcode in neither list
// must be refused on both. The ranges follow the order of the enumerators, so a new opcode placed
// inside one is expected to work without a change here.
bool IsAccepted(EShaderOpcode op, uint32_t generation) {
    const bool isOfAll =
        IsBetween(op, Move, ComponentMove) || IsBetween(op, Add, Tangent) ||
        IsBetween(op, SignedAdd, SignedNegate) || IsBetween(op, UnsignedDivide, UnsignedMultiply) ||
        IsBetween(op, FloatToSigned, FloatToUnsigned) || op == SignedToFloat ||
        op == UnsignedToFloat || IsBetween(op, And, SetSignedCompare) || op == SetUnsignedCompare;
    // These are expected everywhere except on generation 6, which has to refuse them.
    const bool isOfLater = IsBetween(op, DoubleMove, ConditionalSwap) ||
                           IsBetween(op, DoubleAdd, FloatToHalfTowardZero) || op == HalfToFloat ||
                           IsBetween(op, AddCarry, FirstBitSignedHigh) ||
                           IsBetween(op, SignedShiftLeft, SignedBitFieldExtract) ||
                           IsBetween(op, BitCount, BitFieldInsert) ||
                           IsBetween(op, DoubleToFloat, SignedToDouble) || op == SetDoubleCompare ||
                           op == MaskedDifferenceSum;
    return isOfAll || (isOfLater && generation != kGeneration6);
}

// Builds a whole vertex program round a trial: the inputs are copied to r0 and up, the trial runs
// on them, and its results in r4 and r5 leave through o1 and o2. o0 is the position and gets a
// plain zero.
std::string Wrap(const STrial& trial) {
    std::string text = "dcl r0-r6\ndcl o0, position0\ndcl o1, texcoord0\ndcl o2, texcoord1\n";
    for (uint32_t reg = 0; reg < kRegisterCount; ++reg) {
        const std::string n = std::to_string(reg);
        text += "dcl v" + n + ", texcoord" + n + "\nmov r" + n + ", v" + n + "\n";
    }
    return text + trial.text + "mov o0, 0.0\nmov o1, r4\nmov o2, r5\n";
}

// Fills in raw bits, not numbers, so integers and special float values arrive exactly as the trial
// states them.
CRegisters GetInputs(const STrial::SItem& item) {
    CRegisters inputs;
    for (uint32_t reg = 0; reg < kRegisterCount; ++reg)
        inputs[reg].bits = item.registers[reg];
    return inputs;
}

// Two items run together as a pair, so their number must be even, or items[i + 1] would read past
// the end. The outputs stay in the order of the items.
std::vector<CRegisters> RunItems(CVertexKernel& kernel, const STrial& trial) {
    std::vector<CRegisters> outputs;
    for (size_t i = 0; i < trial.items.size(); i += 2) {
        for (const SVertex& vertex :
            kernel.RunPair(GetInputs(trial.items[i]), GetInputs(trial.items[i + 1])))
            outputs.push_back(vertex.outputs);
    }
    return outputs;
}

// Has the same shape as the overload for pairs, so that Try picks the right one by the type of its
// kernel.
std::vector<CRegisters> RunItems(CSingleVertexKernel& kernel, const STrial& trial) {
    std::vector<CRegisters> outputs;
    for (const STrial::SItem& item : trial.items)
        outputs.push_back(kernel.Run(GetInputs(item)));
    return outputs;
}

// Compiles and runs each trial of one opcode and compares the outputs with what its meaning says.
// The seed fixes the trials, so the same seed brings the same case back.
template <class Kernel = CVertexKernel>
void Try(const SMeaning& meaning, const SSetup& setup, uint32_t seed) {
    // Even, as the runs in pairs need it.
    constexpr uint32_t kVertices = 6;
    for (const STrial& trial : MakeTrials(meaning, kVertices, seed)) {
        Kernel kernel(Wrap(trial), setup);
        // For an opcode that this generation lacks, the refusal itself is the expected outcome.
        // There are no values to compare, so the first trial is enough.
        if (!IsAccepted(meaning.opcode, setup.generation)) {
            EXPECT_EQ(kernel.GetResult(), kInvalidRequest) << trial.text;
            return;
        }
        ASSERT_EQ(kernel.GetResult(), kSuccess) << trial.text;
        std::vector<CRegisters> outputs = RunItems(kernel, trial);
        for (uint32_t i = 0; i < kVertices; ++i) {
            // Outputs 1 and 2 are o1 and o2, into which Wrap has copied r4 and r5.
            const std::string fault = trial.FindFault(i, outputs[i][1].bits, outputs[i][2].bits);
            // ASSERT leaves this function at the first fault, so one broken opcode prints a single
            // program and does not stop the caller's loop over the others.
            ASSERT_TRUE(fault.empty()) << "seed " << seed << ": " << fault << "\n" << kernel.List();
        }
    }
}

class VertexOpcodes : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Generations, VertexOpcodes, testing::ValuesIn(kGenerations));

// The generation is added to the seed, so two generations get different trials from the same seed.
TEST_P(VertexOpcodes, ComputeWhatTheyMean) {
    for (const uint32_t seed : GetSeeds(1)) {
        for (const SMeaning& meaning : GetMeanings())
            Try(meaning, {.generation = GetParam(), .options = kAsWritten}, 3 * seed + GetParam());
    }
}

// Uses the same setup and seeds as the test above, so an opcode that fails only here points to the
// kernel for single vertices.
TEST_P(VertexOpcodes, ComputeTheSameInThreadsOfOneVertex) {
    const SSetup setup = {.generation = GetParam(), .options = kAsWritten};
    for (const uint32_t seed : GetSeeds(1)) {
        for (const SMeaning& meaning : GetMeanings())
            Try<CSingleVertexKernel>(meaning, setup, 3 * seed + GetParam());
    }
}

// All the flags are set at once, and only the five opcodes listed in the loop are tried. The
// expected meaning does not change with the flags: a detour must give the same values as the
// direct way.
TEST_P(VertexOpcodes, ComputeTheSameWhereAnAdapterNeedsADetour) {
    using enum EAdapterFlag;
    const SSetup setup = {.generation = GetParam(),
        .flags = {ExpandPower, ExactCosineOfSmallAngles, WidenDotProduct2, AbsoluteFraction,
            ClampFraction, ExpandSignedBitFieldExtract},
        .options = kAsWritten};
    for (const SMeaning& meaning : GetMeanings()) {
        for (const EShaderOpcode opcode :
            {Power, SineCosine, DotProduct2, Fraction, SignedBitFieldExtract}) {
            // GetMeanings is filtered by opcode, so every entry for one of the five is tried, even
            // if an opcode has several.
            if (meaning.opcode == opcode)
                Try(meaning, setup, GetParam());
        }
    }
}

} // namespace
} // namespace Dovr3D
