/*
 * Turns vertex shader instructions of models 1 to 3 into IL, with model differences settled per
 * instruction. Opcodes special to this stage are handled here, and the rest go to the shared
 * arithmetic and flow control. Declarations and, below model 3, output writes fill the signature
 * during the walk; DeclareRegisters turns it into declarations at the end. Before that,
 * EndMainProgram computes the clip distances from the finished position.
 */
#include "d3d9/shaders/vertex/vertex_translator.h"

#include <bit>
#include <cfloat>

namespace D3d {

namespace {

using Dovr3D::EComparison;
using Dovr3D::EShaderOpcode;
using Dovr3D::EShaderUsage;
using enum Dovr3D::EShaderOpcode;
using IL::Float;

// The program's own temporaries keep their numbers, so the fixed ones are placed above them. A
// further fixed temporary must also raise kFirstFreeTemporary, from which the base class
// allocates.
constexpr IL::SOperand kAddressRegister = IL::Temporary(33);
constexpr IL::SOperand kLoopRegister = IL::Temporary(34);
// Temporaries for values that live within one instruction.
constexpr IL::SOperand t0 = IL::Temporary(35), t1 = IL::Temporary(36), t2 = IL::Temporary(37);
constexpr uint32_t kFirstFreeTemporary = 38;

constexpr uint32_t kModel3OutputCount = 12;
constexpr uint32_t kVertexSamplerCount = 4;
// Lies above the model 3 outputs, which are registers 0 to 11. Distances 0 to 3 go to register 14,
// distance 4 and up to 15.
constexpr uint32_t kFirstClipDistanceOutput = 14;
// The largest exponent of lit.
constexpr float kSpecularPowerLimit = 127.9961f;

// The resulting instruction compares its first two sources and, per component, takes the third if
// the comparison holds and the fourth otherwise.
constexpr Dovr3D::SOpcodeToken SelectIf(EComparison comparison) {
    return IL::Comparing(CompareSelect, comparison);
}

constexpr Dovr3D::SOpcodeToken Roughly(Dovr3D::SOpcodeToken token) {
    token.SetPartialPrecision(true);
    return token;
}

} // namespace

CVertexTranslator::CVertexTranslator(
    const STranslationInput& input, Dovr3D::CShader& shader, uint32_t clipPlanes)
    : CShaderTranslator(input, shader, kFirstFreeTemporary), shader_(shader),
      clipPlanes_(clipPlanes) {
    // Set in advance, so the base class never allocates another register for aL.
    loopRegister_ = kLoopRegister;
    // Models below 2 always take the absolute value, model 2 never does, and model 3 follows the
    // setting.
    takesAbsoluteOperands_ =
        GetMajorVersion(version_) < 2 || (IsModel3() && settings_.takesAbsoluteOperands);
}

void CVertexTranslator::ConvertInstruction() {
    const bool isModel1 = GetMajorVersion(version_) < 2;
    switch (instruction_.opcode) {
    case D3DSIO_DCL:
        return TranslateDeclaration();
    case D3DSIO_MOV:
        // A plain mov to the address register rounds down in model 1 and to the nearest from model
        // 2 on: 1.7 selects 1 or 2.
        if (instruction_.destination.file == D3DSPR_ADDR)
            return ConvertAddressMove(isModel1 ? RoundDown : RoundNearest);
        break;
    case D3DSIO_MOVA:
        return ConvertAddressMove(RoundNearest);
    case D3DSIO_SGE:
    case D3DSIO_SLT:
        return Emit(SelectIf(instruction_.opcode == D3DSIO_SGE ? EComparison::GreaterEqual
                                                               : EComparison::Less),
            Destination(), Source(0), Source(1), Float(1, 1, 1, 1), Float(0, 0, 0, 0));
    case D3DSIO_DST:
        return ConvertDistance();
    case D3DSIO_LIT:
        return ConvertLighting();
    case D3DSIO_EXPP:
        return isModel1 ? ConvertPartialExponent()
                        : Emit(Exponent2, Destination(), ScalarSource(0));
    case D3DSIO_LOGP:
        if (isModel1)
            return ConvertPartialLogarithm();
        // From model 2 on logp is a full logarithm, so it is renamed and left to
        // ConvertArithmetic.
        instruction_.opcode = D3DSIO_LOG;
        break;
    case D3DSIO_TEXLDL:
        return ConvertSample();
    default:
        break;
    }
    // Model 1 is never offered to ConvertFlowControl, so flow control there ends in a refusal.
    if (!ConvertArithmetic() && (isModel1 || !ConvertFlowControl()))
        Refuse();
}

void CVertexTranslator::TranslateDeclaration() {
    const SParameter& reg = instruction_.destination;
    const bool isOutput = reg.file == D3DSPR_OUTPUT && IsModel3();
    // Other declarations, such as those of samplers, need nothing here: DeclareRegisters takes
    // samplers from the token scan.
    if (reg.file != D3DSPR_INPUT && !isOutput)
        return;
    if (reg.number >= (isOutput ? kModel3OutputCount : SVertexSignature::kInputCount)) {
        Refuse();
        return;
    }
    const SShaderSemantic semantic = {true,
        IsModel3() && instruction_.IsTransformedPosition() ? EShaderUsage::Unknown
                                                           : instruction_.GetUsage(),
        instruction_.GetUsageIndex()};
    if (isOutput) {
        NoteOutput(reg.number, semantic, reg.mask);
        // Model 3 may put the position in any output, and EndMainProgram has to know which one to
        // read back.
        if (semantic == GetFixedSemantic(kPositionRegister))
            positionOutput_ = reg.number;
    } else {
        SDeclaredRegister& input = signature_.inputs[reg.number];
        // A register may be declared in parts: x and then yz add up to xyz, with the semantic of
        // the last declaration.
        input = {semantic, input.mask | reg.mask};
    }
}

void CVertexTranslator::NoteOutput(uint32_t reg, const SShaderSemantic& semantic, uint32_t mask) {
    for (uint32_t component = 0; component < 4; ++component) {
        if (mask >> component & 1)
            signature_.outputs[reg][component] = semantic;
    }
}

IL::SOperand CVertexTranslator::MapSourceRegister(const SParameter& source) {
    if (source.file == D3DSPR_ADDR)
        return kAddressRegister;
    if (source.file != D3DSPR_INPUT || source.number >= SVertexSignature::kInputCount)
        return Refuse();
    // An index known only at run time can reach any input, so DeclareRegisters must then declare
    // them as a range.
    hasIndexedInputs_ |= source.isRelative;
    return IL::Input(source.number);
}

IL::SOperand CVertexTranslator::MapDestinationRegister(const SParameter& destination) {
    if (destination.file == D3DSPR_ADDR)
        return kAddressRegister;
    if (!IsModel3())
        return MapFixedOutput(destination);
    if (destination.file != D3DSPR_OUTPUT || destination.number >= kModel3OutputCount)
        return Refuse();
    hasIndexedOutputs_ |= destination.isRelative;
    return IL::Output(destination.number);
}

// Below model 3 writing an output declares it.
IL::SOperand CVertexTranslator::MapFixedOutput(const SParameter& destination) {
    // In the order of the D3DSRO numbers: position 0, fog 1, point size 2.
    constexpr uint32_t kRasterizerOutputs[] = {kPositionRegister, kFogRegister, kPointSizeRegister};
    const uint32_t number = destination.number;
    // This value means no register. Unknown files and numbers keep it, and a texture coordinate
    // beyond the last register also fails the single check below.
    uint32_t reg = kFixedRegisterCount;
    if (destination.file == D3DSPR_RASTOUT && number <= D3DSRO_POINT_SIZE)
        reg = kRasterizerOutputs[number];
    else if (destination.file == D3DSPR_ATTROUT && number < 2)
        reg = kFirstColorRegister + number;
    else if (destination.file == D3DSPR_TEXCRDOUT)
        reg = kFirstTexCoordRegister + number;
    if (reg >= kFixedRegisterCount)
        return Refuse();

    IL::SOperand output = IL::Output(reg);
    // Fog has just x, and is clamped to 0 to 1 for interfaces before 9. Colours are clamped in
    // versions below 2.1.
    if (reg == kFogRegister)
        output = output.Write("x").Saturate(settings_.interfaceVersion < 9);
    else if (destination.file == D3DSPR_ATTROUT)
        output = output.Saturate(version_ < D3DVS_VERSION(2, 1));
    // Notes the components that are really written, so a full mask on fog declares x alone.
    NoteOutput(reg, GetFixedSemantic(reg), destination.mask & output.writeMask);
    return output;
}

// Rounding happens in float before the conversion to an integer: -0.5 rounded down gives -1. The
// last step alone goes through Emit, so a predicate guards the address register and not the
// scratch value.
void CVertexTranslator::ConvertAddressMove(EShaderOpcode rounding) {
    il_.Emit(rounding, t0, Source(0));
    Emit(FloatToSigned, Destination(), t0);
}

// Computes (1, a.y * b.y, a.z, b.w). With a.y = a.z = 4 and b.y = b.w = 0.5 that is (1, 2, 4,
// 0.5). Building it in t0 lets the destination be one of the sources.
void CVertexTranslator::ConvertDistance() {
    const IL::SOperand a = Source(0), b = Source(1);
    il_.Emit(Move, t0.Write("x"), Float(1));
    il_.Emit(Multiply, t0.Write("y"), a, b);
    il_.Emit(Move, t0.Write("z"), a);
    il_.Emit(Move, t0.Write("w"), b);
    Emit(Move, Destination(), t0);
}

// The source holds the diffuse term in x, the specular term in y and the power in w; the result is
// (1, diffuse, specular, 1). For x = 0.5, y = 0.5 and power 2, the logarithm -1 becomes -2 and the
// specular result 0.25, giving (1, 0.5, 0.25, 1). With x = -1 both terms are 0.
void CVertexTranslator::ConvertLighting() {
    constexpr Dovr3D::SOpcodeToken kSelectIfAtLeast = SelectIf(EComparison::GreaterEqual);
    constexpr IL::SOperand kZero = Float(0);
    il_.Emit(Move, t2, Float(1, 0, 0, 1));
    il_.Emit(Move, t0, Source(0));
    // The power is costly and affects z alone, so it is left out when z is not written.
    if (instruction_.destination.mask & IL::Mask("z")) {
        il_.Emit(Roughly(Logarithm2), t1.Write("y"), t0["y"]);
        il_.Emit(Maximum, t0.Write("w"), t0["w"], Float(-kSpecularPowerLimit));
        il_.Emit(Minimum, t0.Write("w"), t0["w"], Float(kSpecularPowerLimit));
        il_.Emit(Multiply, t1.Write("y"), t1["y"], t0["w"]);
        il_.Emit(Roughly(Exponent2), t1.Write("y"), t1["y"]);
        // A base of zero or less has no usable logarithm, so the specular term becomes 0. The next
        // line does the same where the diffuse term is not positive.
        il_.Emit(kSelectIfAtLeast, t1.Write("y"), kZero, t0["y"], kZero, t1["y"]);
        il_.Emit(kSelectIfAtLeast, t2.Write("z"), kZero, t0["x"], kZero, t1["y"]);
    }
    il_.Emit(kSelectIfAtLeast, t2.Write("y"), kZero, t0["x"], kZero, t0["x"]);
    Emit(Move, Destination(), t2);
}

// Translates expp, whose result is (2 to the whole part, the fraction, 2 to the number, 1).
void CVertexTranslator::ConvertPartialExponent() {
    // For 2.5 the result is (4, 0.5, about 5.66, 1). The source is read several times, so the
    // destination is written only at the end.
    const IL::SOperand x = ScalarSource(0);
    il_.Emit(RoundDown, t0.Write("x"), x);
    il_.Emit(Exponent2, t1.Write("x"), t0["x"]);
    // Subtracting the value rounded down keeps the fraction from 0 up to 1 for negative numbers
    // too: -0.5 gives 0.5.
    il_.Emit(Add, t1.Write("y"), x, -t0["x"]);
    il_.Emit(Exponent2, t1.Write("z"), x);
    il_.Emit(Move, t1.Write("w"), Float(1));
    Emit(Move, Destination(), t1);
}

// Translates logp, whose result is (the exponent, the mantissa, the logarithm, 1).
void CVertexTranslator::ConvertPartialLogarithm() {
    // Names the register that the next line fills with the absolute value of the source.
    const IL::SOperand x = t0["x"];
    il_.Emit(Move, t0.Write("x"), ScalarSource(0).Absolute());
    il_.Emit(Logarithm2, t1.Write("z"), x);
    il_.Emit(RoundDown, t1.Write("x"), t1["z"]);
    il_.Emit(Exponent2, t2.Write("x"), t1["x"]);
    // Dividing by the power of two leaves a mantissa from 1 to 2: for 10 the logarithm is about
    // 3.32, the exponent 3 and the mantissa 10 / 8 = 1.25.
    il_.Emit(Divide, t1.Write("y"), x, t2["x"]);
    il_.Emit(Move, t1.Write("w"), Float(1));
    // A source of 0 gets fixed values in place of the infinite logarithm and the mantissa derived
    // from it.
    Emit(SelectIf(EComparison::Equal), Destination(), x, Float(0), Float(-FLT_MAX, 1, -FLT_MAX, 1),
        t1);
}

void CVertexTranslator::ConvertSample() {
    const SParameter& sampler = instruction_.sources[1];
    if (!IsModel3() || sampler.file != D3DSPR_SAMPLER || sampler.number >= kVertexSamplerCount)
        Refuse();
    // Also reached after a refusal, which is harmless, as the builder has failed by then. Texture
    // and sampler share one number, and the swizzle of the sampler operand applies to the
    // texture's components.
    Emit(SampleLod, Destination(), Source(0), IL::Resource(sampler.number).Select(sampler.swizzle),
        IL::Sampler(sampler.number));
}

void CVertexTranslator::EndMainProgram() {
    uint32_t distance = 0;
    // Each step clears the lowest set bit, which packs the distances: with planes 3 and 5 enabled,
    // plane 3 gives distance 0 and plane 5 distance 1. The output position is read back, so this
    // must follow its last write.
    for (uint32_t planes = clipPlanes_; planes; planes &= planes - 1, ++distance) {
        const uint32_t plane = kFirstClipPlane + std::countr_zero(planes);
        il_.Emit(DotProduct4,
            IL::Output(kFirstClipDistanceOutput + distance / 4).Write(1u << distance % 4),
            constants_.Read(plane, kIdentitySwizzle), IL::Output(positionOutput_));
    }
    for (uint32_t first = 0; first < distance; first += 4) {
        // Each register declares the components in use: five distances give the bits 11111, so the
        // first register gets xyzw and the second x.
        shader_.DeclareOutput(kFirstClipDistanceOutput + first / 4, EShaderUsage::ClipDistance, 0,
            ((1u << distance) - 1) >> first & kAllComponents);
    }
}

void CVertexTranslator::DeclareRegisters() {
    const SRegisterRange inputs =
        ForEachDeclared(signature_.inputs, [&](uint32_t reg, const SDeclaredRegister& input) {
            shader_.DeclareInput(reg, input.usage, input.mask);
        });
    if (hasIndexedInputs_ && !inputs.IsEmpty())
        shader_.DeclareInputRange(inputs.first, inputs.last);

    SRegisterRange outputs;
    for (uint32_t reg = 0; reg < signature_.outputs.size(); ++reg) {
        for (uint32_t component = 0; component < 4; ++component) {
            const auto& [isUsed, usage, usageIndex] = signature_.outputs[reg][component];
            if (!isUsed)
                continue;
            // Registers come in ascending order, so the present one is always the last of the
            // range. Gaps are included: outputs 1 and 5 give 1 to 5.
            outputs = {std::min(outputs.first, reg), reg};
            // The rasteriser takes one position; any other is data for the pixel shader.
            if (usage == EShaderUsage::Position && usageIndex != 0)
                shader_.DeclareOutput(reg, EShaderUsage::Unknown, 0, 1u << component);
            else
                shader_.DeclareOutput(reg, usage, usageIndex, 1u << component);
        }
    }
    if (hasIndexedOutputs_ && !outputs.IsEmpty())
        shader_.DeclareOutputRange(outputs.first, outputs.last);

    // Declares the samplers that the token scan found in use, each with a texture of the same
    // number and the dimension that the scan recorded.
    for (uint32_t sampler = 0; sampler < kVertexSamplerCount; ++sampler) {
        if (usage_.sampled >> sampler & 1) {
            shader_.DeclareSampler(sampler);
            shader_.DeclareResource(
                sampler, usage_.dimensions[sampler], Dovr3D::EResourceReturnKind::Typed);
        }
    }
}

} // namespace D3d
