#include "dovr3d/compiler/translators/shader_decomposer.h"

#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/kernel_trace.h"
#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kTraceWidth = 8;

uint32_t AppendRoundingMode(
    const SDecomposerSetup& setup, ECommonOpcode opcode, CVorn4LIRInstructionList& list) {
    CVorn4CommonDataMovementInstruction* instruction = nullptr;
    const uint32_t result =
        CVorn4CommonDataMovementInstruction::Create(list.GetPool(), setup.descriptor, opcode,
            setup.simdWidth, setup.symbols.GetRegistersPerValue(), instruction);
    return Succeeded(result) ? list.Append(instruction) : result;
}

// Staging registers, which hold nothing before a kernel's first instruction and behind its last.
struct STraceScratch {
    uint32_t atStart;
    uint32_t atEnd;
    uint32_t message[3];
};

STraceScratch FindTraceScratch(const CVorn4ShaderSymbolTable& symbols, EChannelLayout layout) {
    if (layout == EChannelLayout::Parallel) {
        const auto& table = static_cast<const CVorn4ChannelParallelShaderSymbolTable&>(symbols);
        const auto& results = table.results;
        return {table.sources.Get(1, 0), results.Get(1, 0),
            {results.Get(2, 0), results.Get(2, 1), results.Get(2, 2)}};
    }
    const auto& table = static_cast<const CVorn4ChannelSerialShaderSymbolTable&>(symbols);
    const auto& results = table.results;
    return {table.sources.Get(1, 0, 0, 0), results.Get(1, 0, 0, 0),
        {results.Get(2, 0, 0, 0), results.Get(2, 1, 0, 0), results.Get(2, 2, 0, 0)}};
}

template <class Fill>
uint32_t AppendTrace(
    CVorn4LIRInstructionList& list, ECommonOpcode opcode, bool usesLastRegisters, Fill fill) {
    CVorn7CommonKernelTraceInstruction* instruction = nullptr;
    const uint32_t result = CVorn7CommonKernelTraceInstruction::Create(
        list.GetPool(), opcode, kTraceWidth, 1, usesLastRegisters, instruction);
    if (!Succeeded(result))
        return result;
    instruction->SetFlags(kNoMask);
    fill(*instruction);
    return list.Append(instruction);
}

} // namespace

uint32_t CVorn4ShaderDecomposer::SetRoundingMode(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    using enum EShaderOpcode;
    switch (instruction.GetOpcode()) {
    case FloatToHalfTowardZero:
    case SignedToFloatTowardZero:
    case UnsignedToFloatTowardZero:
        return AppendRoundingMode(setup_, ECommonOpcode::SET_RTZ, list);
    case FloatToHalfUp:
    case SignedToFloatUp:
    case UnsignedToFloatUp:
        return AppendRoundingMode(setup_, ECommonOpcode::SET_RTPI, list);
    case FloatToHalfDown:
    case SignedToFloatDown:
    case UnsignedToFloatDown:
        return AppendRoundingMode(setup_, ECommonOpcode::SET_RTNI, list);
    default:
        return kInvalidRequest;
    }
}

uint32_t CVorn4ShaderDecomposer::RestoreRoundingMode(CVorn4LIRInstructionList& list) {
    return AppendRoundingMode(setup_, ECommonOpcode::SET_RTNE, list);
}

uint32_t CVorn4ShaderDecomposer::EmitKernelTraceStart(
    CVorn4LIRInstructionList& list, EChannelLayout layout, bool usesLastRegisters) {
    const uint32_t number = setup_.symbols.trace.Get(0);
    const uint32_t record = setup_.symbols.trace.Get(1);
    const uint32_t result = AppendTrace(list, ECommonOpcode::IPTRACE, usesLastRegisters,
        [&](CVorn4LIRInstruction& trace) { trace.DestinationRegisters(0)[0] = record; });
    if (!Succeeded(result))
        return result;
    return AppendTrace(
        list, ECommonOpcode::PROLOGTRACE, usesLastRegisters, [&](CVorn4LIRInstruction& trace) {
            trace.DestinationRegisters(0)[0] = number;
            trace.DestinationRegisters(1)[0] = FindTraceScratch(setup_.symbols, layout).atStart;
            trace.DestinationRegisters(2)[0] = record;
            trace.SourceRegisters(0)[0] = record;
            trace.SetImmediate(0, setup_.simdWidth);
        });
}

uint32_t CVorn4ShaderDecomposer::EmitKernelTraceEnd(
    CVorn4LIRInstructionList& list, EChannelLayout layout) {
    const STraceScratch scratch = FindTraceScratch(setup_.symbols, layout);
    return AppendTrace(list, ECommonOpcode::EPILOGTRACE, false, [&](CVorn4LIRInstruction& trace) {
        trace.SourceRegisters(0)[0] = setup_.symbols.trace.Get(0);
        trace.SourceRegisters(1)[0] = scratch.atEnd;
        trace.SourceRegisters(2)[0] = setup_.symbols.trace.Get(1);
        CVorn4LIRInstruction::CopyRegisters(scratch.message, trace.DestinationRegisters(0));
    });
}

} // namespace Dovr3D
