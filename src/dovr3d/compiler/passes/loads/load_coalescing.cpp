/*
 * Replaces loads that read the same sixteen bytes of a buffer by one load of all four components.
 * In each basic block, a pass over the instructions first sorts the loads into groups that share a
 * piece. Then the members are gone through, and the first one of a group with at least two loads
 * has the new load and its split made. The replacements are gathered over all basic blocks and
 * applied to the readers at the end. The old loads and splits aren't removed here.
 */
#include "dovr3d/compiler/passes/loads/load_coalescing.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/load_vorn7.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/register_collection.h"
#include "dovr3d/compiler/passes/loads/load_address.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CPosition = CBlock::CPosition;
using enum EAluOpcode;

constexpr uint32_t kComponents = 4;
constexpr uint32_t kPieceSize = kComponents * sizeof(uint32_t);

// Sixteen bytes of a buffer, which one load can bring.
struct SPiece {
    EAluOpcode opcode{};
    uint32_t resource = 0;
    uint32_t simdWidth = 0;
    uint32_t quarter = 0;
    uint32_t flags = 0;
    // For structured buffers: the register with the element's index.
    uint32_t element = 0;
    // The offset is rounded down to sixteen bytes; what is cut off becomes the component in
    // SMember.
    SLoadAddress address{};

    // All fields have to agree, width, quarter and flags included, because the new load takes over
    // the first one's state and must serve the channels of the others.
    bool operator==(const SPiece&) const = default;
};

struct SGroup {
    SPiece piece;
    // Once closed, a group takes no further loads, but those it has are still replaced.
    bool isOpen = true;
    CPosition firstLoad;
    uint32_t loadCount = 0;
    // The split of the load that replaces those of the group; null until there is one.
    const CVorn4LIRInstruction* parts = nullptr;
};

struct SMember {
    uint32_t group = 0;
    // The split that cuts the load's answer into components, and the place of the first of them in
    // the piece.
    const CVorn4LIRInstruction* parts = nullptr;
    uint32_t component = 0;
};

bool IsStructured(EAluOpcode opcode) {
    return opcode == LD_STRUCTURED_SRV || opcode == LD_STRUCTURED_UAV;
}

class CLoadCoalescing {
public:
    CLoadCoalescing(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols)
        : graph_(graph), symbols_(symbols), table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        for (CBlock* block : graph_.GetBlocks()) {
            uint32_t result = CollectGroups(*block);
            for (uint32_t i = 0; Succeeded(result) && i < memberCount_; ++i)
                result = ReplaceParts(*block, members_.GetElement(i));
            if (!Succeeded(result))
                return result;
        }
        return ApplyRegisterReplacements(graph_, replacements_);
    }

private:
    uint32_t CollectGroups(CBlock& block) {
        // Groups don't outlive a basic block, so a new load stands in front of everything it
        // serves.
        groupCount_ = memberCount_ = 0;
        for (CPosition position = block.GetInstructions().Begin();
             position != block.GetInstructions().End(); ++position) {
            const CVorn4LIRInstruction& instruction = **position;
            // A load in front of a write must not serve those behind it. Data movements write
            // nothing but the thread's own scratch memory.
            if (instruction.HasSideEffects() &&
                instruction.GetKind() != EInstructionKind::DataMovement)
                CloseGroups();
            SPiece piece;
            SMember member;
            if (Describe(instruction, piece, member) && !Join(position, piece, member))
                return kOutOfMemory;
        }
        return kSuccess;
    }

    // ---- Groups

    void CloseGroups() {
        for (uint32_t i = 0; i < groupCount_; ++i) {
            SGroup& group = groups_.GetElement(i);
            const EAluOpcode opcode = group.piece.opcode;
            // SRV groups stay open, as a shader can't write through these read-only views.
            group.isOpen &= opcode == LD_RAW_SRV || opcode == LD_STRUCTURED_SRV;
        }
    }

    // False when memory ran out.
    bool Join(const CPosition& position, const SPiece& piece, SMember& member) {
        const auto isSame = [&](const SGroup& group) {
            return group.isOpen && group.piece == piece;
        };
        // Searches the valid entries only. Closed groups with the same piece may stand in front of
        // an open one.
        SGroup* const end = groups_.begin() + groupCount_;
        SGroup* group = std::find_if(groups_.begin(), end, isSame);
        if (group == end) {
            // The load that replaces the group takes over the first one's address, which must be
            // that of the piece.
            if (member.component && !IsStructured(piece.opcode))
                return true;
            // So a raw load at offset 20, component 1 of the piece at 16, opens no group and stays
            // out, while one at 16 opens it. For structured buffers LoadPiece writes the piece's
            // own offset, so any component may come first.
            if (!groups_.SetElement(groupCount_, {.piece = piece, .firstLoad = position}))
                return false;
            group = groups_.begin() + groupCount_++;
        }
        ++group->loadCount;
        // Kept as an index, since the array of groups can still grow.
        member.group = static_cast<uint32_t>(group - groups_.begin());
        return members_.SetElement(memberCount_++, member);
    }

    // ---- Loads

    bool Describe(const CVorn4LIRInstruction& instruction, SPiece& piece, SMember& member) const {
        const auto opcode = static_cast<EAluOpcode>(instruction.GetOpcode());
        if (instruction.GetKind() != EInstructionKind::ChannelSerialLoadVorn7 ||
            !IsBetween(opcode, LD_RAW_SRV, LD_STRUCTURED_UAV) ||
            instruction.HasDynamicSurfaceIndex())
            return false;
        piece = {.opcode = opcode,
            .resource = static_cast<const CVorn7CSLdInstruction&>(instruction).GetResourceIndex(),
            .simdWidth = instruction.GetSimdWidth(),
            .quarter = instruction.GetQuarter(),
            .flags = instruction.GetFlags()};
        const bool isStructured = IsStructured(opcode);
        // Structured loads have the element's index in source 0 and the offset within it in source
        // 1; raw ones have their address in source 0.
        const auto address = FindLoadAddress(table_, instruction, isStructured);
        if (!address || address->offset % sizeof(uint32_t))
            return false;
        if (isStructured) {
            // The offset must be a constant here, as LoadPiece sets it as an immediate.
            if (address->factor || !IsPlainRegister(instruction, 0))
                return false;
            piece.element = FindCopySource(table_, instruction.SourceRegisters(0)[0]);
        }
        // Offset 40 gives component 40 % 16 / 4 = 2 and a piece at 32. When the address has a
        // base, pieces are counted from base * factor, wherever that lies.
        member.component = address->offset % kPieceSize / sizeof(uint32_t);
        piece.address = *address;
        piece.address.offset -= address->offset % kPieceSize;
        member.parts = FindParts(instruction);
        // A load whose components run on into the next sixteen bytes would need two loads, so it
        // stays as it is.
        return member.parts && member.component + CountReadParts(*member.parts) <= kComponents;
    }

    // The split into components that reads the load's answer. Null when anything else reads it.
    const CVorn4LIRInstruction* FindParts(const CVorn4LIRInstruction& load) const {
        const auto answer = load.DestinationRegisters(0);
        if (answer.size() != kComponents * load.GetSimdWidth() / 8)
            return nullptr;
        const CVorn4LIRInstruction* const reader = table_.GetUse(answer[0], 0);
        const bool isSplit = reader && reader->Is(ECommonOpcode::CHANNELSPLITREG) &&
                             reader->IsSplit() && reader->GetDestinationCount() == kComponents &&
                             std::ranges::equal(reader->ReadRegisters(), answer);
        // The split reads all registers of the answer, so with one use for each of them nothing
        // else can read it.
        const auto hasOneReader = [&](uint32_t reg) { return table_.GetUseCount(reg) == 1; };
        return isSplit && std::ranges::all_of(answer, hasOneReader) ? reader : nullptr;
    }

    // Counts up to the last component that is read, gaps included: with the first and third read,
    // it is 3. At component 2 of a piece that would reach 5, more than 4, and Describe leaves the
    // load alone.
    uint32_t CountReadParts(const CVorn4LIRInstruction& parts) const {
        const auto isRead = [&](uint32_t reg) { return table_.GetUseCount(reg) != 0; };
        uint32_t count = parts.GetDestinationCount();
        while (count && std::ranges::none_of(parts.DestinationRegisters(count - 1), isRead))
            --count;
        return count;
    }

    // ---- The load in the place of a group

    uint32_t ReplaceParts(CBlock& block, const SMember& member) {
        SGroup& group = groups_.GetElement(member.group);
        if (group.loadCount < 2)
            return kSuccess;
        // Made when the first member comes up, then shared by the rest of the group.
        const uint32_t result = group.parts ? kSuccess : LoadPiece(block, group);
        if (!Succeeded(result))
            return result;
        // Part i becomes part i + component: at component 1, parts 0 to 2 are found in 1 to 3.
        // Part 3 would lie past the piece, but Describe has made sure that nobody reads it.
        for (uint32_t i = 0; i + member.component < kComponents; ++i) {
            const auto replaced = member.parts->DestinationRegisters(i);
            const auto by = group.parts->DestinationRegisters(i + member.component);
            for (size_t k = 0; k < std::min(replaced.size(), by.size()); ++k) {
                if (!replacements_.SetElement(replaced[k], {.isReplaced = true, .reg = by[k]}))
                    return kOutOfMemory;
            }
        }
        return kSuccess;
    }

    uint32_t LoadPiece(CBlock& block, SGroup& group) {
        const CVorn4LIRInstruction& first = **group.firstLoad;
        const CBlock::SKernel& kernel = graph_.GetKernel();
        CVorn7CSLdInstruction* load;
        uint32_t result = CVorn7CSLdInstruction::Create(
            *kernel.pool, kernel.descriptor, group.piece.opcode, group.piece.simdWidth, {}, load);
        if (!Succeeded(result))
            return result;
        load->SetResourceIndex(group.piece.resource);
        CopyPassState(first, *load);
        // Source 0 can be taken over unchanged: it is either the address of a raw load at
        // component 0, or the element's index, which all members share.
        CopyOperand(first, 0, *load, 0);
        if (IsStructured(group.piece.opcode))
            load->SetSourceImmediate(1, group.piece.address.offset);
        load->NumberWrittenRegisters(symbols_);
        symbols_.TakeVirtualRegisters(load->DestinationRegisters(0));
        CPosition behind = group.firstLoad;
        ++behind;
        result = block.InsertNewInstruction(behind, load);
        if (!Succeeded(result))
            return result;

        CVorn4CommonSplitInstruction* split;
        // At width 16 the answer fills eight registers, which makes parts of two.
        const auto count = static_cast<uint32_t>(load->DestinationRegisters(0).size());
        result = CVorn4CommonSplitInstruction::Create(*kernel.pool, kernel.descriptor,
            ECommonOpcode::CHANNELSPLITREG, group.piece.simdWidth,
            {.registersPerPart = count / kComponents, .registerCount = count}, split);
        if (!Succeeded(result))
            return result;
        CopyPassState(first, *split);
        split->CopyWrittenToSource(*load, 0, 0);
        symbols_.TakeVirtualRegisters(split->WrittenRegisters());
        group.parts = split;
        return block.InsertNewInstruction(behind, split);
    }

    CVorn4LIRControlFlowGraph& graph_;
    CVorn4ShaderSymbolTable& symbols_;
    CVorn4SSAMappingTable& table_;
    CRegisterReplacements replacements_;
    // The groups and loads of the block that is visited.
    Ktl::CDynamicArray<SGroup, CAllocator> groups_;
    uint32_t groupCount_ = 0;
    Ktl::CDynamicArray<SMember, CAllocator> members_;
    uint32_t memberCount_ = 0;
};

} // namespace

// Returns a status. If collecting or creating loads fails, the replacements aren't applied, so
// readers keep using the old loads.
uint32_t CoalesceLoads(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols) {
    return CLoadCoalescing(graph, symbols).Run();
}

} // namespace Dovr3D
