// Where threads wait for each other, and where a thread's accesses to memory become visible to the
// others.
//
// Source 0 is the header of the thread's payload, which names its thread group. Generation 6 has
// one opcode for the barrier and another for the fence; from generation 7 on one SYNC does either
// or both.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

// Has the opcodes SYNC_VORN6 and MEMORY_FENCE.
class CVorn6CommonSyncInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, ECommonOpcode opcode, uint32_t simdWidth,
        CVorn6CommonSyncInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    CVorn6CommonSyncInstruction(CMultiPoolAllocator& pool, ECommonOpcode opcode, uint32_t simdWidth)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::Sync, static_cast<uint32_t>(opcode), simdWidth) {}

    bool HasSideEffects() const override { return true; }
    bool IsOrderingBarrier() const override { return true; }
    bool HasMessageHeader() const override { return Is(ECommonOpcode::MEMORY_FENCE); }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t EmitBarrier(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitFence(CVorn4CodeGeneratorContext& context) const;
};

// Has the opcodes SYNC, which does what its setters ask for, and SYNC_BARRIER, the barrier of hull
// shaders, whose immediate 0 is the number of threads. Destination 0 is the header of the messages.
class CVorn7CommonSyncInstruction final : public CVorn4LIRInstruction {
public:
    // A SYNC may name one more register as written: destination 1, which it leaves alone.
    static uint32_t Create(CMultiPoolAllocator& pool, ECommonOpcode opcode, uint32_t simdWidth,
        bool hasSecondDestination, CVorn7CommonSyncInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth, hasSecondDestination);
    }
    CVorn7CommonSyncInstruction(CMultiPoolAllocator& pool, ECommonOpcode opcode, uint32_t simdWidth,
        bool hasSecondDestination)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::Sync, static_cast<uint32_t>(opcode), simdWidth),
          hasSecondDestination_(hasSecondDestination) {}

    void SetBarrier(bool isOn) { hasBarrier_ = isOn; }
    void SetDataCacheFence(bool isOn) { hasDataCacheFence_ = isOn; }
    void SetRenderCacheFence(bool isOn) { hasRenderCacheFence_ = isOn; }
    // Makes the fences answer when they are done.
    void SetFenceCommit(bool isOn) { hasFenceCommit_ = isOn; }

    bool HasSideEffects() const override { return true; }
    bool IsOrderingBarrier() const override { return true; }
    uint32_t GetPayloadDestination() const override { return 0; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t EmitSync(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitThreadBarrier(CVorn4CodeGeneratorContext& context) const;

    bool hasSecondDestination_;
    bool hasBarrier_ = false;
    bool hasDataCacheFence_ = false;
    bool hasRenderCacheFence_ = false;
    bool hasFenceCommit_ = false;
};

} // namespace Dovr3D
