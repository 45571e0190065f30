// Changes what a geometry shader tells of each emitted vertex, from generation 7 on:
// URB_HEADER_SET_CUT that a strip ends with it, URB_HEADER_SET_SID to which stream it goes.
//
// Destination 0 is the control data, which go to the URB in front of the vertices, source 0 the
// vertex's number.
#pragma once

#include "dovr3d/compiler/lir/geometry/bit_array.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn7GSURBHeaderInstruction final : public CBitArrayInstruction {
public:
    // `stream` is one of four, and matters only to URB_HEADER_SET_SID.
    static uint32_t Create(CMultiPoolAllocator& pool, EVorn7GeometryOpcode opcode,
        uint32_t simdWidth, uint32_t registerCount, uint32_t stream,
        CVorn7GSURBHeaderInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth, registerCount, stream);
    }
    CVorn7GSURBHeaderInstruction(CMultiPoolAllocator& pool, EVorn7GeometryOpcode opcode,
        uint32_t simdWidth, uint32_t registerCount, uint32_t stream)
        : CBitArrayInstruction(pool, EInstructionKind::GeometryUrbHeader,
              static_cast<uint32_t>(opcode), simdWidth,
              opcode == EVorn7GeometryOpcode::URB_HEADER_SET_SID
                  ? SBitArrayAccess{registerCount, 2, true, stream & 3}
                  : SBitArrayAccess{registerCount}) {}

protected:
    uint32_t SetUpOperands() override {
        return Is(EVorn7GeometryOpcode::URB_HEADER_SET_CUT) ||
                       Is(EVorn7GeometryOpcode::URB_HEADER_SET_SID)
                   ? CBitArrayInstruction::SetUpOperands()
                   : kInvalidRequest;
    }
};

} // namespace Dovr3D
