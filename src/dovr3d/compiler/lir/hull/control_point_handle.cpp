#include "dovr3d/compiler/lir/hull/control_point_handle.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

namespace {

enum ESource : uint32_t { kHeader, kHandles, kInput };

constexpr uint32_t kMostInputs = 32;
constexpr uint32_t kRegisterSize = 32;
constexpr uint32_t kVectorSize = 16;
constexpr uint32_t kHandleShift = 2; // converts handles to bytes: they have four each
constexpr uint32_t kVectorMask = ~(kVectorSize - 1);

} // namespace

// Where each of two objects has its own handles, the vectors of handles alternate between the
// objects, so the distance is doubled.
uint32_t CVorn7CPICPHandleInstruction::GetOffset(uint32_t input) const {
    const uint32_t offset = input << kHandleShift;
    return options_.hasOneForEachObject ? offset + (offset & kVectorMask) : offset;
}

uint32_t CVorn7CPICPHandleInstruction::SetUpOperands() {
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    if ((!IsComputed() && !Is(EVorn7ParallelOpcode::SET_ICP_HANDLE)) ||
        !CVectorEmitter::HasWidth(GetSimdWidth()) || options_.input >= kMostInputs ||
        GetOffset(options_.input) >= options_.registerCount * kRegisterSize / whole ||
        (options_.hasOneForEachObject && whole > 1))
        return kInvalidRequest;
    const uint32_t sources = 2 + IsComputed();
    const uint32_t result = AllocateOperandTables(
        {.sources = sources, .destinations = 1u + IsComputed(), .immediates = sources});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(kHeader, whole);
    SetSourceRegisterCount(kHandles, options_.registerCount);
    SetDestinationRegisterCount(0, whole);
    if (IsComputed()) {
        SetSourceRegisterCount(kInput, 1);
        SetDestinationRegisterCount(1, 1);
    }
    return AllocateRegisterArrays();
}

uint32_t CVorn7CPICPHandleInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    return FillVectorKey<SVorn7CPICPHandleValueNumberingHashKey>(
        header, *this, {options_.input, options_.hasOneForEachObject});
}

// Loads a0 with the address of each object's handle, a doubleword each.
void CVorn7CPICPHandleInstruction::LoadAddresses(CVectorEmitter& emitter) const {
    constexpr uint32_t kReplicate = 0x55;
    const SNativeOperand offset = emitter.GetDestination(1);
    const SNativeOperand input = emitter.GetVector(kInput, EUType::UD);
    const SNativeOperand accumulator = CVectorEmitter::GetAccumulator(offset);
    const CNativeEmitter::SExecution whole = emitter.GetWhole();

    emitter.EmitVector(EUOpcode::Add, whole, offset,
        input.Swizzled(GetSelector(input.swizzle, 0) * kReplicate), Immediate(options_.input));
    // An object that does not run may have any index, and its handle is read all the same. The mask
    // keeps that read among the handles.
    emitter.EmitVector(EUOpcode::And, whole, offset, offset, Immediate(kMostInputs - 1));
    emitter.EmitVector(EUOpcode::Shl, whole, offset, offset, Immediate(kHandleShift));
    if (options_.hasOneForEachObject) {
        emitter.EmitVector(EUOpcode::And, whole, accumulator, offset, Immediate(kVectorMask));
        emitter.EmitVector(EUOpcode::Add, whole, offset, accumulator, offset);
    }
    emitter.Emit(EUOpcode::Add,
        {.channels = emitter.GetVertexCount(), .mask = CNativeEmitter::EMask::All},
        ArchitectureRegister(EURegister::kAddress), emitter.GetAcrossVertices(offset),
        Immediate(emitter.GetByteAddress(SourceRegisters(kHandles)[0])));
}

uint32_t CVorn7CPICPHandleInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CVectorEmitter emitter(context, *this);
    const SNativeOperand header = emitter.GetDestination(0);
    emitter.Move(kWholeRegister, header, emitter.GetSource(kHeader));
    if (IsComputed())
        LoadAddresses(emitter);
    for (uint32_t i = 0; i < emitter.GetVertexCount(); ++i) {
        const uint32_t own = options_.hasOneForEachObject ? i * kVectorSize : 0;
        SNativeOperand handle;
        if (IsComputed()) {
            handle = AddressedBy(2 * i, own, EUType::UD);
        } else {
            const uint32_t address = emitter.GetByteAddress(SourceRegisters(kHandles)[0]) +
                                     GetOffset(options_.input) + own;
            handle = GeneralRegister(address / kRegisterSize)
                         .Skip(address % kRegisterSize >> kHandleShift);
        }
        emitter.Move(kOnce, header.Skip(i), handle.ForAllChannels());
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
