#include "d3d9/shaders/pixel/pixel_translator.h"

#include <bit>

namespace D3d {

namespace {

using Dovr3D::EComparison;
using Dovr3D::EInterpolationMode;
using Dovr3D::ERegisterType;
using Dovr3D::EShaderOpcode;
using Dovr3D::EShaderUsage;
using enum Dovr3D::EShaderOpcode;

constexpr uint32_t kRenderTargetCount = 4;
constexpr uint32_t kColorCount = 2;
// The level of the shader language from which a sample can both compare and use gradients.
constexpr uint32_t kLevelOfComparisonsWithGradients = 3;
// The input registers in which model 3 has v0, followed by v1 to v9, and the face.
constexpr uint32_t kFirstModel3Input = 2;
constexpr uint32_t kFaceInput = kFixedRegisterCount - 1;
// The number of the array through which a program indexes its inputs, when some of them had to be
// put together in temporaries.
constexpr uint32_t kInputArray = 0;

constexpr bool IsColor(EShaderUsage usage) {
    return usage == EShaderUsage::PrimaryColor || usage == EShaderUsage::SecondaryColor;
}

// Makes a swizzle that names the mask's components one after the other and repeats the last.
constexpr uint32_t PackComponents(uint32_t mask) {
    uint32_t swizzle = 0;
    for (uint32_t i = 0; i < 4; ++i) {
        swizzle |= std::countr_zero(mask) << 2 * i;
        if (!std::has_single_bit(mask))
            mask &= mask - 1;
    }
    return swizzle;
}

} // namespace

void CPixelTranslator::ConvertInstruction() {
    const SParameter& reg = instruction_.destination;
    if (instruction_.opcode != D3DSIO_DCL && !std::exchange(hasJoinedInputs_, true))
        JoinInputs();
    switch (instruction_.opcode) {
    case D3DSIO_DCL:
        return TranslateDeclaration();
    case D3DSIO_CMP:
        return Emit(IL::Comparing(CompareSelect, EComparison::GreaterEqual), Destination(),
            Source(0), IL::Float(0, 0, 0, 0), Source(1), Source(2));
    case D3DSIO_DP2ADD:
        il_.Emit(DotProduct2, GetScratch(), Source(0), Source(1));
        return Emit(Add, Destination(), GetScratch(), Source(2));
    case D3DSIO_DSX:
        return Emit(DerivativeX, Destination(), Source(0));
    case D3DSIO_DSY:
        return Emit(DerivativeY, Destination(), Source(0));
    case D3DSIO_TEXKILL:
        return TranslateTexKill(ConvertSourceOperand(reg), reg.mask ? reg.mask : kAllComponents);
    case D3DSIO_TEX:
    case D3DSIO_TEXLDL:
    case D3DSIO_TEXLDD:
        return ConvertSample();
    default:
        if (!ConvertArithmetic() && !ConvertFlowControl())
            Refuse();
    }
}

uint32_t CPixelTranslator::MapInputNumber(const SParameter& parameter) const {
    const uint32_t number = parameter.number;
    if (IsModel3()) {
        if (parameter.file == D3DSPR_INPUT && number < kModel3InputCount)
            return kFirstModel3Input + number;
        if (parameter.file == D3DSPR_MISCTYPE && number <= D3DSMO_FACE)
            return number == D3DSMO_FACE ? kFaceInput : kPositionRegister;
    } else if (parameter.file == D3DSPR_INPUT && number < kColorCount) {
        return kFirstColorRegister + number;
    } else if (parameter.file == D3DSPR_TEXTURE && number < kTextureStageCount) {
        return kFirstTexCoordRegister + number;
    }
    return inputs_.size();
}

IL::SOperand CPixelTranslator::DeclareFixedInput(uint32_t reg, uint32_t mask, bool isCentroid) {
    if (reg >= inputs_.size())
        return Refuse();
    const SShaderSemantic semantic = GetFixedSemantic(reg);
    if (!inputs_[reg].isUsed) {
        inputs_[reg] = IsColor(semantic.usage) ? SDeclaredRegister{semantic, kAllComponents}
                                               : SDeclaredRegister{semantic, mask, isCentroid};
    }
    return IL::Input(reg);
}

void CPixelTranslator::TranslateDeclaration() {
    const SParameter& parameter = instruction_.destination;
    if (parameter.file == D3DSPR_SAMPLER)
        return;
    const uint32_t reg = MapInputNumber(parameter);
    const bool isCentroid = parameter.resultModifier & D3DSPDM_MSAMPCENTROID;
    if (!IsModel3() || reg >= inputs_.size()) {
        DeclareFixedInput(reg, parameter.mask, isCentroid);
    } else if (reg == kPositionRegister) {
        inputs_[reg] = {{true, EShaderUsage::Position}, kAllComponents};
    } else if (reg == kFaceInput) {
        inputs_[reg] = {{true, EShaderUsage::Face}, IL::Mask("x")};
    } else {
        const EShaderUsage usage =
            instruction_.IsTransformedPosition() ? EShaderUsage::Unknown : instruction_.GetUsage();
        // Colours are always taken where the pixel is covered.
        DeclareSemantic(parameter.number, {{true, usage, instruction_.GetUsageIndex()},
                                              parameter.mask, isCentroid || IsColor(usage)});
    }
}

// A register of the program may have several semantics, each of which gets an input of its own.
// When no input is left, a semantic shares that of the register's first one: this works if the
// vertex shader writes them to one register, too.
void CPixelTranslator::DeclareSemantic(uint32_t number, const SDeclaredRegister& input) {
    SDeclaredRegister& first = inputs_[kFirstModel3Input + number];
    if (!first.isUsed) {
        first = input;
    } else if (first == input || sharingInputCount_ == kSharingInputCount) {
        first.mask |= input.mask;
    } else {
        inputs_[kFixedRegisterCount + sharingInputCount_] = input;
        sharedNumbers_[sharingInputCount_++] = number;
    }
}

void CPixelTranslator::JoinInputs() {
    const auto sharedNumbers = std::span(sharedNumbers_).first(sharingInputCount_);
    if (sharedNumbers.empty())
        return;
    const auto copy = [&](const IL::SOperand& to, uint32_t reg) {
        il_.Emit(Move, to.Write(inputs_[reg].mask), IL::Input(reg));
    };
    for (uint32_t i = 0; i < sharedNumbers.size(); ++i) {
        const uint32_t number = sharedNumbers[i];
        if (joinedInputs_[number].type == ERegisterType::Null)
            copy(GetOrAllocate(joinedInputs_[number]), kFirstModel3Input + number);
        copy(joinedInputs_[number], kFixedRegisterCount + i);
    }
    if (!usage_.indexesInputs)
        return;
    shader_.DeclareIndexedTemporaryArray(kInputArray, kModel3InputCount);
    for (uint32_t number = 0; number < kModel3InputCount; ++number) {
        if (inputs_[kFirstModel3Input + number].isUsed)
            il_.Emit(Move, IL::Temporary(kInputArray).At(number),
                MapSourceRegister({.file = D3DSPR_INPUT, .number = number}));
    }
}

IL::SOperand CPixelTranslator::MapSourceRegister(const SParameter& source) {
    const uint32_t reg = MapInputNumber(source);
    if (reg >= inputs_.size() || (!inputs_[reg].isUsed && !source.isRelative))
        return Refuse();
    if (sharingInputCount_ && source.file == D3DSPR_INPUT) {
        if (source.isRelative)
            return IL::Temporary(kInputArray).At(source.number);
        if (joinedInputs_[source.number].type != ERegisterType::Null)
            return joinedInputs_[source.number];
    }
    hasIndexedInputs_ |= source.isRelative;
    if (IsModel3() && reg == kFaceInput)
        return IL::Input(reg)["x"];
    // Programs read more of a texture coordinate than they declare.
    if (!IsModel3())
        inputs_[reg].mask |= ComponentsReadBySwizzle(instruction_.destination.mask, source.swizzle);
    return IL::Input(reg);
}

IL::SOperand CPixelTranslator::WriteColor(uint32_t target, uint32_t mask) {
    writtenTargets_ |= 1u << target;
    writtenComponents_ |= mask;
    return IL::Output(settings_.hasMultipleRenderTargets ? target : 0);
}

IL::SOperand CPixelTranslator::WriteDepth() {
    writesDepth_ = true;
    return IL::Output(settings_.hasMultipleRenderTargets ? 7 : 1);
}

IL::SOperand CPixelTranslator::MapDestinationRegister(const SParameter& destination) {
    if (destination.file == D3DSPR_COLOROUT && destination.number < kRenderTargetCount)
        return WriteColor(destination.number, destination.mask);
    return destination.file == D3DSPR_DEPTHOUT ? WriteDepth() : Refuse();
}

void CPixelTranslator::TranslateTexKill(const IL::SOperand& value, uint32_t mask) {
    Emit(IL::Comparing(DiscardVectorCompare, EComparison::Less), value.Select(PackComponents(mask)),
        IL::Float(0, 0, 0, 0));
}

void CPixelTranslator::ConvertSample() {
    const SParameter& sampler = instruction_.sources[1];
    if (sampler.file != D3DSPR_SAMPLER) {
        Refuse();
        return;
    }
    const IL::SOperand coordinate = Source(0);
    // What a sample reads of its coordinate has nothing to do with what it writes.
    if (coordinate.type == Dovr3D::ERegisterType::Input && coordinate.number < inputs_.size())
        inputs_[coordinate.number].mask |=
            ComponentsReadBySwizzle(kAllComponents, coordinate.swizzle);
    if (instruction_.opcode == D3DSIO_TEXLDD)
        return EmitGradientSample(Destination(), coordinate, sampler);
    ESample kind = ESample::Plain;
    if (instruction_.opcode == D3DSIO_TEXLDL)
        kind = ESample::ExplicitLevel;
    else if (instruction_.controls == D3DSI_TEXLD_PROJECT)
        kind = ESample::Projected;
    else if (instruction_.controls == D3DSI_TEXLD_BIAS)
        kind = ESample::Biased;
    EmitSample(kind, Destination(), coordinate, sampler.number, sampler.swizzle);
}

void CPixelTranslator::EmitGradientSample(
    const IL::SOperand& result, const IL::SOperand& coordinate, const SParameter& sampler) {
    const IL::SOperand resource = IL::Resource(sampler.number).Select(sampler.swizzle);
    if (!state_.samplers[sampler.number].comparesShadow) {
        Emit(SampleGradient, result, coordinate, resource, IL::Sampler(sampler.number), Source(2),
            Source(3));
    } else if (settings_.level >= kLevelOfComparisonsWithGradients) {
        Emit(SampleCompareGradient, result, coordinate, IL::Resource(sampler.number)["x"],
            IL::Sampler(sampler.number), Source(2), Source(3), coordinate["z"]);
    } else {
        // Level 0 serves in place of the gradients: shadow maps hardly ever have a second level.
        il_.Emit(Move, GetScratch(), coordinate);
        il_.Emit(Move, GetScratch().Write("w"), IL::Float(0));
        EmitSample(ESample::ExplicitLevel, result, GetScratch(), sampler.number, sampler.swizzle);
    }
}

void CPixelTranslator::EmitSample(ESample kind, const IL::SOperand& result,
    const IL::SOperand& coordinate, uint32_t sampler, uint32_t swizzle) {
    constexpr EShaderOpcode kSamples[] = {Sample, SampleProjected, SampleBias, SampleLod};
    constexpr EShaderOpcode kComparingSamples[] = {
        SampleCompare, SampleCompareProjected, SampleCompareBias, SampleCompareLod};
    const SSamplerVariant& texture = state_.samplers[sampler];
    const IL::SOperand resource = IL::Resource(sampler);
    if (texture.fetchesFour && kind != ESample::ExplicitLevel) {
        IL::SOperand place = coordinate;
        if (kind == ESample::Projected) {
            place = GetScratch();
            il_.Emit(Reciprocal, place.Write("w"), coordinate["w"]);
            il_.Emit(Multiply, place.Write("xyz"), coordinate, place["w"]);
        }
        il_.Emit(Gather, GetScratch(), place, resource, IL::Sampler(sampler));
        Emit(Move, result, GetScratch()["xwyz"].Select(swizzle));
    } else if (texture.comparesShadow) {
        if (settings_.hasShadowFilter && kind <= ESample::Projected &&
            (state_.shadowFilterSamplers >> sampler & 1))
            shader_.SetUsesShadowFilter(true);
        // Only the first channel is sure to hold what the comparison says.
        Emit(kComparingSamples[static_cast<uint32_t>(kind)], result, coordinate, resource["x"],
            IL::Sampler(sampler), coordinate["z"]);
    } else {
        Emit(kSamples[static_cast<uint32_t>(kind)], result, coordinate, resource.Select(swizzle),
            IL::Sampler(sampler));
    }
}

void CPixelTranslator::DeclareInput(uint32_t reg, const SDeclaredRegister& input) {
    const EShaderUsage usage = input.usage;
    // The hardware layer knows how these usages are interpolated, also by render states. All other
    // inputs are plain data, and interpolated as such.
    const bool isKnown = IsColor(usage) || usage == EShaderUsage::TextureCoordinate ||
                         usage == EShaderUsage::Face || reg == kPositionRegister;
    EInterpolationMode mode = isKnown ? EInterpolationMode::Default : EInterpolationMode::Linear;
    if (isKnown && input.isCentroid)
        mode = EInterpolationMode::LinearCentroid;
    // Below model 3 the usage alone tells the two colours apart.
    const uint32_t usageIndex = IsColor(usage) && !IsModel3() ? 0 : input.usageIndex;
    shader_.DeclareInput(
        reg, isKnown ? usage : EShaderUsage::Unknown, usageIndex, input.mask, mode);
}

void CPixelTranslator::DeclareRegisters() {
    if (!IsModel3() && writtenComponents_ != kAllComponents)
        Refuse();
    const SRegisterRange inputs = ForEachDeclared(
        inputs_, [&](uint32_t reg, const SDeclaredRegister& input) { DeclareInput(reg, input); });
    if (hasIndexedInputs_ && !inputs.IsEmpty())
        shader_.DeclareInputRange(inputs.first, inputs.last);

    for (uint32_t samplers = usage_.sampled; samplers; samplers &= samplers - 1) {
        const uint32_t sampler = std::countr_zero(samplers);
        shader_.DeclareSampler(sampler);
        shader_.DeclareResource(sampler,
            Dovr3D::EResourceDimension{state_.samplers[sampler].dimension},
            Dovr3D::EResourceReturnKind::Typed);
    }

    for (uint32_t target = 0; target < std::min(kRenderTargetCount, settings_.renderTargetLimit);
         ++target) {
        if (writtenTargets_ >> target & 1)
            shader_.DeclareOutput(target, EShaderUsage::RenderTarget, target, kAllComponents);
    }
    if (writesDepth_)
        shader_.DeclareOutput(WriteDepth().number, EShaderUsage::Depth, 0, kAllComponents);
}

} // namespace D3d
