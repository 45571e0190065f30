// What a shader may ask about a resource, and the loads from buffers.

#include "dovr3d/compiler/lir/channel_parallel/load_vorn6.h"
#include "dovr3d/compiler/lir/channel_parallel/load_vorn7.h"
#include "dovr3d/compiler/translators/parallel/bound_resource.h"
#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/sample_positions.h"
#include "services/adapter_flag.h"

namespace Dovr3D::VectorHandlers {

using enum EParallelOpcode;
using enum EComparison;

namespace {

// The boolean counts as 0 or 1, so on an adapter with the flag a table code of 1 is compared as 2.
SLirOperand GetSampleCode(const CVectorTranslation& t, uint32_t code) {
    return Int(code + t.Has(EAdapterFlag::SampleCodesFromOne));
}

// Generation 6 reads a doubleword for each component, wherever it lies.
SLirOperand LoadScattered(
    CVectorTranslation& t, const CBoundResource& buffer, EParallelOpcode operation) {
    SLirOperand address = t.Source(0).Component(kX);
    if (operation == LD_STRUCTURED_SRV) {
        const uint32_t stride =
            t.GetStage().GetStructureStride(buffer.GetNumber(), ERegisterType::Resource);
        // Makes one byte address of a structure number and a byte offset: number 3, stride 16 and
        // offset 4 give 52. A raw load has its byte address in source 0 already.
        address = t.Value(IMAD_IR, address, Int(stride), t.Source(1).Component(kX));
    }
    std::array<uint32_t, 4> offsets;
    // The swizzle goes into the addresses, so the answer needs none afterwards, unlike that of
    // LoadInRow. A swizzle of yyyy gives the offsets 4, 4, 4, 4 and reads the same doubleword four
    // times.
    for (const uint32_t component : {kX, kY, kZ, kW})
        offsets[component] = GetSelector(buffer.GetSwizzle(), component) * sizeof(uint32_t);
    const SLirOperand addresses = t.Value(IADD, address, t.Constant(offsets));
    const SLirOperand answer = t.WholeRegister();
    // Add can answer null, so the resource number is set only on an instruction that exists.
    if (auto* load = t.Add<CVorn6CPLdInstruction>(
            {answer}, {addresses, t.Header()}, operation, t.GetForm().width))
        load->SetResourceIndex(buffer.GetNumber());
    return t.VectorOf(answer);
}

// Packs the sources without gaps: the address, the offset of a structured load, then the index of
// the resource if it has one. A structured load with an index fills all three places, and hasIndex
// tells the instruction that an index was added.
SLirOperand LoadInRow(CVectorTranslation& t, const CBoundResource& buffer, bool isStructured) {
    std::array<SLirOperand, 3> sources = {t.Source(0)};
    uint32_t count = 1;
    if (isStructured)
        sources[count++] = t.Source(1);
    const bool hasIndex = !buffer.GetIndex().IsNone();
    if (hasIndex)
        sources[count++] = buffer.GetIndex();
    const SLirOperand answer = t.WholeRegister();
    const auto operation =
        isStructured ? EVorn7ParallelOpcode::LD_STRUCTURED_SRV : EVorn7ParallelOpcode::LD_RAW_SRV;
    if (auto* load = t.Add<CVorn7CPLdInstruction>(
            {answer}, {sources.data(), count}, operation, t.GetForm().width, hasIndex))
        load->SetResourceIndex(buffer.GetNumber());
    return t.VectorOf(answer).Swizzled(buffer.GetSwizzle());
}

} // namespace

void TranslateResourceInfo(CVectorTranslation& t, EParallelOpcode) {
    const CBoundResource resource(t, 1);
    const bool isTexture = resource.GetDimension() > EResourceDimension::Buffer;
    // The sampler answers width, height and depth as far as the resource has them, then the layers.
    // The levels stand in w.
    const uint32_t sizeCount = resource.IsCube() ? 2 : resource.GetCoordinateCount();
    SLirOperand info = resource.Ask(RESINFO_UINT, {t.Source(0)});
    // Clears the component right after the sizes: for a 2D texture sizeCount is 2, so this is z.
    // Arrays are left alone because their layers stand there, and sizeCount 3 because z is then a
    // true depth.
    if (!t.IsGeneration6() && t.Has(EAdapterFlag::ClearUnusedResourceSize) && isTexture &&
        !resource.IsArray() && sizeCount < 3)
        t.Alu(MOV_I, info.Masked(MaskOf(sizeCount)), Int(0));
    if (t.GetOpcode() != EShaderOpcode::ResourceInfoUnsigned)
        info = t.Value(UTOF, info);
    // Inverts the sizes only. A 2D array of 256 by 128 with 6 layers gives 1/256, 1/128 and still
    // 6. For a buffer the translation fails.
    if (t.GetOpcode() == EShaderOpcode::ResourceInfoReciprocal && t.Require(isTexture))
        t.Alu(FMOV, info.Masked(MaskOfFirst(sizeCount)), t.Value(FRCP, info));
    t.Deliver(info.Swizzled(resource.GetSwizzle()));
}

void TranslateBufferInfo(CVectorTranslation& t, EParallelOpcode) {
    const CBoundResource buffer(t, 0);
    // The size is asked for at level 0, and x is spread over all components, so it reaches
    // whichever ones the destination's mask selects.
    t.Result(IMOV, buffer.Ask(RESINFO_UINT, {t.Value(MOV_I, Int(0))}).Component(kX));
}

void TranslateSampleCount(CVectorTranslation& t, EParallelOpcode) {
    constexpr uint32_t kCodeOfTwo = kSamplePatterns[0].code;
    const CBoundResource resource(t, 0);
    const SLirOperand info = resource.Ask(SAMPLEINFO_UINT, {});
    const SLirOperand code = info.Component(kW);
    SLirOperand count = info.Component(kX);
    const auto correct = [&](const SLirOperand& where, uint32_t samples) {
        // The flag is inverted so that the constant can stand as the last operand: the old count
        // stays where the condition fails.
        count = t.Choose(USEL_I, !where, count, Int(samples));
    };
    if (t.Has(EAdapterFlag::SampleCodeTwoMeansFour))
        correct(t.Test(ICMP, Equal, count, Int(2)), 4);
    // Must follow the correction above. A count of 2 that became 4 there returns to 2 here if its
    // code says so; in the other order a true 2 would end as 4.
    correct(t.Test(ICMP, GreaterEqual, code, GetSampleCode(t, kCodeOfTwo)), 2);
    if (t.Has(EAdapterFlag::UnusedSampleCodeMeansNone))
        correct(t.Test(ICMP, Equal, code, GetSampleCode(t, kCodeOfTwo - 1)), 0);

    // The count goes to x over a vector of zeros, so a swizzle that picks y, z or w reads 0.
    const SLirOperand vector = t.Value(MOV_I, Int(0));
    t.Alu(t.GetOpcode() == EShaderOpcode::SampleCount ? UTOF : IMOV, vector.Masked(MaskOf(kX)),
        count);
    t.Deliver(vector.Swizzled(resource.GetSwizzle()));
}

// Answers zeros for a sample that does not exist.
void TranslateSamplePosition(CVectorTranslation& t, EParallelOpcode) {
    const CBoundResource resource(t, 0);
    const SLirOperand sample = t.Source(1);
    const SLirOperand info = resource.Ask(SAMPLEINFO_UINT, {});
    // The zeros are written first and outside the blocks, so they remain when no pattern or sample
    // number matches.
    const SLirOperand position = t.Value(MOV_I, Float(0));
    for (const SSamplePattern& pattern : kSamplePatterns) {
        if (t.IsGeneration6() && !pattern.existsOnGeneration6)
            continue;
        SLirOperand code = info.Component(kW);
        // Where patterns share a code, the sample count in x must match as well. Otherwise the
        // code is replaced by -1, so that the comparison below fails.
        if (!t.IsGeneration6() && pattern.sharesCode) {
            const SLirOperand hasCount =
                t.Test(UCMP, Equal, info.Component(kX), Int(std::ssize(pattern.positions)));
            code = t.Choose(USEL_I, hasCount, code, Int(-1)).Component(kX);
        }
        t.GetBlocks().If(
            t, t.Test(UCMP, Equal, code, GetSampleCode(t, pattern.code)).Component(kX));
        uint32_t number = 0;
        for (const SSamplePosition& place : pattern.positions) {
            // Numbers count from 0 in table order, so at most one position of a pattern matches
            // and its two moves take effect under that flag.
            const CLirBuilder b = t.If(t.Test(ICMP, Equal, sample, Int(number++)).Component(kX));
            b.Alu(MOV_I, position.Masked(MaskOf(kX)), Float(place.x));
            b.Alu(MOV_I, position.Masked(MaskOf(kY)), Float(place.y));
        }
        t.GetBlocks().EndIf(t);
    }
    t.Deliver(position.Swizzled(resource.GetSwizzle()));
}

void TranslateBufferLoad(CVectorTranslation& t, EParallelOpcode operation) {
    const bool isStructured = operation == LD_STRUCTURED_SRV;
    // A structured load has a byte offset in source 1, which moves the resource on to source 2.
    const uint32_t source = isStructured ? 2 : 1;
    t.Require(t.GetInstruction().GetSourceOperand(source).GetType() == ERegisterType::Resource);
    const CBoundResource buffer(t, source);
    t.Deliver(t.IsGeneration6() ? LoadScattered(t, buffer, operation)
                                : LoadInRow(t, buffer, isStructured));
}

} // namespace Dovr3D::VectorHandlers
