// What the loads, stores and atomic operations of pixel and compute shaders have in common from
// generation 7 on. Each is one message to the data port for 8 or 16 channels; typed ones are for 8.
//
// Sources, in this order:
//
//     address          a byte address; or the index of an element and the offset in it; or up to
//                      three coordinates
//     values           what is stored, a source for each component; the operands of an atomic
//                      operation: the value, or the one compared with and the new one
//     resource index   one element, added to SetResourceIndex; only where the options say so
//     pixel mask       the header of the thread's row; only where NeedsPixelMaskSource
//
// The last destination is the message's payload.
//
// An atomic addition for many channels to one place can become a single one: ExpandToScalarAtomic
// lets other instructions find the sum, and what each channel would have found in the memory.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/channel_serial/memory_operations.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CNativeEmitter;
struct SNativeOperand;

struct SMemoryOptions {
    bool isPixelShader = false;
    // Gives a load from a resource a source that tells which one.
    bool hasResourceIndex = false;
    // How many components a store writes, from the first on.
    uint32_t valueCount = 0;
};

// The instructions that go with an atomic operation that serves all channels, in the order of their
// places: the first two before the operation, the last behind it. One that it does not need is
// null; the caller holds one reference to each.
struct SScalarAtomicParts {
    CVorn4LIRInstruction* channelNumbers = nullptr;
    CVorn4LIRInstruction* sum = nullptr;
    CVorn4LIRInstruction* oldValues = nullptr;
};

class CVorn7CSMemoryInstruction : public CVorn4LIRInstruction {
public:
    uint32_t GetResourceIndex() const { return resourceIndex_; }
    // Sets which resource is accessed. Ignores a number that the shader cannot have.
    void SetResourceIndex(uint32_t resource);

    bool IsAtomicOperation() const { return operation_.action == EMemoryAction::Atomic; }
    bool NeedsPixelMaskSource() const { return options_.isPixelShader && HasMessageHeader(); }

    // How many sources make up the address, if this is an addition that ExpandToScalarAtomic can
    // rewrite, else 0.
    uint32_t GetAggregatableAddressCount() const;
    // Joins the additions of all channels, whose address must be the same, into a single one.
    // Instructions that GetAggregatableAddressCount does not accept stay as they are, without
    // parts; so do those where this fails.
    uint32_t ExpandToScalarAtomic(const SPlatformDescriptor& descriptor,
        CVorn4ShaderSymbolTable& symbols, SScalarAtomicParts& parts);
    // Goes back to one addition for each channel; the parts are no longer needed.
    // No caller reaches this.
    uint32_t UndoScalarAtomic(const SScalarAtomicParts& parts);

    bool HasSideEffects() const override { return operation_.action != EMemoryAction::Load; }
    bool HasMessageHeader() const override;
    bool HasDynamicSurfaceIndex() const override { return options_.hasResourceIndex; }
    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetPayloadDestination() const override { return GetDestinationCount() - 1; }
    bool AssemblesPayload() const override { return !isAggregated_; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override {
        return GetMessagePlacement(destination);
    }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    CVorn7CSMemoryInstruction(CMultiPoolAllocator& pool, EInstructionKind kind, EAluOpcode opcode,
        const SMemoryOperation& operation, uint32_t simdWidth, const SMemoryOptions& options)
        : CVorn4LIRInstruction(pool, kind, static_cast<uint32_t>(opcode), simdWidth),
          operation_(operation), options_(options) {}

    template <class T>
    static uint32_t CreateAs(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SMemoryOptions& options, T*& out) {
        out = nullptr;
        const uint32_t generation = descriptor.renderCoreGeneration;
        if (generation != kGeneration7 && generation != kGeneration7_5)
            return kUnsupportedGeneration;
        const auto operation = GetMemoryOperation(opcode);
        if (!operation || operation->hasAnswer != T::kHasAnswer)
            return kInvalidRequest;
        return CreateInstruction(out, pool, opcode, *operation, simdWidth, options);
    }

    const SMemoryOperation& GetOperation() const { return operation_; }
    const SMemoryOptions& GetOptions() const { return options_; }
    // How many registers one value has.
    uint32_t GetRegisterCount() const { return GetSimdWidth() / 8; }
    // A bit for each component that is loaded or stored.
    virtual uint32_t GetComponentMask() const { return (1u << options_.valueCount) - 1; }

    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    uint32_t GetValueCount() const;
    uint32_t CreateScalarAtomicParts(
        const SPlatformDescriptor& descriptor, uint32_t value, SScalarAtomicParts& parts) const;
    bool IsForUpperHalf() const { return GetQuarter() % 2 != 0; }

    uint32_t GetSurface(const CVorn4CodeGeneratorContext& context) const;
    void WriteHeader(
        CNativeEmitter& emitter, const SNativeOperand& header, uint32_t channels) const;
    struct SMessage {
        EUDataPort port;
        uint32_t descriptor;
    };
    SMessage DescribeMessage(const CVorn4CodeGeneratorContext& context, uint32_t length) const;

    const SMemoryOperation operation_;
    const SMemoryOptions options_;
    uint32_t resourceIndex_ = 0;
    bool isAggregated_ = false;
};

} // namespace Dovr3D
