/*
 * Emits the kernel in which a thread computes two control points and writes them to the patch's
 * entry in the URB. BeginKernel derives the indices of both points from the thread's instance, the
 * instructions between fill the output registers, and EndKernel writes these out, closes the loop
 * if there is one and then writes the tessellation factors once. Where the phase copies its
 * payload, the points come straight from the input registers instead. PointIndex counts on
 * regardless of the patch's size, while the control point id is held within it.
 */
#include "dovr3d/compiler/decomposers/hull/control_point_decomposer.h"

#include <algorithm>
#include <array>

#include "dovr3d/compiler/decomposers/hull/tessellation_factors.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/sync_instruction.h"
#include "dovr3d/compiler/lir/hull/hull_alu.h"

namespace Dovr3D {

using enum EParallelOpcode;
using CDecomposer = CVorn7_0HullShaderControlPointDecomposer;

namespace {

// The shift by one in BeginKernel and the rounding in EndLoop hold for two points only.
constexpr uint32_t kPointsPerThread = 2;

} // namespace

CDecomposer::CVorn7_0HullShaderControlPointDecomposer(
    const SDecomposerSetup& setup, CControlPointShader& phase, const SHullPlan& plan)
    : CHullShaderDecomposer(setup, phase, plan), info_(phase.GetInfo()) {}

bool CDecomposer::HasLoop() const {
    return hull_.isSingleInstance && !info_.copiesPayload &&
           hull_.outputPatchSize > kPointsPerThread;
}

// Either the patch has an odd size, or more threads run than it has pairs: with 4 points and 3
// instances the threads count 6.
bool CDecomposer::HasSurplusPoints() const {
    return hull_.outputPatchSize % kPointsPerThread ||
           hull_.outputPatchSize < plan_.controlPointInstances * kPointsPerThread;
}

// ---- Beginning

void CDecomposer::BeginKernel(CVectorTranslation& t) {
    BeginPatchKernel(t);
    if (plan_.writesTrace)
        EmitKernelTraceStart(t, true);
    ReadPrimitiveId(t);
    // Cleared ahead of the loop, so that the factors outlast its rounds and a component the shader
    // leaves out is zero.
    for (const uint32_t reg : info_.tessellationFactorOutputs.GetDeclaredIndices())
        t.Alu(MOV_I, Reg(symbols_.patchFactors.Get(reg)), Int(0));

    // Instance 3 gets points 6 and 7: the upper half of the channels adds the one.
    const SLirOperand even = t.Value(SHL_I, ReadInstance(t), Int(1));
    t.Add<CVorn7HSALUInstruction>(
        {PointIndex()}, {even, Int(1)}, EHullOpcode::UADD_I_UPPER_HALF, kSimdWidth, 1u);
    if (HasLoop())
        t.GetBlocks().Loop(t, CBlockWriter::EBlock::Loop, false);
    // Stands inside the loop, so that each round takes its id from the advanced index.
    BeginPoints(t);
}

// Surplus channels compute the last point once more, so that they read nothing that isn't there.
void CDecomposer::BeginPoints(CVectorTranslation& t) const {
    const SLirOperand id = Reg(symbols_.controlPointId.Get());
    // The maximum keeps a size of 0 from wrapping round. With 3 points the second thread counts 2
    // and 3, and computes point 2 twice.
    if (HasSurplusPoints())
        t.Alu(UMIN, id, PointIndex(), t.Value(MOV_I, Int(std::max(hull_.outputPatchSize, 1u) - 1)));
    else
        t.Copy(id, PointIndex());
    EmitDefaultVectors(t, GetShaderData(), symbols_);
}

// ---- Instructions

uint32_t CDecomposer::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    return instruction.GetOpcode() == EShaderOpcode::Synchronize
               ? Translate(list, [&](CVectorTranslation& t) { Synchronize(t); })
               : CHullShaderDecomposer::DecomposeInstruction(instruction, list);
}

// Writes the outputs and waits for the other threads: behind that each point may read what the
// others have written.
void CDecomposer::Synchronize(CVectorTranslation& t) const {
    WriteOutputs(t);
    // A lone thread has no other to wait for.
    if (plan_.instanceCount == 1)
        return;
    // The barrier waits for as many threads as the plan has instances, which is why SHullPlan lets
    // them all run this phase when the shader synchronizes.
    if (auto* barrier = t.Add<CVorn7CommonSyncInstruction>({t.Temporary()},
            {Reg(symbols_.savedHeader.Get())}, ECommonOpcode::SYNC_BARRIER, kSimdWidth, false))
        barrier->SetImmediate(0, plan_.instanceCount);
}

uint32_t CDecomposer::EmitPatchConstantRead(
    const SPatchRead& read, CVorn4LIRInstructionList& list) {
    return Translate(list, [&](CVectorTranslation& t) {
        // The factors are read straight from registers, so the number must be known now.
        t.Require(!read.isRelative);
        t.Copy(Reg(symbols_.sources.Get(read.result, 0)),
            t.Declared(symbols_.patchFactors.Get(read.reg)));
    });
}

// ---- End

void CDecomposer::EndKernel(CVectorTranslation& t) {
    if (info_.copiesPayload)
        WritePayloadPoints(t);
    else
        WriteOutputs(t);
    if (HasLoop())
        EndLoop(t);
    // Follows the loop, because only then have all rounds had their say in the factors.
    WriteFactors(t);
    KeepPayload(t);
}

// Each object's offset is its clamped id times the rows per point. A surplus point therefore aims
// at the rows of a real one, and its channels must be off lest it write there too.
SLirOperand CDecomposer::MakeOutputHeader(CVectorTranslation& t) const {
    const SLirOperand row = t.Value(
        UMUL_I_16BITRESULT, Reg(symbols_.controlPointId.Get()), Int(plan_.patch.rowsPerPoint));
    const SLirOperand header = Urb(t).WithOffsets(MakePatchHeader(t), row);
    if (!HasSurplusPoints())
        return Urb(t).WithChannels(header);

    // The index of the pair's even point tells how many of the two exist.
    const SLirOperand channels = t.Value(MOV_I, Int(0));
    // The wider mask must come second, as it replaces the first. With 3 points the pair 2 and 3
    // passes 2 <= 2 but not 2 <= 1, so one vector goes out; a pair 4 and 5 passes neither. The
    // limit can be negative, as for a patch of 1, hence the signed comparison.
    for (const auto& [points, mask] :
        {std::pair{1u, uint32_t{kAllChannels}}, {2u, CUrbMessages::kBothVectors}}) {
        const SLirOperand exist = t.Test(ICMP, EComparison::LessEqual, PointIndex(),
            Int(int64_t{hull_.outputPatchSize} - points));
        t.If(exist).Alu(MOV_I, channels, Int(mask << CUrbMessages::kFirstChannelBit));
    }
    return Urb(t).WithValue(header, channels, {.element = CUrbMessages::kChannels});
}

void CDecomposer::WriteOutputs(CVectorTranslation& t) const {
    std::array<SLirOperand, kPatchRegisterCount> outputs;
    for (uint32_t reg = 0; reg < GetOutputCount(); ++reg)
        outputs[reg] = Reg(symbols_.outputs.Get(reg));
    // WriteCopies counts its offset in rows, whereas WriteVector in WriteFactors counts in
    // vectors.
    Urb(t).WriteCopies(MakeOutputHeader(t), std::span(outputs).first(GetOutputCount()),
        {.globalOffset = plan_.patch.GetFirstPointRow(), .hasObjectOffsets = true});
}

// Goes on while the even point is below the count, rounded up: both halves make the same number of
// rounds.
void CDecomposer::EndLoop(CVectorTranslation& t) const {
    CBlockWriter& blocks = t.GetBlocks();
    const uint32_t count = hull_.outputPatchSize;
    t.Alu(UADD_I, PointIndex(), PointIndex(), Int(kPointsPerThread));
    blocks.BeginLoopEnd(t, CBlockWriter::EBlock::Loop);
    // With 5 points the bound is 6, and the halves leave together at 6 and 7. Against 5 the upper
    // half would leave a round earlier.
    blocks.EndLoop(
        t, t.Test(UCMP, EComparison::Less, PointIndex(), Int(count + count % kPointsPerThread))
               .Component(kX));
}

// Copies points from the payload, where each register holds what is a row of the entry.
void CDecomposer::WritePayloadPoints(CVectorTranslation& t) const {
    if (!GetOutputCount() || !t.Require(!plan_.pullsInputs))
        return;
    std::array<SLirOperand, kMostPushedPatchVectors / SPatchLayout::kVectorsPerRow> rows;
    const uint32_t inputRows = CountPatchRows(hull_.controlPointInputs);
    uint32_t count = 0;
    for (uint32_t point = 0; point < std::min(hull_.inputPatchSize, hull_.outputPatchSize);
         ++point) {
        // Input points lie inputRows apart, but only the rows of an output point are taken: with 2
        // input rows and 1 output row, point 3 comes from input 6. The rows end up packed as in
        // the entry, so no offsets per point are needed.
        for (uint32_t row = 0; row < plan_.patch.rowsPerPoint && t.Require(row < inputRows); ++row)
            rows[count++] = Reg(symbols_.inputs.Get(point * inputRows + row));
    }
    Urb(t).WriteCopies(Urb(t).WithChannels(t.Header()), std::span(rows).first(count),
        {.globalOffset = plan_.patch.GetFirstPointRow(), .isForOneObject = true});
}

// Writes the tessellation factors as the first half of the channels has them.
void CDecomposer::WriteFactors(CVectorTranslation& t) const {
    const CShaderOutputDecl& declared = info_.tessellationFactorOutputs;
    const auto write = [&](Operand vector, uint32_t mask, uint32_t place) {
        if (mask)
            Urb(t).WriteVector(
                Urb(t).WithChannels(MakePatchHeader(t), mask), vector, {.globalOffset = place});
    };
    const CTessellationFactors factors(declared);
    // The factors go out twice: by doubleword into the header row, then by register into the
    // patch's constants, where later phases read them. An empty mask sends no message.
    const auto [low, high] = factors.Gather(t, symbols_.patchFactors);
    write(low, factors.GetMask() & kAllChannels, 0);
    write(high, factors.GetMask() >> 4, 1);
    for (const uint32_t reg : declared.GetDeclaredIndices()) {
        write(Reg(symbols_.patchFactors.Get(reg)), declared.GetRecord(reg).componentMask,
            SPatchLayout::LocateConstant(reg));
    }
}

} // namespace Dovr3D
