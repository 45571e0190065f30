/*
 * Sets up the operands of the hull shader's helper instructions and writes their native code.
 * GetOperation describes the opcodes that take a single native instruction, and the base class
 * does the whole work for those. The flag move and the two header opcodes get operand tables of
 * their own in SetUpOperands. These three, the upper-half add and the payload clear are also
 * written out here, through a CVectorEmitter. Both decisions compare opcode numbers, so they hold
 * only while EHullOpcode keeps its order.
 */
#include "dovr3d/compiler/lir/hull/hull_alu.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

using enum EHullOpcode;

namespace {

// Serves both as the execution size of a write to half a register and as the distance from the
// first object's half to the second's.
constexpr uint32_t kComponents = CVectorEmitter::kComponents;

// Describes the opcodes that take one native instruction. The others have sequences of their own.
constexpr SBookkeepingOperation GetOperation(EHullOpcode opcode) {
    switch (opcode) {
    case MOV_I:
        return {.hasSource = false};
    case OR_I:
        return {EUOpcode::Or};
    case AND_I:
        return {EUOpcode::And};
    case SHR_I:
        return {EUOpcode::Shr};
    // The comparison has no result register; its answer goes to the flag alone.
    case FCMPN_I:
        return {.native = EUOpcode::Cmpn,
            .type = EUType::F,
            .condition = EUCondition::GreaterEqual,
            .hasResult = false};
    case UADD_I_P:
        return {.native = EUOpcode::Add, .isPredicated = true};
    case UADD_I_O:
        return {.native = EUOpcode::Add, .condition = EUCondition::Overflow};
    default:
        return {.hasImmediate = false};
    }
}

} // namespace

CVorn7HSALUInstruction::CVorn7HSALUInstruction(
    CMultiPoolAllocator& pool, EHullOpcode opcode, uint32_t simdWidth, uint32_t registerCount)
    : CBookkeepingInstruction(pool, EInstructionKind::HullAlu, static_cast<uint32_t>(opcode),
          simdWidth, registerCount, GetOperation(opcode)) {}

uint32_t CVorn7HSALUInstruction::SetUpOperands() {
    const bool isFlagMove = Is(FLAGTOREG);
    // CreatesHeader accepts every number from CREATE_CP_URB_HEADER upwards, so without this check
    // an opcode past the last one would be set up as a header.
    if (GetHullOpcode() > CREATE_CP_URB_HEADER_I)
        return kInvalidRequest;
    if (!isFlagMove && !CreatesHeader())
        return CBookkeepingInstruction::SetUpOperands();
    // The flag move reads only its fixed source. A header reads handles and offsets, and the
    // channel mask is a third source unless the opcode has it as an immediate.
    const uint32_t sources = isFlagMove ? 0 : Is(CREATE_CP_URB_HEADER) ? 3 : 2;
    const uint32_t result = AllocateOperandTables(
        {.fixedSources = isFlagMove, .sources = sources, .destinations = 1, .immediates = 1});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, GetRegisterCount());
    SetDestinationRegisterCount(0, GetRegisterCount());
    return AllocateRegisterArrays();
}

uint32_t CVorn7HSALUInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    // The SIMD width is part of the key, so that instructions which differ in nothing else are not
    // taken for the same value.
    return FillVectorKey<SVorn7HSALUValueNumberingHashKey>(header, *this, {GetSimdWidth()});
}

// Writes elements 0, 1 and 3 of the header's first half and elements 0 and 1 of its second. The
// other elements are not touched here.
void CVorn7HSALUInstruction::CreateHeader(CVectorEmitter& emitter) const {
    constexpr uint32_t kHandles = 0b0011; // mask of the elements with the handles of both objects
    constexpr uint32_t kFirstOffset = 0b1000;
    constexpr uint32_t kSecondOffset = 0b0001; // in the header's second half, like kChannels
    constexpr uint32_t kChannels = 0b0010;

    const SNativeOperand first = emitter.GetDestination(0);
    const SNativeOperand second = first.Skip(kComponents);
    const SNativeOperand handles = emitter.GetVector(0, EUType::UD);
    // A written element takes the component that the swizzle names at its own position. The first
    // offset lands in element 3 and so follows the swizzle's last entry; the second lands in
    // element 0 and follows the first entry. A swizzle that repeats one component picks the same
    // one for both objects.
    const SNativeOperand offsets = emitter.GetVector(1, EUType::UD).Swizzled(handles.swizzle);
    const auto write = [&](const SNativeOperand& to, const SNativeOperand& from) {
        emitter.EmitVector(EUOpcode::Mov, {.channels = kComponents}, to, from);
    };
    write(first.Masked(kHandles), handles);
    write(first.Masked(kFirstOffset), offsets);
    write(second.Masked(kSecondOffset), offsets.Skip(kComponents));
    if (Is(CREATE_CP_URB_HEADER_I)) {
        write(second.Masked(kChannels), Immediate(GetImmediate(0)));
    } else {
        // The mask is a single element here, so one channel moves it straight to the element that
        // kChannels stands for.
        emitter.Move({.channels = 1}, second.Skip(1), emitter.GetElement(2));
    }
}

uint32_t CVorn7HSALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const bool isSpecial = Is(FLAGTOREG) || GetHullOpcode() >= UADD_I_UPPER_HALF;
    if (!isSpecial)
        return CBookkeepingInstruction::EmitCode(context);

    CVectorEmitter emitter(context, *this);
    const SNativeOperand result = emitter.GetResultPlace(0, EUType::UD);
    const CNativeEmitter::SExecution half = {.channels = kComponents};
    // Looked up only on demand, because FLAGTOREG has no ordinary source 0.
    const auto getSource = [&] { return emitter.GetVector(0, EUType::UD); };
    switch (GetHullOpcode()) {
    case FLAGTOREG:
        // One channel of word type carries all 16 flag bits at once.
        emitter.Move({.channels = 1}, result.As(EUType::UW),
            emitter.GetFlag(FixedSourceRegister(0)).ForAllChannels());
        break;
    case UADD_I_UPPER_HALF:
        KeepRest(context, emitter);
        // The second half is written first. Should source and destination share a register, the
        // sum still reads the first half before the swizzled move below can change it.
        emitter.EmitVector(
            EUOpcode::Add, half, result.Skip(kComponents), getSource(), Immediate(GetImmediate(0)));
        emitter.EmitVector(EUOpcode::Mov, half, result, getSource());
        break;
    case CLEAR_PAYLOAD_R02:
        // With the same register on both sides the payload is already in place. Otherwise the copy
        // has to come first, or it would overwrite the components set below.
        if (SourceRegisters(0)[0] != DestinationRegisters(0)[0])
            emitter.Move({}, emitter.GetDestination(0), emitter.GetSource(0));
        // An empty write mask leaves nothing to set, so the instruction is saved.
        if (result.writeMask)
            emitter.EmitVector(EUOpcode::Mov, half, result, Immediate(GetImmediate(0)));
        break;
    default:
        KeepRest(context, emitter);
        CreateHeader(emitter);
        break;
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
