#include "dovr3d/compiler/lir/geometry/bit_array.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

namespace {

using EMask = CNativeEmitter::EMask;

enum ESource : uint32_t { kIndex, kArray };
enum ETemporary : uint32_t { kByte, kBits, kTemporaries };

constexpr uint32_t kVectorSize = 16; // bytes

} // namespace

uint32_t CBitArrayInstruction::SetUpOperands() {
    if (!CVectorEmitter::HasWidth(GetSimdWidth()) || !access_.registerCount)
        return kInvalidRequest;
    const uint32_t sources = access_.isWrite ? 1 : 2;
    const uint32_t result =
        AllocateOperandTables({.sources = sources, .destinations = 2, .immediates = sources});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(kIndex, 1);
    if (!access_.isWrite)
        SetSourceRegisterCount(kArray, access_.registerCount);
    SetDestinationRegisterCount(0, access_.isWrite ? access_.registerCount : 1);
    SetDestinationRegisterCount(1, kTemporaries);
    return AllocateRegisterArrays();
}

// Computes which byte of its array each object looks for, and the bits in that byte. An object that
// does not run looks for no bit in the first byte.
void CBitArrayInstruction::Locate(CVectorEmitter& emitter) const {
    constexpr uint32_t kReplicate = 0x55;
    constexpr uint32_t kBitsOfByte = 8;
    constexpr uint32_t kByteShift = 3;

    const SNativeOperand byte = emitter.GetDestination(1, kByte);
    const SNativeOperand bits = emitter.GetDestination(1, kBits);
    const SNativeOperand index = emitter.GetVector(kIndex, EUType::UD);
    const CNativeEmitter::SExecution running = emitter.GetWhole();
    CNativeEmitter::SExecution all = running;
    all.mask = EMask::All;

    for (const SNativeOperand& place : {byte, bits})
        emitter.EmitVector(EUOpcode::Mov, all, place, Immediate(0));
    emitter.EmitVector(EUOpcode::Shl, running, byte,
        index.Swizzled(GetSelector(index.swizzle, 0) * kReplicate),
        Immediate(access_.bitsEach - 1));
    emitter.EmitVector(EUOpcode::And, running, bits, byte, Immediate(kBitsOfByte - 1));
    const SNativeOperand value = CVectorEmitter::GetAccumulator(bits);
    emitter.EmitVector(EUOpcode::Mov, running, value, Immediate(access_.value));
    emitter.EmitVector(EUOpcode::Shl, running, bits, value, bits);
    emitter.EmitVector(EUOpcode::Shr, running, byte, byte, Immediate(kByteShift));
    if (emitter.GetVertexCount() > 1) {
        // The arrays of two objects take turns, sixteen bytes each, so the distance is doubled.
        const SNativeOperand before = CVectorEmitter::GetAccumulator(byte);
        emitter.EmitVector(EUOpcode::And, running, before, byte, Immediate(~(kVectorSize - 1)));
        emitter.EmitVector(EUOpcode::Add, running, byte, before, byte);
    }
}

uint32_t CBitArrayInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    constexpr SNativeOperand kAddress = ArchitectureRegister(EURegister::kAddress, EUType::UW);
    constexpr SNativeOperand kFound = AddressedBy(0, 0, EUType::UB);

    CVectorEmitter emitter(context, *this);
    if (access_.isWrite)
        emitter.KeepPreviousValue();
    Locate(emitter);
    const uint32_t array = emitter.GetByteAddress(
        access_.isWrite ? DestinationRegisters(0)[0] : SourceRegisters(kArray)[0]);
    for (uint32_t i = 0; i < emitter.GetVertexCount(); ++i) {
        const uint32_t first = i * CVectorEmitter::kComponents;
        const SNativeOperand byte = emitter.GetDestination(1, kByte).Skip(first);
        const SNativeOperand bits = emitter.GetDestination(1, kBits).Skip(first);
        emitter.Emit(EUOpcode::Add, kOnce, kAddress, byte.As(EUType::UW).ForAllChannels(),
            Immediate(array + i * kVectorSize, EUType::UW));
        if (access_.isWrite) {
            emitter.Emit(EUOpcode::Or, kOnce, kFound, kFound.ForAllChannels(),
                bits.As(EUType::UB).ForAllChannels());
        } else {
            CNativeEmitter::SExecution vector = kOnce;
            vector.channels = CVectorEmitter::kComponents;
            emitter.Emit(EUOpcode::And, vector, emitter.GetDestination(0).Skip(first),
                kFound.ForAllChannels(), bits.As(EUType::UB).ForAllChannels());
        }
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
