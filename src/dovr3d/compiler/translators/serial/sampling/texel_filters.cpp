/*
 * Emits the arithmetic that a kernel performs on fetched texels: color conversion for video
 * samplers, and a depth comparison with optional blending. UsesCompareEmulation decides whether
 * the comparison is emulated and relies on BlendsComparisons, which CompareTexels asks again. When
 * that answers true, the texels must come in gather order. Texels are changed in place, by putting
 * fresh values into the vector.
 */
#include "dovr3d/compiler/translators/serial/sampling/texel_filters.h"

#include <iterator>

#include "dovr3d/compiler/translators/serial/sampling/texture_coordinates.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

struct SYuvCoefficients {
    float redFromCr;
    float greenFromCb;
    float greenFromCr;
    float blueFromCb;
};
// The coefficients of BT.601 and BT.709.
constexpr SYuvCoefficients kYuvStandards[] = {
    {1.596f, -0.392f, -0.813f, 2.018f}, {1.793f, -0.213f, -0.533f, 2.112f}};
constexpr float kLumaScale = 1.164f;
constexpr float kBlackLevel = 0.0625f;
constexpr float kNeutralChroma = 0.5f;

// The kernel's key numbers the comparison functions as Direct3D does. "Always" stands for one that
// is not known yet.
EComparison GetEmulatedComparison(const CSerialEmitter& e) {
    using enum EComparison;
    constexpr EComparison kComparisons[] = {Greater, Greater, Less, Equal, LessEqual, Greater,
        NotEqual, GreaterEqual, kDeferredComparison};
    const uint32_t function = e.GetStage().GetSpecialSamplerParameter();
    return function < std::size(kComparisons) ? kComparisons[function] : Greater;
}

} // namespace

void ConvertYuvToRgb(CSerialEmitter& e, uint32_t sampler, CLirVector& texel) {
    if (!e.GetStage().IsYuvSampler(sampler))
        return;
    const uint32_t standard = e.GetStage().GetYuvColorStandard(sampler);
    // An unknown standard is noted as a failure and leaves the texel unconverted.
    if (!e.Require(standard < std::size(kYuvStandards)))
        return;
    const SYuvCoefficients& k = kYuvStandards[standard];
    // A luma of 0.5 gives (0.5 - 0.0625) * 1.164 = 0.509. With Cr and Cb at 0.5 the chroma terms
    // are 0, and all three colors become that gray.
    const auto luma = e.Alu(FMUL, e.Alu(FADD, texel[kY], Float(-kBlackLevel)), Float(kLumaScale));
    const auto cr = e.Alu(FADD, texel[kX], Float(-kNeutralChroma));
    const auto cb = e.Alu(FADD, texel[kZ], Float(-kNeutralChroma));
    const auto green = e.Alu(FADD, luma, e.Alu(FMUL, cb, Float(k.greenFromCb)));
    // The sums can leave the range from 0 to 1: with the first standard, Y = 1 and Cr = 1 give
    // 1.091 + 0.5 * 1.596 = 1.889 for red, which saturation makes 1.
    texel[kX] = e.Saturated(FADD, e.Alu(FMUL, cr, Float(k.redFromCr)), luma);
    texel[kY] = e.Saturated(FADD, green, e.Alu(FMUL, cr, Float(k.greenFromCr)));
    texel[kZ] = e.Saturated(FADD, e.Alu(FMUL, cb, Float(k.blueFromCb)), luma);
    if (!e.IsGeneration6())
        texel[kW] = e.Saturated(FMOV, texel[kW]);
}

bool BlendsComparisons(const CSerialEmitter& e) {
    constexpr uint32_t kLinearFilter = 1;
    // A comparing gather has to answer four separate results, so it is not blended even with a
    // linear filter.
    return e.GetOpcode() != EShaderOpcode::GatherCompare &&
           e.GetStage().GetSpecialSamplerMode() == kLinearFilter;
}

bool UsesCompareEmulation(const CSerialEmitter& e, const SSampledResource& resource) {
    const CShaderInstruction& instruction = e.GetInstruction();
    const CVorn4ShaderDecomposer& stage = e.GetStage();
    const EShaderOpcode opcode = e.GetOpcode();
    if (e.IsGeneration6() || !e.IsSet(EAdapterFlag::EmulateSamplerComparison) ||
        opcode != stage.GetSpecialSampleOpcode() ||
        !stage.IsSpecialSampler(instruction.GetSourceOperand(GetSamplerSlot(opcode)).number))
        return false;
    // A gather with offsets is right only when the kernel adds them.
    if (BlendsComparisons(e) && !resource.offsets.AreZero() && !AddsTexelOffsets(e, resource))
        return false;
    return instruction.GetDestinationOperand(0).GetType() == ERegisterType::Temporary &&
           resource.dimension == EResourceDimension::Texture2D;
}

void CompareTexels(CSerialEmitter& e, const SSampledResource& resource, const CLirVector& address,
    const SLirOperand& reference, CLirVector& texels) {
    // Compares as the sampler does: depths reach from 0 to 1, and a texel becomes 0 where the
    // comparison holds.
    const auto limited = e.Saturated(FMOV, reference);
    // Compute leaves an immediate in place only as the last source. The 0 comes first in the
    // select, so one shared register saves a move for each texel.
    const auto dark = e.InRegisters(Float(0), true);
    for (SLirOperand& texel : texels) {
        const auto isBehind = e.Compare(FCMP, GetEmulatedComparison(e), texel, limited);
        texel = e.Select(FSEL, isBehind, dark, Float(1));
    }
    if (!BlendsComparisons(e))
        return;

    const CLirVector size = AskSize(e, resource, Int(0));
    const auto getWeight = [&](uint32_t c) {
        const auto inTexels = e.Alu(FMUL, e.Alu(UTOF, size[c]), address[c]);
        // Texel centers lie at halves. For a width of 4 and a coordinate of 0.4, the fraction of
        // 1.6 + 0.5 is 0.1, so the right texel weighs 0.1 and the left one 0.9.
        return e.Alu(FFRC, e.Alu(FADD, inTexels, Float(0.5f)));
    };
    // A gather goes round from the lower left texel to the upper left one.
    const auto right = getWeight(kX);
    const auto lower = e.Alu(FLERP, right, texels[kY], texels[kX]);
    const auto upper = e.Alu(FLERP, right, texels[kZ], texels[kW]);
    // All components get the one blended value, so any swizzle reads the same result.
    texels.fill(e.Alu(FLERP, getWeight(kY), lower, upper));
}

} // namespace Dovr3D
