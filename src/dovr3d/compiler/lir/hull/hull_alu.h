// What hull shaders compute beside the shader's own code: the numbers of control points and the
// headers of their messages.
//
//     FLAGTOREG              the flag in fixed source 0, as 16 bits
//     MOV_I, MOV, OR_I,      on source 0 and immediate 0
//     AND_I, SHR_I
//     FCMPN_I                sets fixed destination 0 where source 0 is not less than immediate 0
//     UADD_I_P               adds immediate 0 where the flag in fixed source 0 is set
//     UADD_I_O               sets fixed destination 0 where the sum overflows
//     UADD_I_UPPER_HALF      source 0 for the first object; with immediate 0 added for the second
//     CLEAR_PAYLOAD_R02      source 0 with immediate 0 in the written components of its first half
//     CREATE_CP_URB_HEADER   a message's header: the handle, source 0, for both objects; the offset
//                            of each, source 1; the mask of their channels, the first component of
//                            source 2. The swizzle of source 0 counts for source 1, too
//     …_I                    the same with the mask in immediate 0
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/bookkeeping.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn7HSALUInstruction final : public CBookkeepingInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, EHullOpcode opcode, uint32_t simdWidth,
        uint32_t registerCount, CVorn7HSALUInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth, registerCount);
    }
    CVorn7HSALUInstruction(
        CMultiPoolAllocator& pool, EHullOpcode opcode, uint32_t simdWidth, uint32_t registerCount);

    EHullOpcode GetHullOpcode() const { return static_cast<EHullOpcode>(GetOpcode()); }

    bool UsesWriteMask(uint32_t, bool) const override { return !Is(EHullOpcode::FLAGTOREG); }
    bool HasSourceDestinationConflict() const override {
        return CreatesHeader() || CBookkeepingInstruction::HasSourceDestinationConflict();
    }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    bool CreatesHeader() const { return GetHullOpcode() >= EHullOpcode::CREATE_CP_URB_HEADER; }
    void CreateHeader(CVectorEmitter& emitter) const;
};

} // namespace Dovr3D
