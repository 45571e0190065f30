#include "dovr3d/compiler/lir/geometry/geometry_alu.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

using enum EUrbWriteOpcode;

namespace {

constexpr SBookkeepingOperation GetOperation(EUrbWriteOpcode opcode) {
    switch (opcode) {
    case MOV_I:
        return {.hasSource = false};
    case OR_I:
        return {EUOpcode::Or};
    case AND_I:
        return {EUOpcode::And};
    default:
        return {.hasImmediate = false};
    }
}

} // namespace

CVorn4GSALUInstruction::CVorn4GSALUInstruction(
    CMultiPoolAllocator& pool, EUrbWriteOpcode opcode, uint32_t simdWidth, uint32_t registerCount)
    : CBookkeepingInstruction(pool, EInstructionKind::GeometryAlu, static_cast<uint32_t>(opcode),
          simdWidth, registerCount, GetOperation(opcode)) {}

uint32_t CVorn4GSALUInstruction::SetUpOperands() {
    return IsBetween(static_cast<EUrbWriteOpcode>(GetOpcode()), MOV_I, MOV)
               ? CBookkeepingInstruction::SetUpOperands()
               : kInvalidRequest;
}

uint32_t CVorn4GSALUInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    return FillVectorKey<SVorn4GSALUValueNumberingHashKey>(header, *this, {GetSimdWidth()});
}

} // namespace Dovr3D
