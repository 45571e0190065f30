#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"

#include <algorithm>
#include <utility>

#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

namespace Dovr3D {

bool IsVectorInstruction(const CVorn4LIRInstruction& instruction) {
    if (instruction.GetKind() == EInstructionKind::FlowControl)
        return static_cast<const CVorn6CommonFlowControlInstruction&>(instruction).IsAlign16();
    return instruction.GetKind() == EInstructionKind::ChannelParallelAlu ||
           instruction.GetKind() == EInstructionKind::ChannelParallelComparison;
}

bool Computes(const CVorn4LIRInstruction* instruction, const SCommonOperation& operation) {
    if (!instruction)
        return false;
    switch (instruction->GetKind()) {
    case EInstructionKind::ChannelSerialAlu:
        return instruction->Is(operation.serial);
    case EInstructionKind::ChannelParallelAlu:
        return instruction->Is(operation.parallel);
    default:
        return false;
    }
}

bool IsSerialSelect(const CVorn4LIRInstruction& instruction) {
    return instruction.GetKind() == EInstructionKind::ChannelSerialAlu &&
           (instruction.Is(EAluOpcode::FSEL) || instruction.Is(EAluOpcode::ISEL) ||
               instruction.Is(EAluOpcode::USEL));
}

bool IsPlainResult(const CVorn4LIRInstruction& instruction) {
    return !instruction.IsPredicated() && !instruction.IsDestinationSaturated(0);
}

bool CanSaturateResult(const CVorn4LIRInstruction& instruction) {
    EUType type = EUType::UD;
    if (instruction.GetKind() == EInstructionKind::ChannelSerialAlu)
        type = GetAluOperation(static_cast<EAluOpcode>(instruction.GetOpcode())).resultType;
    else if (instruction.GetKind() == EInstructionKind::ChannelParallelAlu)
        type =
            GetParallelOperation(static_cast<EParallelOpcode>(instruction.GetOpcode())).resultType;
    // Mathematical functions don't clamp.
    return type == EUType::F && !instruction.IsExtendedMath() && !instruction.IsPredicated();
}

bool IsUnmodified(const CVorn4LIRInstruction& instruction, uint32_t source) {
    return !instruction.IsSourceNegated(source) && !instruction.IsSourceAbsolute(source);
}

bool IsPlainRegister(const CVorn4LIRInstruction& instruction, uint32_t source) {
    const SReadSlot& slot = instruction.Source(source);
    return slot.count && !slot.isScalar && !slot.isReplicatedVector &&
           IsUnmodified(instruction, source);
}

bool CoverSameChannels(const CVorn4LIRInstruction& first, const CVorn4LIRInstruction& second) {
    return first.GetSimdWidth() == second.GetSimdWidth() &&
           first.GetQuarter() == second.GetQuarter();
}

void CopyPassState(const CVorn4LIRInstruction& from, CVorn4LIRInstruction& to) {
    to.SetQuarter(from.GetQuarter());
    to.SetFlags(from.GetFlags());
    to.passState.uniformMark = from.passState.uniformMark;
    to.passState.uniformRegion = from.passState.uniformRegion;
    to.passState.block = from.passState.block;
}

uint32_t CopyOperand(const CVorn4LIRInstruction& from, uint32_t fromSource,
    CVorn4LIRInstruction& to, uint32_t toSource) {
    if (!from.Source(fromSource).count && from.IsImmediate(fromSource)) {
        to.SetSourceImmediate(toSource, from.GetImmediate(fromSource));
        return kSuccess;
    }
    to.Source(toSource).swizzle = from.Source(fromSource).swizzle;
    to.SetSourceNegate(toSource, from.IsSourceNegated(fromSource));
    to.SetSourceAbsolute(toSource, from.IsSourceAbsolute(fromSource));
    return to.CopySource(from, fromSource, toSource);
}

uint32_t ReplaceReads(CVorn4LIRInstruction& reader, std::span<uint32_t> source,
    std::span<const uint32_t> registers, CVorn4SSAMappingTable& table) {
    if (source.size() != registers.size())
        return kInvalidRequest;
    uint32_t result = kSuccess;
    for (size_t i = 0; i < source.size() && Succeeded(result); ++i) {
        const uint32_t old = std::exchange(source[i], registers[i]);
        const auto read = reader.ReadRegisters();
        if (std::ranges::find(read, old) == read.end())
            result = table.RemoveUse(old, &reader);
        if (Succeeded(result))
            result = table.AddUse(source[i], &reader);
    }
    return result;
}

uint32_t ReplaceResult(CVorn4LIRInstruction& writer, std::span<const uint32_t> registers,
    CVorn4SSAMappingTable& table) {
    const auto results = writer.DestinationRegisters(0);
    if (results.size() != registers.size())
        return kInvalidRequest;
    uint32_t result = kSuccess;
    for (size_t i = 0; i < results.size() && Succeeded(result); ++i) {
        result = table.SetInstruction(std::exchange(results[i], registers[i]), nullptr);
        if (Succeeded(result))
            result = table.SetInstruction(results[i], &writer);
    }
    return result;
}

} // namespace Dovr3D
