/*
 * Emits what a compute thread on generation 6 needs around and beneath the shader's own code: its
 * start, its end, its input numbers and the places of its memory. The prologue rewrites the header
 * and two elements of the register behind it, and the later methods read their values from there.
 * FindThreadNumber therefore depends on the header setup, and FindGroupMemory on the shared memory
 * setup, which runs only if the shader declares group memory.
 */
#include "dovr3d/compiler/decomposers/compute/vorn6_compute_decomposer.h"

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/compute/compute_alu.h"
#include "dovr3d/compiler/lir/compute/compute_control.h"
#include "dovr3d/shaders/compute_shader.h"

namespace Dovr3D {

namespace {

using CDecomposer = CVorn6ComputeShaderDecomposer;
using CAlu = CVorn6ComputeShaderALUInstruction;
using CControl = CVorn6ComputeShaderControlInstruction;
using enum EComputeOpcode;

// Elements of the thread's header.
constexpr uint32_t kHeaderGroup = 2;
constexpr uint32_t kHeaderScratch = 5;
constexpr uint32_t kHeaderScratchBase = 6;

// Elements of the register behind the header. The prologue puts the last two in the places of the
// mask of channels and of the size of a group's memory.
constexpr uint32_t kGroupId = 0;
constexpr uint32_t kGroupSize = 3;
constexpr uint32_t kThreadNumber = 6;
constexpr uint32_t kGroupMemoryStart = 7;
// Counted in words, two to an element: element 6 begins at word 12. The mask thus lies where the
// thread number goes later.
constexpr uint32_t kChannelMaskWord = 2 * kThreadNumber;

// For values that belong to the thread as a whole and must be written whichever channels run.
CLirBuilder ForThread(const CLirBuilder& b) {
    return b.With({.flags = kNoMask});
}

} // namespace

uint32_t CDecomposer::Create(const SDecomposerSetup& setup, CComputeShader& shader,
    const SBindingTable& bindings, CDecomposer*& out) {
    out = nullptr;
    return setup.descriptor.renderCoreGeneration == kGeneration6
               ? CreateObject(out, setup, shader, bindings)
               : kInvalidRequest;
}

// ---- The beginning and the end of a thread

void CDecomposer::EmitPrologue(Builder b) {
    // The order matters. The execution mask is read first, because the header setup writes the
    // thread number over it. The shared memory setup reads the saved header, so it comes after the
    // copy is made.
    b.Report(symbols_.rows.GetCount() == 1 ? kSuccess : kInvalidRequest);
    EmitExecutionMaskSetup(b);
    EmitHeaderSetup(b);
    EmitCallStackSetup(b);
    SetUpInputs(b, 0);
    if (info_.groupMemory.GetCount())
        EmitSharedMemorySetup(b);
}

void CDecomposer::EmitExecutionMaskSetup(Builder b) const {
    const SLirOperand mask = Flag(0, 0);
    b.Move(ECommonOpcode::REGBITSTOFLAG, {mask}, {ThreadPayload().Element(kChannelMaskWord)});
    b.Add<CControl>({}, {mask}, EXECUTION_MASK_PUSH, GetSimdWidth());
    if (GetSimdWidth() == 8)
        b.Add<CControl>({}, {}, CLEAR_FLAG_REGISTERS, GetSimdWidth());
}

// The header is changed where it stands, as spills look for it there. Messages about the thread
// itself want it as it came.
void CDecomposer::EmitHeaderSetup(Builder builder) const {
    const CLirBuilder b = ForThread(builder);
    const SLirOperand header = ThreadHeader();
    b.Add<CAlu>({ThreadPayload()}, {header.Element(kHeaderScratch)}, COMPUTE_SCRATCH_THREAD_ID, 1u);
    // Takes the thread number that the instruction before has just put into the payload, so these
    // two cannot change places.
    b.Add<CAlu>({}, {ThreadPayload().Element(kThreadNumber), header.Element(kHeaderScratchBase)},
        COMPUTE_SURFACE_SCRATCH_BASE, 1u);
    // The copy must be taken before the next instruction changes the header for good; the shared
    // memory setup and the end of the thread use it.
    if (auto* copy = b.Copy(SavedHeader(), header))
        copy->SetFixedRegisters(true);
    b.Add<CAlu>({header}, {}, ZERO_GLOBAL_OFFSET, 1u);
}

void CDecomposer::EmitSharedMemorySetup(Builder builder) const {
    // Keeps bits 24 to 27 where they stand, without shifting: 0x13000005 becomes 0x03000000.
    constexpr uint32_t kGroupNumberBits = 0x0F000000;
    const CLirBuilder b = ForThread(builder);
    const SLirOperand group = Reg(symbols_.TakeVirtualRegisters());
    b.Alu(EAluOpcode::AND, group, SavedHeader().Element(kHeaderGroup), Int(kGroupNumberBits));
    b.Add<CAlu>({ThreadPayload()}, {group}, COMPUTE_TGSM_START_OFFSET, 1u);
}

void CDecomposer::EmitEpilogue(Builder b) {
    b.Add<CControl>({}, {SavedHeader()}, END_OF_THREAD, GetSimdWidth());
}

// ---- The numbers of a thread

SLirOperand CDecomposer::GetGroupSize(Builder b, uint32_t axis) const {
    // Answers an immediate if the shader states its group size, otherwise a register filled from
    // payload elements 3 to 5. Callers choose their opcode by this.
    if (info_.hasThreadGroupSize)
        return Int(info_.threadGroupSize[axis]);
    const SLirOperand size = Staged(1, axis, 0);
    b.Move(ECommonOpcode::REPLICATECOMPONENT, {size}, {ThreadPayload().Element(kGroupSize + axis)});
    return size;
}

void CDecomposer::SetUpInput(
    Builder b, uint32_t, EShaderUsage usage, uint32_t axis, Operand input) const {
    const auto place = [&](uint32_t along) {
        return Reg(symbols_.threadIdsInGroup.Get(along, 0, 0));
    };
    const SLirOperand groupId = ThreadPayload().Element(kGroupId + axis);
    const uint32_t width = GetSimdWidth();
    switch (usage) {
    case EShaderUsage::ThreadGroupId:
        b.Move(ECommonOpcode::REPLICATECOMPONENT, {input}, {groupId});
        break;
    case EShaderUsage::ThreadIdInGroup:
        b.Add<CAlu>({input}, {place(axis)}, THREAD_ID_IN_GROUP, width);
        break;
    case EShaderUsage::ThreadId: {
        // The group's number and its size are staged under different first indices, 0 and 1, as
        // both are needed at once below.
        const SLirOperand group = Staged(0, axis, 0);
        b.Move(ECommonOpcode::REPLICATECOMPONENT, {group}, {groupId});
        const SLirOperand size = GetGroupSize(b, axis);
        // The two opcodes want their operands in a different order: an immediate size comes last,
        // a size in a register comes second. Group 2 of size 8 with place 3 gives 2 * 8 + 3 = 19.
        if (size.IsImmediate())
            b.Add<CAlu>({input}, {group, place(axis), size}, THREAD_ID_I, width);
        else
            b.Add<CAlu>({input}, {group, size, place(axis)}, THREAD_ID, width);
        break;
    }
    case EShaderUsage::ThreadIndexInGroup:
        // The index is x + y * sizeX + z * sizeX * sizeY, so the size along the third axis is not
        // needed. Place (1, 2, 3) in a group of 4 by 4 gives 1 + 8 + 48 = 57.
        b.Add<CAlu>({input}, {place(0), place(1), place(2), GetGroupSize(b, 0), GetGroupSize(b, 1)},
            info_.hasThreadGroupSize ? THREAD_ID_IN_GROUP_FLATTENED_I
                                     : THREAD_ID_IN_GROUP_FLATTENED,
            width);
        break;
    default:
        b.Report(kInvalidRequest);
    }
}

// ---- Pointers

SLirOperand CDecomposer::FindGroupMemory(Builder b, uint32_t row, uint32_t block) const {
    const SShaderResourceDeclType& declared = info_.groupMemory.GetRecord(block);
    const SLirOperand start = ThreadPayload().Element(kGroupMemoryStart);
    const SLirOperand offset = Result(0, 0, row);
    // Blocks placed at dispatch lie behind those with a fixed offset, hence the second addition.
    // With a start of 4096, a dispatch offset of 64 and 256 for the fixed blocks, the block begins
    // at 4416.
    if (declared.isPlacedAtDispatch) {
        b.Alu(EAluOpcode::TGSM_OFFSET_IADD, offset, start, GetDispatchOffset(block));
        b.Alu(EAluOpcode::TGSM_OFFSET_IADD, offset, offset, Int(info_.groupMemorySize));
    } else {
        b.Alu(EAluOpcode::TGSM_OFFSET_IADD, offset, start, Int(declared.offset));
    }
    return offset;
}

void CDecomposer::FindThreadNumber(Builder b, Operand number) const {
    b.Move(ECommonOpcode::REPLICATECOMPONENT, {number}, {ThreadPayload().Element(kThreadNumber)});
}

// Every load takes a doubleword, and nothing less can be stored.
uint32_t CDecomposer::GetElementSize(EShaderOpcode access) const {
    const bool isNarrowStore =
        access == EShaderOpcode::PointerStoreByte || access == EShaderOpcode::PointerStoreShort;
    return isNarrowStore ? 0 : SPointerMacro::kComponentSize;
}

} // namespace Dovr3D
