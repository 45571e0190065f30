// What follows a pixel shader's last instruction: fog, and the writes to the render targets.

#include <algorithm>
#include <optional>

#include "dovr3d/compiler/decomposers/pixel/pixel_decomposer.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/pixel/pixel_alu.h"
#include "dovr3d/compiler/lir/pixel/render_target_write.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

constexpr uint32_t kZ = 2;
constexpr uint32_t kAlpha = 3;

// Which source staging register each value of a write uses.
enum EStaging : uint32_t { kFirstAlpha, kCoverage, kColor, kDepth, kFogColor };

constexpr bool IsDepth(EShaderUsage usage) {
    return usage == EShaderUsage::Depth || usage == EShaderUsage::DepthGreaterEqual ||
           usage == EShaderUsage::DepthLessEqual;
}

} // namespace

// The outputs that are no plain colours. Of several for one purpose the last counts.
struct CVorn6_0PixelShaderDecomposer::SSpecialOutputs {
    explicit SSpecialOutputs(const CShaderOutputDecl& outputs) {
        for (const uint32_t reg : outputs.GetDeclaredIndices()) {
            const SShaderOutputDeclType& record = outputs.GetRecord(reg);
            for (uint32_t component = 0; component < 4; ++component) {
                const EShaderUsage usage = record.usages[component];
                if (IsDepth(usage) && (!depth || depth->reg != reg))
                    depth = {reg, component};
                else if (usage == EShaderUsage::CoverageMask)
                    coverage = {reg, component};
                else if (usage == EShaderUsage::RenderTarget && !record.usageIndices[component])
                    firstAlpha = {reg, kAlpha};
            }
        }
    }

    std::optional<SOutputComponent> depth;
    std::optional<SOutputComponent> coverage;
    // The alpha of render target 0, by which the alpha test and alpha-to-coverage go for all.
    std::optional<SOutputComponent> firstAlpha;
};

void CVorn6_0PixelShaderDecomposer::EmitEpilogue(const CLirBuilder& b) {
    WriteRenderTargets(b, true);
}

void CVorn6_0PixelShaderDecomposer::WriteRenderTargets(
    const CLirBuilder& builder, bool withColors) {
    const SSpecialOutputs special(GetShaderData().outputs);
    const uint32_t count = GetInfo().renderTargetCount;
    withColors &= count != 0;
    if (withColors && key_.hasFog) {
        ForEachRow(builder,
            [&](const CLirBuilder& b, uint32_t row) { ComputeFogFactor(b, row, special); });
    }
    if (WritesTrace())
        EmitKernelTraceEnd(builder);

    const uint32_t last = std::max(count, 1u) - 1;
    for (uint32_t target = withColors ? 0 : last; target <= last; ++target) {
        ForEachRow(builder, [&](const CLirBuilder& b, uint32_t row) {
            WriteRenderTarget(b, row, special, target, withColors);
        });
        ++writeGroup_;
    }
    KeepThreadHeader(builder);
}

void CVorn6_0PixelShaderDecomposer::WriteRenderTarget(const CLirBuilder& b, uint32_t row,
    const SSpecialOutputs& special, uint32_t target, bool withColor) const {
    const SPixelShaderInfo& info = GetInfo();
    const uint32_t reg = info.renderTargets[target].reg;
    const SRenderTargetWriteForm form = ChooseWriteForm(special, reg, withColor);
    const bool isLastTarget = target + 1 >= info.renderTargetCount;
    const SRenderTargetWriteOptions options = {.renderTarget = target,
        .needsHeader =
            info.usesDiscard || UsesPixelKill() ||
            (form.hasSourceDepth && GetAdapterFlags().IsSet(EAdapterFlag::HeaderWithDepthWrites)),
        .isLastRenderTarget = isLastTarget,
        .endsThread = isLastTarget && IsLastRow(row),
        .isForUpperSlots = symbols_.rows.MapToPayload(row) == 1,
        // Has the message saturate a replicated colour. All other colours were saturated by a move.
        .saturatesColor = form.IsReplicatedData() && info.isOutputSaturated[reg]};

    COperandList sources = ReadWrittenValues(b, row, special, form, reg);
    if (form.hasSourceZeroAlpha || target || options.needsHeader) {
        sources.Add(ThreadHeader());
        sources.Add(RowHeader(row));
    }
    const std::optional<EPixelOpcode> opcode = FindRenderTargetWrite(form);
    if (!b.Report(opcode ? kSuccess : kInvalidRequest))
        return;
    if (auto* write =
            b.Add<CVorn6PSWriteRTInstruction>({}, sources, *opcode, GetSimdWidth(), options))
        write->SetMessageGroup(writeGroup_);
}

SRenderTargetWriteForm CVorn6_0PixelShaderDecomposer::ChooseWriteForm(
    const SSpecialOutputs& special, uint32_t reg, bool withColor) const {
    const SPixelShaderInfo& info = GetInfo();
    if (info.kind == EPixelShaderKind::FastClear)
        return {.message = ERenderTargetMessage::Replicated, .isFastClear = true};
    SRenderTargetWriteForm form = {.message = GetSimdWidth() > 8
                                                  ? ERenderTargetMessage::SixteenPixels
                                                  : ERenderTargetMessage::EightPixels,
        .hasOutputMask = special.coverage.has_value(),
        .hasColor = withColor,
        .hasSourceDepth = special.depth.has_value()};
    if (info.kind == EPixelShaderKind::ReplicatedColor && !special.depth) {
        form.message = ERenderTargetMessage::Replicated;
    } else if (info.renderTargetCount > 1) {
        form.hasSourceZeroAlpha = GetAdapterFlags().IsSet(EAdapterFlag::AlphaWithEveryTarget) ||
                                  reg != (special.firstAlpha ? special.firstAlpha->reg : 0);
    }
    return form;
}

COperandList CVorn6_0PixelShaderDecomposer::ReadWrittenValues(const CLirBuilder& b, uint32_t row,
    const SSpecialOutputs& special, const SRenderTargetWriteForm& form, uint32_t reg) const {
    COperandList values;
    if (form.hasSourceZeroAlpha) {
        values.Add(
            special.firstAlpha ? ReadOutput(b, row, *special.firstAlpha, kFirstAlpha) : Float(1));
    }
    if (form.hasOutputMask)
        values.Add(ReadOutput(b, row, *special.coverage, kCoverage));
    if (form.isFastClear) {
        values.Add(ReadOutput(b, row, {reg, 0}, kColor));
    } else if (form.hasColor && form.IsReplicatedData()) {
        values.Add(GetReplicatedColor());
    } else if (form.hasColor) {
        for (uint32_t component = 0; component < symbols_.kComponents; ++component)
            values.Add(ReadColor(b, row, {reg, component}));
    }
    if (form.hasSourceDepth)
        values.Add(ReadDepth(b, row, *special.depth));
    return values;
}

SLirOperand CVorn6_0PixelShaderDecomposer::ReadOutput(
    const CLirBuilder& b, uint32_t row, SOutputComponent output, uint32_t staging) const {
    const auto [reg, component] = output;
    const SLirOperand value = Value(symbols_.sources, staging, component, row);
    if (!IsOutputIndexed(reg)) {
        b.Copy(value, Value(symbols_.outputs, reg, component, row));
        return value;
    }
    b.Move(ECommonOpcode::IRAMP_I, {value}, {});
    if (auto* read = b.Move(ECommonOpcode::READSCATTEREDSCRATCHREG, {value},
            {ThreadHeader(), value,
                Int(symbols_.scratch.indexedInputs + GetScratchOffset(reg, component, row))})) {
        read->SetOutputWriteCount(GetScratchSerial(EScratchArea::IndexedOutputs));
    }
    return value;
}

// A shader that promises to move the depth one way only is held to it.
SLirOperand CVorn6_0PixelShaderDecomposer::ReadDepth(
    const CLirBuilder& b, uint32_t row, SOutputComponent depth) const {
    const SLirOperand value = ReadOutput(b, row, depth, kDepth);
    const EShaderUsage usage = GetShaderData().outputs.GetRecord(depth.reg).usages[depth.component];
    if (usage != EShaderUsage::Depth && symbols_.sourceDepths.Get(row, 0)) {
        b.Alu(usage == EShaderUsage::DepthGreaterEqual ? FMAX : FMIN, value, value,
            Value(symbols_.sourceDepths, row));
    }
    return value;
}

SLirOperand CVorn6_0PixelShaderDecomposer::ReadColor(
    const CLirBuilder& b, uint32_t row, SOutputComponent color) const {
    const SLirOperand value = ReadOutput(b, row, color, kColor);
    if (key_.hasFog && color.component != kAlpha) {
        const SLirOperand fogColor = Value(symbols_.sources, kFogColor, color.component, row);
        b.Move(ECommonOpcode::REPLICATECOMPONENT, {fogColor},
            {Reg(symbols_.fogParameters.Get()).Element(color.component)});
        b.Add<CVorn6PSALUInstruction>({value}, {Value(symbols_.fogs, row), value, fogColor},
            EPixelOpcode::LRP, GetSimdWidth());
    }
    return value;
}

// Serves shaders whose colour is simply their primary-colour input: takes it straight from that
// input's set-up data.
SLirOperand CVorn6_0PixelShaderDecomposer::GetReplicatedColor() const {
    const CShaderInputDecl& inputs = GetShaderData().inputs;
    uint32_t color = 0;
    for (const uint32_t reg : inputs.GetDeclaredIndices()) {
        if (inputs.GetRecord(reg).usages[0] == EShaderUsage::PrimaryColor)
            color = reg;
    }
    return Regs({symbols_.attributes.Get(color, 0), symbols_.attributes.Get(color, kZ)});
}

// Computes the fog factor: how much of its own colour a pixel keeps.
void CVorn6_0PixelShaderDecomposer::ComputeFogFactor(
    const CLirBuilder& b, uint32_t row, const SSpecialOutputs& special) const {
    const SLirOperand fog = Value(symbols_.fogs, row);
    if (key_.fogTableMode == EFogTableMode::None) {
        b.Alu(FMOV, Saturate(fog), fog);
        return;
    }
    SLirOperand distance = fog;
    if (key_.fogSource == EFogSource::W) {
        distance = Value(symbols_.sourceWs, row);
    } else if (key_.fogSource == EFogSource::Depth) {
        distance = special.depth ? ReadOutput(b, row, *special.depth, kDepth)
                                 : Value(symbols_.sourceDepths, row);
    } else if (key_.fogSource != EFogSource::Input) {
        b.Report(kInvalidRequest);
    }
    // The opcodes of fog saturate by themselves.
    const EPixelOpcode opcode =
        key_.fogTableMode == EFogTableMode::Linear        ? EPixelOpcode::PIXELFOGLINEAR
        : key_.fogTableMode == EFogTableMode::Exponential ? EPixelOpcode::PIXELFOGEXP
                                                          : EPixelOpcode::PIXELFOGEXP2;
    b.Add<CVorn6PSALUInstruction>(
        {fog}, {distance, Reg(symbols_.fogParameters.Get())}, opcode, GetSimdWidth());
}

} // namespace Dovr3D
