/*
 * Keeps the operand layout of the opcodes in one table and derives from it the sources,
 * destinations, flags and immediates of an instruction. SetUpOperands asks the virtual
 * FindOperands for the row, reserves the tables, sets the register counts and only then has the
 * register arrays allocated. A derived class can thus bring rows of its own and keep the rest. The
 * remaining methods answer from the opcode alone, or add to what the base class says.
 */
#include "dovr3d/compiler/lir/compute/compute_alu.h"

#include <algorithm>
#include <iterator>

#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

using enum EComputeOpcode;

const CVorn6ComputeShaderALUInstruction::SOperands*
CVorn6ComputeShaderALUInstruction::FindOperands() const {
    using enum EResult;
    // Bit i of the third column belongs to source i. For THREAD_ID_IN_GROUP_FLATTENED, 0b11000
    // marks sources 3 and 4, the sizes, while the places 0 to 2 are words and fit in one register.
    static constexpr SOperands kOperands[] = {
        {THREAD_ID_I, 2, 0b01, Value},
        {THREAD_ID, 3, 0b011, Value},
        {THREAD_ID_IN_GROUP, 1, 0, Value},
        {THREAD_ID_IN_GROUP_FLATTENED_I, 3, 0, Value},
        {THREAD_ID_IN_GROUP_FLATTENED, 5, 0b11000, Value},
        {COMPUTE_TGSM_START_OFFSET, 1, 0, Register},
        {GET_ACTIVE_CHANNEL, 0, 0, Register, true},
        {INDEX_WITH_ACTIVE_CHANNEL, 2, 0b01, Register},
        {UPDATE_ACTIVE_CHANNEL_MASK, 2, 0b01, Flag},
        {COMPUTE_SCRATCH_THREAD_ID, 1, 0, Register},
        {COMPUTE_SURFACE_SCRATCH_BASE, 2, 0, None},
        {ZERO_GLOBAL_OFFSET, 0, 0, Register},
    };
    const auto* found = std::find_if(std::begin(kOperands), std::end(kOperands),
        [&](const SOperands& operands) { return Is(operands.opcode); });
    return found == std::end(kOperands) ? nullptr : found;
}

uint32_t CVorn6ComputeShaderALUInstruction::SetUpOperands() {
    constexpr uint32_t kMostSizes = 2;
    const SOperands* const operands = FindOperands();
    const uint32_t width = GetSimdWidth();
    // Only operands with a value for each channel depend on the width. UPDATE_ACTIVE_CHANNEL_MASK
    // is held to 8 or 16 channels by its source, though its result is a flag.
    const bool hasValues =
        operands && (operands->valueSources || operands->result == EResult::Value);
    if (!operands || (hasValues && width != 8 && width != 16))
        return kInvalidRequest;
    const bool writesFlag = operands->result == EResult::Flag;
    const bool hasDestination = !writesFlag && operands->result != EResult::None;
    // Two immediates are reserved at least, because the forms with immediate sizes use 0 and 1
    // whatever their number of sources.
    const uint32_t result = AllocateOperandTables({.fixedSources = operands->readsFlag,
        .sources = operands->sources,
        .fixedDestinations = writesFlag,
        .destinations = hasDestination,
        .immediates = std::max<uint32_t>(operands->sources, kMostSizes)});
    if (!Succeeded(result))
        return result;
    const uint32_t registerCount = width > 8 ? 2 : 1;
    // With 16 channels and the mask 0b01, source 0 gets two registers and source 1 gets one.
    for (uint32_t i = 0; i < operands->sources; ++i)
        SetSourceRegisterCount(i, operands->valueSources >> i & 1 ? registerCount : 1);
    if (hasDestination)
        SetDestinationRegisterCount(0, operands->result == EResult::Value ? registerCount : 1);
    return AllocateRegisterArrays();
}

// Opcodes that prepare the thread's header for spills must stay: the spills that read it are yet to
// come.
bool CVorn6ComputeShaderALUInstruction::HasSideEffects() const {
    return Is(COMPUTE_SURFACE_SCRATCH_BASE) || Is(ZERO_GLOBAL_OFFSET);
}

// Opcodes that change only a part of their result count as predicated: the rest keeps its value.
bool CVorn6ComputeShaderALUInstruction::IsPredicated() const {
    return Is(COMPUTE_TGSM_START_OFFSET) || Is(UPDATE_ACTIVE_CHANNEL_MASK) ||
           Is(COMPUTE_SCRATCH_THREAD_ID) || Is(ZERO_GLOBAL_OFFSET);
}

bool CVorn6ComputeShaderALUInstruction::HasSourceDestinationConflict() const {
    // With 16 channels the first half of the result is written before the places of the second
    // half are read, so a shared register would spoil them. The range relies on the order of the
    // enumerators.
    return IsBetween(GetComputeOpcode(), THREAD_ID_I, THREAD_ID_IN_GROUP_FLATTENED) ||
           CVorn4LIRInstruction::HasSourceDestinationConflict();
}

uint32_t CVorn6ComputeShaderALUInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    // The caller has to pass the header of a key of this derived type, since the cast doesn't
    // check it.
    return FillSourceKey(*this, static_cast<SVorn6ComputeShaderALUValueNumberingHashKey&>(header));
}

} // namespace Dovr3D
