/*
 * Plans how many threads a patch gets and emits what the phases' kernels have in common: reading
 * fields of the payload, keeping it alive and loading vectors from the URB. The phases refer to a
 * plan for the thread count and the entry's layout, and must agree on both. Reads of the patch's
 * own entry go through ReadPatch, while inputs go through PullInput, which first picks the handle
 * of a point. Both end in ReadVector, whose offsets count vectors, not rows.
 */
#include "dovr3d/compiler/decomposers/hull/hull_decomposer.h"

#include <algorithm>

#include "dovr3d/compiler/lir/common/data_movement.h"

namespace Dovr3D {

using enum EParallelOpcode;

namespace {

bool HasUsage(const CShaderOutputDecl& list, EShaderUsage usage) {
    return std::ranges::any_of(list.GetDeclaredIndices(),
        [&](uint32_t reg) { return std::ranges::count(list.GetRecord(reg).usages, usage); });
}

// Behind its header a vertex has a row of distances when they are among its outputs.
uint32_t GetInputOffset(const SHullShaderInfo& hull) {
    // The condition adds 0 or 1, so the outputs begin at row 1 or 2.
    return 1 + (HasUsage(hull.controlPointInputs, EShaderUsage::ClipDistance) ||
                   HasUsage(hull.controlPointInputs, EShaderUsage::CullDistance) ||
                   HasUsage(hull.controlPointOutputs, EShaderUsage::ClipDistance));
}

} // namespace

SHullPlan::SHullPlan(const CHullShader& shader)
    : pullsInputs(shader.NeedsControlPointHandles()),
      writesTrace(shader.GetKernelTraceMode() == 1 && shader.GetInfo().controlPointPhase),
      inputOffset(GetInputOffset(shader.GetInfo())),
      patch(shader.GetInfo().patchConstantOutputs, shader.GetInfo().controlPointOutputs) {
    const SHullShaderInfo& hull = shader.GetInfo();
    // Rounded up and at least one: 5 points make 3 pairs, and a patch without points still gets a
    // thread.
    const uint32_t pairs = std::max((hull.outputPatchSize + 1) / 2, 1u);
    // A phase with many instances can raise the count above the pairs. With 3 points and a phase
    // of 4 instances there are 4 threads, of which 2 compute points, or all 4 if the shader
    // synchronizes.
    instanceCount = hull.isSingleInstance ? 1 : std::max(pairs, hull.maxPhaseInstances);
    // A patch has one barrier, to which all its threads come.
    controlPointInstances = hull.synchronizes ? instanceCount : std::min(pairs, instanceCount);
}

CHullShaderDecomposer::CHullShaderDecomposer(
    const SDecomposerSetup& setup, CHullMiniShader& phase, const SHullPlan& plan)
    : CPatchStageDecomposer(setup, phase, phase.GetHull().inputPatchSize, plan.pullsInputs),
      symbols_(static_cast<CVorn7HullShaderSymbolTable&>(setup.symbols)), hull_(phase.GetHull()),
      plan_(plan) {}

// ---- The payload

SLirOperand CHullShaderDecomposer::ReadPayload(CVectorTranslation& t, uint32_t reg) {
    // Where a whole vector fills one register, half of it is repeated, so that a component taken
    // from it is the same field for each object.
    return t.GetWholeCount() == 1 ? t.ReplicateHalf(Reg(reg)) : Reg(reg);
}

SLirOperand CHullShaderDecomposer::ReadInstance(CVectorTranslation& t) const {
    // Taken from the copy, because the third doubleword of the header itself is cleared. On
    // generation 7 a field of 0x30000 gives instance 3.
    const SLirOperand field = ReadPayload(t, symbols_.savedHeader.Get()).Component(kZ);
    return t.Value(UAND_I, t.Value(SHR_I, field, Int(SHullPlan::GetInstanceShift(GetGeneration()))),
        Int(SHullPlan::kInstanceMask));
}

void CHullShaderDecomposer::ReadPrimitiveId(CVectorTranslation& t) const {
    if (GetShaderData().readsPrimitiveId) {
        t.Alu(IMOV, Reg(symbols_.primitiveId.Get()),
            ReadPayload(t, symbols_.threadHeader.Get()).Component(kY));
    }
}

void CHullShaderDecomposer::KeepPayload(CVectorTranslation& t) const {
    // Covers everything up to the end of the saved header. The uses stand at the kernel's end, so
    // the registers stay live until then and the next kernel in the row finds them intact.
    const uint32_t end = symbols_.savedHeader.Get() + t.GetWholeCount();
    for (uint32_t reg = 0; reg < end; ++reg) {
        if (auto* use = t.RegisterCount(1).Move(ECommonOpcode::USEREG, {}, {Reg(reg)}))
            use->SetFixedRegisters(true);
    }
}

// ---- Reading the URB

SLirOperand CHullShaderDecomposer::MakePatchHeader(CVectorTranslation& t) {
    // The second handle is filled with the first, so that both vectors of a message address the
    // same patch.
    return t.GetWholeCount() == 1 ? Urb(t).WithValue(t.Header(), t.Header().Component(kX),
                                        {.element = CUrbMessages::kSecondHandle})
                                  : t.Header();
}

uint32_t CHullShaderDecomposer::ReadPatch(
    const SPatchRead& read, uint32_t offset, CVorn4LIRInstructionList& list) {
    // No message reaches beyond the largest entry.
    constexpr uint32_t kLargestEntry = kPatchRegisterCount * (kMostControlPoints + 2);
    return Translate(list, [&](CVectorTranslation& t) {
        const SLirOperand header = Urb(t).WithChannels(MakePatchHeader(t));
        const uint32_t place = offset + read.reg;
        // A relative number is known only at run time, so the limit can't be checked for it here.
        t.Require(read.isRelative || read.reg < kLargestEntry);
        // The place is either the fixed offset or part of the index, so it counts once. Constant 3
        // lies at 2 + 3 = 5.
        const SLirOperand whole =
            read.isRelative
                ? Urb(t).ReadVector(header, 0,
                      t.Value(IADD_I, Reg(symbols_.sources.Get(read.source, 0)), Int(place)))
                : Urb(t).ReadVector(header, place, kNoOperand);
        t.RegisterCount(t.GetWholeCount()).Copy(Reg(symbols_.sources.Get(read.result, 0)), whole);
    });
}

uint32_t CHullShaderDecomposer::EmitOutputControlPointRead(
    const SPatchRead& read, CVorn4LIRInstructionList& list) {
    // With 2 rows of constants the first point begins at vector (1 + 2) * 2 = 6.
    return ReadPatch(read, plan_.patch.LocatePoints(), list);
}

// Each input control point has an entry of its own.
SLirOperand CHullShaderDecomposer::PullInput(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const SRegisterIndex& point = address.second;
    t.Require(point.isRelative || point.offset < hull_.inputPatchSize);
    const SLirOperand whole = Urb(t).WithChannels(t.Header());
    const SLirOperand header = Urb(t).WithInputHandle(whole, Reg(symbols_.inputHandles.Get()),
        t.ReadElement(point, point.offset, hull_.inputPatchSize),
        {.registerCount = symbols_.inputHandleRegisterCount,
            .input = point.isRelative ? 0 : point.offset});

    // The register number enters once: in the fixed offset when it is known, otherwise through
    // ReadElement. With an input offset of 2 rows, register 3 is vector 2 * 2 + 3 = 7.
    const uint32_t reg = address.GetFlatNumber();
    return Urb(t).ReadVector(header,
        plan_.inputOffset * SPatchLayout::kVectorsPerRow + (address.first.isRelative ? 0 : reg),
        t.ReadElement(address.first, reg, GetHighestInputIndex() + 1));
}

} // namespace Dovr3D
