/*
 * Writes the beginning, the input reads and the end of a domain shader's kernel. BeginKernel
 * copies the points' coordinates and the primitive's number out of the payload, where the patch's
 * handle stays for PullInput to read through. EndKernel gathers the outputs into the vectors of a
 * vertex and sends them with the message that ends the thread, so the end of the trace has to come
 * before it.
 */
#include "dovr3d/compiler/decomposers/domain/domain_decomposer.h"

#include "dovr3d/compiler/backend/symbols/domain_symbol_table.h"
#include "dovr3d/compiler/decomposers/vertex_header.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/shaders/domain_shader.h"

namespace Dovr3D {

using enum EParallelOpcode;
using CDecomposer = CVorn7DomainShaderDecomposer;

SPatchLayout GetPatchLayout(const CDomainShader& shader) {
    return {shader.GetInfo().patchConstantInputs, shader.GetData().controlPointInputs};
}

CDecomposer::CVorn7DomainShaderDecomposer(const SDecomposerSetup& setup, CDomainShader& shader)
    : CPatchStageDecomposer(
          setup, shader, shader.GetInfo().controlPointCount, shader.PullsControlPoints()),
      symbols_(static_cast<const CVorn7DomainShaderSymbolTable&>(setup.symbols)),
      patch_(GetPatchLayout(shader)) {}

bool CDecomposer::WritesTrace() const {
    return GetStageShader()->GetKernelTraceMode() == 1;
}

void CDecomposer::BeginKernel(CVectorTranslation& t) {
    BeginPatchKernel(t);
    if (WritesTrace())
        EmitKernelTraceStart(t);
    EmitDefaultVectors(t, GetShaderData(), symbols_);
    const SLirOperand payload = Reg(symbols_.patchPayload.Get());
    t.Copy(Reg(symbols_.systemValue.Get()), payload);
    // The number stands in the second half alone, so that half is replicated first and both
    // vertices read the same w.
    if (GetShaderData().readsPrimitiveId)
        t.Alu(IMOV, Reg(symbols_.primitiveId.Get()), t.ReplicateHalf(payload, 1).Component(kW));
}

SLirOperand CDecomposer::PullInput(CVectorTranslation& t, const SRegisterAddress& address) {
    const bool isConstant = address.type == ERegisterType::PatchConstant;
    const SRegisterIndex& point = address.second;
    // A constant takes no vertex index. A fixed control point must lie below the input vertex
    // count; a relative one is known only at run time.
    t.Require(
        isConstant ? !point.IsGiven() : point.isRelative || point.offset < GetInputVertexCount());
    const uint32_t reg = address.GetFlatNumber(), pointSize = patch_.GetPointSize();
    const SLirOperand index = t.AddVertices(t.ReadElement(address.first, reg, kPatchRegisterCount),
        t.ReadElement(point, point.offset, GetInputVertexCount()), pointSize);
    // Sums what is known while the kernel is written. A relative part counts as 0 here, as it
    // comes in through the index. Register 1 of point 2, with points of 3 vectors, lies 2 * 3 + 1
    // = 7 after the first point.
    const uint32_t place = (isConstant ? SPatchLayout::LocateConstant(0) : patch_.LocatePoints()) +
                           (address.first.isRelative ? 0 : reg) +
                           (point.isRelative ? 0 : point.offset * pointSize);
    const SLirOperand handle = Reg(symbols_.patchPayload.Get()).Component(kW);
    const SLirOperand header = Urb(t).WithChannels(Urb(t).WithHandle(t.Header(), handle));
    // Without a run-time index the place goes into the message itself; otherwise it is added to
    // the index.
    if (index.IsNone())
        return Urb(t).ReadVector(header, place, kNoOperand);
    return Urb(t).ReadVector(header, 0, t.Value(IADD_I, index, Int(place)));
}

void CDecomposer::EndKernel(CVectorTranslation& t) {
    const auto readOutput = [&](uint32_t reg) { return Reg(symbols_.outputs.Get(reg)); };
    const CVertexVectors vertex = BuildVertex(t, GetShaderData(), symbols_, readOutput);
    if (WritesTrace())
        EmitKernelTraceEnd(t);
    Urb(t).WriteCopies(Urb(t).WithChannels(t.Header()), vertex.Get(), {.endsThread = true});
}

} // namespace Dovr3D
