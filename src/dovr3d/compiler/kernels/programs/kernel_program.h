// The compiled form of one shader under one key: the kernel's code, and all that the state
// processor must tell the hardware about it.
//
// A stage's static Create compiles and answers a program with one reference; from then on it is
// only read. The program owns its code. The shader belongs to the caller, who keeps it alive for as
// long as the program.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/object.h"
#include "containers/stream.h"
#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/backend/codegen/binding_table.h"
#include "dovr3d/compiler/backend/codegen/kernel_caps.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CShader;
class CVorn4ShaderSymbolTable;
struct SStageSetup;

// The hardware that a program is compiled for. The adapter's block outlives the program.
struct SProgramTarget {
    CAdapterFlags adapter;
    SPlatformDescriptor descriptor;
    SKernelCaps caps;
};

class CKernelProgram : public Ktl::CObject<CAllocator> {
public:
    using CKernelStream = Ktl::CStream<CAllocator>;

    // Whoever uploads the code may append to it.
    CKernelStream& GetKernelBinary() { return binary_; }
    const SProgramTarget& GetTarget() const { return target_; }
    uint32_t GetGeneration() const { return target_.descriptor.renderCoreGeneration; }

    // Has each kernel stop at its first instruction, for a debugger. No caller reaches this.
    virtual void SetBreakpoints() { SetBreakpointAt(0); }

protected:
    explicit CKernelProgram(const SProgramTarget& target) : target_(target) {}

    static bool IsServed(const SProgramTarget& target) {
        const uint32_t generation = target.descriptor.renderCoreGeneration;
        return generation >= kGeneration6 && generation <= kGeneration7_5;
    }
    uint32_t WriteKernelBinary(std::span<const uint8_t> code);
    // Appends the code with padding behind it, so that another kernel may follow.
    uint32_t AppendKernel(CKernelStream& code);
    // Does nothing when the binary ends before the offset.
    void SetBreakpointAt(uint32_t offset);

private:
    const SProgramTarget target_;
    CKernelStream binary_;
};

class CVorn6KernelProgram : public CKernelProgram {
public:
    // ---- The binding table. A kind that the stage doesn't have answers 0.

    uint32_t GetBindingTableEntryCount() const { return bindingTableEntryCount_; }
    const SBindingTable& GetBindingTable() const { return bindingTable_; }
    uint32_t GetResourceBindingIndex(uint32_t resource) const {
        return bindingTable_.GetEntry(bindingTable_.resources, resource);
    }
    uint32_t GetConstantBufferBindingIndex(uint32_t buffer) const {
        return bindingTable_.GetEntry(bindingTable_.constantBuffers, buffer);
    }
    uint32_t GetTraceBufferBindingIndex(uint32_t buffer) const {
        return bindingTable_.GetEntry(bindingTable_.traceBuffer, buffer);
    }
    uint32_t GetTraceCounterBindingIndex(uint32_t buffer) const {
        return bindingTable_.GetEntry(bindingTable_.traceBuffer, buffer + 1);
    }
    // GetUavBindingIndex and GetUavCounterBindingIndex answer kNoBinding where nothing can be
    // written.
    static constexpr uint32_t kNoBinding = 0x7FFFFFFF;
    uint32_t GetUavBindingIndex(uint32_t uav) const {
        return FindEntry(bindingTable_.writableResources, 2 * uav);
    }
    uint32_t GetUavCounterBindingIndex(uint32_t uav) const {
        return FindEntry(bindingTable_.counters, 2 * uav);
    }

    // ---- What is pushed into the payload: the prologue's registers, then the direct constants

    // Each flag stands for a register, in this order.
    enum EPushConstantFlags : uint32_t {
        kPushesSamplePositions = 1u << 0,
        kPushesFogParameters = 1u << 1,
    };
    uint32_t GetPushConstantFlags() const { return pushConstantFlags_; }
    uint32_t GetPushConstantPrologueCount() const;
    uint32_t GetPushConstantRegisterCount() const { return pushConstantCount_ / 2; }
    // The numbers of the pushed constants, ascending, two for each register. Padding may name up to
    // three behind the last direct one.
    std::span<const uint32_t> GetPushConstants() const {
        return {pushConstants_.data(), pushConstantCount_};
    }
    // Parts of constant buffers, which follow the direct constants. A length of 0 stands for none.
    struct SPushedBuffer {
        uint32_t readLength = 0;
        uint32_t readOffset = 0; // bytes
        uint32_t slot = 0;
    };
    static constexpr uint32_t kPushedBufferCount = 3;
    SPushedBuffer GetPushedBuffer(uint32_t index) const {
        return index < kPushedBufferCount ? pushedBuffers_[index] : SPushedBuffer{};
    }

    // ---- The thread

    // Sizes in the URB, in units of 32 bytes: an entry that the kernel writes, and what it gets to
    // read.
    virtual uint32_t GetOutputEntryLength() const { return outputEntryLength_; }
    virtual uint32_t GetInputReadOffset() const { return inputReadOffset_; }
    virtual uint32_t GetInputReadLength() const { return inputReadLength_; }
    // A program that only streams out has a kernel for primitives of each number of corners, with
    // and without passing them on. All others have one.
    struct SEntry {
        uint32_t kernelOffset;
        uint32_t readOffset;
        uint32_t readLength;
    };
    virtual SEntry GetEntry(uint32_t /*corners*/, bool /*isRasterized*/) const {
        return {0, GetInputReadOffset(), GetInputReadLength()};
    }
    // The scratch memory of each thread, in bytes; 0 for none.
    uint32_t GetScratchSpaceSize() const { return scratchSpaceSize_; }
    // Whether all channels take one path through the kernel.
    virtual bool IsSingleProgramFlow() const { return false; }

    // A byte for whoever holds the program. No caller reaches this.
    uint8_t GetMarker() const { return marker_; }
    void SetMarker(uint8_t marker) { marker_ = marker; }

protected:
    explicit CVorn6KernelProgram(const SProgramTarget& target) : CKernelProgram(target) {}

    // What the stage's code generator context is made from.
    SStageSetup MakeStageSetup(const CShader& shader) const;

    // ---- Steps of laying out a symbol table, in this order

    // Puts the pushed constants behind the registers that `flags` names, which the stage has taken.
    // The multiplier is that of LayoutCallStack.
    void LayoutPushConstants(const CShader& shader, uint32_t flags,
        CVorn4ShaderSymbolTable& symbols, uint32_t multiplier = 1);
    // Ends the payload with the call stack. The multiplier is 2 where two registers of the compiler
    // share one, else 1.
    uint32_t LayoutCallStack(
        const CShader& shader, uint32_t multiplier, CVorn4ShaderSymbolTable& symbols) const;

    // The scratch size that the hardware can be told for so many registers: 0 for none, else the
    // smallest size doubled until they fit. It may be larger than the budget.
    uint64_t RoundScratchSpaceSize(uint32_t registers) const;
    // Like RoundScratchSpaceSize, for stages whose sizes some adapters take in steps, up to
    // `mostInSteps`. Answers false beyond the budget.
    bool FindScratchSpaceSize(uint32_t registers, uint64_t mostInSteps, uint32_t& size) const;
    // Makes the program's scratch space large enough for so many registers. Answers 2 beyond the
    // budget.
    uint32_t RequireScratchSpace(uint32_t registers);

    SBindingTable bindingTable_;
    uint32_t bindingTableEntryCount_ = 0;
    std::array<SPushedBuffer, kPushedBufferCount> pushedBuffers_{};
    uint32_t outputEntryLength_ = 0;
    uint32_t inputReadOffset_ = 0;
    uint32_t inputReadLength_ = 0;
    uint32_t scratchSpaceSize_ = 0;

private:
    uint32_t FindEntry(uint32_t first, uint32_t index) const {
        return first == SBindingTable::kAbsent ? kNoBinding : bindingTable_.GetEntry(first, index);
    }

    // Room for all direct constants and a register of padding.
    std::array<uint32_t, 34> pushConstants_{};
    uint32_t pushConstantCount_ = 0;
    uint32_t pushConstantFlags_ = 0;
    uint8_t marker_ = 0;
};

} // namespace Dovr3D
