#include "dovr3d/compiler/lir/pixel/pixel_alu.h"

#include <algorithm>
#include <iterator>

#include "dovr3d/compiler/lir/pixel/pixel_alu_vorn7.h"
#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

using enum EPixelOpcode;

uint32_t CVorn6PSALUInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EPixelOpcode opcode, uint32_t simdWidth,
    CVorn6PSALUInstruction*& out) {
    return CreateInstructionFor<CVorn6PSALUInstruction, CVorn7PSALUInstruction>(
        descriptor, out, pool, opcode, simdWidth);
}

const CVorn6PSALUInstruction::SOperands* CVorn6PSALUInstruction::FindOperands() const {
    static constexpr SOperands kOperands[] = {
        {FX, 0, 1, 1},
        {FY, 0, 1, 1},
        {PIXELFOGLINEAR, 1, 1, 1},
        {PIXELFOGEXP, 1, 1, 1},
        {PIXELFOGEXP2, 1, 1, 1},
        {LRP, 3, 0, 1},
        {FRONTFACING, 0, 1, 0, true},
        {SIMD_CLAMP_NAN, 4, 1, 4, true},
        {PIXELMASK, 0, 1, 0, true},
        {SIMD_VORN6_SAMPLEINDEX, 0, 2, 1},
    };
    const auto* found = std::find_if(std::begin(kOperands), std::end(kOperands),
        [&](const SOperands& operands) { return Is(operands.opcode); });
    return found == std::end(kOperands) ? nullptr : found;
}

uint32_t CVorn6PSALUInstruction::SetUpOperands() {
    const SOperands* const operands = FindOperands();
    if (!operands || (GetSimdWidth() != 8 && GetSimdWidth() != 16))
        return kInvalidRequest;
    const uint32_t registerCount = GetSimdWidth() / 8;
    const uint32_t sources = operands->values + operands->registers;
    const uint32_t result = AllocateOperandTables({.sources = sources,
        .fixedDestinations = operands->writesFlag,
        .destinations = operands->results,
        .immediates = sources});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, i < operands->values ? registerCount : 1);
    for (uint32_t i = 0; i < operands->results; ++i)
        SetDestinationRegisterCount(i, registerCount);
    // Exponential fog reads its result again before it is complete, which it could not do in a
    // message. A payload length of its own keeps the result from being computed into another
    // message.
    if (Is(PIXELFOGEXP) || Is(PIXELFOGEXP2))
        passState.payloadLength = registerCount + 1;
    return AllocateRegisterArrays();
}

bool CVorn6PSALUInstruction::WritesAllChannels(uint32_t destination) const {
    return !FindOperands()->values || CVorn4LIRInstruction::WritesAllChannels(destination);
}

uint32_t CVorn6PSALUInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    return FillSourceKey(*this, static_cast<SVorn4PSALUValueNumberingHashKey&>(header));
}

} // namespace Dovr3D
