// Calls of subroutines and of functions behind an interface, and their returns.
//
// A call keeps its label, and what else it needs to know, among its immediates:
//
//     SETIPSTACK   0: the register where the call stack begins
//     CALL         0: the function's label; 1: which element of source 0 keeps the return address,
//                  or kSoftwareStack
//     RET          0: as 1 of CALL
//     VFUNC_CALL   0: the interface; 1: the call site
//     VFUNC_RET    0: the label behind the call
//
// Source 0 of SETIPSTACK, CALL and RET is the register that keeps the return address, or the
// pointer of the software stack. CALL and RET have more sources of one register each, so that
// the passes leave those registers alone.
//
// Functions behind an interface exist from generation 7 on. There a kernel holds the bodies that a
// call may reach one after the other behind the call: VFUNC_CALL jumps to one of them by a distance
// in source 0, and VFUNC_RET, at a body's end, jumps over the bodies that follow.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/control_bases.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn6EUInstructionEncoder_Align1;
enum class EUOpcode : uint32_t;

class CVorn6CommonFunctionInstruction : public CVorn4LIRFunctionInstruction {
public:
    static constexpr uint32_t kSoftwareStack = 0xFFFFFFFF;

    // `registerCount` is the size of the source of VFUNC_CALL; other opcodes ignore it.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        ECommonOpcode opcode, uint32_t simdWidth, uint32_t registerCount, uint32_t functionId,
        CVorn6CommonFunctionInstruction*& out);
    CVorn6CommonFunctionInstruction(CMultiPoolAllocator& pool, ECommonOpcode opcode,
        uint32_t simdWidth, uint32_t registerCount, uint32_t functionId)
        : CVorn4LIRFunctionInstruction(
              pool, EInstructionKind::Function, static_cast<uint32_t>(opcode), simdWidth),
          registerCount_(registerCount), functionId_(functionId) {}

    ECommonOpcode GetCommonOpcode() const { return static_cast<ECommonOpcode>(GetOpcode()); }

    bool HasSideEffects() const override { return true; }
    bool IsCall() const override { return Is(ECommonOpcode::CALL); }
    uint32_t GetFunctionId() const override { return functionId_; }
    bool IsFunctionEntry() const override { return Is(ECommonOpcode::FUNC); }
    bool IsReturn() const override { return Is(ECommonOpcode::RET); }

    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

    uint32_t GetRegisterCount() const { return registerCount_; }

private:
    uint32_t EmitStackStart(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitCall(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitReturn(CVorn4CodeGeneratorContext& context) const;

    uint32_t registerCount_;
    uint32_t functionId_;
};

class CVorn7CommonFunctionInstruction final : public CVorn6CommonFunctionInstruction {
public:
    using CVorn6CommonFunctionInstruction::CVorn6CommonFunctionInstruction;

    // For VFUNC_RET: how many instructions stand between this one and the end of the call's bodies.
    // A short way needs no register for its distance.
    void SetReturnSpan(uint32_t instructionCount) { returnSpan_ = instructionCount; }
    uint32_t GetReturnSpan() const { return returnSpan_; }

    bool IsVirtualCall() const override {
        return Is(ECommonOpcode::VFUNC_CALL) || Is(ECommonOpcode::VFUNC_CALL_2);
    }
    bool IsVirtualFunctionBody() const override { return Is(ECommonOpcode::VFUNC_BODY); }
    // A VFUNC_RET may load the distance of its jump into a register, which nobody else reads.
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override;
    // Names the functions that a VFUNC_CALL may reach. Their array stays the caller's.
    uint32_t SetCallTarget(const SCallTargets& targets) override;
    uint32_t GetCallTarget(SCallTargets& targets) const override;

    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    CVorn6EUInstructionEncoder_Align1& BeginBranch(
        CVorn4CodeGeneratorContext& context, EUOpcode opcode) const;
    uint32_t EmitVirtualCall(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitVirtualReturn(CVorn4CodeGeneratorContext& context) const;

    SCallTargets callTargets_;
    uint32_t returnSpan_ = 0;
};

} // namespace Dovr3D
