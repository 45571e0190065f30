#include "dovr3d/compiler/passes/registers/three_source_pairs.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

struct SPairOfOpcode {
    EInstructionKind kind;
    uint32_t opcode;
    SThreeSourcePair sources;
};

constexpr SPairOfOpcode Serial(EAluOpcode opcode, SThreeSourcePair sources) {
    return {EInstructionKind::ChannelSerialAlu, static_cast<uint32_t>(opcode), sources};
}
constexpr SPairOfOpcode Parallel(EParallelOpcode opcode, SThreeSourcePair sources) {
    return {EInstructionKind::ChannelParallelAlu, static_cast<uint32_t>(opcode), sources};
}

constexpr SPairOfOpcode kPairs[] = {
    Serial(EAluOpcode::FMAD, {0, 1}),
    Serial(EAluOpcode::DMAD, {0, 1}),
    Serial(EAluOpcode::FLERP, {1, 2}),
    Serial(EAluOpcode::UBFE, {1, 2}),
    Serial(EAluOpcode::IBFE, {1, 2}),
    Serial(EAluOpcode::BFI, {2, 3}),
    Parallel(EParallelOpcode::FMAD_II, {0, 1}),
    Parallel(EParallelOpcode::FMAD_IR, {0, 1}),
    Parallel(EParallelOpcode::FMAD_RI, {0, 1}),
    Parallel(EParallelOpcode::FMAD, {0, 1}),
    Parallel(EParallelOpcode::DMAD, {0, 1}),
    Parallel(EParallelOpcode::FLERP, {1, 2}),
    Parallel(EParallelOpcode::UBFE, {1, 2}),
    Parallel(EParallelOpcode::IBFE, {1, 2}),
    Parallel(EParallelOpcode::BFI, {2, 3}),
};

template <class Visit>
void ForEachPair(const CVorn4LIRControlFlowGraph& graph, uint32_t firstVirtual,
    uint32_t registerCount, Visit visit) {
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            const auto pair = GetThreeSourcePair(*instruction);
            if (!pair || std::max(pair->first, pair->second) >= instruction->GetSourceCount())
                continue;
            const auto first = instruction->SourceRegisters(pair->first);
            const auto second = instruction->SourceRegisters(pair->second);
            if (first.empty() || second.empty() || first[0] == second[0] ||
                std::max(first[0], second[0]) < firstVirtual ||
                std::max(first[0], second[0]) >= registerCount)
                continue;
            visit(first[0], second[0]);
            visit(second[0], first[0]);
        }
    }
}

} // namespace

std::optional<SThreeSourcePair> GetThreeSourcePair(const CVorn4LIRInstruction& instruction) {
    const auto* const found = std::ranges::find_if(kPairs, [&](const SPairOfOpcode& pair) {
        return pair.kind == instruction.GetKind() && pair.opcode == instruction.GetOpcode();
    });
    return found == std::end(kPairs) ? std::nullopt : std::optional(found->sources);
}

uint32_t CVorn4ThreeSourcePairGraph::Build(const CVorn4LIRControlFlowGraph& graph,
    const SPlatformDescriptor& descriptor, uint32_t firstVirtualRegister, uint32_t registerCount) {
    registers_.Delete();
    ends_.Delete();
    if (!ends_.Resize(registerCount))
        return kOutOfMemory;
    uint32_t partnerCount = 0;
    const auto forEachPair = [&](auto visit) {
        ForEachPair(graph, firstVirtualRegister, registerCount, visit);
    };
    forEachPair([&](uint32_t reg, uint32_t) {
        ++ends_.GetElement(reg);
        ++partnerCount;
    });
    if (!partners_.Resize(partnerCount))
        return kOutOfMemory;

    const uint32_t many = descriptor.renderCoreGeneration == kGeneration6 ? 2 : 4;
    for (const bool hasMany : {true, false}) {
        for (uint32_t reg = 0; reg < registerCount; ++reg) {
            const uint32_t count = ends_.GetElement(reg);
            if (count && (count >= many) == hasMany && !registers_.Append(reg))
                return kOutOfMemory;
        }
    }

    // Turns the counts into the places where each register's partners begin. Filling the partners
    // in moves these places to their ends.
    uint32_t begin = 0;
    for (uint32_t& end : ends_)
        begin += std::exchange(end, begin);
    forEachPair([&](uint32_t reg, uint32_t partner) {
        partners_.GetElement(ends_.GetElement(reg)++) = partner;
    });
    return kSuccess;
}

std::span<const uint32_t> CVorn4ThreeSourcePairGraph::GetPartners(uint32_t reg) const {
    const uint32_t begin = reg ? ends_.GetElement(reg - 1) : 0;
    return {partners_.begin() + begin, ends_.GetElement(reg) - begin};
}

} // namespace Dovr3D
