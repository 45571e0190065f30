#include "dovr3d/compiler/decomposers/compute/compute_decomposer.h"

#include "dovr3d/compiler/lir/common/end_of_thread.h"
#include "dovr3d/compiler/lir/common/sync_instruction.h"
#include "dovr3d/compiler/lir/compute/compute_alu_vorn7.h"
#include "dovr3d/compiler/translators/serial/serial_translator.h"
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

CDecomposer::CVorn7_0ComputeShaderDecomposer(const SDecomposerSetup& setup, CComputeShader& shader,
    const SBindingTable& bindings, const SComputeKernelLayout& layout)
    : CStageDecomposer(setup, shader, EChannelLayout::Serial), info_(shader.GetInfo()),
      bindings_(bindings), layout_(layout),
      symbols_(static_cast<CVorn5_75ComputeShaderSymbolTable&>(setup.symbols)) {}

uint32_t CDecomposer::Initialize() {
    const uint32_t result =
        CVorn4ChannelSerialShaderDecomposer::Create(*this, ESerialStage::Compute, translator_);
    SetTranslator(translator_);
    return Succeeded(result)
               ? targets_.Find(static_cast<const CComputeShader&>(*GetStageShader()), bindings_)
               : result;
}

// ---- The beginning and the end of a thread

void CDecomposer::EmitPrologue(Builder builder) {
    if (layout_.writesTrace)
        builder.Report(EmitKernelTraceStart(builder.GetList(), EChannelLayout::Serial));
    if (GetAdapterFlags().IsSet(EAdapterFlag::RecalculateScratchBase)) {
        builder.With({.flags = kNoMask})
            .Alu(EAluOpcode::RECALC_SCRATCH_PTR, Reg(symbols_.savedHeader.Get()), ThreadHeader());
    }
    EmitCallStackSetup(builder);
    EmitThreadIdUnpack(builder);

    const SShaderData& data = GetShaderData();
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        for (const uint32_t reg : data.inputs.GetDeclaredIndices()) {
            ForEachComponent(data.inputs.GetRecord(reg).componentMask,
                [&](uint32_t component) { SetUpInput(b, row, reg, component); });
        }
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
        const uint32_t first = layout_.firstWidenedId + 2 * i;
        const SLirOperand both = Regs({first, first + 1});
        b.Width(16).Alu(EAluOpcode::UNPACK_WORD_TO_DWORD, both, Reg(layout_.packedIds.first + i));
        if (symbols_.GetHalfCount() == 1)
            b.Split(ECommonOpcode::SIMDSPLITREG, {Reg(first), Reg(first + 1)}, both);
    }
}

void CDecomposer::SetUpInput(Builder b, uint32_t row, uint32_t reg, uint32_t component) const {
    constexpr uint32_t kGroupIdElements[] = {1, 6, 7};
    if (component >= std::size(kGroupIdElements)) {
        b.Report(kInvalidRequest);
        return;
    }
    const SLirOperand input = Value(symbols_.inputs, reg, component, row);
    const SLirOperand group = ThreadHeader().Element(kGroupIdElements[component]);
    const SLirOperand place = Value(symbols_.threadIdsInGroup, component, row);
    switch (GetShaderData().inputs.GetRecord(reg).usages[component]) {
    case EShaderUsage::ThreadId:
        b.Add<CVorn7ComputeShaderALUInstruction>({input},
            {group, place, Int(info_.threadGroupSize[component])},
            EComputeOpcode::THREAD_ID_I_VORN7, GetSimdWidth());
        break;
    case EShaderUsage::ThreadGroupId:
        b.Move(ECommonOpcode::REPLICATECOMPONENT, {input}, {group});
        break;
    case EShaderUsage::ThreadIdInGroup:
        b.Copy(input, place);
        break;
    case EShaderUsage::ThreadIndexInGroup:
        b.Copy(input, Value(symbols_.threadIndicesInGroup, row));
        break;
    default:
        b.Report(kInvalidRequest);
    }
}

void CDecomposer::EmitEpilogue(Builder b) {
    if (layout_.writesTrace)
        b.Report(EmitKernelTraceEnd(b.GetList(), EChannelLayout::Serial));
    b.Add<CVorn7CommonEOTInstruction>({}, {ThreadHeader()}, GetSimdWidth());
    if (isBarrierRegisterNamed_)
        b.RegisterCount(1).Move(ECommonOpcode::USEREG, {}, {Reg(symbols_.barrierPayload.Get())});
}

// ---- Instructions

CDecomposer::CHandler CDecomposer::FindHandler(Instruction instruction) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = instruction.GetOpcode();
    const auto writesPointer = [&] {
        return instruction.GetDestinationOperand(0).GetType() == ERegisterType::Pointer;
    };
    switch (opcode) {
    case Synchronize:
        return &CDecomposer::DecomposeSynchronize;
    case PackBytes:
    case PackShorts:
        return &CDecomposer::DecomposePack;
    case UnpackBytes:
    case UnpackShorts:
        return &CDecomposer::DecomposeUnpack;
    case MakePointer:
        return &CDecomposer::DecomposeMakePointer;
    case PointerDifference:
        return &CDecomposer::DecomposePointerDifference;
    case PointerAdd:
        return &CDecomposer::DecomposePointerAdd;
    case PointerCompare:
        return &CDecomposer::DecomposePointerCompare;
    case Move:
        return writesPointer() ? &CDecomposer::DecomposePointerMove : nullptr;
    case ConditionalSelect:
        return writesPointer() ? &CDecomposer::DecomposePointerSelect : nullptr;
    default:
        break;
    }
    if (IsBetween(opcode, PointerStoreByte, PointerStore))
        return &CDecomposer::DecomposePointerStore;
    if (IsBetween(opcode, PointerLoadByte, PointerLoad))
        return &CDecomposer::DecomposePointerLoad;
    if (IsBetween(opcode, PointerFetchAdd, PointerFetchExclusiveOr))
        return &CDecomposer::DecomposePointerAtomic;
    return nullptr;
}

uint32_t CDecomposer::DecomposeInstruction(
    uint32_t number, const CShaderInstructionList& instructions, CVorn4LIRInstructionList& list) {
    CShaderInstruction instruction;
    uint32_t result = instructions.GetInstruction(number, instruction);
    if (!Succeeded(result))
        return result;
    const CHandler decompose = FindHandler(instruction);
    if (!decompose)
        return CStageDecomposer::DecomposeInstruction(number, instructions, list);
    (this->*decompose)(MakeBuilder(list, result), instruction);
    return result;
}

void CDecomposer::DecomposeSynchronize(Builder b, Instruction instruction) {
    constexpr uint32_t kBarrier = 1;
    constexpr uint32_t kGroupMemoryFence = 2;
    // They exclude each other: with both, nothing is asked for.
    constexpr uint32_t kViewFences = 12;
    uint32_t code = instruction.GetOpcodeToken().GetSubCode();
    if (code >= kViewFences)
        code = 0;

    const auto [x, y, z] = info_.threadGroupSize;
    const bool waits = (code & kBarrier) && x * y * z > GetSimdWidth() * symbols_.rows.GetCount();
    const bool namesRegister = waits && layout_.keepsBarrierRegister && !isBarrierRegisterNamed_;
    auto* sync = b.With({}).Add<CVorn7CommonSyncInstruction>(
        {}, {ThreadHeader()}, ECommonOpcode::SYNC, 8u, namesRegister);
    if (!sync)
        return;
    if (namesRegister) {
        sync->DestinationRegisters(1)[0] = symbols_.barrierPayload.Get();
        isBarrierRegisterNamed_ = true;
    }

    // Typed resources are written through the render cache.
    bool hasTyped = false;
    bool hasUntyped = false;
    if (code & kViewFences) {
        const CShaderResourceDecl& views = GetShaderData().writableResources;
        for (const uint32_t reg : views.GetDeclaredIndices())
            (IsTyped(views.GetRecord(reg).returnKind) ? hasTyped : hasUntyped) = true;
    }
    sync->SetBarrier(waits);
    sync->SetRenderCacheFence(hasTyped);
    sync->SetDataCacheFence(
        hasUntyped || ((code & kGroupMemoryFence) && info_.groupMemory.GetCount()));
    sync->SetFenceCommit(hasTyped && hasUntyped);
}

void CDecomposer::DecomposePack(Builder builder, Instruction instruction) {
    const bool isOfBytes = instruction.GetOpcode() == EShaderOpcode::PackBytes;
    const uint32_t count = isOfBytes ? 4 : 2;
    ForEachComponent(instruction.GetDestinationOperand(0).GetWriteMask(), [&](uint32_t c) {
        for (uint32_t source = 0; source < count; ++source)
            Stage(builder, instruction, source, c);
        ForEachRow(builder, [&](Builder b, uint32_t row) {
            const SLirOperand parts[] = {
                Staged(0, c, row), Staged(1, c, row), Staged(2, c, row), Staged(3, c, row)};
            b.Move(isOfBytes ? ECommonOpcode::BYTEPACK : ECommonOpcode::SHORTPACK,
                {Result(0, c, row)}, std::span(parts, count));
        });
    });
    StoreComponents(builder, instruction);
}

void CDecomposer::DecomposeUnpack(Builder builder, Instruction instruction) {
    using enum ECommonOpcode;
    static constexpr ECommonOpcode kBytes[] = {BYTEUNPACK0, BYTEUNPACK1, BYTEUNPACK2, BYTEUNPACK3};
    static constexpr ECommonOpcode kShorts[] = {SHORTUNPACK0, SHORTUNPACK1};
    std::span<const ECommonOpcode> parts = kShorts;
    if (instruction.GetOpcode() == EShaderOpcode::UnpackBytes)
        parts = kBytes;
    for (uint32_t part = 0; part < parts.size(); ++part) {
        ForEachComponent(instruction.GetDestinationOperand(part).GetWriteMask(), [&](uint32_t c) {
            Stage(builder, instruction, 0, c);
            ForEachRow(builder, [&](Builder b, uint32_t row) {
                b.Move(parts[part], {Result(part, c, row)}, {Staged(0, c, row)});
                // That leaves the bits above the part as they were.
                b.Alu(EAluOpcode::AND, Result(part, c, row), Result(part, c, row),
                    Int(UINT32_MAX >> (32 - 32 / parts.size())));
            });
        });
    }
    // Only now: a destination may be the source.
    for (uint32_t part = 0; part < parts.size(); ++part)
        StoreComponents(builder, instruction, part);
}

// ---- Operands

void CDecomposer::Stage(
    Builder b, Instruction instruction, uint32_t source, uint32_t component) const {
    b.Report(translator_->LoadSourceOperand(instruction, source, component, b.GetList()));
}

void CDecomposer::StoreComponents(Builder b, Instruction instruction, uint32_t destination) const {
    const SDestinationToken token = instruction.GetDestinationOperand(destination);
    ForEachComponent(token.GetWriteMask(), [&](uint32_t c) {
        b.Report(translator_->StoreDestination(instruction, destination, c, c, b.GetList()));
    });
}

void CDecomposer::StoreScalar(Builder b, Instruction instruction) const {
    ForEachComponent(instruction.GetDestinationOperand(0).GetWriteMask(), [&](uint32_t c) {
        b.Report(translator_->StoreDestination(instruction, 0, 0, c, b.GetList()));
    });
}

} // namespace Dovr3D
