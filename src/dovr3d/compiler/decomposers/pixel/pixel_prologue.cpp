// What precedes a pixel shader's first instruction: every input gets its value from the payload.

#include "dovr3d/compiler/decomposers/pixel/interpolation_mode.h"
#include "dovr3d/compiler/decomposers/pixel/pixel_decomposer.h"
#include "dovr3d/compiler/lir/channel_serial/sample.h"
#include "dovr3d/compiler/lir/pixel/pixel_alu.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EAluOpcode;

// Inputs come first because the shader's instructions read them, and the trace comes before even
// those. The call stack and the reciprocal size are set up once for the thread, so they stand
// outside the loop over the rows and use the unsplit builder.
void CVorn6_0PixelShaderDecomposer::EmitPrologue(const CLirBuilder& builder) {
    if (WritesTrace())
        EmitKernelTraceStart(builder);
    const CShaderInputDecl& inputs = GetShaderData().inputs;
    ForEachRow(builder, [&](const CLirBuilder& b, uint32_t row) {
        // Both centroid sets are patched before any input is set up, because Interpolate reads the
        // patched registers. It also frees flag 0 of the row, which a face input uses again.
        PatchBarycentrics(b, row, EInterpolationMode::LinearCentroid);
        PatchBarycentrics(b, row, EInterpolationMode::LinearNoPerspectiveCentroid);
        for (const uint32_t reg : inputs.GetDeclaredIndices()) {
            for (uint32_t component = 0; component < symbols_.kComponents; ++component) {
                if (inputs.GetRecord(reg).componentMask >> component & 1)
                    SetUpInput(b, row, reg, component);
            }
        }
        // The fog's value is found apart from the declared inputs, in a block of its own, so it
        // does not depend on the register's component mask.
        if (key_.ReadsFogInput()) {
            Interpolate(b, row, Value(symbols_.fogs, row), key_.fogRegister, key_.fogComponent,
                GetFogInterpolation(key_, inputs));
        }
        DefineOutputsAndTemporaries(b, row);
    });
    EmitCallStackSetup(builder);
    FindReciprocalSize(builder);
}

EInterpolationMode CVorn6_0PixelShaderDecomposer::GetStandInMode(EInterpolationMode mode) const {
    using enum EInterpolationMode;
    if (!GetAdapterFlags().IsSet(EAdapterFlag::PatchUnlitCentroids))
        return None;
    if (mode == LinearCentroid && GetInfo().hasCentroidInputs)
        return Linear;
    if (mode == LinearNoPerspectiveCentroid && GetInfo().hasNoPerspectiveCentroidInputs)
        return LinearNoPerspective;
    return None;
}

// Gives other coordinates to pixels that are not covered: they have no centroid, but their
// neighbours' gradients need a value.
void CVorn6_0PixelShaderDecomposer::PatchBarycentrics(
    const CLirBuilder& b, uint32_t row, EInterpolationMode mode) const {
    const EInterpolationMode standIn = GetStandInMode(mode);
    const auto& sets = symbols_.barycentrics;
    // A zero register in the table counts as a set that is not there, so there is nothing to
    // patch.
    if (standIn == EInterpolationMode::None || !sets.Get(row, mode, 0))
        return;
    const SLirOperand isCovered = Flag(0, row);
    b.Add<CVorn6PSALUInstruction>(
        {isCovered}, {RowHeader(row)}, EPixelOpcode::PIXELMASK, GetSimdWidth());
    // Two coordinates for each half, in the order of the registers: with two halves, i = 0 and 1
    // belong to half 0, and i = 2 and 3 to half 1. The quarter moves along with the half, so each
    // move tests the flag bits of its own channels.
    for (uint32_t i = 0; i < 2 * symbols_.GetHalfCount(); ++i) {
        const uint32_t half = i / 2;
        b.With({.quarter = b.GetForm().quarter + half})
            .If(!isCovered)
            .Alu(IMOV, Reg(sets.Get(row, mode, i)), Reg(sets.Get(row, standIn, i)));
    }
}

void CVorn6_0PixelShaderDecomposer::SetUpInput(
    const CLirBuilder& b, uint32_t row, uint32_t reg, uint32_t component) const {
    const SShaderInputDeclType& input = GetShaderData().inputs.GetRecord(reg);
    const SLirOperand value = Value(symbols_.inputs, reg, component, row);
    switch (input.usages[component]) {
    case EShaderUsage::Position:
        SetUpPosition(b, row, value, component);
        break;
    case EShaderUsage::Face:
        b.Add<CVorn6PSALUInstruction>(
            {Flag(0, row)}, {ThreadHeader()}, EPixelOpcode::FRONTFACING, GetSimdWidth());
        // The value is loaded with 1 first so that the select can use it as its register source:
        // channels with the flag set keep 1, the others get -1.
        b.Alu(MOV_I, value, Float(1.0f));
        b.Select(FSEL, value, Flag(0, row), value, Float(-1.0f));
        break;
    case EShaderUsage::SampleIndex:
        b.Add<CVorn6PSALUInstruction>({value},
            {Reg(symbols_.samplePositions.Get()), ThreadHeader()},
            IsVorn6() ? EPixelOpcode::SIMD_VORN6_SAMPLEINDEX : EPixelOpcode::SIMD_VORN7_SAMPLEINDEX,
            GetSimdWidth());
        break;
    default:
        Interpolate(b, row, value, reg, component, GetInterpolation(key_, input, component));
        break;
    }
    // This stands behind the switch so that the value is complete, whichever usage made it. The
    // copy in scratch memory is additional, and the register stays valid for direct reads.
    if (input.isIndexable && IsIndexedInputStrided()) {
        b.Move(ECommonOpcode::WRITEBLOCKSCRATCHREG_I, {},
            {ThreadHeader(), value, Int(GetScratchOffset(reg, component, row))});
    }
}

void CVorn6_0PixelShaderDecomposer::SetUpPosition(
    const CLirBuilder& b, uint32_t row, const SLirOperand& value, uint32_t component) const {
    enum { kX, kY, kZ };
    // X and Y are worked out from the row's header. Z and W are copied from the depths and Ws that
    // the symbol table holds for the row.
    if (component <= kY) {
        b.Add<CVorn6PSALUInstruction>({value}, {RowHeader(row)},
            component == kX ? EPixelOpcode::FX : EPixelOpcode::FY, GetSimdWidth());
    } else {
        b.Copy(value, Value(component == kZ ? symbols_.sourceDepths : symbols_.sourceWs, row));
    }
}

// Finds one component of an input for one row. Constant modes read the plane's last number alone,
// and all others go through InterpolateAt with a set of coordinates that may have to be gathered
// first.
void CVorn6_0PixelShaderDecomposer::Interpolate(const CLirBuilder& b, uint32_t row,
    const SLirOperand& value, uint32_t reg, uint32_t component, EInterpolationMode mode) const {
    // How a component changes across the triangle is told by four numbers, of which the last is its
    // constant part. A register has those of two components.
    constexpr uint32_t kPlaneSize = 4;
    // This leans on the order of the enumeration: Constant and whatever precedes it need no
    // coordinates. A new mode that interpolates must come behind it.
    if (mode <= EInterpolationMode::Constant) {
        // Odd components have the second plane of the register: component 2 reads element 0 * 4 +
        // 3 = 3, and component 3 reads element 1 * 4 + 3 = 7.
        b.Move(ECommonOpcode::REPLICATECOMPONENT, {value},
            {Reg(symbols_.attributes.Get(reg, component))
                    .Element(component % 2 * kPlaneSize + kPlaneSize - 1)});
        return;
    }
    // The barycentric coordinates must lie in neighbouring registers, of which the first is an even
    // one on generation 6.
    SLirOperand barycentrics = Barycentrics(symbols_.barycentrics, row, mode);
    // Two cases need a joined copy: an odd first register on generation 6, and a set that
    // PatchBarycentrics has changed for some of the channels.
    if ((IsVorn6() && barycentrics.GetRegister() % 2) ||
        GetStandInMode(mode) != EInterpolationMode::None) {
        const std::array parts = {Reg(barycentrics.GetRegister(0)),
            Reg(barycentrics.GetRegister(1)), Reg(barycentrics.GetRegister(2)),
            Reg(barycentrics.GetRegister(3))};
        // The joined copy goes to the row's block for computed coordinates, which every such call
        // writes anew, so the interpolation must follow at once. The copy ignores the channel
        // mask, so that uncovered pixels have coordinates too. It takes two parts with one half
        // and all four with two.
        barycentrics = Barycentrics(symbols_.computedBarycentrics, row);
        b.NoMask().Join(
            ECommonOpcode::JOINREG, barycentrics, {parts.data(), 2 * symbols_.GetHalfCount()});
    }
    InterpolateAt(b, barycentrics, value, reg, component);
}

// The caller vouches for coordinates that lie as the instruction wants them. The opcode chooses
// between the two planes of an attribute register: components 0 and 2 use the first, 1 and 3 the
// second.
void CVorn6_0PixelShaderDecomposer::InterpolateAt(const CLirBuilder& b,
    const SLirOperand& barycentrics, const SLirOperand& value, uint32_t reg,
    uint32_t component) const {
    b.Alu(component % 2 ? FBARYCENTRICINTERPOLATE2 : FBARYCENTRICINTERPOLATE, value,
        Reg(symbols_.attributes.Get(reg, component)), barycentrics);
}

// The passes want a beginning for every value. Outputs begin as (0, 0, 0, 1).
void CVorn6_0PixelShaderDecomposer::DefineOutputsAndTemporaries(
    const CLirBuilder& b, uint32_t row) const {
    constexpr uint32_t kAlpha = 3;
    const SShaderData& data = GetShaderData();
    for (uint32_t component = 0; component < symbols_.kComponents; ++component) {
        for (const uint32_t reg : data.outputs.GetDeclaredIndices()) {
            b.Alu(MOV_I, Value(symbols_.outputs, reg, component, row),
                Float(component == kAlpha ? 1.0f : 0.0f));
        }
        // The walk ends at the first register that is not declared, so it covers one unbroken run
        // from the lowest index: with 0 to 2 declared, it stops at 3.
        for (uint32_t reg = data.temporaries.GetLowestIndex(); data.temporaries.IsDeclared(reg);
             ++reg)
            b.Init(Reg(symbols_.GetTemporary(reg, component, row, 0)), symbols_.GetHalfCount());
    }
}

// Asks once for the size of one resource and keeps its reciprocal in a register. Nothing is
// written where the adapter does not need it or the table names no resource.
void CVorn6_0PixelShaderDecomposer::FindReciprocalSize(const CLirBuilder& builder) const {
    if (!GetAdapterFlags().IsSet(EAdapterFlag::KernelAddsTexelOffsets) ||
        symbols_.reciprocalSizeResource == symbols_.kNoResource)
        return;
    // One result serves the whole thread, so it must be written whichever channels are enabled.
    const CLirBuilder b = builder.With({.flags = kNoMask});
    const SLirOperand size = Reg(symbols_.reciprocalSize.Get());
    if (auto* query =
            b.Add<CVorn6CSSampleInstruction>({size}, {}, SCALAR_RESINFO_UINT, 1u, SSampleOptions{}))
        query->SetResourceIndex(symbols_.reciprocalSizeResource);
    // The size arrives as an integer and is changed in place, so the conversion must come before
    // the reciprocal: 256 becomes 256.0, then 0.00390625.
    b.Alu(ITOF, size, size);
    b.Alu(FRCP, size, size);
}

} // namespace Dovr3D
