// Which instructions a shader may have: its level decides over opcodes and register files, its
// declarations over registers. What an opcode allows for itself is the instruction's own check.

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

namespace {

// Judges an opcode by level alone, without looking at operands. The range test stands first so
// that GetOpcodeInfo is asked only about opcodes below kShaderOpcodeCount.
bool IsOpcodeAllowed(SOpcodeToken token, uint32_t level) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = token.GetOpcode();
    if (static_cast<uint32_t>(opcode) >= kShaderOpcodeCount ||
        GetOpcodeInfo(opcode).minimumLevel > level)
        return false;
    if (level > 0)
        return true;
    // At the lowest level, only these comparisons exist.
    if (HasComparisonFunction(opcode)) {
        const EComparison comparison = token.GetComparison();
        const bool isDiscard = opcode == DiscardCompare || opcode == DiscardVectorCompare;
        // Each comparison is tied to its opcode: Less passes only with the two discards,
        // GreaterEqual only with CompareSelect. CompareSelect with Less is therefore refused at
        // level 0, though level 1 takes it if the opcode's own minimum allows.
        if (!(isDiscard && comparison == EComparison::Less) &&
            !(opcode == CompareSelect && comparison == EComparison::GreaterEqual))
            return false;
    }
    // An opcode whose listed minimum is 0 can still fail here, because test selectors, flow
    // control and predication need level 1 or more.
    return !HasTestSelector(opcode) && !IsFlowControlOpcode(opcode) && !token.IsPredicated();
}

// The lowest level at which instructions may name a register of the file.
constexpr uint32_t GetMinimumLevel(ERegisterType file) {
    using enum ERegisterType;
    switch (file) {
    case ConstantBuffer:
    case Predicate:
        return 1;
    case Rasterizer:
    case WritableResource:
    case GroupMemory:
    case ThreadMemory:
    case ThreadId:
    case ThreadGroupId:
    case ThreadIdInGroup:
    case ThreadIndexInGroup:
    case Pointer:
        return 2;
    case ControlPointId:
    case ForkInstance:
    case JoinInstance:
    case SystemValue:
    case PixelPair:
        return 3;
    // Files without a case, such as Temporary, count as present from level 0. A value that names
    // no file gets 0 as well; the default case of IsRegisterAllowed refuses it.
    default:
        return 0;
    }
}

// Only destination operands are asked this. A file listed here must still pass IsRegisterAllowed,
// which looks at the level and the declarations.
constexpr bool IsWritable(ERegisterType file) {
    using enum ERegisterType;
    switch (file) {
    case Temporary:
    case Input:
    case Output:
    case Resource:
    case Predicate:
    case WritableResource:
    case GroupMemory:
    case Pointer:
    case PatchFactor:
        return true;
    default:
        return false;
    }
}

// A null list, where the shader has no such memory, counts as nothing declared.
bool IsMemoryDeclared(const CShaderResourceDecl* memory, uint32_t number) {
    return memory && memory->IsDeclared(number);
}

} // namespace

// What validation must know of an operand.
struct CShader::SRegisterUse {
    ERegisterType file;
    uint32_t number;
    uint32_t fixedIndex = 0; // may stand for a negative one: the sum with `number` wraps
    bool hasFixedIndex = false;
    bool isIndexed = false;       // by an index register
    bool isSecondIndexed = false; // the same in the second dimension

    // Unsigned wrap-around makes negative offsets work: number 5 with a fixed index of 0xFFFFFFFE
    // (-2) gives register 3. Without a fixed index the sum is `number` itself.
    uint32_t GetRegister() const { return number + fixedIndex; }
};

// Tests the level first, then asks the list that belongs to the file. Sources and destinations
// share this method, so it doesn't tell whether the file may be written; ValidateInstruction
// checks that separately.
bool CShader::IsRegisterAllowed(const SRegisterUse& use) const {
    const SShaderData& shared = GetSharedData();
    // An index register reaches only into the ranges that were declared for it.
    const auto isInterfaceRegisterAllowed = [&](const auto& list) {
        // With an index register the final register is unknown until the shader runs, so it is
        // enough that some indexable range was declared, from level 1 on. Otherwise the exact
        // register, offset included, must be declared.
        return use.isIndexed ? level_ > 0 && list.HasIndexable()
                             : list.IsDeclared(use.GetRegister());
    };
    if (level_ < GetMinimumLevel(use.file))
        return false;
    switch (use.file) {
    case ERegisterType::Temporary:
        // Either kind of index turns `number` into the number of an indexed array, which is looked
        // up in a list other than that of the plain temporaries.
        if (use.hasFixedIndex || use.isIndexed)
            return level_ > 0 && data_->indexedTemporaries.IsDeclared(use.number);
        return data_->temporaries.IsDeclared(use.number);
    case ERegisterType::Input:
        return isInterfaceRegisterAllowed(data_->inputs);
    case ERegisterType::Output:
        return isInterfaceRegisterAllowed(data_->outputs);
    case ERegisterType::Sampler:
        // The sampler that an index register picks isn't known here, so only a fixed number is
        // looked up. Resources follow the same rule.
        return use.isIndexed || shared.samplers.IsDeclared(use.number);
    case ERegisterType::Resource:
        return use.isIndexed || shared.resources.IsDeclared(use.number);
    case ERegisterType::ConstantBuffer:
        // It is the second dimension that picks the buffer. An index register in the first
        // dimension alone leaves the buffer's number fixed, and that buffer must be declared.
        return use.isSecondIndexed || shared.constantBuffers.IsDeclared(use.number);
    case ERegisterType::DirectConstant:
        return shared.directConstants.IsDeclared(use.number);
    case ERegisterType::PrimitiveId:
        return data_->readsPrimitiveId;
    case ERegisterType::Rasterizer:
        return data_->outputs.IsDeclared(0);
    case ERegisterType::PatchConstant:
    case ERegisterType::OutputControlPoint:
        // Patch registers are left to the stage's own checks, which get the register with its
        // fixed index already added.
        return ValidateStageSourceRegister(use.file, use.GetRegister(), use.isIndexed);
    case ERegisterType::PatchFactor:
        return ValidateStageRegister(use.file, use.GetRegister(), use.isIndexed);
    case ERegisterType::WritableResource:
        return shared.writableResources.IsDeclared(use.number);
    case ERegisterType::GroupMemory:
        return IsMemoryDeclared(GetGroupMemory(), use.number);
    case ERegisterType::ThreadMemory:
        return IsMemoryDeclared(GetThreadMemory(), use.number);
    case ERegisterType::Pointer:
        return IsPointerDeclared(use.number);
    case ERegisterType::GeometryInstance:
        return data_->hasInstanceId;
    case ERegisterType::DebugValue:
        return shared.allowsDebugValues;
    case ERegisterType::Predicate:
    case ERegisterType::Immediate:
    case ERegisterType::ControlPointId:
    case ERegisterType::ForkInstance:
    case ERegisterType::JoinInstance:
    case ERegisterType::SystemValue:
    case ERegisterType::ThreadId:
    case ERegisterType::ThreadGroupId:
    case ERegisterType::ThreadIdInGroup:
    case ERegisterType::ThreadIndexInGroup:
    case ERegisterType::PixelPair:
        // These files have no declaration to look up, so the level test above has already decided:
        // Immediate passes at level 0, Predicate from level 1, ThreadId from level 2.
        return true;
    default:
        return false;
    }
}

// Stops at the first thing that isn't allowed and changes nothing in the shader. A level above
// kHighestLevel refuses every instruction.
uint32_t CShader::ValidateInstruction(const CShaderInstruction& instruction) const {
    if (level_ > kHighestLevel || !IsOpcodeAllowed(instruction.GetOpcodeToken(), level_))
        return kInvalidRequest;
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        const SDestinationToken token = instruction.GetDestinationOperand(slot);
        SRegisterUse use{token.GetType(), token.number};
        use.isIndexed = token.HasRelativeIndex();
        use.hasFixedIndex = token.HasIndexOffset();
        // The offset is read only if the token says that there is one; otherwise `fixedIndex`
        // stays 0.
        if (use.hasFixedIndex)
            use.fixedIndex = instruction.GetDestinationIndexOffset(slot);
        if (!IsWritable(use.file) || !IsRegisterAllowed(use))
            return kInvalidRequest;
    }
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        const SSourceToken token = instruction.GetSourceOperand(slot);
        SRegisterUse use{token.GetType(), token.number};
        use.isIndexed = token.HasRelativeIndex();
        // Only sources are asked for a second index; for destinations the flag keeps its default
        // of false.
        use.isSecondIndexed = token.HasSecondRelativeIndex();
        use.hasFixedIndex = token.HasIndexOffset();
        if (use.hasFixedIndex)
            use.fixedIndex = instruction.GetSourceIndexOffset(slot);
        if (!IsRegisterAllowed(use))
            return kInvalidRequest;
    }
    return kSuccess;
}

// Goes through the whole shader again and returns the first failure. The declarations as a whole
// are checked last, and only if every instruction passed; a shader without instructions goes
// straight to that check.
uint32_t CShader::Revalidate() {
    if (data_->exceedsRegisterFiles)
        return kInvalidRequest;
    uint32_t result = data_->instructions->BuildIndex();
    CShaderInstruction instruction;
    for (uint32_t number = 0; Succeeded(result) && number < GetInstructionCount(); ++number) {
        result = GetInstruction(number, instruction);
        if (!Succeeded(result))
            break;
        // Analysis comes before validation, so an instruction that is then refused has already
        // left its marks in the shader's record. Those marks are only ever added to, so a second
        // run doesn't start from a clean record.
        AnalyzeInstruction(instruction);
        result = ValidateInstruction(instruction);
    }
    return Succeeded(result) ? ValidateDeclarations() : result;
}

} // namespace Dovr3D
