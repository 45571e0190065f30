/*
 * Reads a shader's tokens one instruction at a time and writes each into the IL builder, through
 * calls that a derived class answers for its stage. The loop, the operand mapping and the
 * predicate handling all work on the one current instruction in `instruction_`. Errors are kept in
 * the builder: a refused operand marks it as failed, and the loop stops at its next test. After
 * the last token the order is fixed: main program epilogue, registers, constants, finish.
 */
#include "d3d9/shaders/translation/shader_translator.h"

namespace D3d {

using Dovr3D::ERegisterType;

CShaderTranslator::CShaderTranslator(
    const STranslationInput& input, Dovr3D::CShader& shader, uint32_t firstFree)
    : usage_(input.usage), settings_(input.settings), constants_(input.constants),
      reader_(input.tokens), version_(reader_.GetVersion()), il_(shader), shader_(shader),
      nextTemporary_(firstFree) {}

uint32_t CShaderTranslator::TranslateProgram() {
    constants_.ResetUsage();
    while (!HasFailed() && reader_.Read(instruction_)) {
        const EOpcode opcode = instruction_.opcode;
        // Only a label may follow the end of a function, and nothing else comes before one.
        if (std::exchange(hasReturned_, false) != (opcode == D3DSIO_LABEL))
            Refuse();
        else if (opcode != D3DSIO_DEF && opcode != D3DSIO_DEFI && opcode != D3DSIO_DEFB)
            ConvertInstruction();
    }
    if (reader_.IsMalformed() || !IsFlowComplete())
        Refuse();
    // Does nothing if the main program was already left during the walk. It has to precede the
    // declarations, because an epilogue may still read constants and write outputs.
    LeaveMainProgram();
    DeclareRegisters();
    constants_.DeclareConstants(shader_);
    return il_.Finish();
}

void CShaderTranslator::LeaveMainProgram() {
    if (!std::exchange(isInMainProgram_, false))
        return;
    // Append takes predicate and precision from `instruction_`, so the last instruction must not
    // leave them to the epilogue.
    instruction_ = {};
    EndMainProgram();
}

// Temporary 0 is only a valid placeholder that lets the caller finish building its instruction;
// the failure recorded here is what counts.
IL::SOperand CShaderTranslator::Refuse() {
    il_.Fail(Dovr3D::kInvalidRequest);
    return IL::Temporary(0);
}

// The Null type marks a register not yet allocated. The reference is filled on first use, so later
// calls with the same member get the same register.
IL::SOperand CShaderTranslator::GetOrAllocate(IL::SOperand& temporary) {
    if (temporary.type == ERegisterType::Null)
        temporary = AllocateTemporary();
    return temporary;
}

IL::SOperand CShaderTranslator::GetScratch() {
    return GetOrAllocate(scratch_);
}

// Gives the index of a relative operand: either x of the loop register or the chosen component of
// the address register, which pixel shaders are refused.
IL::SOperand CShaderTranslator::MapAddress(const SParameter& parameter) {
    if (parameter.addressFile == D3DSPR_LOOP)
        return GetOrAllocate(loopRegister_)["x"];
    if (parameter.addressFile != D3DSPR_ADDR || IsPixelShader(version_))
        return Refuse();
    return MapSourceRegister({.file = D3DSPR_ADDR}).Select(parameter.addressSwizzle);
}

// All three constant files lie in one array, and `base` is where the file starts: integer constant
// 3 is read at the integer base plus 3. Only float constants, whose base is 0, may be relative, so
// the indexed read needs no base. There the range check covers just the fixed part of the index.
IL::SOperand CShaderTranslator::MapConstant(
    uint32_t base, uint32_t count, const SParameter& source) {
    if (source.number >= count || (source.isRelative && source.file != D3DSPR_CONST))
        return Refuse();
    if (source.isRelative)
        return constants_.ReadIndexed(source.number, MapAddress(source)).Select(source.swizzle);
    return constants_.Read(base + source.number, source.swizzle);
}

IL::SOperand CShaderTranslator::ConvertSourceOperand(const SParameter& source) {
    const CConstantArray& layout = constants_.GetOwnConstants();
    IL::SOperand operand;
    switch (source.file) {
    case D3DSPR_CONST:
        operand = MapConstant(0, layout.GetFloatCount(), source);
        break;
    case D3DSPR_CONSTINT:
        operand = MapConstant(layout.GetIntegerBase(), kIntegerCount, source);
        break;
    case D3DSPR_CONSTBOOL:
        operand = MapConstant(layout.GetBooleanBase(), kBooleanCount, source);
        break;
    case D3DSPR_TEMP:
        operand = IL::Temporary(source.number).Select(source.swizzle);
        break;
    case D3DSPR_LOOP:
        operand = GetOrAllocate(loopRegister_)["x"];
        break;
    case D3DSPR_PREDICATE:
        operand = IL::Predicate().Select(source.swizzle);
        break;
    default:
        operand = MapSourceRegister(source).Select(source.swizzle);
        // Relative access needs an input or an operand that the stage has already given an offset.
        if (source.isRelative && operand.type != ERegisterType::Input && !operand.hasOffset)
            return Refuse();
        if (source.isRelative)
            operand = operand.IndexedBy(MapAddress(source));
    }
    // The absolute value is applied before the sign, so ABSNEG turns both 2 and -2 into -2. NOT,
    // the modifier of predicates, is expressed as negation too.
    const ESourceModifier modifier = source.modifier;
    if (modifier == D3DSPSM_ABS || modifier == D3DSPSM_ABSNEG)
        operand = operand.Absolute();
    const bool isNegated =
        modifier == D3DSPSM_NEG || modifier == D3DSPSM_ABSNEG || modifier == D3DSPSM_NOT;
    return isNegated ? -operand : operand;
}

IL::SOperand CShaderTranslator::ConvertDestinationOperand(const SParameter& destination) {
    IL::SOperand operand;
    if (destination.file == D3DSPR_TEMP)
        operand = IL::Temporary(destination.number);
    else if (destination.file == D3DSPR_PREDICATE && instruction_.opcode == D3DSIO_SETP)
        operand = IL::Predicate();
    else
        operand = MapDestinationRegister(destination);
    // The stage may narrow the mask or ask for saturation, and the instruction can only add to
    // these limits. A write to y of a register that offers x alone leaves an empty mask and is
    // refused.
    operand.writeMask &= destination.mask;
    operand.isSaturated |= (destination.resultModifier & D3DSPDM_SATURATE) != 0;
    if (operand.writeMask == 0 || (destination.isRelative && operand.type != ERegisterType::Output))
        return Refuse();
    return destination.isRelative ? operand.IndexedBy(MapAddress(destination)) : operand;
}

void CShaderTranslator::Append(Dovr3D::SOpcodeToken token, std::span<const IL::SOperand> operands) {
    if (IsPixelShader(version_) &&
        (instruction_.destination.resultModifier & D3DSPDM_PARTIALPRECISION))
        token.SetPartialPrecision(true);
    // The predicate is put on the prepared record, so this must happen before the record is
    // appended.
    Dovr3D::CShaderInstruction& record = il_.Prepare(token, operands);
    if (instruction_.isPredicated)
        IL::SetPredicate(record, ConvertSourceOperand(instruction_.predicate));
    il_.Append(record);
}

} // namespace D3d
