/*
 * Turns the packing and pointer instructions of a compute shader into LIR and leaves the rest to
 * the channel-serial translator. FindHandler picks a member function by opcode, and a null one
 * sends the instruction on to the base class. A handler stages plain sources through the
 * translator, computes row by row in results, and has the translator store those last; pointers
 * are written to their own registers instead. Errors gather in the status behind the builder,
 * which DecomposeInstruction answers once the handler has run.
 */
#include "dovr3d/compiler/decomposers/compute/compute_decomposer.h"

#include "dovr3d/shaders/compute_shader.h"

namespace Dovr3D {

namespace {

using CDecomposer = CComputeDecomposer;

// True for a store through a pointer too, since destination 0 then names the pointer that holds
// the address; DecomposeOwnInstruction has to rule stores out itself.
bool WritesPointer(const CShaderInstruction& instruction) {
    return instruction.GetDestinationOperand(0).GetType() == ERegisterType::Pointer;
}

} // namespace

// The cast is not checked, so the setup has to come with a CVorn5_75ComputeShaderSymbolTable. The
// bindings are kept as a reference and must outlive the decomposer.
CDecomposer::CComputeDecomposer(
    const SDecomposerSetup& setup, CComputeShader& shader, const SBindingTable& bindings)
    : CSerialStageDecomposer(setup, shader), info_(shader.GetInfo()),
      symbols_(static_cast<CVorn5_75ComputeShaderSymbolTable&>(setup.symbols)),
      bindings_(bindings) {}

void CDecomposer::SetUpInputs(Builder b, uint32_t row) const {
    constexpr uint32_t kAxes = 3;
    const CShaderInputDecl& inputs = GetShaderData().inputs;
    for (const uint32_t reg : inputs.GetDeclaredIndices()) {
        const SShaderInputDeclType& input = inputs.GetRecord(reg);
        ForEachComponent(input.componentMask, [&](uint32_t c) {
            // The component is the axis, x, y or z; a declared w (c = 3) is refused.
            if (b.Report(c < kAxes ? kSuccess : kInvalidRequest))
                SetUpInput(b, row, input.usages[c], c, Value(symbols_.inputs, reg, c, row));
        });
    }
}

// ---- Instructions

CDecomposer::CHandler CDecomposer::FindHandler(Instruction instruction) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = instruction.GetOpcode();
    switch (opcode) {
    case PackBytes:
    case PackShorts:
        return &CDecomposer::DecomposePack;
    case UnpackBytes:
    case UnpackShorts:
        return &CDecomposer::DecomposeUnpack;
    case MakePointer:
        return &CDecomposer::DecomposeMakePointer;
    case PointerDifference:
        return &CDecomposer::DecomposePointerDifference;
    case PointerAdd:
        return &CDecomposer::DecomposePointerAdd;
    case PointerCompare:
        return &CDecomposer::DecomposePointerCompare;
    case Move:
        // Moves and selects are taken over only when they write a pointer; for other registers the
        // null handler leaves them to the translator.
        return WritesPointer(instruction) ? &CDecomposer::DecomposePointerMove : nullptr;
    case ConditionalSelect:
        return WritesPointer(instruction) ? &CDecomposer::DecomposePointerSelect : nullptr;
    default:
        break;
    }
    // These tests count on the enumerators of each group lying side by side in EShaderOpcode.
    if (IsBetween(opcode, PointerStoreByte, PointerStore))
        return &CDecomposer::DecomposePointerStore;
    if (IsBetween(opcode, PointerLoadByte, PointerLoad))
        return &CDecomposer::DecomposePointerLoad;
    if (IsBetween(opcode, PointerFetchAdd, PointerFetchExclusiveOr))
        return &CDecomposer::DecomposePointerAtomic;
    return nullptr;
}

uint32_t CDecomposer::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    uint32_t result = kSuccess;
    return DecomposeOwnInstruction(MakeBuilder(list, result), instruction)
               ? result
               : CStageDecomposer::DecomposeInstruction(instruction, list);
}

bool CDecomposer::DecomposeOwnInstruction(Builder b, Instruction instruction) {
    const CHandler decompose = FindHandler(instruction);
    if (!decompose)
        return false;
    // Of the instructions that this class decomposes, only those that give a pointer a new value
    // can be predicated.
    const bool isStore = decompose == &CDecomposer::DecomposePointerStore;
    const bool isValid =
        !instruction.GetOpcodeToken().IsPredicated() || (WritesPointer(instruction) && !isStore);
    if (b.Report(isValid ? kSuccess : kInvalidRequest))
        (this->*decompose)(b, instruction);
    // True even after a refusal: the error is in the builder's status, and the translator must not
    // decompose the instruction as well.
    return true;
}

void CDecomposer::DecomposePack(Builder builder, Instruction instruction) {
    const bool isOfBytes = instruction.GetOpcode() == EShaderOpcode::PackBytes;
    const uint32_t count = isOfBytes ? 4 : 2;
    ForEachComponent(instruction.GetDestinationOperand(0).GetWriteMask(), [&](uint32_t c) {
        for (uint32_t source = 0; source < count; ++source)
            Stage(builder, instruction, source, c);
        ForEachRow(builder, [&](Builder b, uint32_t row) {
            // Four operands are named in either case, but the span passes on only the first count,
            // so for shorts the two that were not staged are not read.
            const SLirOperand parts[] = {
                Staged(0, c, row), Staged(1, c, row), Staged(2, c, row), Staged(3, c, row)};
            b.Move(isOfBytes ? ECommonOpcode::BYTEPACK : ECommonOpcode::SHORTPACK,
                {Result(0, c, row)}, std::span(parts, count));
        });
    });
    // Stored only after all components are packed, as the destination may also be a source that a
    // later component still reads.
    StoreComponents(builder, instruction);
}

void CDecomposer::DecomposeUnpack(Builder builder, Instruction instruction) {
    using enum ECommonOpcode;
    static constexpr ECommonOpcode kBytes[] = {BYTEUNPACK0, BYTEUNPACK1, BYTEUNPACK2, BYTEUNPACK3};
    static constexpr ECommonOpcode kShorts[] = {SHORTUNPACK0, SHORTUNPACK1};
    std::span<const ECommonOpcode> parts = kShorts;
    if (instruction.GetOpcode() == EShaderOpcode::UnpackBytes)
        parts = kBytes;
    for (uint32_t part = 0; part < parts.size(); ++part) {
        ForEachComponent(instruction.GetDestinationOperand(part).GetWriteMask(), [&](uint32_t c) {
            Stage(builder, instruction, 0, c);
            ForEachRow(builder, [&](Builder b, uint32_t row) {
                // The AND below keeps the low 32 / parts bits: with four parts the shift is 32 - 8
                // = 24 and the mask 0xFF, with two it is 16 and 0xFFFF.
                b.Move(parts[part], {Result(part, c, row)}, {Staged(0, c, row)});
                // Unpacking leaves the bits above the part as they were.
                b.Alu(EAluOpcode::AND, Result(part, c, row), Result(part, c, row),
                    Int(UINT32_MAX >> (32 - 32 / parts.size())));
            });
        });
    }
    // The results are stored last, as a destination may be the source.
    for (uint32_t part = 0; part < parts.size(); ++part)
        StoreComponents(builder, instruction, part);
}

// ---- Operands

void CDecomposer::Stage(
    Builder b, Instruction instruction, uint32_t source, uint32_t component) const {
    b.Report(translator_->LoadSourceOperand(instruction, source, component, b.GetList()));
}

void CDecomposer::StoreComponents(Builder b, Instruction instruction, uint32_t destination) const {
    const SDestinationToken token = instruction.GetDestinationOperand(destination);
    ForEachComponent(token.GetWriteMask(), [&](uint32_t c) {
        b.Report(translator_->StoreDestination(instruction, destination, c, c, b.GetList()));
    });
}

void CDecomposer::StoreScalar(Builder b, Instruction instruction) const {
    // The third argument names the component of the result, the fourth that of the destination, so
    // result component 0 goes to each written one.
    ForEachComponent(instruction.GetDestinationOperand(0).GetWriteMask(), [&](uint32_t c) {
        b.Report(translator_->StoreDestination(instruction, 0, 0, c, b.GetList()));
    });
}

} // namespace Dovr3D
