// Moves data without computing on it: loads constants, reads and writes the thread's scratch
// memory, copies registers and flags and turns one into the other, packs, unpacks and replicates.
//
// The loads and the accesses to scratch memory, opcodes up to WRITEBLOCKSCRATCHREG, are messages.
// Their sources, in this order:
//
//     header      a register that becomes the message's header; only where HasMessageHeader
//     offset      forms with an offset register; WRITEBLOCKSCRATCHREG has it last
//     value       writes
//     base        the forms ..._SSS_I: where the thread's scratch memory begins
//     buffer      constant loads, where HasDynamicSurfaceIndex
//
// Immediate 0 is the offset, or what is added to the register's: in constants, or in registers of
// scratch memory. Destination 0 takes what a read answers.
//
// This class serves generation 6; data_movement_vorn7.h derives that of the later ones.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/constant_buffer_block_desc.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

enum class EUDataPort : uint32_t;
enum class EUSharedFunction : uint32_t;

// What an instruction needs to know to lay out its operands.
struct SDataMovementOptions {
    // The size of one value: of the destination, of a written value, of an offset for each channel.
    uint32_t registerCount = 1;
    // For LOADINDIRECTINPUT and INPUTLOOKUPTABLE: how many input registers can be reached, and how
    // many registers hold their table for each register of a value.
    uint32_t inputCount = 0;
    uint32_t tableRegisterCount = 0;
    // Gives a constant load a last source that tells from which buffer it reads. From generation 7
    // on.
    bool hasDynamicSurfaceIndex = false;
    // Gives the payload of a WRITEBLOCKSCRATCHREG_I room for one register more. From generation 7
    // on.
    bool hasLongPayload = false;
};

class CVorn4CommonDataMovementInstruction : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        ECommonOpcode opcode, uint32_t simdWidth, uint32_t registerCount,
        CVorn4CommonDataMovementInstruction*& out) {
        return CreateWithOptions(
            pool, descriptor, opcode, simdWidth, {.registerCount = registerCount}, out);
    }
    static uint32_t CreateWithOptions(CMultiPoolAllocator& pool,
        const SPlatformDescriptor& descriptor, ECommonOpcode opcode, uint32_t simdWidth,
        const SDataMovementOptions& options, CVorn4CommonDataMovementInstruction*& out);
    CVorn4CommonDataMovementInstruction(CMultiPoolAllocator& pool, ECommonOpcode opcode,
        uint32_t simdWidth, const SDataMovementOptions& options);

    ECommonOpcode GetCommonOpcode() const { return static_cast<ECommonOpcode>(GetOpcode()); }
    bool IsMessage() const;
    bool IsConstantLoad() const;

    // ---- Constant loads

    uint32_t GetConstantBuffer() const { return constantBuffer_; }
    void SetConstantBuffer(uint32_t buffer) { constantBuffer_ = buffer; }
    // The component of the constant that a scattered load reads.
    uint32_t GetConstantOffset() const { return constantOffset_; }
    void SetConstantOffset(uint32_t component) { constantOffset_ = component; }
    // Whether the halves of the register take different constants in a dual load. Their offsets are
    // immediates 0 and 1.
    bool HasDualOffsets() const { return hasDualOffsets_; }
    void SetDualOffsets(bool hasDualOffsets) { hasDualOffsets_ = hasDualOffsets; }
    // The components of the constants that somebody reads. No caller reaches this but to set it.
    uint8_t GetComponentMask() const { return componentMask_; }
    void SetComponentMask(uint8_t mask) { componentMask_ = mask; }

    // Describe what the load reads, in rows of this many constants: without an index register, with
    // one, and as it would be with another offset. They answer 2 when the width is 0 or greater
    // than the record's mask.
    uint32_t FillConstantAccess(uint32_t rowWidth, SConstantBufferBlockDesc& out) const;
    uint32_t FillConstantBlockAccess(uint32_t rowWidth, uint32_t indexRegister, uint8_t swizzle,
        SConstantBufferBlockDesc& out) const;
    uint32_t FillConstantRange(
        uint32_t rowWidth, int32_t offset, SConstantBufferBlockDesc& description) const;

    // ---- For reads of scratch memory, three counts: how many writes to indexed temporaries
    // (array), to indexed outputs and for spilled values the translator had made before.

    void SetArrayWriteCount(uint32_t count) { writeCounts_[0] = count; }
    void SetOutputWriteCount(uint32_t count) { writeCounts_[1] = count; }
    void SetSpillWriteCount(uint32_t count) { writeCounts_[2] = count; }

    // ---- Operands

    // Makes the temporary's register the destination, which gets room for registers first if it has
    // none. No caller reaches this, nor the next function.
    void SetDestinationFromTemporary(uint32_t destination, CTemporaryRegister& temporary);
    void SetSourceFromTemporary(
        uint32_t source, CTemporaryRegister& temporary, uint32_t componentSelector);
    // Fixed registers stay as they are: SSA naming leaves them alone, and no pass carries a copy's
    // value past the copy. Needed for registers that others write or read behind the passes' back.
    void SetFixedRegisters(bool areFixed) { hasFixedRegisters_ = areFixed; }

    // Makes a form of the instruction that runs once for all channels. An instruction of up to 8
    // channels changes itself, and `out` is null; for a wider one `out` is a new instruction with
    // one reference.
    uint32_t CreateScalarVariant(
        const SPlatformDescriptor& descriptor, CVorn4CommonDataMovementInstruction*& out);

    bool HasSideEffects() const override;
    bool IsScratchRead() const override;
    bool HasFixedRegisters() const override { return hasFixedRegisters_; }
    bool IsMarker() const override { return Is(ECommonOpcode::USEREG); }
    bool IsPlainAssignment() const override { return Is(ECommonOpcode::COPYREG); }
    bool IsUnconditionalResult() const override;
    bool IsCopy() const override {
        return !hasFixedRegisters_ && (Is(ECommonOpcode::COPYREG) || Is(ECommonOpcode::COPYFLAG));
    }
    bool IsValueNumberingCandidate() const override {
        return !hasFixedRegisters_ && CVorn4LIRInstruction::IsValueNumberingCandidate();
    }
    bool IsInputLookupTable() const override { return Is(ECommonOpcode::INPUTLOOKUPTABLE); }
    bool IsIndirectInputLoad() const override { return Is(ECommonOpcode::LOADINDIRECTINPUT); }
    bool IsSpill() const override;
    bool IsFill() const override;
    bool IsFlagToRegister() const override { return Is(ECommonOpcode::FLAGTOREG); }
    bool IsRegisterToFlag() const override {
        return Is(ECommonOpcode::REGTOFLAG) || Is(ECommonOpcode::MASKTOFLAG);
    }
    bool IsDualOrImmediateBlockConstantLoad() const override;
    bool IsDualOrBlockConstantLoad() const override;
    bool IsReplicateComponent() const override { return Is(ECommonOpcode::REPLICATECOMPONENT); }
    bool IsReplicateVector() const override { return Is(ECommonOpcode::REPLICATEVECTOR); }
    // Writes of blocks take whole registers. The source of a copy may be smaller, so they must not
    // read that instead.
    bool AcceptsCopyPropagation() const override {
        return !IsBetween(GetCommonOpcode(), ECommonOpcode::WRITEBLOCKSCRATCHREG_SPILL_I,
            ECommonOpcode::WRITEBLOCKSCRATCHREG);
    }
    bool HasSourceDestinationConflict() const override;
    bool HasExtraWrittenSlots() const override;
    bool HasMessageHeader() const override;
    bool IsPlainComputation() const override;
    bool CanMoveAcrossBarrier(const SBlockContents& contents) const override;
    // Loads of blocks write their registers whole, whichever channels run.
    bool WritesAllChannels(uint32_t destination) const override;
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    void UpdateNonMultipleSet(
        uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    // Lets the readers of a copy know what is known of its source. The copy itself is never
    // replaced.
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

    // ---- What the generations do differently

    // Whether the message's payload is the last destination.
    virtual bool HasPayloadDestination() const { return false; }
    // Tells through which cache the message reads.
    virtual EUDataPort GetDataPortTarget(const CVorn4CodeGeneratorContext& context) const;
    virtual EUSharedFunction GetWriteSharedFunctionId() const;

protected:
    uint32_t SetUpOperands() override;

    const SDataMovementOptions& GetOptions() const { return options_; }

private:
    // Whether the generation has the movement that is asked for.
    bool CanExist() const;
    uint32_t EmitMessage(CVorn4CodeGeneratorContext& context);

    SDataMovementOptions options_;
    uint32_t constantBuffer_ = 0;
    uint32_t constantOffset_ = 0;
    uint32_t writeCounts_[3] = {};
    bool hasFixedRegisters_ = false;
    bool hasDualOffsets_ = false;
    uint8_t componentMask_ = 0xFF;
};

} // namespace Dovr3D
