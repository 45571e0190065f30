#include "dovr3d/compiler/lir/common/function_instruction.h"

#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

// Every call leaves a record of two doublewords: where to go on, and which channels called.
constexpr uint32_t kReturnRecordSize = 8;
constexpr SEURegion kReturnRecord = {2, 2, 1};

// Calls and returns reach the software stack through this word of the address register. Its pointer
// is a word, too, which one channel moves for all.
constexpr uint32_t kStackAddress = 7;
constexpr SNativeOperand kStackAddressRegister =
    ArchitectureRegister(EURegister::kAddress, EUType::UW).Skip(kStackAddress);

void MoveStackPointer(CNativeEmitter& emitter, const SNativeOperand& pointer, int32_t bytes) {
    const SNativeOperand word = pointer.As(EUType::W);
    emitter.Emit(EUOpcode::Add, kOnce, word, word, Immediate(uint32_t(bytes), EUType::W));
}

} // namespace

uint32_t CVorn6CommonFunctionInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, ECommonOpcode opcode, uint32_t simdWidth,
    uint32_t registerCount, uint32_t functionId, CVorn6CommonFunctionInstruction*& out) {
    return CreateInstructionFor<CVorn6CommonFunctionInstruction, CVorn7CommonFunctionInstruction>(
        descriptor, out, pool, opcode, simdWidth, registerCount, functionId);
}

uint32_t CVorn6CommonFunctionInstruction::SetUpOperands() {
    uint32_t sourceCount;
    switch (GetCommonOpcode()) {
    case SETIPSTACK:
        sourceCount = 1;
        break;
    case CALL:
    case RET:
        // At width 4 the compiler's registers are half as large as the hardware's.
        sourceCount = GetSimdWidth() == 4 ? 18 : 9;
        break;
    case FUNC:
        return kSuccess;
    default:
        return kInvalidRequest;
    }
    const uint32_t result =
        AllocateOperandTables({.sources = sourceCount, .immediates = sourceCount});
    if (!Succeeded(result))
        return result;
    for (uint32_t source = 0; source < sourceCount; ++source)
        SetSourceRegisterCount(source, 1);
    return AllocateRegisterArrays();
}

uint32_t CVorn6CommonFunctionInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    switch (GetCommonOpcode()) {
    case SETIPSTACK:
        return EmitStackStart(context);
    case CALL:
        return EmitCall(context);
    case RET:
        return EmitReturn(context);
    default:
        return kSuccess;
    }
}

uint32_t CVorn6CommonFunctionInstruction::EmitStackStart(
    CVorn4CodeGeneratorContext& context) const {
    CNativeEmitter emitter(context, *this);
    emitter.Move(kOnce, emitter.GetSource(0).As(EUType::UW),
        Immediate(emitter.GetByteAddress(GetImmediate(0)) + kReturnRecordSize));
    return emitter.GetResult();
}

uint32_t CVorn6CommonFunctionInstruction::EmitCall(CVorn4CodeGeneratorContext& context) const {
    const uint32_t place = GetImmediate(1);
    const bool hasStack = place == kSoftwareStack;
    CNativeEmitter emitter(context, *this);
    if (hasStack) {
        const SNativeOperand pointer = emitter.GetSource(0).As(EUType::UW);
        emitter.Move(kOnce, kStackAddressRegister, pointer);
        MoveStackPointer(emitter, pointer, kReturnRecordSize);
        if (emitter.HasFailed())
            return emitter.GetResult();
    }

    CVorn6EUInstructionEncoder_Align1& encoder = context.GetAlign1Encoder();
    encoder.Begin(EUOpcode::Call, 2);
    if (hasStack)
        encoder.SetDestinationIndirect(EURegisterFile::General, kStackAddress, 0, EUType::D);
    else
        encoder.SetDestination(EURegisterFile::General,
            context.GetRegisterNumber(SourceRegisters(0)[0]), place, EUType::D);
    encoder.SetSource(0, EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
    encoder.SetJumpTarget(GetImmediate(0));
    return context.AddInstruction(encoder.GetNativeInstruction());
}

uint32_t CVorn6CommonFunctionInstruction::EmitReturn(CVorn4CodeGeneratorContext& context) const {
    const uint32_t place = GetImmediate(0);
    const bool hasStack = place == kSoftwareStack;
    CNativeEmitter emitter(context, *this);
    const SNativeOperand pointer = emitter.GetSource(0).As(EUType::UW);
    if (hasStack) {
        MoveStackPointer(emitter, pointer, -int32_t{kReturnRecordSize});
        emitter.Move(kOnce, kStackAddressRegister, pointer);
        if (emitter.HasFailed())
            return emitter.GetResult();
    }

    CVorn6EUInstructionEncoder_Align1& encoder = context.GetAlign1Encoder();
    encoder.Begin(EUOpcode::Ret, 2);
    encoder.SetDestination(EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
    if (hasStack)
        encoder.SetSourceIndirect(0, EURegisterFile::General, kStackAddress, 0, EUType::D);
    else
        encoder.SetSource(0, EURegisterFile::General,
            context.GetRegisterNumber(SourceRegisters(0)[0]), place, EUType::D);
    encoder.SetSourceRegion(0, kReturnRecord);
    emitter.Follow(context.AddInstruction(encoder.GetNativeInstruction()));
    // Behind a return instruction the thread goes on only while some of the callers have not
    // returned yet. Their record is still needed, so the pointer goes back behind it.
    if (hasStack)
        MoveStackPointer(emitter, pointer, kReturnRecordSize);
    return emitter.GetResult();
}

// ---- Functions behind an interface

uint32_t CVorn7CommonFunctionInstruction::SetUpOperands() {
    uint32_t result;
    switch (GetCommonOpcode()) {
    case VFUNC_CALL:
    case VFUNC_CALL_2:
        result = AllocateOperandTables({.sources = 1, .immediates = 2});
        if (Succeeded(result))
            SetSourceRegisterCount(0, GetRegisterCount());
        break;
    case VFUNC_RET:
        result = AllocateOperandTables({.destinations = 1, .immediates = 1});
        if (Succeeded(result))
            SetDestinationRegisterCount(0, 1);
        break;
    case VFUNC_BODY:
        return kSuccess;
    default:
        return CVorn6CommonFunctionInstruction::SetUpOperands();
    }
    return Succeeded(result) ? AllocateRegisterArrays() : result;
}

bool CVorn7CommonFunctionInstruction::IsFixedRegisterWrittenSlot(uint32_t destination) const {
    return Is(VFUNC_RET) && destination == 0 && GetDestinationCount();
}

uint32_t CVorn7CommonFunctionInstruction::SetCallTarget(const SCallTargets& targets) {
    if (!IsVirtualCall() || !targets.functions)
        return kInvalidRequest;
    callTargets_ = targets;
    return kSuccess;
}

uint32_t CVorn7CommonFunctionInstruction::GetCallTarget(SCallTargets& targets) const {
    targets = callTargets_;
    return IsVirtualCall() ? kSuccess : kInvalidRequest;
}

uint32_t CVorn7CommonFunctionInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap&) {
    // The most bytes that one low-level instruction may become, and the greatest distance that a
    // branch itself can hold.
    constexpr uint64_t kLargestInstructionSize = 48;
    constexpr uint64_t kLargestDistance = 65535;

    replacement = nullptr;
    if (!Is(VFUNC_RET) || !GetDestinationCount() ||
        returnSpan_ * kLargestInstructionSize >= kLargestDistance)
        return kSuccess;
    return ChangeOperands(table, [&] { return RemoveWrittenSlot(0); });
}

uint32_t CVorn7CommonFunctionInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    switch (GetCommonOpcode()) {
    case VFUNC_CALL:
    case VFUNC_CALL_2:
        return EmitVirtualCall(context);
    case VFUNC_RET:
        return EmitVirtualReturn(context);
    case VFUNC_BODY:
        return context.RecordFunctionBody(GetFunctionId());
    default:
        return CVorn6CommonFunctionInstruction::EmitCode(context);
    }
}

CVorn6EUInstructionEncoder_Align1& CVorn7CommonFunctionInstruction::BeginBranch(
    CVorn4CodeGeneratorContext& context, EUOpcode opcode) const {
    CVorn6EUInstructionEncoder_Align1& encoder = context.GetAlign1Encoder();
    encoder.Begin(opcode, 1);
    encoder.SetCompressionControl(GetQuarter());
    encoder.SetMaskControl(IsNoMask());
    encoder.SetDestination(
        EURegisterFile::Architecture, EURegister::kInstructionPointer, 0, EUType::UD);
    return encoder;
}

uint32_t CVorn7CommonFunctionInstruction::EmitVirtualCall(
    CVorn4CodeGeneratorContext& context) const {
    if (const uint32_t result = context.RecordCallSite(GetImmediate(0), GetImmediate(1));
        !Succeeded(result))
        return result;
    const SNativeOperand distance = CNativeEmitter(context, *this).GetSource(0);
    CVorn6EUInstructionEncoder_Align1& encoder = BeginBranch(context, EUOpcode::Brd);
    encoder.SetSource(0, distance.file, distance.number, distance.element, EUType::D);
    return context.AddInstruction(encoder.GetNativeInstruction());
}

// The distance lies either in the branch itself or in a register that a "mov" loads before. The
// register has one number for both targets on generation 7, two from 7.5 on.
uint32_t CVorn7CommonFunctionInstruction::EmitVirtualReturn(
    CVorn4CodeGeneratorContext& context) const {
    const uint32_t label = GetImmediate(0);
    if (!GetDestinationCount()) {
        CVorn6EUInstructionEncoder_Align1& encoder = BeginBranch(context, EUOpcode::Brc);
        for (uint32_t source = 0; source < 2; ++source) {
            encoder.SetSourceRegisterFile(source, EURegisterFile::Immediate);
            encoder.SetSourceType(source, EUType::D);
        }
        encoder.SetJumpTarget(label);
        encoder.SetUpdateTarget(label);
        return context.AddInstruction(encoder.GetNativeInstruction());
    }

    const bool isPair = context.GetPlatformDescriptor().renderCoreGeneration != kGeneration7;
    CNativeEmitter emitter(context, *this);
    const SNativeOperand distance = emitter.GetDestination(0);
    emitter.Move({.channels = isPair ? 2u : 1u, .mask = CNativeEmitter::EMask::All}, distance,
        Immediate(label));
    if (emitter.HasFailed())
        return emitter.GetResult();

    CVorn6EUInstructionEncoder_Align1& encoder = BeginBranch(context, EUOpcode::Brc);
    encoder.SetSource(0, distance.file, distance.number, distance.element, EUType::D);
    if (isPair)
        encoder.SetSourceRegion(0, kReturnRecord);
    return context.AddInstruction(encoder.GetNativeInstruction());
}

} // namespace Dovr3D
