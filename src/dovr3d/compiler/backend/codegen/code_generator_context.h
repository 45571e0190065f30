// Collects the native instructions of one kernel and turns them into its binary.
//
// A kernel program makes the context of its stage and attaches a stream. The low-level instructions
// then emit into it: they build native instructions with its encoders and hand them to
// AddInstruction, and they leave label numbers where a jump's distance will stand. The finishing
// passes run over the stream in this order: ResolveLabels, SetDependencyControl,
// ScheduleInstructions, CompactInstructions, BuildFunctionTables. What the stream then holds is the
// kernel binary.
//
// The context owns its encoders, descriptor library and message-register allocator; the stream
// belongs to the kernel program.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "containers/indexed_array.h"
#include "containers/object.h"
#include "containers/stream.h"
#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/backend/codegen/binding_table.h"
#include "dovr3d/compiler/backend/codegen/kernel_caps.h"
#include "dovr3d/compiler/backend/codegen/kernel_kind.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CShader;
class CShaderFunctionBodyDecl;
class CShaderFunctionTableDecl;
class CShaderInterfaceDecl;
class CVorn4EURegisterAllocator;
class CVorn6EUInstructionEncoder_Align1;
class CVorn6EUInstructionEncoder_Align16;
class CVorn6InstCompactBlock;
class CVorn6MessageDescriptorKernelLibrary;
struct SEUInstruction;
struct SKernelCompileFlags;

// What the context of a shader stage is made from.
struct SStageSetup {
    CAdapterFlags adapter;
    SPlatformDescriptor descriptor;
    SKernelCaps caps;
    SShaderBindings bindings;
    uint32_t firstBinding = 0; // the entry at which the shader's own entries begin
};

class CVorn4CodeGeneratorContext : public Ktl::CObject<CAllocator> {
public:
    using CKernelStream = Ktl::CStream<CAllocator>;

    // Answers a plain context with one reference, for kernels without a stage of their own.
    static uint32_t Create(const CAdapterFlags& adapter, const SPlatformDescriptor& descriptor,
        const SKernelCaps& caps, CVorn4CodeGeneratorContext*& out);
    // Is public for CreateObject alone. A context cannot be used before Initialize has made its
    // encoders.
    CVorn4CodeGeneratorContext(const CAdapterFlags& adapter, const SPlatformDescriptor& descriptor,
        const SKernelCaps& caps, const SBindingTable& bindingTable = {});
    uint32_t Initialize();
    ~CVorn4CodeGeneratorContext() override;

    const CAdapterFlags& GetAdapterFlags() const { return adapter_; }
    const SPlatformDescriptor& GetPlatformDescriptor() const { return descriptor_; }
    const SKernelCaps& GetKernelCaps() const { return caps_; }

    CVorn6EUInstructionEncoder_Align1& GetAlign1Encoder() const { return *align1Encoder_; }
    CVorn6EUInstructionEncoder_Align16& GetAlign16Encoder() const { return *align16Encoder_; }
    CVorn6MessageDescriptorKernelLibrary& GetMessageDescriptors() const {
        return *messageDescriptors_;
    }
    CVorn4EURegisterAllocator& GetRegisterAllocator() const { return *registerAllocator_; }

    // ---- One compile

    // Chooses which of the three sets of function tables the next compile fills: a shader has one
    // for each width. A number beyond them changes nothing.
    void SetFunctionTableSet(uint32_t set);
    uint32_t GetFunctionTableSet() const { return functionTableSet_; }
    // Forgets what an earlier compile left behind: the labels, the block ends, the state of the
    // control register and, in the selected set, the positions of calls and bodies.
    void BeginKernel(CKernelStream& stream, EKernelKind kind, uint32_t simdWidth);
    void EndKernel();
    // Ends a kernel that has failed: its calls through interfaces get no tables.
    void DropKernel();
    CKernelStream* GetStream() const { return stream_; }
    EKernelKind GetKernelKind() const { return kind_; }  // No caller reaches this.
    uint32_t GetSimdWidth() const { return simdWidth_; } // No caller reaches this.

    // Whether the kernel has already switched its control register to double precision.
    bool HasDoublePrecisionControl() const { return hasDoublePrecisionControl_; }
    void SetDoublePrecisionControl(bool isSet) { hasDoublePrecisionControl_ = isSet; }

    // ---- While instructions emit

    // Appends a copy of the instruction, which may be adjusted before.
    uint32_t AddInstruction(SEUInstruction& instruction);
    uint32_t AddLabel(uint32_t label);
    // To be called after the last instruction of each basic block; the scheduler moves nothing
    // across a block's end.
    uint32_t RecordBlockEnd();
    uint32_t RecordCallSite(uint32_t interfaceIndex, uint32_t callSite);
    uint32_t RecordFunctionBody(uint32_t body);
    uint32_t InsertCallBeforeLastInstruction();
    // Encodes the call that InsertCallBeforeLastInstruction adds, and answers the encoder that
    // holds it.
    CVorn6EUInstructionEncoder_Align1& EncodeEntryCall(int32_t target) const;

    // ---- Finishing

    // Answers the native instructions in one piece, valid until more are added. Empty when there
    // are none and when memory ran out.
    std::span<SEUInstruction> GetInstructions() const;
    // Answers the index of each block's last instruction, in ascending order.
    std::span<const uint32_t> GetBlockEnds() const {
        return {blockEnds_.begin(), blockEnds_.GetSize()};
    }
    void ClearBlockEnds() { blockEnds_.Delete(); }

    // Computes the distance from an instruction to a label, in units of 8 bytes.
    uint32_t GetLabelDistance(uint32_t label, uint32_t index, int32_t& distance) const;
    uint32_t ResolveLabels();
    uint32_t SetDependencyControl();
    // Is implemented beside the scheduler. The shader may be null: it names the dumps alone.
    // `cycleRatio`, if given, tells how good the schedule became.
    uint32_t ScheduleInstructions(
        const CShader* shader, const SKernelCompileFlags& flags, uint32_t* cycleRatio = nullptr);
    uint32_t CompactInstructions();
    // Fills the shader's function tables, for all widths that were compiled.
    uint32_t BuildFunctionTables(const CShaderInterfaceDecl& interfaces,
        const CShaderFunctionTableDecl& tables, const CShaderFunctionBodyDecl& bodies) const;

    // Whether a jump has room for the distance, which counts units of 8 bytes.
    bool IsJumpInRange(int32_t distance) const {
        return distance >= caps_.smallestJump && distance <= caps_.largestJump;
    }

    // ---- Entries of the binding table; 0 for what the stage doesn't have

    const SBindingTable& GetBindingTable() const { return bindingTable_; }
    uint32_t GetResourceBindingTableIndex(uint32_t resource) const {
        return bindingTable_.GetEntry(bindingTable_.resources, resource);
    }
    uint32_t GetConstantBufferBindingTableIndex(uint32_t buffer) const {
        return bindingTable_.GetEntry(bindingTable_.constantBuffers, buffer);
    }
    uint32_t GetUavBindingTableIndex(uint32_t uav) const {
        return bindingTable_.GetEntry(bindingTable_.writableResources, 2 * uav);
    }
    uint32_t GetUavCounterBindingTableIndex(uint32_t uav) const {
        return bindingTable_.GetEntry(bindingTable_.counters, 2 * uav);
    }
    uint32_t GetRenderTargetBindingTableIndex(uint32_t target) const {
        return bindingTable_.GetEntry(bindingTable_.renderTargets, target);
    }
    uint32_t GetTraceBufferBindingTableIndex(uint32_t buffer) const {
        return bindingTable_.GetEntry(bindingTable_.traceBuffer, buffer);
    }
    uint32_t GetTraceCounterBindingTableIndex(uint32_t buffer) const {
        return bindingTable_.GetEntry(bindingTable_.traceBuffer, buffer + 1);
    }
    uint32_t GetStreamOutputBufferBindingTableIndex(uint32_t buffer) const {
        return bindingTable_.GetEntry(bindingTable_.streamOutputBuffers, buffer);
    }
    // Answers the entry of a stream-output declaration, which tells what a buffer receives.
    uint32_t GetSvbBindingTableIndex(uint32_t declaration) const {
        return bindingTable_.GetEntry(bindingTable_.streamOutputDeclarations, declaration);
    }
    uint32_t GetSharedMemoryBindingTableIndex() const {
        return bindingTable_.GetEntry(bindingTable_.groupMemory, 0);
    }
    uint32_t GetScratchSurfaceBindingTableIndex() const {
        return bindingTable_.GetEntry(bindingTable_.scratch, 0);
    }
    // The highest resource and the highest constant buffer that an index computed by the shader can
    // reach.
    uint32_t GetResourceCount() const { return bindingTable_.lastResource; }
    uint32_t GetBindingTableLimit() const { return bindingTable_.lastConstantBuffer; }

    // ---- Where one of the compiler's registers lies in the hardware's. Two of them share one when
    // they hold four channels each.

    uint32_t GetRegisterNumber(uint32_t reg) const { return hasHalfRegisters_ ? reg >> 1 : reg; }
    uint32_t GetSubRegister(uint32_t reg) const { return hasHalfRegisters_ ? (reg & 1) * 4 : 0; }
    uint32_t GetChannelsPerRegister() const { return hasHalfRegisters_ ? 4 : 8; }
    uint32_t GetFlagRegisterNumber(uint32_t flag) const { return flag >> 1; }
    uint32_t GetFlagSubRegister(uint32_t flag) const { return flag & 1; }

    // ---- The inputs of a pixel shader that an index may pick

    virtual bool IsInputSlotUsed(uint32_t /*slot*/) const { return false; }
    virtual uint32_t GetLastInputSlot() const { return 0; }

    // The size of a thread's scratch memory in bytes, for kernels that must find that memory by
    // themselves.
    virtual uint32_t GetScratchSpacePerThread() const { return 0; }

protected:
    CVorn4CodeGeneratorContext(const SStageSetup& setup, const SBindingTable& bindingTable)
        : CVorn4CodeGeneratorContext(setup.adapter, setup.descriptor, setup.caps, bindingTable) {}

    void SetHalfRegisters(bool areHalves) { hasHalfRegisters_ = areHalves; }

private:
    static constexpr uint32_t kFunctionTableSets = 3;

    // Positions, in units of eight bytes, of the calls through interfaces and of the bodies they
    // reach.
    struct SFunctionTableSet {
        SFunctionTableSet();

        Ktl::CHashTable<uint64_t, uint32_t, CAllocator> callSites;
        Ktl::CHashTable<uint32_t, uint32_t, CAllocator> bodies;
    };
    static uint64_t MakeCallSiteKey(uint32_t interfaceIndex, uint32_t callSite) {
        return uint64_t{callSite} << 16 | (interfaceIndex & 0xFFFF);
    }

    // Answers 0 without a stream.
    uint32_t GetInstructionCount() const;
    void SwitchAfterIndirectPayload(const SEUInstruction& send);
    uint32_t BuildFunctionTableSet(uint32_t set, const CShaderInterfaceDecl& interfaces,
        const CShaderFunctionTableDecl& tables, const CShaderFunctionBodyDecl& bodies) const;

    CAdapterFlags adapter_;
    SPlatformDescriptor descriptor_;
    SKernelCaps caps_;
    SBindingTable bindingTable_;
    bool hasHalfRegisters_ = false;

    CVorn6MessageDescriptorKernelLibrary* messageDescriptors_ = nullptr;
    CVorn4EURegisterAllocator* registerAllocator_ = nullptr;
    CVorn6EUInstructionEncoder_Align1* align1Encoder_ = nullptr;
    CVorn6EUInstructionEncoder_Align16* align16Encoder_ = nullptr;

    CKernelStream* stream_ = nullptr;
    EKernelKind kind_{};
    uint32_t simdWidth_ = 0;
    uint32_t functionTableSet_ = 0;
    bool hasDoublePrecisionControl_ = false;

    // For each label's number, the index of the instruction behind the label.
    Ktl::CHashTable<uint32_t, uint32_t, CAllocator> labels_;
    // The last instruction of each block, for the scheduler.
    Ktl::CArray<uint32_t, CAllocator> blockEnds_;
    SFunctionTableSet functionTables_[kFunctionTableSets];
};

} // namespace Dovr3D
