/*
 * Builds the programs of hull shader phases and reshapes those of fork and join phases. Each
 * appended instruction updates a small summary of the program: its length, its calls and where it
 * returns. That summary decides whether a phase can be unrolled into a single instance or merged
 * with another, and how many instructions are then copied. Both operations append through the same
 * path, so the summary of the resulting program is right as well. Callers must ask CanBeUnrolled
 * or IsMergeable first, since Unroll and MergeWith don't check.
 */
#include "dovr3d/shaders/hull_phase_shaders.h"

#include <algorithm>
#include <utility>

#include "dovr3d/shaders/hull_shader.h"

namespace Dovr3D {

using enum EShaderOpcode;

namespace {

// Turns each read of the instance's number into a constant. The number fills all four components,
// so it doesn't matter which of them the instruction reads. A negated read of instance 3 becomes
// 0xFFFFFFFD, which is -3 in two's complement.
void ReplaceInstance(CShaderInstruction& instruction, uint32_t instance) {
    constexpr uint32_t kComponents = 4;
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        // Taken before the operand is overwritten, because the negation is still needed for the
        // constants.
        const SSourceToken source = instruction.GetSourceOperand(slot);
        if (!IsPhaseInstance(source))
            continue;
        instruction.SetSourceOperand(slot, {ERegisterType::Immediate, kComponents});
        for (uint32_t component = 0; component < kComponents; ++component)
            instruction.SetSourceImmediate(
                slot, component, source.IsNegated() ? -instance : instance);
    }
}

} // namespace

// ---- All phases

uint32_t CHullMiniShader::Initialize() {
    return InitializeCommon(
        new SShaderData({.inputs = kPatchRegisterCount, .outputs = kPatchRegisterCount}));
}

SShaderData& CHullMiniShader::FindSharedData() const {
    return hull_;
}

// The summary changes only when the instruction was really appended, so length matches the list.
uint32_t CHullMiniShader::AppendInstruction(CShaderInstruction& instruction) {
    const uint32_t result = CShader::AppendInstruction(instruction);
    if (!Succeeded(result))
        return result;
    const EShaderOpcode opcode = instruction.GetOpcode();
    ++program_.length;
    program_.callsSubroutines |= opcode == Call || opcode == CallIf || opcode == InterfaceCall;
    // Must come before endsWithReturn is updated: it asks whether the previous instruction was a
    // return. After Return and then Move, the Return is no longer last, so returnsEarly becomes
    // true. A conditional return counts at once.
    program_.returnsEarly |= program_.endsWithReturn || opcode == ReturnIf;
    program_.endsWithReturn = opcode == Return;
    return result;
}

uint32_t CHullMiniShader::AppendOpcode(EShaderOpcode opcode) {
    CShaderInstruction instruction(opcode);
    return AppendInstruction(instruction);
}

// ---- The control-point phase

uint32_t CControlPointShader::Initialize() {
    // The factor declarations lie in info_ and not in the shader's data, so they are initialized
    // here and finalized below on their own.
    const uint32_t result = CHullMiniShader::Initialize();
    return Succeeded(result) ? info_.tessellationFactorOutputs.Initialize() : result;
}

uint32_t CControlPointShader::Finalize() {
    const uint32_t result = info_.tessellationFactorOutputs.Finalize();
    return Succeeded(result) ? CShader::Finalize() : result;
}

// Answers false for every register file but the patch factors.
bool CControlPointShader::ValidateStageRegister(
    ERegisterType file, uint32_t reg, bool isIndexed) const {
    return file == ERegisterType::PatchFactor &&
           IsReadable(info_.tessellationFactorOutputs, reg, isIndexed);
}

// ---- Fork and join phases

uint32_t CPatchConstantShader::Initialize() {
    uint32_t result = CHullMiniShader::Initialize();
    if (Succeeded(result))
        result = info_.controlPointReads.Initialize();
    return Succeeded(result) ? info_.patchConstantReads.Initialize() : result;
}

// Any file other than the patch constants is looked up among the control-point reads.
bool CPatchConstantShader::ValidateStageSourceRegister(
    ERegisterType file, uint32_t reg, bool isIndexed) const {
    return IsReadable(
        file == ERegisterType::PatchConstant ? info_.patchConstantReads : info_.controlPointReads,
        reg, isIndexed);
}

// Whether one program can do the work of all instances, one after the other. It can't when the
// phase may return early, as that would end the later instances too; nor when a subroutine reads
// the instance's number, as there is one subroutine for them all.
bool CPatchConstantShader::CanBeUnrolled() const {
    // Unroll repeats the body once per instance, so this limit also bounds the length of the
    // result.
    constexpr uint32_t kMostInstances = 4 * kPatchRegisterCount;
    return info_.instanceCount <= kMostInstances && !program_.returnsEarly &&
           !(program_.callsSubroutines && hull_.subroutinesReadInstance);
}

// Repeats the body for each instance with its number filled in, then adds a single return. A body
// of 10 instructions that ends with a return becomes, for 3 instances, 3 * 9 + 1 = 28
// instructions. After a failure the phase is left with the part appended so far.
uint32_t CPatchConstantShader::Unroll() {
    CShaderInstructionList* body = nullptr;
    uint32_t result = CShaderInstructionList::Create(body);
    if (!Succeeded(result))
        return result;
    // Now the phase has the empty list to append to, and body has the old instructions to read
    // from.
    std::swap(body, GetData().instructions);
    // Leaves out the final return, which would end the program after the first instance. It has to
    // be read before program_ is reset.
    const uint32_t length = program_.length - program_.endsWithReturn;
    const uint32_t instances = std::exchange(info_.instanceCount, 1);
    info_.wantsUnrolling = false;
    // Without the reset, the old endsWithReturn would make the first appended instruction look
    // like code after a return.
    program_ = {};
    for (uint32_t instance = 0; Succeeded(result) && instance < instances; ++instance) {
        result = AppendInstructions(*body, length,
            [&](CShaderInstruction& instruction) { ReplaceInstance(instruction, instance); });
    }
    SafeRelease(body);
    return Succeeded(result) ? AppendOpcode(Return) : result;
}

// The final return is required because Absorb drops the last instruction unseen. An early return
// is ruled out because it would skip the phase that is merged in behind. A phase that was unrolled
// without failure passes.
bool CPatchConstantShader::IsMergeable() const {
    return info_.instanceCount == 1 && program_.endsWithReturn && !program_.returnsEarly;
}

// Leaves both sources as they are and builds a third phase, this one's instructions first. On
// failure the unfinished phase is released.
uint32_t CPatchConstantShader::MergeWith(
    const CPatchConstantShader& other, CPatchConstantShader*& out) const {
    uint32_t result = CreateObject(out, hull_, GetKind());
    for (const CPatchConstantShader* source : {this, &other}) {
        if (Succeeded(result))
            result = out->Absorb(*source);
    }
    if (Succeeded(result))
        result = out->AppendOpcode(Return);
    if (!Succeeded(result))
        SafeRelease(out);
    return result;
}

uint32_t CPatchConstantShader::Absorb(const CPatchConstantShader& source) {
    SShaderData& data = GetData();
    const SShaderData& from = source.GetData();
    MergeDeclarations(data.inputs, from.inputs);
    MergeDeclarations(data.outputs, from.outputs);
    MergeDeclarations(info_.controlPointReads, source.info_.controlPointReads);
    MergeDeclarations(info_.patchConstantReads, source.info_.patchConstantReads);
    data.readsPrimitiveId |= from.readsPrimitiveId;
    data.exceedsRegisterFiles |= from.exceedsRegisterFiles;
    // The bounds mean something only if at least one temporary was declared.
    if (from.temporaries.GetCount()) {
        DeclareTemporary(from.temporaries.GetLowestIndex());
        DeclareTemporary(from.temporaries.GetHighestIndex());
    }
    for (uint32_t array = 0; array <= from.indexedTemporaries.GetHighestIndex(); ++array) {
        if (from.indexedTemporaries.IsDeclared(array)) {
            // Both programs keep their array numbers and so share the array. With sizes 8 and 20
            // it gets 20, enough for either.
            DeclareIndexedTemporaryArray(
                array, std::max(from.indexedTemporaries.GetRecord(array).size,
                           data.indexedTemporaries.GetRecord(array).size));
        }
    }
    // Needs a program that ends with a return: the last instruction is cut off, and a length of 0
    // would wrap around to the largest count.
    return AppendInstructions(*from.instructions, source.program_.length - 1);
}

} // namespace Dovr3D
