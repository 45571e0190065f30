// Tells which instance of a geometry shader this is, from generation 7 on. Source 0 is the header
// of the thread's payload.
#pragma once

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

enum class EGeometryDispatch : uint32_t;

class CVorn7GSIDsInstruction final : public CVorn4LIRInstruction {
public:
    // Threads that work on two primitives cannot learn their instance.
    static uint32_t Create(CMultiPoolAllocator& pool, uint32_t simdWidth,
        EGeometryDispatch dispatch, CVorn7GSIDsInstruction*& out) {
        return CreateInstruction(out, pool, simdWidth, dispatch);
    }
    CVorn7GSIDsInstruction(
        CMultiPoolAllocator& pool, uint32_t simdWidth, EGeometryDispatch dispatch)
        : CVorn4LIRInstruction(pool, EInstructionKind::GeometryInstanceId,
              static_cast<uint32_t>(EVorn7GeometryOpcode::GET_GS_INSTANCE_ID), simdWidth),
          dispatch_(dispatch) {
        SetFlags(kNoMask);
    }

    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    const EGeometryDispatch dispatch_;
};

} // namespace Dovr3D
