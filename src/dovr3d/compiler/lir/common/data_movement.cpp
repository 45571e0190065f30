/*
 * Classifies data movements for the compiler's passes, describes the constants they load and
 * builds their form that runs once. Many predicates compare the opcode's position in
 * ECommonOpcode, so the order of that enumeration is part of their logic. The functions for
 * constant accesses first reset the description and set its slot, then leave row and element mask
 * to MarkElements. Value numbering and simplification work on the same operands and options.
 */
#include "dovr3d/compiler/lir/common/data_movement.h"

#include <algorithm>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder.h"
#include "dovr3d/compiler/lir/common/data_movement_vorn7.h"
#include "dovr3d/compiler/lir/constant_place.h"
#include "dovr3d/compiler/lir/side_effects.h"
#include "dovr3d/compiler/lir/source_key.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum ECommonOpcode;

uint32_t CVorn4CommonDataMovementInstruction::CreateWithOptions(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, ECommonOpcode opcode, uint32_t simdWidth,
    const SDataMovementOptions& options, CVorn4CommonDataMovementInstruction*& out) {
    return CreateInstructionFor<CVorn4CommonDataMovementInstruction,
        CVorn7CommonDataMovementInstruction>(descriptor, out, pool, opcode, simdWidth, options);
}

CVorn4CommonDataMovementInstruction::CVorn4CommonDataMovementInstruction(CMultiPoolAllocator& pool,
    ECommonOpcode opcode, uint32_t simdWidth, const SDataMovementOptions& options)
    : CVorn4LIRInstruction(
          pool, EInstructionKind::DataMovement, static_cast<uint32_t>(opcode), simdWidth),
      options_(options) {}

// ---- What kind of instruction it is

bool CVorn4CommonDataMovementInstruction::IsMessage() const {
    // The comparison takes in each opcode up to WRITEBLOCKSCRATCHREG, so a new opcode placed
    // before it in the enumeration becomes a message, too. The two named opcodes lie outside that
    // range and have to be listed.
    return GetCommonOpcode() <= WRITEBLOCKSCRATCHREG || Is(READDUALINSTANCEINPUTSCRATCHREG) ||
           Is(LOADDUALCONSTANT_SAMPLER);
}

bool CVorn4CommonDataMovementInstruction::IsConstantLoad() const {
    return GetCommonOpcode() <= LOADBLOCKCONSTANT || Is(LOADDUALCONSTANT_SAMPLER);
}

bool CVorn4CommonDataMovementInstruction::HasSideEffects() const {
    const ECommonOpcode opcode = GetCommonOpcode();
    return IsBetween(opcode, WRITESCATTEREDSCRATCHREG, WRITEBLOCKSCRATCHREG) || opcode == USEREG ||
           IsBetween(opcode, SET_RTZ, SET_RTNE);
}

bool CVorn4CommonDataMovementInstruction::IsScratchRead() const {
    return IsBetween(GetCommonOpcode(), READSCATTEREDSCRATCHREG_FILL_I, READBLOCKSCRATCHREG) ||
           Is(READDUALINSTANCEINPUTSCRATCHREG);
}

bool CVorn4CommonDataMovementInstruction::IsUnconditionalResult() const {
    return !IsPredicated() && !Is(LOADDUALCONSTANT) && !Is(LOADDUALCONSTANT_SAMPLER);
}

bool CVorn4CommonDataMovementInstruction::IsSpill() const {
    return Is(WRITEBLOCKSCRATCHREG_SPILL_I) || Is(WRITEBLOCKSCRATCHREG_SPILL_SSS_I);
}

bool CVorn4CommonDataMovementInstruction::IsFill() const {
    return Is(READSCATTEREDSCRATCHREG_FILL_I) || Is(READSCATTEREDSCRATCHREG_FILL_SSS_I) ||
           Is(READBLOCKSCRATCHREG_FILL_I) || Is(READBLOCKSCRATCHREG_FILL_SSS_I);
}

bool CVorn4CommonDataMovementInstruction::IsDualOrImmediateBlockConstantLoad() const {
    return Is(LOADDUALCONSTANT) || Is(LOADBLOCKCONSTANT_I) || Is(LOADDUALCONSTANT_SAMPLER);
}

bool CVorn4CommonDataMovementInstruction::IsDualOrBlockConstantLoad() const {
    return Is(LOADDUALCONSTANT) || Is(LOADBLOCKCONSTANT) || Is(LOADDUALCONSTANT_SAMPLER);
}

bool CVorn4CommonDataMovementInstruction::HasMessageHeader() const {
    // This is narrower than IsMessage: READDUALINSTANCEINPUTSCRATCHREG and
    // LOADDUALCONSTANT_SAMPLER are messages, but go without a header.
    return GetCommonOpcode() <= WRITEBLOCKSCRATCHREG;
}

bool CVorn4CommonDataMovementInstruction::HasExtraWrittenSlots() const {
    return Is(ACTIVE_CHANNEL_MASK) || CVorn4LIRInstruction::HasExtraWrittenSlots();
}

bool CVorn4CommonDataMovementInstruction::IsPlainComputation() const {
    // Movements that are no plain computation: they depend on which channels run, or change how
    // others compute.
    return CVorn4LIRInstruction::IsPlainComputation() && !HasFixedRegisters() &&
           !Is(ACTIVE_CHANNEL_MASK) && !Is(GET_ACTIVE_CHANNEL) &&
           !Is(GET_VALUE_FROM_ACTIVE_CHANNEL) && !IsBetween(GetCommonOpcode(), SET_RTZ, SET_RTNE);
}

bool CVorn4CommonDataMovementInstruction::CanMoveAcrossBarrier(
    const SBlockContents& contents) const {
    // A scratch read must not pass a write that could change what it reads. If the block writes no
    // scratch memory, scratch reads may move as well.
    return !contents.writesScratch || !IsScratchRead();
}

// True keeps the destination out of the sources' registers; if they shared one, the early write
// would destroy a value that is still to be read.
bool CVorn4CommonDataMovementInstruction::HasSourceDestinationConflict() const {
    switch (GetCommonOpcode()) {
    case COPYREG:
    case COPYFLAG:
    case USEREG:
        return false;
    // Instructions with these opcodes write their destination before they read the last source.
    case LOADSCATTEREDCONSTANT:
    case LOADDUALCONSTANT:
    case LOADBLOCKCONSTANT:
    case READSCATTEREDSCRATCHREG_FILL_I:
    case READSCATTEREDSCRATCHREG_FILL_SSS_I:
    case READSCATTEREDSCRATCHREG:
    case READDUALSCRATCHREG:
    case REPLICATECOMPONENT:
    case REPLICATEVECTOR:
    case BYTEPACK:
    case SHORTPACK:
    case BYTEUNPACK0:
    case SHORTUNPACK0:
    case BYTEUNPACK1:
    case SHORTUNPACK1:
    case BYTEUNPACK2:
    case BYTEUNPACK3:
    case READDUALINSTANCEINPUTSCRATCHREG:
    case LOADDUALCONSTANT_SAMPLER:
        return true;
    default:
        return CVorn4LIRInstruction::HasSourceDestinationConflict();
    }
}

bool CVorn4CommonDataMovementInstruction::WritesAllChannels(uint32_t destination) const {
    const ECommonOpcode opcode = GetCommonOpcode();
    const bool readsBlock = opcode == ACTIVE_CHANNEL_MASK || opcode == LOADDUALCONSTANT_SAMPLER ||
                            IsBetween(opcode, LOADDUALCONSTANT_I, LOADBLOCKCONSTANT) ||
                            IsBetween(opcode, READDUALSCRATCHREG_I, READBLOCKSCRATCHREG);
    // These opcodes fill whole registers whichever channels run. Slots written in fixed registers
    // are excepted, and for them the base class decides.
    return (readsBlock && !IsFixedRegisterWrittenSlot(destination)) ||
           CVorn4LIRInstruction::WritesAllChannels(destination);
}

uint32_t CVorn4CommonDataMovementInstruction::GetMaskedPlacement(uint32_t destination) const {
    const ECommonOpcode opcode = GetCommonOpcode();
    // The range test covers the opcodes up to BYTEUNPACK3, and the three exceptions lie within
    // what it would otherwise admit. They and all later opcodes get the whole placement.
    const bool hasParts = opcode <= BYTEUNPACK3 && opcode != MASKTOFLAG &&
                          opcode != INTERLEAVEWORDS && opcode != INPUTLOOKUPTABLE;
    return hasParts ? CVorn4LIRInstruction::GetMaskedPlacement(destination) : kWholePlacement;
}

// ---- Which results are known to be multiples of a number

void CVorn4CommonDataMovementInstruction::UpdateNonMultipleSet(
    uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const {
    // The set holds registers that are not known to be multiples of the divisor. A copy is as good
    // as its source: with divisor 16, a source that is not a known multiple of 16 puts the
    // destination into the set, while a known one leaves the set as it is.
    if (!Is(COPYREG))
        CVorn4LIRInstruction::UpdateNonMultipleSet(divisor, nonMultiples, changed);
    else if (!IsSourceKnownMultiple(0, divisor, nonMultiples))
        AddDestinationRegistersToSet(0, nonMultiples, changed);
}

uint32_t CVorn4CommonDataMovementInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable&, CVorn4RegImmedMap& known) {
    // No other instruction is ever offered in place of this one. Copies only hand on the
    // immediates they carry, so that later users can take them up.
    replacement = nullptr;
    return IsCopy() ? PassOnImmediates(known) : kSuccess;
}

uint32_t CVorn4CommonDataMovementInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    // The caller must pass the header of a full SVorn4CommonDataMovementValueNumberingHashKey,
    // because the fields behind the header are written as well.
    auto& key = static_cast<SVorn4CommonDataMovementValueNumberingHashKey&>(header);
    const uint32_t result = FillSourceKey(*this, key);
    if (!Succeeded(result))
        return result;
    // Equal source registers do not make equal values: two movements that differ only in a swizzle
    // read different components. What is left out of the key cannot keep two such instructions
    // from being taken for one.
    for (uint32_t i = 0; i < GetSourceCount(); ++i) {
        const SReadSlot& source = Source(i);
        key.isScalar[i] = source.isScalar;
        key.isReplicatedVector[i] = source.isReplicatedVector;
        key.swizzles[i] = source.swizzle;
    }
    std::copy(std::begin(writeCounts_), std::end(writeCounts_), key.writeCounts);
    key.hasDualOffsets = hasDualOffsets_;
    key.constantOffset = constantOffset_;
    key.constantBuffer = constantBuffer_;
    return kSuccess;
}

// ---- Messages

EUDataPort CVorn4CommonDataMovementInstruction::GetDataPortTarget(
    const CVorn4CodeGeneratorContext& context) const {
    const ECommonOpcode opcode = GetCommonOpcode();
    // Opcodes behind the constant loads go to the render cache, whatever the adapter's flags say.
    if (opcode > LOADBLOCKCONSTANT)
        return EUDataPort::RenderCache;
    const CAdapterFlags& adapter = context.GetAdapterFlags();
    const bool isBlock = opcode >= LOADBLOCKCONSTANT_I;
    // The first flag sends all constant loads through the sampler, the second only those before
    // LOADBLOCKCONSTANT_I. With the second alone, a block load still goes to the constant cache.
    return adapter.IsSet(EAdapterFlag::ConstantsThroughSampler) ||
                   (!isBlock && adapter.IsSet(EAdapterFlag::ScatteredConstantsThroughSampler))
               ? EUDataPort::SamplerCache
               : EUDataPort::ConstantCache;
}

EUSharedFunction CVorn4CommonDataMovementInstruction::GetWriteSharedFunctionId() const {
    return EUSharedFunction::RenderCache;
}

// ---- Constant accesses

namespace {

uint32_t MarkElements(SConstantBufferBlockDesc& description, uint32_t rowWidth, int32_t offset,
    uint32_t constantCount) {
    // A width of 0 has no rows to divide into, and a width above kMostElements would need more
    // mask bits than the description provides for, so both are refused before the place is
    // computed.
    if (!rowWidth || rowWidth > SConstantBufferBlockDesc::kMostElements)
        return kInvalidRequest;
    const SConstantPlace place = GetConstantPlace(offset, rowWidth);
    description.offset = offset;
    description.row = place.block;
    description.mask = 0;
    // The mask stops at the end of the row. With rows of 4, a start at element 3 and two
    // constants, the end is min(5, 4) = 4, so only bit 3 is set and the mask is 0x8; the constant
    // in the next row is not marked.
    const uint32_t end = std::min(place.element + constantCount, rowWidth);
    for (uint32_t element = place.element; element < end; ++element)
        description.mask |= 1u << element;
    return kSuccess;
}

} // namespace

uint32_t CVorn4CommonDataMovementInstruction::FillConstantAccess(
    uint32_t rowWidth, SConstantBufferBlockDesc& out) const {
    // The assignment resets the other fields to their defaults, so nothing remains from an earlier
    // use of the description. MarkElements leaves the slot alone.
    out = {.slot = constantBuffer_};
    // A whole register holds two constants, of which only the first one is asked for. At width 4
    // each register holds one.
    const uint32_t count = GetSimdWidth() == 4 ? Destination(0).count : 1;
    return MarkElements(out, rowWidth, static_cast<int32_t>(GetImmediate(0)), count);
}

uint32_t CVorn4CommonDataMovementInstruction::FillConstantBlockAccess(uint32_t rowWidth,
    uint32_t indexRegister, uint8_t swizzle, SConstantBufferBlockDesc& out) const {
    // Both index fields start out with the same register. The immediate offset is added to the
    // description afterwards, so row and mask tell only the constant part of the address, without
    // the index.
    out = {.slot = constantBuffer_,
        .isIndirect = true,
        .indexRegister = indexRegister,
        .loadIndexRegister = indexRegister,
        .indexSwizzle = swizzle};
    return FillConstantRange(rowWidth, static_cast<int32_t>(GetImmediate(0)), out);
}

uint32_t CVorn4CommonDataMovementInstruction::FillConstantRange(
    uint32_t rowWidth, int32_t offset, SConstantBufferBlockDesc& description) const {
    const uint32_t count = Destination(0).count;
    return MarkElements(description, rowWidth, offset, GetSimdWidth() == 4 ? count / 2 : count);
}

// ---- The form that runs once for all channels

uint32_t CVorn4CommonDataMovementInstruction::CreateScalarVariant(
    const SPlatformDescriptor& descriptor, CVorn4CommonDataMovementInstruction*& out) {
    // Success with a null result means that this instruction itself became the scalar form;
    // otherwise the caller gets a new one. A caller must therefore check the result code and not
    // take null for a failure.
    out = nullptr;
    // The form that runs once must write even if the channel it runs in is turned off, hence
    // kNoMask on top of the flags already set.
    const uint32_t flags = GetFlags() | kNoMask;
    if (GetSimdWidth() <= 8) {
        SetFlags(flags);
        passState.uniformMark = SPassState::kScalarForm;
        return kSuccess;
    }
    // Only movements from one register to another have a form that runs once.
    if (!GetSourceCount() || !Source(0).count || !GetDestinationCount() || !Destination(0).count)
        return kInvalidRequest;
    // A wider instruction cannot be narrowed in place, so one of width 8 with a single register is
    // created from the same pool.
    const uint32_t result = Create(GetPool(), descriptor, GetCommonOpcode(), 8, 1, out);
    if (!Succeeded(result))
        return result;
    // Only the first register of source and destination is carried over. The new instruction
    // writes the same register as this one, so it serves as its replacement and not as an
    // addition.
    out->SetScalarSource(0, SourceRegisters(0)[0], 0);
    out->DestinationRegisters(0)[0] = DestinationRegisters(0)[0];
    out->SetQuarter(GetQuarter());
    out->SetFlags(flags);
    out->passState.uniformMark = SPassState::kScalarForm;
    return kSuccess;
}

} // namespace Dovr3D
