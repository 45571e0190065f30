#include <algorithm>
#include <optional>

#include "containers/stack.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/dominator_walk.h"
#include "dovr3d/compiler/passes/loads/scattered_constants.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CMovement = CVorn4CommonDataMovementInstruction;
using enum EScatteredConstantMode;

constexpr uint32_t kDoublewordsPerConstant = 4;
constexpr uint32_t kComponents = 4;

// Which destination holds x * factor, when that is what the instruction computes from its source 0
// and a constant.
std::optional<uint32_t> FindMultiple(const CVorn4LIRInstruction& instruction, uint32_t factor) {
    if (instruction.GetKind() != EInstructionKind::ChannelSerialAlu ||
        !IsPlainResult(instruction) || !instruction.IsImmediate(1) ||
        !instruction.Source(0).count || instruction.Source(0).isReplicatedVector ||
        !IsUnmodified(instruction, 0))
        return std::nullopt;
    const uint32_t value = instruction.GetImmediate(1);
    if (instruction.Is(EAluOpcode::SHL) && value < 32 && 1u << value == factor)
        return 0;
    // The second destination gets the product's lower half.
    if (instruction.Is(EAluOpcode::IMUL) && value == factor)
        return 1;
    return std::nullopt;
}

class CScatteredConstantGrouping {
public:
    CScatteredConstantGrouping(CVorn4LIRControlFlowGraph& graph, EScatteredConstantMode mode,
        SScatteredConstants& constants)
        : graph_(graph), mode_(mode), constants_(constants), table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        return WalkDominatorTree(
            graph_,
            [&](CBlock& block) {
                return scopes_.Push(openCount_) ? GroupLoads(block) : kOutOfMemory;
            },
            [&](CBlock&) { openCount_ = scopes_.Pop(); });
    }

private:
    uint32_t GroupLoads(CBlock& block) {
        for (CBlock::CPosition position = block.GetInstructions().Begin();
             position != block.GetInstructions().End(); ++position) {
            SScatteredConstantGroup place;
            if (!DescribeLoad(**position, place))
                continue;
            const auto& load = static_cast<const CMovement&>(**position);
            SScatteredConstantLoad member = {
                .block = &block, .position = position, .component = load.GetConstantOffset()};
            const bool isGrouped = JoinGroup(place, member);
            // Only what all channels of the thread agree on can be loaded for all of them.
            if (!isGrouped && load.passState.uniformRegion)
                continue;
            if ((!isGrouped && !OpenGroup(place, member)) || !constants_.loads.Append(member))
                return kOutOfMemory;
        }
        return kSuccess;
    }

    // Answers false for an instruction that can't join a group.
    bool DescribeLoad(
        const CVorn4LIRInstruction& instruction, SScatteredConstantGroup& place) const {
        const bool isIndexed = instruction.Is(ECommonOpcode::LOADSCATTEREDCONSTANT);
        if (instruction.GetKind() != EInstructionKind::DataMovement ||
            (!isIndexed && !instruction.Is(ECommonOpcode::LOADSCATTEREDCONSTANT_I)) ||
            instruction.HasDynamicSurfaceIndex())
            return false;
        const auto& load = static_cast<const CMovement&>(instruction);
        if (load.GetConstantOffset() >= kComponents)
            return false;
        place.simdWidth = load.GetSimdWidth();
        place.opcode = load.GetCommonOpcode();
        place.buffer = load.GetConstantBuffer();
        place.offsets[0] = load.GetImmediate(0);
        place.componentMask = 1u << load.GetConstantOffset();
        return !isIndexed || FindIndex(load.SourceRegisters(load.HasMessageHeader()), place);
    }

    // The load counts its index in doublewords; one load for all channels needs it counted in
    // constants.
    bool FindIndex(std::span<const uint32_t> scaled, SScatteredConstantGroup& place) const {
        const CVorn4LIRInstruction* const scaling =
            scaled.empty() ? nullptr : table_.GetInstruction(scaled[0]);
        const auto destination =
            scaling ? FindMultiple(*scaling, kDoublewordsPerConstant) : std::nullopt;
        if (!destination ||
            !std::ranges::equal(scaling->DestinationRegisters(*destination), scaled))
            return false;
        place.indexElement = scaling->Source(0).subRegister;
        place.indexRegister = FindCopySource(table_, scaling->SourceRegisters(0)[0]);
        return true;
    }

    // ---- Groups. A group is open while its first load dominates the block that is visited.

    bool OpenGroup(const SScatteredConstantGroup& place, SScatteredConstantLoad& member) {
        member.group = constants_.groups.GetSize();
        return constants_.groups.Append(place) && open_.SetElement(openCount_++, member.group);
    }

    bool JoinGroup(const SScatteredConstantGroup& place, SScatteredConstantLoad& member) {
        for (uint32_t i = openCount_; i--;) {
            const bool isInBlock = i >= scopes_.Top();
            if (!isInBlock && (mode_ == SinglesInBlock || mode_ == PairsInBlock))
                return false;
            member.group = open_.GetElement(i);
            SScatteredConstantGroup& group = constants_.groups.GetElement(member.group);
            if (group.HasSamePlace(place) && Join(group, place.offsets[0], isInBlock, member))
                return true;
        }
        return false;
    }

    bool Join(SScatteredConstantGroup& group, uint32_t offset, bool isInBlock,
        SScatteredConstantLoad& member) const {
        const bool mayPair = mode_ == PairsAnywhere || (isInBlock && mode_ != SinglesInBlock);
        const bool mayGrow = isInBlock || mode_ == PairsGrowAnywhere || mode_ == PairsAnywhere;
        if (group.isPair && !mayGrow)
            return false;
        if (offset != group.offsets[0]) {
            if (group.isPair ? offset != group.offsets[1] : !mayPair)
                return false;
            group.isPair = true;
            group.offsets[1] = offset;
            member.component += kComponents;
        }
        group.componentMask |= 1u << member.component;
        return true;
    }

    CVorn4LIRControlFlowGraph& graph_;
    const EScatteredConstantMode mode_;
    SScatteredConstants& constants_;
    const CVorn4SSAMappingTable& table_;
    Ktl::CDynamicArray<uint32_t, CAllocator> open_;
    uint32_t openCount_ = 0;
    // How many groups were open when the walk came to each block.
    Ktl::CStack<uint32_t, CAllocator> scopes_;
};

} // namespace

uint32_t GroupScatteredConstantLoads(
    CVorn4LIRControlFlowGraph& graph, EScatteredConstantMode mode, SScatteredConstants& constants) {
    return mode == Off ? kSuccess : CScatteredConstantGrouping(graph, mode, constants).Run();
}

} // namespace Dovr3D
