/*
 * Emits the start and end of a compute thread on generations 7 and 7.5, its input numbers, its
 * barriers and fences, and the places of its memory. The prologue widens the packed thread numbers
 * before it sets up the inputs of each row, which read them. The first barrier that waits may name
 * a register; a flag remembers this, and the epilogue then marks that register as used. The
 * epilogue must therefore be emitted after the shader's instructions.
 */
#include "dovr3d/compiler/decomposers/compute/vorn7_compute_decomposer.h"

#include "dovr3d/compiler/lir/common/end_of_thread.h"
#include "dovr3d/compiler/lir/common/sync_instruction.h"
#include "dovr3d/compiler/lir/compute/compute_alu_vorn7.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using CDecomposer = CVorn7_0ComputeShaderDecomposer;

uint32_t CDecomposer::Create(const SDecomposerSetup& setup, CComputeShader& shader,
    const SBindingTable& bindings, const SComputeKernelLayout& layout, CDecomposer*& out) {
    out = nullptr;
    const uint32_t generation = setup.descriptor.renderCoreGeneration;
    if (generation != kGeneration7 && generation != kGeneration7_5)
        return kInvalidRequest;
    return CreateObject(out, setup, shader, bindings, layout);
}

// ---- The beginning and the end of a thread

void CDecomposer::EmitPrologue(Builder builder) {
    if (layout_.writesTrace)
        EmitKernelTraceStart(builder);
    if (GetAdapterFlags().IsSet(EAdapterFlag::RecalculateScratchBase)) {
        // The header belongs to the whole thread, so the result is written whichever channels run.
        builder.With({.flags = kNoMask})
            .Alu(EAluOpcode::RECALC_SCRATCH_PTR, Reg(symbols_.savedHeader.Get()), ThreadHeader());
    }
    EmitCallStackSetup(builder);
    EmitThreadIdUnpack(builder);

    const SShaderData& data = GetShaderData();
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        SetUpInputs(b, row);
        for (uint32_t reg = data.temporaries.GetLowestIndex(); data.temporaries.IsDeclared(reg);
             ++reg) {
            for (uint32_t component = 0; component < symbols_.kComponents; ++component)
                b.Init(Reg(symbols_.GetTemporary(reg, component, row, 0)), symbols_.GetHalfCount());
        }
    });
}

void CDecomposer::EmitThreadIdUnpack(Builder builder) const {
    const CLirBuilder b = builder.NoMask();
    for (uint32_t i = 0; i < layout_.packedIds.count; ++i) {
        // Each packed register holds sixteen words and fills two registers of doublewords. With a
        // first widened number of 20, packed register 1 goes to 22 and 23.
        const uint32_t first = layout_.firstWidenedId + 2 * i;
        const SLirOperand both = Regs({first, first + 1});
        b.Width(16).Alu(EAluOpcode::UNPACK_WORD_TO_DWORD, both, Reg(layout_.packedIds.first + i));
        // When a value takes only one register, the two halves belong to different values, and
        // later code names each by itself.
        if (symbols_.GetHalfCount() == 1)
            b.Split(ECommonOpcode::SIMDSPLITREG, {Reg(first), Reg(first + 1)}, both);
    }
}

void CDecomposer::SetUpInput(
    Builder b, uint32_t row, EShaderUsage usage, uint32_t axis, Operand input) const {
    // The group's number does not stand in one run in the header: x is in element 1, y and z are
    // in 6 and 7.
    constexpr uint32_t kGroupIdElements[] = {1, 6, 7};
    const SLirOperand group = ThreadHeader().Element(kGroupIdElements[axis]);
    const SLirOperand place = Value(symbols_.threadIdsInGroup, axis, row);
    switch (usage) {
    case EShaderUsage::ThreadId:
        // Group 2 of size 8 with place 3 gives 2 * 8 + 3 = 19. The size is always an immediate
        // here.
        b.Add<CVorn7ComputeShaderALUInstruction>({input},
            {group, place, Int(info_.threadGroupSize[axis])}, EComputeOpcode::THREAD_ID_I_VORN7,
            GetSimdWidth());
        break;
    case EShaderUsage::ThreadGroupId:
        b.Move(ECommonOpcode::REPLICATECOMPONENT, {input}, {group});
        break;
    case EShaderUsage::ThreadIdInGroup:
        b.Copy(input, place);
        break;
    case EShaderUsage::ThreadIndexInGroup:
        // The flattened index comes ready from the symbol table, so nothing is computed from the
        // three places.
        b.Copy(input, Value(symbols_.threadIndicesInGroup, row));
        break;
    default:
        b.Report(kInvalidRequest);
    }
}

void CDecomposer::EmitEpilogue(Builder b) {
    if (layout_.writesTrace)
        EmitKernelTraceEnd(b);
    b.Add<CVorn7CommonEOTInstruction>({}, {ThreadHeader()}, GetSimdWidth());
    // Keeps the barrier's register in use up to the very end of the kernel, so that it is not
    // given to another value after the barrier.
    if (isBarrierRegisterNamed_)
        b.RegisterCount(1).Move(ECommonOpcode::USEREG, {}, {Reg(symbols_.barrierPayload.Get())});
}

// ---- Instructions

bool CDecomposer::DecomposeOwnInstruction(Builder b, Instruction instruction) {
    if (instruction.GetOpcode() != EShaderOpcode::Synchronize)
        return CComputeDecomposer::DecomposeOwnInstruction(b, instruction);
    DecomposeSynchronize(b, instruction);
    return true;
}

void CDecomposer::DecomposeSynchronize(Builder b, Instruction instruction) {
    constexpr uint32_t kBarrier = 1;
    constexpr uint32_t kGroupMemoryFence = 2;
    // The bits of the two fences for the shader's views. These exclude each other: an instruction
    // with both asks for nothing.
    constexpr uint32_t kViewFences = 12;
    uint32_t code = instruction.GetOpcodeToken().GetSubCode();
    // Code 13 has both view fences and the barrier, and becomes 0, so the barrier goes too. Code
    // 11, with one view fence, the group memory fence and the barrier, stays as it is.
    if (code >= kViewFences)
        code = 0;

    const auto [x, y, z] = info_.threadGroupSize;
    // A group that fits into one thread has nobody to wait for. With eight channels and two rows,
    // a group of 8 by 2 by 1 needs no barrier, while one of 8 by 3 by 1 does.
    const bool waits = (code & kBarrier) && x * y * z > GetSimdWidth() * symbols_.rows.GetCount();
    const bool namesRegister = waits && layout_.keepsBarrierRegister && !isBarrierRegisterNamed_;
    auto* sync = b.With({}).Add<CVorn7CommonSyncInstruction>(
        {}, {ThreadHeader()}, ECommonOpcode::SYNC, 8u, namesRegister);
    // Leaves before the flag is set, so a later barrier can still name the register.
    if (!sync)
        return;
    if (namesRegister) {
        sync->DestinationRegisters(1)[0] = symbols_.barrierPayload.Get();
        isBarrierRegisterNamed_ = true;
    }

    // Without declared group memory there is nothing to fence, whatever the code asks for.
    const bool fencesGroupMemory = (code & kGroupMemoryFence) && info_.groupMemory.GetCount();
    sync->SetBarrier(waits);
    sync->SetDataCacheFence(fencesGroupMemory);
    if (code & kViewFences)
        FenceViews(*sync, fencesGroupMemory);
}

// ---- Pointers

// Answers where a block of group memory begins. Blocks whose place is only known when the shader is
// dispatched lie behind all those that the shader has placed itself.
SLirOperand CDecomposer::FindGroupMemory(Builder b, uint32_t row, uint32_t block) const {
    const SShaderResourceDeclType& declared = info_.groupMemory.GetRecord(block);
    // Group memory is a surface of its own, so a fixed offset needs no start added and can stay an
    // immediate.
    if (!declared.isPlacedAtDispatch)
        return Int(declared.offset);
    // The block with the lowest number counts as the first behind the fixed ones and needs no
    // dispatch offset. With 256 for the fixed blocks it begins at 256, and another block with a
    // dispatch offset of 64 at 320.
    if (block == info_.groupMemory.GetLowestIndex())
        return Int(info_.groupMemorySize);
    const SLirOperand offset = Result(0, 0, row);
    b.Alu(
        EAluOpcode::TGSM_OFFSET_IADD, offset, GetDispatchOffset(block), Int(info_.groupMemorySize));
    return offset;
}

// The number by which the hardware gives a thread its scratch memory.
void CDecomposer::FindThreadNumber(Builder b, Operand number) const {
    constexpr uint32_t kScratchElement = 5;
    constexpr uint32_t kThreadBits = 0xFF;
    // Only the low eight bits count: 0x1234 gives thread number 0x34.
    b.Alu(EAluOpcode::AND, number, ThreadHeader().Element(kScratchElement), Int(kThreadBits));
}

uint32_t CDecomposer::GetElementSize(EShaderOpcode access) const {
    using enum EShaderOpcode;
    // Bytes and shorts keep their own size for loads and stores alike, 1 and 2; all other accesses
    // go by doublewords of 4.
    return access == PointerLoadByte || access == PointerStoreByte     ? sizeof(uint8_t)
           : access == PointerLoadShort || access == PointerStoreShort ? sizeof(uint16_t)
                                                                       : sizeof(uint32_t);
}

} // namespace Dovr3D
