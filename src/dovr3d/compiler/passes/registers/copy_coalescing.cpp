/*
 * Merges the registers that a move reads with those it writes where they don't interfere, so that
 * the move has nothing left to do. Blocks and their instructions are visited from last to first;
 * each move is tested against the graph as earlier merges have left it. The interference graph and
 * the register classes are changed together: the code keeps its register names, and the classes
 * tell which register stands for each name. Copies whose two sides have become the same are
 * removed on the way.
 */
#include "dovr3d/compiler/passes/registers/copy_coalescing.h"

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/registers/register_moves.h"

namespace Dovr3D {

namespace {

class CCopyCoalescer {
public:
    CCopyCoalescer(CVorn4LIRInterferenceGraph& interference, std::span<CRegisterClass> classes,
        const CVorn4ShaderSymbolTable& symbols, const SCoalescingOptions& options)
        : interference_(interference), classes_(classes),
          firstVirtual_(symbols.GetFirstVirtualRegister()), options_(options) {}

    void Visit(CVorn4LIRBasicBlock& block);
    bool HasMerged() const { return hasMerged_; }

private:
    // Registers as the code names them, not yet replaced by those that stand for their classes.
    using CRegisters = std::span<const uint32_t>;

    bool IsWanted(const CVorn4LIRInstruction& instruction) const;
    void Merge(CRegisters from, CRegisters to, bool mayMoveResult);
    bool CanMerge(CRegisters from, CRegisters to) const;
    // Whether these registers are a whole value, which can go where others are.
    bool CanMove(CRegisters registers) const;
    void Move(CRegisters registers, CRegisters target);
    uint32_t CountUsedWords(CRegisters registers) const {
        return interference_.CountUsedWords(GetRegister(registers[0]));
    }

    uint32_t GetRegister(uint32_t codeRegister) const { return classes_[codeRegister].GetValue(); }

    CVorn4LIRInterferenceGraph& interference_;
    std::span<CRegisterClass> classes_;
    // Registers below this one are never moved; others can still be merged into them.
    const uint32_t firstVirtual_;
    const SCoalescingOptions& options_;
    bool hasMerged_ = false;
};

void CCopyCoalescer::Visit(CVorn4LIRBasicBlock& block) {
    CInstructionList& instructions = block.GetInstructions();
    for (auto behind = instructions.End(); behind != instructions.Begin();) {
        auto position = behind;
        const CVorn4LIRInstruction& instruction = **--position;
        const CRegisters read = instruction.ReadRegisters();
        const CRegisters written = instruction.WrittenRegisters();
        if (IsWanted(instruction)) {
            // The results must stay where a payload needs them: its sources go there.
            const bool mayMoveResult = IsMove(instruction);
            ForEachMove(instruction, [&](const SRegisterMove& move) {
                Merge(read.subspan(move.read, move.count),
                    written.subspan(move.written, move.count), mayMoveResult);
            });
        }
        // These values are merged whether or not the instruction passed IsWanted, and here the
        // result may move, too.
        if (options_.coalescesCopies) {
            ForEachKeptValue(instruction, [&](const SRegisterMove& move) {
                Merge(read.subspan(move.read, move.count),
                    written.subspan(move.written, move.count), true);
            });
        }
        const auto isInPlace = [&](uint32_t from, uint32_t to) {
            return GetRegister(from) == GetRegister(to);
        };
        // Tested after the merges above, so that a copy they have just made needless goes at once.
        // `behind` then stays where it is, and the next round takes the instruction before the
        // removed one.
        if (options_.coalescesCopies && instruction.IsCopy() && IsMove(instruction) &&
            std::ranges::equal(read, written, isInPlace))
            block.RemoveInstruction(position);
        else
            behind = position;
    }
}

bool CCopyCoalescer::IsWanted(const CVorn4LIRInstruction& instruction) const {
    if (instruction.IsCopy())
        return options_.coalescesCopies;
    if (instruction.IsSplit())
        return options_.coalescesSplits;
    if (instruction.IsJoin())
        return options_.coalescesJoins;
    // What is left are instructions with a payload. Ends of thread are passed over unless the
    // options say that there is just one.
    return options_.hasOneEndOfThread || !instruction.IsEndOfThread();
}

void CCopyCoalescer::Merge(CRegisters from, CRegisters to, bool mayMoveResult) {
    if (!CanMerge(from, to))
        return;
    // The value that interferes with more others stays where it is: merging the smaller one into it
    // takes less time.
    const bool movesResult = mayMoveResult && CanMove(to);
    const bool movesSource = CanMove(from);
    // If both can move, with 3 used words at the source and 5 at the result, the source moves; at
    // 4 and 4 the result does. Where the result must stay, the source moves or nothing happens.
    if (movesResult && !(movesSource && CountUsedWords(from) < CountUsedWords(to)))
        Move(to, from);
    else if (movesSource)
        Move(from, to);
}

// All pairs must pass before anything is moved, since Move has no way back. Registers merged
// earlier share a head and are refused here, so meeting the same pair twice does no harm.
bool CCopyCoalescer::CanMerge(CRegisters from, CRegisters to) const {
    const auto& source = interference_.GetNode(GetRegister(from[0]));
    const auto& result = interference_.GetNode(GetRegister(to[0]));
    // The parts of one value have different places in it.
    if (source.kind != result.kind || source.head == result.head)
        return false;
    for (size_t i = 0; i < from.size(); ++i) {
        const uint32_t read = GetRegister(from[i]);
        const uint32_t written = GetRegister(to[i]);
        if (interference_.IsInterfering(read, written) ||
            !AreCompatible(
                interference_.GetNode(read).placement, interference_.GetNode(written).placement))
            return false;
    }
    return true;
}

// The registers must start at the value's head and cover its full width: two registers of a value
// of four cannot leave the other two behind.
bool CCopyCoalescer::CanMove(CRegisters registers) const {
    const uint32_t head = GetRegister(registers[0]);
    return head >= firstVirtual_ && interference_.IsHead(head) &&
           interference_.GetNode(head).width <= registers.size();
}

void CCopyCoalescer::Move(CRegisters registers, CRegisters target) {
    // A value that must begin at an even or odd register can only go where that holds, too.
    const EAlignment needed = interference_.GetNode(GetRegister(registers[0])).alignment;
    // Nothing has been changed yet at this point, so returning simply leaves the move in the code.
    if (needed != EAlignment::ByWidth &&
        needed != interference_.GetAlignment(GetRegister(target[0])))
        return;
    for (size_t i = 0; i < registers.size(); ++i) {
        const uint32_t kept = GetRegister(target[i]);
        // Read before the nodes are merged. Two values of the same quarter keep that placement;
        // values of different quarters make it Any.
        const EChannelPlacement moved = interference_.GetNode(GetRegister(registers[i])).placement;
        interference_.Coalesce(kept, GetRegister(registers[i]));
        interference_.GetNode(kept).placement = Unite(interference_.GetNode(kept).placement, moved);
        // The union comes last: from then on both names give the same register, and the moved node
        // could no longer be found through its name.
        classes_[registers[i]].Union(classes_[target[i]]);
    }
    hasMerged_ = true;
}

} // namespace

// The answer tells of merges only. Removing a copy that was already in place does not count as
// one.
bool CoalesceCopies(CVorn4LIRControlFlowGraph& graph, CVorn4LIRInterferenceGraph& interference,
    std::span<CRegisterClass> classes, const CVorn4ShaderSymbolTable& symbols,
    const SCoalescingOptions& options) {
    CCopyCoalescer coalescer(interference, classes, symbols, options);
    for (uint32_t i = graph.GetBlockCount(); i-- > 0;)
        coalescer.Visit(*graph.GetBlocks().GetElement(i));
    return coalescer.HasMerged();
}

} // namespace Dovr3D
