/*
 * Turns an index known only at run time into byte addresses in a0 and moves data through them.
 * EmitCode chooses among three ways: plain reads load one address for each vertex, table reads
 * load one for each component, and writes read the old vector, change it and store it back. Reads
 * and writes of whole vectors share LoadAddresses, which expects the array to occupy consecutive
 * registers.
 */
#include "dovr3d/compiler/lir/channel_parallel/register_index.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

using enum EVorn7ParallelOpcode;
using EMask = CNativeEmitter::EMask;
using SExecution = CNativeEmitter::SExecution;

namespace {

constexpr uint32_t kComponents = CVectorEmitter::kComponents;
constexpr uint32_t kVectorSize = 16; // bytes
constexpr uint32_t kReplicate = 0x55;

enum EReadSource : uint32_t { kArray = 0, kValue = 0, kIndex = 1, kSources = 2 };

constexpr SNativeOperand GetAddress(uint32_t word) {
    return ArchitectureRegister(EURegister::kAddress, EUType::UW).Skip(word);
}

} // namespace

uint32_t CVorn7CPIndexInstruction::SetUpOperands() {
    const bool isWrite = Is(SET_INDEXED_REG);
    if (!IsBetween(
            static_cast<EVorn7ParallelOpcode>(GetOpcode()), GET_INDEXED_REG, SET_INDEXED_REG) ||
        !CVectorEmitter::HasWidth(GetSimdWidth()) || !registerCount_)
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables(
        {.sources = kSources, .destinations = isWrite ? 2u : 1u, .immediates = kSources});
    if (!Succeeded(result))
        return result;
    // The array is source 0 of the reads but destination 0 of the write, where source 0 is a
    // single vector, the value.
    SetSourceRegisterCount(kArray, isWrite ? 1 : registerCount_);
    SetSourceRegisterCount(kIndex, 1);
    SetDestinationRegisterCount(0, isWrite ? registerCount_ : 1);
    if (isWrite)
        SetDestinationRegisterCount(1, 1);
    return AllocateRegisterArrays();
}

void CVorn7CPIndexInstruction::LoadAddresses(
    CVectorEmitter& emitter, const SNativeOperand& index, uint32_t firstOfArray) const {
    // Each register of an indexed array holds a vector of the first vertex and behind it one of the
    // second. Inputs that both vertices read are packed instead.
    const uint32_t vertices = emitter.GetVertexCount();
    const bool isPacked = vertices == 1 || Is(GET_INDEXED_REG_INPUT_DUALINSTANCE);
    // The shift turns an index into bytes: 16 for a packed vector, 32 where each register holds a
    // vector for both vertices. Index 3 gives 48 or 96.
    const uint32_t shift = isPacked ? 4 : 5;
    const uint32_t vertexDistance = isPacked ? 0 : kVectorSize;
    // Sums of addresses wrap, so the base may lie behind the array when the index is negative.
    const uint32_t base = emitter.GetByteAddress(firstOfArray) + (firstRegister_ << shift);

    emitter.Emit(EUOpcode::Shl, {.channels = vertices, .mask = EMask::All}, GetAddress(0),
        emitter.GetAcrossVertices(index.As(EUType::UW)), Immediate(shift, EUType::UW));
    // The second vertex's vector lies 16 bytes behind the first's unless both read the same packed
    // inputs; then the distance is 0 and only their indices can differ.
    for (uint32_t i = 0; i < vertices; ++i) {
        // The mask keeps the base within a word, so that the sum wraps as intended. With
        // firstRegister_ 2 and a shift of 5, index -1 becomes 0xFFE0, and adding 64 gives 32, the
        // array's register 1.
        emitter.Emit(EUOpcode::Add, kOnce, GetAddress(i), GetAddress(i).ForAllChannels(),
            Immediate((base + i * vertexDistance) & 0xFFFF, EUType::UW));
    }
}

// Computes the byte's offset in the destination itself, which the last move then overwrites with
// the byte. For two vertices the index is read again after the destination was first written, so
// the two must not overlap.
void CVorn7CPIndexInstruction::ReadByte(CVectorEmitter& emitter) const {
    const uint32_t table = emitter.GetByteAddress(SourceRegisters(kArray)[0]);
    const SNativeOperand result = emitter.GetDestination(0);
    const SNativeOperand index = emitter.GetVector(kIndex, EUType::UD);
    const SNativeOperand replicated = index.Swizzled(GetSelector(index.swizzle, 0) * kReplicate);
    if (emitter.GetVertexCount() == 1) {
        emitter.EmitVector(EUOpcode::Mov, emitter.GetWhole(), result, replicated);
    } else {
        // The second sixteen bytes of a vertex's table follow behind the first sixteen of the other
        // vertex's.
        emitter.EmitVector(
            EUOpcode::And, emitter.GetWhole(), result, replicated, Immediate(kVectorSize));
        // Adds the index to its own bit of value 16, which skips the other vertex's half. Index 20
        // gives 16 + 20 = 36, byte 4 of the second register; index 5 stays 5.
        emitter.EmitVector(EUOpcode::Add, emitter.GetWhole(), result, result, replicated);
    }
    // Each vertex takes four address words, one for each component, and all four get the same
    // address. The second vertex uses words 4 to 7 and a table that starts 16 bytes later.
    for (uint32_t i = 0; i < emitter.GetVertexCount(); ++i) {
        emitter.Emit(EUOpcode::Add, {.channels = kComponents, .mask = EMask::All},
            GetAddress(i * kComponents),
            result.Skip(i * kComponents).As(EUType::UW).ForAllChannels(),
            Immediate(table + i * kVectorSize, EUType::UW));
    }
    emitter.Move(emitter.GetWhole(), result, AddressedByEachChannel(EUType::UB));
}

void CVorn7CPIndexInstruction::WriteRegister(CVectorEmitter& emitter) const {
    const SNativeOperand temporary = emitter.GetDestination(1);
    const SNativeOperand index = emitter.GetVector(kIndex, EUType::UD);
    const SExecution running = emitter.GetWhole();
    SExecution all = running;
    all.mask = EMask::All;

    emitter.KeepPreviousValue();
    // A vertex that is switched off keeps its values: the first register of its array is read and
    // written back.
    emitter.EmitVector(EUOpcode::Mov, all, temporary, Immediate(0));
    emitter.EmitVector(EUOpcode::Mov, running, temporary,
        index.Swizzled(GetSelector(index.swizzle, 0) * kReplicate));
    // The temporary holds the index only up to here; the addresses must be in a0 before the next
    // move replaces it with the array's old vector.
    LoadAddresses(emitter, temporary, DestinationRegisters(0)[0]);
    emitter.Move(all, temporary, AddressedByEachVector(EUType::UD));
    // Only running channels take the new value. The others keep what was just read, so storing the
    // complete vector below leaves them unchanged in the array.
    emitter.EmitVector(EUOpcode::Mov, running, temporary, emitter.GetVector(kValue, EUType::UD));
    for (uint32_t i = 0; i < emitter.GetVertexCount(); ++i) {
        emitter.Move({.channels = kComponents, .mask = EMask::All}, AddressedBy(i, 0, EUType::UD),
            temporary.Skip(i * kComponents));
    }
}

uint32_t CVorn7CPIndexInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CVectorEmitter emitter(context, *this);
    if (Is(SET_INDEXED_REG)) {
        WriteRegister(emitter);
    } else if (Is(GET_INDEXED_LOOKUP_TABLE)) {
        ReadByte(emitter);
    } else {
        LoadAddresses(emitter, emitter.GetElement(kIndex), SourceRegisters(kArray)[0]);
        emitter.Move(
            emitter.GetWhole(), emitter.GetDestination(0), AddressedByEachVector(EUType::UD));
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
