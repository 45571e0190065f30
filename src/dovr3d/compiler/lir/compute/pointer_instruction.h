// Reads, writes and changes memory that a compute shader reaches through pointers. A pointer names
// a surface, by its entry in the binding table, and a byte in it.
//
// The macros …_MACRO… say what the shader wants and have no code of their own: messages, POINTER_…,
// take their place, and those differ between the generations.
//
// Sources, in this order:
//
//     header      the thread's own; macros, all messages of generation 6 and every block read
//     surface     the same for all channels of a message, or an immediate
//     address     for each channel, or an immediate; a block read has one for all
//     values      what is stored, a source for each component; or the operand of an atomic
//                 operation. …_CMPXCHG has two: the new value and the one compared with on
//                 generation 6, in a message of the later ones first the one compared with
//
// Destinations are what is read: a value for each component, which POINTER_ALIGNED_UNTYPED_READ has
// in one operand; or what an atomic operation found. A predicated instruction has the flag as fixed
// source 0.
//
// This class serves generation 6; pointer_instruction_vorn7.h derives that of the later ones.
#pragma once

#include <bit>
#include <cstdint>

#include "dovr3d/compiler/lir/compute/pointer_operation.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CNativeEmitter;
struct SNativeOperand;

struct SPointerOptions {
    // A predicated access happens only where the flag is set; what is read is undefined elsewhere.
    bool isPredicated = false;
    // The components that are read or written.
    uint32_t componentMask = 1;
};

class CVorn6ComputeShaderPointerInstruction : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EComputeOpcode opcode, uint32_t simdWidth, const SPointerOptions& options,
        CVorn6ComputeShaderPointerInstruction*& out);
    CVorn6ComputeShaderPointerInstruction(CMultiPoolAllocator& pool, EComputeOpcode opcode,
        const SPointerOperation& operation, uint32_t simdWidth, const SPointerOptions& options)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::ComputePointer, static_cast<uint32_t>(opcode), simdWidth),
          operation_(operation), options_(options), componentMask_(options.componentMask),
          isAligned_(operation.NeedsAlignment()) {}

    EComputeOpcode GetComputeOpcode() const { return static_cast<EComputeOpcode>(GetOpcode()); }
    bool IsAtomic() const { return operation_.access == EPointerAccess::Atomic; }
    bool HasPredicate() const { return options_.isPredicated; }
    uint32_t GetComponentMask() const { return componentMask_; }
    // How many components there were at first. Those that nobody reads leave the mask, but keep
    // their place.
    uint32_t GetComponentCount() const { return std::popcount(options_.componentMask); }
    // The size of an element in bytes: 1, 2 or 4.
    uint32_t GetElementSize() const { return elementSize_; }
    void SetElementSize(uint32_t bytes) { elementSize_ = bytes; }
    // Whether all addresses are known to be multiples of a doubleword's size.
    bool IsAligned() const { return isAligned_; }
    void SetAligned(bool isAligned) { isAligned_ = isAligned; }

    bool HasSideEffects() const override { return IsAtomic() || IsStore(); }
    bool IsLoadPointerMacro() const override { return IsPointerMacro() && IsLoad(); }
    bool IsStorePointerMacro() const override { return IsPointerMacro() && IsStore(); }
    bool IsPointerMacro() const override { return operation_.IsMacro(); }
    bool HasMessageHeader() const override { return operation_.HasHeader(); }
    bool HasSourceDestinationConflict() const override { return true; }
    bool IsValueNumberingCandidate() const override { return false; }
    bool CanMoveAcrossBarrier(const SBlockContents& contents) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    const SPointerOperation& GetOperation() const { return operation_; }
    void SetComponentMask(uint32_t mask) { componentMask_ = mask; }
    uint32_t GetFirstComponentMask() const { return options_.componentMask; }
    // How many registers one value has.
    uint32_t GetRegisterCount() const { return GetSimdWidth() > 8 ? 2 : 1; }
    uint32_t GetSurfaceSource() const { return operation_.HasHeader(); }
    uint32_t GetAddressSource() const { return GetSurfaceSource() + 1; }
    uint32_t SetUpOperands() override;

private:
    bool IsLoad() const { return operation_.access == EPointerAccess::Load; }
    bool IsStore() const { return operation_.access == EPointerAccess::Store; }
    bool IsValid() const;
    uint32_t GetValueCount() const;

    uint32_t GetImmediateSurface() const;
    uint32_t BuildDescriptor(const CVorn4CodeGeneratorContext& context, uint32_t length) const;
    SNativeOperand LoadDescriptor(CNativeEmitter& emitter, uint32_t descriptor) const;
    uint32_t EmitBlockRead(CVorn4CodeGeneratorContext& context) const;

    const SPointerOperation operation_;
    const SPointerOptions options_;
    uint32_t componentMask_;
    uint32_t elementSize_ = 4;
    bool isAligned_;
};

} // namespace Dovr3D
