/*
 * Converts the arithmetic of the 1.x pixel shaders to IL. Each instruction has its sources
 * expanded, its operation emitted and its shift applied, and the write is then reported through
 * NoteWrite. Values of modified sources stay in a small cache of temporaries until the register
 * they came from is written. When the second instruction of a pair reads what the first writes,
 * the first result waits in a temporary of its own until the second is done.
 */
#include "d3d9/shaders/pixel/translator_1_x.h"

#include <algorithm>
#include <cmath>

namespace D3d {

namespace {

using Dovr3D::EComparison;
using enum Dovr3D::EShaderOpcode;
using IL::Float;

// The program has temporaries 0 to 9, the cache 10 to 14, kCoordinate 15 and kWork 16. New uses
// must keep clear of these.
constexpr uint32_t kDeferredRegister = 17;
constexpr uint32_t kFirstFreeTemporary = 18;

// EmitOperation treats an opcode without a case of its own as D3DSIO_BEM, so an addition here
// needs a case there.
constexpr EOpcode kArithmetic[] = {D3DSIO_MOV, D3DSIO_ADD, D3DSIO_SUB, D3DSIO_MUL, D3DSIO_MAD,
    D3DSIO_DP3, D3DSIO_DP4, D3DSIO_LRP, D3DSIO_CND, D3DSIO_CMP, D3DSIO_BEM};

// A modifier that computes x * scale + offset, and may then turn the sign.
struct SExpansion {
    ESourceModifier modifier;
    // The negated form shares the value of the plain one, and the sign is turned when the value is
    // read.
    ESourceModifier unsignedModifier;
    // For 0.75, D3DSPSM_SIGN gives 2 * 0.75 - 1 = 0.5 and D3DSPSM_COMP gives -0.75 + 1 = 0.25.
    float scale;
    float offset;
};

constexpr SExpansion kExpansions[] = {
    {D3DSPSM_BIAS, D3DSPSM_BIAS, 1, -0.5f},
    {D3DSPSM_BIASNEG, D3DSPSM_BIAS, 1, -0.5f},
    {D3DSPSM_SIGN, D3DSPSM_SIGN, 2, -1},
    {D3DSPSM_SIGNNEG, D3DSPSM_SIGN, 2, -1},
    {D3DSPSM_COMP, D3DSPSM_COMP, -1, 1},
    {D3DSPSM_X2, D3DSPSM_X2, 2, 0},
    {D3DSPSM_X2NEG, D3DSPSM_X2, 2, 0},
};

} // namespace

CPixelTranslator1_x::CPixelTranslator1_x(
    const STranslationInput& input, const SPixelVariantState& state, Dovr3D::CPixelShader& shader)
    : CPixelTranslator(input, state, shader, kFirstFreeTemporary) {
    // A program that uses register 10 or above would overwrite the cached values.
    if (usage_.temporaryCount > kFirstCacheRegister)
        Refuse();
}

IL::SOperand CPixelTranslator1_x::DeclareTexCoordInput(uint32_t stage) {
    return DeclareFixedInput(
        kFirstTexCoordRegister + stage, kAllComponents, state_.hasCentroidTexCoords);
}

IL::SOperand CPixelTranslator1_x::MapSourceRegister(const SParameter& source) {
    if (source.file == D3DSPR_TEXTURE)
        return DeclareTexCoordInput(source.number);
    // v0 and v1 are the registers 2 and 3. v2 would be 4, the fog, and is refused.
    if (source.file == D3DSPR_INPUT && kFirstColorRegister + source.number < kFogRegister)
        return DeclareFixedInput(kFirstColorRegister + source.number, kAllComponents, false);
    return Refuse();
}

IL::SOperand CPixelTranslator1_x::ExpandSourceModifier(uint32_t index) {
    SParameter source =
        ResolveSource(instruction_.sources[index], instruction_.GetComponentsRead(index));
    const auto* expansion = std::ranges::find(kExpansions, source.modifier, &SExpansion::modifier);
    // Other modifiers are left to the operand itself and take no room in the cache.
    if (expansion == std::end(kExpansions))
        return ConvertSourceOperand(source);

    source.modifier = expansion->unsignedModifier;
    auto* entry = std::ranges::find(cache_, source, &SCachedSource::source);
    const bool isCached = entry != cache_.end();
    // The entry unused for longest gives way. With five entries and at most three sources, a
    // source can't displace another one of the same instruction.
    if (!isCached)
        entry = std::ranges::min_element(cache_, {}, &SCachedSource::lastUse);
    *entry = {source, ++useCount_};
    const IL::SOperand value = IL::Temporary(kFirstCacheRegister + (entry - cache_.begin()));
    if (!isCached) {
        const IL::SOperand x = ConvertSourceOperand(source);
        if (expansion->offset == 0)
            il_.Emit(Multiply, value, x, Float(expansion->scale));
        else if (std::abs(expansion->scale) == 1)
            il_.Emit(Add, value, expansion->scale < 0 ? -x : x, Float(expansion->offset));
        else
            il_.Emit(MultiplyAdd, value, x, Float(expansion->scale), Float(expansion->offset));
    }
    return expansion->modifier == expansion->unsignedModifier ? value : -value;
}

void CPixelTranslator1_x::NoteWrite(const SParameter& destination) {
    for (SCachedSource& entry : cache_) {
        // The source returns to its initial D3DSPR_LABEL, which matches no modified source. A
        // write of one component drops the value as a whole.
        if (IsSameRegister(entry.source, destination))
            entry.source = SCachedSource{}.source;
    }
}

IL::SOperand CPixelTranslator1_x::BeginDestination(const SParameter& destination) {
    if (destination.file != D3DSPR_TEMP)
        return Refuse();
    const IL::SOperand result = ConvertDestinationOperand(destination);
    // Clamping has to wait for the shift: 1.5 halved is 0.75, but clamped first it would end as
    // 0.5.
    return destination.shift ? result.Saturate(false) : result;
}

void CPixelTranslator1_x::FinishDestination(const SParameter& destination) {
    if (destination.shift) {
        // A shift of 1 multiplies by 2, one of -1 by 0.5. The destination operand brings back the
        // saturation that was held off.
        il_.Emit(Multiply, ConvertDestinationOperand(destination),
            IL::Temporary(destination.number), Float(std::ldexp(1.0f, destination.shift)));
    }
    // A deferred result lies in register 17, which is not the program's. Its real destination is
    // reported after the move.
    if (destination.number < kFirstCacheRegister)
        NoteWrite(destination);
}

// The two instructions of a pair run at once: the second must not see what the first writes.
bool CPixelTranslator1_x::IsReadByPartner(const SParameter& destination) {
    const SInstruction next = reader_.Peek();
    for (uint32_t i = 0; next.isCoIssued && i < next.sourceCount; ++i) {
        // Only shared components count. If the first writes xyz and the second reads w of the same
        // register, nothing needs to wait.
        if (IsSameRegister(next.sources[i], destination) &&
            (next.GetComponentsRead(i) & destination.mask))
            return true;
    }
    return false;
}

bool CPixelTranslator1_x::ConvertArithmetic1_x() {
    if (std::ranges::find(kArithmetic, instruction_.opcode) == std::end(kArithmetic))
        return false;
    std::array<IL::SOperand, 3> sources;
    for (uint32_t i = 0; i < instruction_.sourceCount; ++i)
        sources[i] = ExpandSourceModifier(i);

    SParameter destination = ResolveDestination(instruction_.destination);
    const bool completesPair = std::exchange(isCoIssuePending_, false);
    // If the first instruction writes r0 and its partner reads r0, the result goes to register 17.
    // The partner then still finds the old r0, and the move below it brings the new value.
    if (!completesPair && IsReadByPartner(instruction_.destination)) {
        isCoIssuePending_ = true;
        deferredDestination_ = destination;
        destination.number = kDeferredRegister;
    }
    EmitOperation(BeginDestination(destination), sources);
    FinishDestination(destination);
    if (completesPair) {
        il_.Emit(Move, ConvertDestinationOperand(deferredDestination_),
            IL::Temporary(kDeferredRegister));
        NoteWrite(deferredDestination_);
    }
    return true;
}

void CPixelTranslator1_x::EmitOperation(
    const IL::SOperand& result, std::span<const IL::SOperand, 3> sources) {
    // Picks the third operand where the first is at least the second, and otherwise the fourth.
    constexpr Dovr3D::SOpcodeToken kSelectIfAtLeast =
        IL::Comparing(CompareSelect, EComparison::GreaterEqual);
    const IL::SOperand &a = sources[0], &b = sources[1], &c = sources[2];
    switch (instruction_.opcode) {
    case D3DSIO_MOV:
        return il_.Emit(Move, result, a);
    case D3DSIO_ADD:
        return il_.Emit(Add, result, a, b);
    case D3DSIO_SUB:
        return il_.Emit(Add, result, a, -b);
    case D3DSIO_MUL:
        return il_.Emit(Multiply, result, a, b);
    case D3DSIO_MAD:
        return il_.Emit(MultiplyAdd, result, a, b, c);
    case D3DSIO_DP3:
        return il_.Emit(DotProduct3, result, a, b);
    case D3DSIO_DP4:
        return il_.Emit(DotProduct4, result, a, b);
    case D3DSIO_LRP:
        // Computes a * (b - c) + c, so a = 0.25, b = 1 and c = 0 give 0.25.
        il_.Emit(Add, kWork.Write(result.writeMask), b, -c);
        return il_.Emit(MultiplyAdd, result, a, kWork, c);
    case D3DSIO_CND:
        // 0.5 - a is at least 0 where a is 0.5 or less, and c is taken there. Only a value above
        // 0.5 picks b.
        il_.Emit(Add, kWork.Write(result.writeMask), -a, Float(0.5f));
        return il_.Emit(kSelectIfAtLeast, result, kWork, Float(0, 0, 0, 0), c, b);
    case D3DSIO_CMP:
        return il_.Emit(kSelectIfAtLeast, result, a, Float(0, 0, 0, 0), b, c);
    default:
        return EmitBump(result, a, b, instruction_.destination.number);
    }
}

void CPixelTranslator1_x::EmitBump(const IL::SOperand& result, const IL::SOperand& base,
    const IL::SOperand& slope, uint32_t stage) {
    if (stage >= kTextureStageCount) {
        Refuse();
        return;
    }
    const IL::SOperand matrix = constants_.Read(GetBumpMatrixRegister(stage), kIdentitySwizzle);
    il_.Emit(DotProduct2, kWork.Write("x"), slope, matrix);
    // The matrix holds two rows, xy for the first offset and zw for the second. With the matrix
    // (0.5, 0, 0, 0.25) and the slope (1, 1) the offset is (0.5, 0.25).
    il_.Emit(DotProduct2, kWork.Write("y"), slope, matrix["zwxy"]);
    il_.Emit(Add, result.Write("xy"), base, kWork);
}

void CPixelTranslator1_x::EmitDepth(const IL::SOperand& value) {
    il_.Emit(Reciprocal, kWork.Write("y"), value["y"]);
    il_.Emit(Multiply, kWork.Write("x"), value["x"], kWork["y"]);
    // -|y| reaches 0 only where y is 0, so the quotient is dropped in just that case. A negative y
    // still divides.
    il_.Emit(IL::Comparing(CompareSelect, EComparison::GreaterEqual), WriteDepth().Saturate(),
        -value["y"].Absolute(), Float(0), Float(1), kWork["x"]);
}

void CPixelTranslator1_x::EndMainProgram() {
    // The empty parameter names r0. Resolving it matters where r0 is still an alias, because the
    // register itself may not have been written.
    const IL::SOperand color = ConvertSourceOperand(ResolveSource({}, kAllComponents));
    il_.Emit(Move, WriteColor(0, kAllComponents).Saturate(), color);
}

} // namespace D3d
