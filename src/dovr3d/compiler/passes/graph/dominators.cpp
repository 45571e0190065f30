/*
 * Numbers the blocks of a graph by depth-first search, builds the dominator and postdominator
 * trees from those numbers, and derives dominance frontiers and siblings from the forward tree.
 * One pair of routines serves both trees, as an SDirection names the block fields that they read
 * and write. The postorder arrays and the block fields carry the results from step to step. So the
 * order of a direction must be computed before its tree, and the forward tree before frontiers and
 * siblings.
 */
#include "dovr3d/compiler/passes/graph/dominators.h"

#include <utility>

#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CBlockArray = CBlock::CBlockArray;

// One way through the graph: along the edges, or against them.
struct SDirection {
    // Pointers to members let one algorithm run both ways: `block->*direction.next` reads the
    // successors with kForward and the predecessors with kReverse.
    CBlockArray CBlock::*previous;
    CBlockArray CBlock::*next;
    uint32_t CBlock::*order;
    CBlock* CBlock::*dominator;
    CBlockArray CBlock::*children;
};
constexpr SDirection kForward = {&CBlock::predecessors, &CBlock::successors, &CBlock::forwardOrder,
    &CBlock::immediateDominator, &CBlock::dominatorChildren};
constexpr SDirection kReverse = {&CBlock::successors, &CBlock::predecessors, &CBlock::reverseOrder,
    &CBlock::immediatePostDominator, &CBlock::postDominatorChildren};

// A depth-first search with a stack of its own: graphs can be deeper than the thread's stack.
class COrderSearch {
public:
    COrderSearch(const CVorn4LIRControlFlowGraph& graph, const SDirection& direction,
        CVorn4LIRControlFlowGraph::COrder& postorder)
        : direction_(direction), postorder_(postorder), blockCount_(graph.GetBlockCount()) {
        postorder_.Delete();
    }

    // A root is entered without a look at the visited set: callers pass only blocks to which no
    // edge leads in this direction, so no earlier search can have come there. The set and the
    // postorder last as long as the search object, so all roots share one numbering.
    uint32_t VisitFrom(CBlock* root) {
        if (!Enter(root))
            return kOutOfMemory;
        while (path_.GetSize()) {
            SStep& step = path_.GetElement(path_.GetSize() - 1);
            if (step.neighboursLeft) {
                CBlock* const neighbour =
                    (step.block->*direction_.next).GetElement(--step.neighboursLeft);
                if (!IsVisited(neighbour) && !Enter(neighbour))
                    return kOutOfMemory;
                continue;
            }
            // Taken before the append, so the numbers fall from the block count as blocks finish.
            // In a diamond of four blocks the join gets 4, the second arm 3, the first arm 2 and
            // the top 1.
            step.block->*direction_.order = blockCount_ - postorder_.GetSize();
            if (!postorder_.Append(step.block->id))
                return kOutOfMemory;
            Leave();
        }
        return kSuccess;
    }

    bool IsVisited(const CBlock* block) const { return visited_.IsSet(block->id); }

private:
    struct SStep {
        CBlock* block;
        uint32_t neighboursLeft;
    };

    bool Enter(CBlock* block) {
        block->*direction_.order = CBlock::kNotNumbered;
        visited_.SetBit(block->id);
        // The bit is read back because the set may have found no memory to grow. That and a failed
        // append both come out as false.
        return IsVisited(block) && path_.Append({block, (block->*direction_.next).GetSize()});
    }
    void Leave() {
        if (path_.GetSize() == 1)
            path_.Delete();
        else
            (void)path_.Resize(path_.GetSize() - 1); // A smaller size takes no memory.
    }

    const SDirection& direction_;
    CVorn4LIRControlFlowGraph::COrder& postorder_;
    uint32_t blockCount_;
    CBlock::CRegisterSet visited_;
    Ktl::CDynamicArray<SStep, CAllocator> path_;
};

bool IsNumbered(const CBlock* block, const SDirection& direction) {
    return block->*direction.order != CBlock::kNotNumbered;
}

// The nearest block that dominates both.
CBlock* Intersect(CBlock* first, CBlock* second, const SDirection& direction) {
    // A dominator has a smaller order than the blocks below it, so the block with the larger order
    // climbs. For arms with the orders 2 and 3 under a top with 1, the second goes from 3 to 1,
    // then the first from 2 to 1, and they meet.
    while (first != second) {
        while (first->*direction.order > second->*direction.order)
            first = first->*direction.dominator;
        while (second->*direction.order > first->*direction.order)
            second = second->*direction.dominator;
    }
    return first;
}

uint32_t ComputeTree(CVorn4LIRControlFlowGraph& graph, const SDirection& direction,
    const CVorn4LIRControlFlowGraph::COrder& postorder, CBlock* root) {
    // Old dominators must go first: in the rounds below, null marks a block that has no result
    // yet, and such a block is passed over as a predecessor.
    for (CBlock* block : graph.GetBlocks()) {
        block->*direction.dominator = nullptr;
        (block->*direction.children).Delete();
    }
    // Rounds repeat until one changes nothing, since an edge back to the start of a loop comes
    // from a block that the first round reaches too late. Without loops the second round only
    // confirms the first.
    for (bool changed = true; std::exchange(changed, false);) {
        for (uint32_t i = postorder.GetSize(); i--;) {
            CBlock* const block = graph.FindBlockById(postorder.GetElement(i));
            if (!block)
                return kInvalidRequest;
            CBlock* dominator = nullptr;
            for (CBlock* previous : block->*direction.previous) {
                if (previous->*direction.dominator && IsNumbered(previous, direction))
                    dominator = dominator ? Intersect(dominator, previous, direction) : previous;
            }
            // Blocks that no path from the root reaches hang on the root, too. Endless loops among
            // them would otherwise dominate one another.
            if (!dominator || block == root || !IsNumbered(block, direction))
                dominator = root;
            changed |= std::exchange(block->*direction.dominator, dominator) != dominator;
        }
    }
    // Children are listed once the dominators are final. The root is left out as its own
    // dominator, and a block whose dominator stayed null becomes nobody's child.
    for (uint32_t i = graph.GetBlockCount(); i--;) {
        CBlock* const block = graph.GetBlocks().GetElement(i);
        CBlock* const dominator = block->*direction.dominator;
        if (dominator && dominator != block && !(dominator->*direction.children).Append(block))
            return kOutOfMemory;
    }
    return kSuccess;
}

// The root is its own dominator, so a climb by the bare field would never end. Here it answers
// null.
CBlock* GetParent(const CBlock* block) {
    return block->immediateDominator == block ? nullptr : block->immediateDominator;
}

// Makes the code behind a loop a sibling of all blocks of the loop: channels that have left the
// loop wait there while the others go on.
class CLoopExits {
public:
    explicit CLoopExits(const CBlockArray& blocks) : blocks_(blocks) {}

    // False when memory ran out.
    bool Collect() {
        // An edge to a block of smaller loop depth leaves a loop. Further edges to the same exit
        // are passed over while they start before the recorded end, so that one loop isn't filled
        // in twice.
        for (uint32_t i = 0; i < blocks_.GetSize(); ++i) {
            for (CBlock* successor : blocks_.GetElement(i)->successors) {
                if (IsInside(i, *successor) && i >= loopEnds_.GetElement(successor->id) &&
                    !Add(i, *successor))
                    return false;
            }
        }
        return true;
    }

private:
    bool IsInside(uint32_t place, const CBlock& exit) const {
        return blocks_.GetElement(place)->nesting.loopDepth > exit.nesting.loopDepth;
    }
    // Widens the place to the whole run of blocks deeper than the exit, nested loops included; the
    // blocks of a loop must therefore stand together in the array. With the depths 0, 1, 2, 1, 0
    // and the last block as exit, an edge from place 2 goes back to 1, marks places 1 to 3 and
    // records 4. A later edge from place 3 is skipped, as 3 < 4.
    bool Add(uint32_t from, CBlock& exit) {
        while (from && IsInside(from - 1, exit))
            --from;
        for (; from < blocks_.GetSize() && IsInside(from, exit); ++from) {
            if (!blocks_.GetElement(from)->dominatorSiblings.Append(&exit))
                return false;
        }
        return loopEnds_.SetElement(exit.id, from);
    }

    const CBlockArray& blocks_;
    // For each exit, by its id: the place behind the last loop that leads there. A loop may be left
    // in many places.
    Ktl::CDynamicArray<uint32_t, CAllocator> loopEnds_;
};

} // namespace

uint32_t ComputeForwardOrder(CVorn4LIRControlFlowGraph& graph) {
    COrderSearch search(graph, kForward, graph.forwardPostorder);
    // The search from the entry runs last, so that the entry gets the first number in reverse
    // postorder.
    for (uint32_t i = graph.GetBlockCount(); i--;) {
        CBlock* const block = graph.GetBlocks().GetElement(i);
        if (block->predecessors.GetSize())
            continue;
        if (const uint32_t result = search.VisitFrom(block); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t ComputeReverseOrder(CVorn4LIRControlFlowGraph& graph) {
    COrderSearch search(graph, kReverse, graph.reversePostorder);
    for (CBlock* block : graph.GetBlocks()) {
        if (block->successors.GetSize())
            continue;
        if (const uint32_t result = search.VisitFrom(block); !Succeeded(result))
            return result;
    }
    // Endless loops reach no exit; the passes must visit them all the same.
    for (CBlock* block : graph.GetBlocks()) {
        // Appended last, these blocks come first when the array is walked from its end.
        if (!search.IsVisited(block) && !graph.reversePostorder.Append(block->id))
            return kOutOfMemory;
    }
    return kSuccess;
}

uint32_t ComputeDominators(CVorn4LIRControlFlowGraph& graph) {
    // ComputeDominanceFrontiers only adds bits, so those of the old tree have to go here.
    for (CBlock* block : graph.GetBlocks())
        block->dominanceFrontier.Delete();
    return ComputeTree(graph, kForward, graph.forwardPostorder, graph.entry);
}

uint32_t ComputePostDominators(CVorn4LIRControlFlowGraph& graph) {
    return ComputeTree(graph, kReverse, graph.reversePostorder, graph.exit);
}

CVorn4LIRBasicBlock* FindCommonDominator(CVorn4LIRBasicBlock* first, CVorn4LIRBasicBlock* second) {
    return Intersect(first, second, kForward);
}

uint32_t ComputeDominanceFrontiers(CVorn4LIRControlFlowGraph& graph) {
    for (CBlock* block : graph.GetBlocks()) {
        if (block->predecessors.GetSize() < 2)
            continue;
        for (CBlock* runner : block->predecessors) {
            // The blocks passed on the climb dominate the predecessor but don't strictly dominate
            // the block, which puts it in their frontiers. In a diamond both arms get the join and
            // the top doesn't. The start of a loop meets itself on the climb from the loop's end
            // and lands in its own frontier.
            while (runner && runner != block->immediateDominator) {
                runner->dominanceFrontier.SetBit(block->id);
                if (!runner->dominanceFrontier.IsSet(block->id))
                    return kOutOfMemory;
                runner = GetParent(runner);
            }
        }
    }
    return kSuccess;
}

uint32_t CollectDominatorSiblings(CVorn4LIRControlFlowGraph& graph) {
    for (CBlock* block : graph.GetBlocks()) {
        block->dominatorSiblings.Delete();
        const CBlock* const parent = GetParent(block);
        // With a top over two arms and a join, all three are children of the top, so each arm gets
        // the other arm and the join. The root has no parent and gets nothing here.
        for (uint32_t i = parent ? parent->dominatorChildren.GetSize() : 0; i--;) {
            CBlock* const sibling = parent->dominatorChildren.GetElement(i);
            if (sibling != block && !block->dominatorSiblings.Append(sibling))
                return kOutOfMemory;
        }
    }
    // Must follow the loop above, which empties each block's list in turn and would throw away
    // exits added earlier.
    return CLoopExits(graph.GetBlocks()).Collect() ? kSuccess : kOutOfMemory;
}

} // namespace Dovr3D
