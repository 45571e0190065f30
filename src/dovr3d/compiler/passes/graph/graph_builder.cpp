/*
 * Turns a linear list of instructions into basic blocks with edges, in one pass over the list.
 * CGraphBuilder appends to the current block and begins another at labels, barriers, flow control
 * and virtual calls, while stacks of open conditionals and loops supply predecessors and nesting.
 * Jump edges wait until all labels are known. Only then does it show whether an edge leads back to
 * the entry, which then needs a block in front. The depth-first orders come last, since they need
 * final edges and ids.
 */
#include "dovr3d/compiler/passes/graph/graph_builder.h"

#include "containers/release.h"
#include "containers/stack.h"
#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/compiler/lir/control_bases.h"
#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dominators.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CFlowControl = CVorn4LIRFlowControlInstruction;

class CGraphBuilder {
public:
    CGraphBuilder(CVorn4LIRControlFlowGraph& graph, const CVorn4LIRInstructionList& instructions,
        bool linksThenToElse)
        : graph_(graph), instructions_(instructions), linksThenToElse_(linksThenToElse),
          labels_(kLabelBuckets) {}

    uint32_t Build() {
        uint32_t result = BeginBlock(nullptr);
        graph_.entry = current_;
        for (; Succeeded(result) && next_ < instructions_.GetSize(); ++next_)
            result = Add(*instructions_.GetInstruction(next_));
        graph_.exit = current_;
        if (Succeeded(result))
            result = AddJumpEdges();
        if (Succeeded(result) && graph_.entry->predecessors.GetSize())
            result = InsertEntry();
        if (Succeeded(result))
            result = ComputeForwardOrder(graph_);
        return Succeeded(result) ? ComputeReverseOrder(graph_) : result;
    }

private:
    static constexpr uint32_t kLabelBuckets = 53;

    uint32_t Add(CVorn4LIRInstruction& instruction) {
        graph_.hasDoublePrecision |= instruction.IsDoublePrecision();
        if (instruction.IsVirtualCall())
            return AddVirtualCall(instruction);
        if (instruction.IsLabel())
            return AddLabel(instruction);
        if (instruction.IsOrderingBarrier() || instruction.IsInstrumentation())
            return AddAlone(instruction);
        // The instruction joins its block before edges are drawn, so a branch belongs to the block
        // that it leaves.
        const uint32_t result = Append(instruction);
        const CFlowControl* flow = AsFlowControl(&instruction);
        return flow && Succeeded(result) ? FollowFlow(*flow) : result;
    }

    // A null predecessor makes a block that only jumps reach.
    uint32_t BeginBlock(CBlock* predecessor) {
        // The new block becomes current_ and takes the nesting as it stands now, so callers adjust
        // nesting_ before they come here.
        return graph_.CreateBlock(predecessor, nesting_, current_);
    }
    // The empty block that a branch leaves behind it is filled instead of being followed by
    // another.
    uint32_t BeginBlockUnlessEmpty() {
        return current_->GetInstructions().IsEmpty() ? kSuccess : BeginBlock(current_);
    }
    uint32_t Append(CVorn4LIRInstruction& instruction) {
        instruction.IncRefCount();
        return current_->AppendInstruction(&instruction);
    }
    // Spares the list an empty last block when it closes with the end of a conditional or loop.
    bool IsLast() const { return next_ + 1 == instructions_.GetSize(); }

    // The block begun behind the instruction is empty until the next one arrives. At the end of
    // the list it stays empty and becomes the exit of the graph.
    uint32_t AddAlone(CVorn4LIRInstruction& instruction) {
        uint32_t result = BeginBlockUnlessEmpty();
        if (Succeeded(result))
            result = Append(instruction);
        return Succeeded(result) ? BeginBlock(current_) : result;
    }

    uint32_t AddLabel(CVorn4LIRInstruction& instruction) {
        uint32_t result = SharesBlockWithLabelBefore() ? kSuccess : BeginBlockUnlessEmpty();
        if (Succeeded(result) && !labels_.Add(instruction.GetImmediate(0), current_))
            result = kOutOfMemory;
        return Succeeded(result) ? Append(instruction) : result;
    }
    // Behind a loop the first label is only for channels that leave the loop. It gets a block to
    // itself where their values can be brought together.
    bool SharesBlockWithLabelBefore() const {
        // In ENDLOOP, L1, L2 the label L2 finds a label before it and a loop end before that, so
        // it begins a block of its own and L1 stays alone. A further L3 would share the block of
        // L2.
        if (next_ == 0 || !instructions_.GetInstruction(next_ - 1)->IsLabel())
            return false;
        const CFlowControl* flow =
            next_ > 1 ? AsFlowControl(instructions_.GetInstruction(next_ - 2)) : nullptr;
        return !flow || !flow->IsLoopEnd();
    }

    // ---- Conditionals and loops

    uint32_t FollowFlow(const CFlowControl& flow) {
        // Saved before anything below changes current_: the edge must start at the block that
        // holds this instruction.
        if (flow.GetJumpTargetCount() && !jumps_.Push({current_, flow.GetJumpTarget()}))
            return kOutOfMemory;
        if (flow.IsIf())
            return OpenIf();
        if (flow.IsElse())
            return BeginElse();
        if (flow.IsEndIf())
            return CloseIf();
        if (flow.IsLoopStart())
            return OpenLoop(flow.IsConditionalLoopStart());
        if (flow.IsLoopEnd())
            return CloseLoop(flow.CanFallThrough());
        // An edge leads to the code behind the jump even if all running channels take the jump:
        // channels that are waiting pass there.
        if (flow.IsBreak() || flow.IsContinue() || flow.IsCase() || flow.IsJump())
            return BeginBlock(current_);
        return kInvalidRequest;
    }

    uint32_t OpenIf() {
        // Raised before BeginBlock, so that the inner part gets the deeper nesting while the block
        // with the condition keeps the outer one. ifDepth counts all open conditionals,
        // ifDepthInLoop those opened within the innermost loop: after IF, LOOP, IF they are 2 and
        // 1.
        ++nesting_.ifDepth;
        ++nesting_.ifDepthInLoop;
        return openIfs_.Push(current_) ? BeginBlock(current_) : kOutOfMemory;
    }
    uint32_t BeginElse() {
        // The count within the loop is tested, not openIfs_: an else inside a loop must not pair
        // with a conditional that was opened outside it.
        if (!nesting_.ifDepthInLoop)
            return kInvalidRequest;
        CBlock* const condition = openIfs_.Pop();
        CBlock* const thenEnd = current_;
        if (!openIfs_.Push(thenEnd))
            return kOutOfMemory;
        // The second part branches off the block with the condition. From here on current_ is the
        // second part, and only thenEnd still names the end of the first.
        const uint32_t result = BeginBlock(condition);
        return Succeeded(result) && linksThenToElse_ ? thenEnd->AddEdgeTo(*current_) : result;
    }
    uint32_t CloseIf() {
        if (!nesting_.ifDepthInLoop)
            return kInvalidRequest;
        openIfs_.Pop();
        --nesting_.ifDepth;
        --nesting_.ifDepthInLoop;
        return IsLast() ? kSuccess : BeginBlock(current_);
    }

    uint32_t OpenLoop(bool isConditional) {
        // Saved so that CloseLoop can tell how many conditionals are open in the loop around this
        // one.
        if (!openLoops_.Push(nesting_.ifDepth))
            return kOutOfMemory;
        nesting_.ifDepthInLoop = 0;
        ++nesting_.loopDepth;
        graph_.hasLoops = true;
        current_->isLoopStart = true;
        // A plain loop start begins no block here: the label behind it does so in AddLabel, and
        // that block gets the raised loop depth.
        if (!isConditional)
            return kSuccess;
        current_->isConditionalLoop = true;
        // The block of a conditional start was created with the outer depth but counts as part of
        // its loop.
        current_->nesting.loopDepth = nesting_.loopDepth;
        return BeginBlock(current_);
    }
    uint32_t CloseLoop(bool canFallThrough) {
        if (openLoops_.IsEmpty())
            return kInvalidRequest;
        current_->isLoopEnd = true;
        openLoops_.Pop();
        // Restores the count for the surrounding loop. LOOP, IF, LOOP pushes 0 and then 1; the end
        // of the inner loop uncovers the 0, and 1 - 0 gives the one conditional that is open in
        // the outer loop.
        nesting_.ifDepthInLoop = nesting_.ifDepth - openLoops_.Top();
        --nesting_.loopDepth;
        // When the loop end can't fall through, the block behind it begins without a predecessor,
        // and only jumps such as a break will link it.
        return IsLast() ? kSuccess : BeginBlock(canFallThrough ? current_ : nullptr);
    }

    uint32_t AddJumpEdges() {
        while (!jumps_.IsEmpty()) {
            const SJump jump = jumps_.Pop();
            CBlock* target;
            // A jump to a label that the list doesn't hold makes the whole build fail.
            if (!labels_.Get(jump.label, target))
                return kInvalidRequest;
            // Falling through may have drawn this edge already, as when the first part of a
            // conditional is empty. A second one would make a single way in count as two, and
            // ComputeDominanceFrontiers takes two predecessors for a meeting point.
            if (target->HasPredecessor(jump.from))
                continue;
            if (const uint32_t result = jump.from->AddEdgeTo(*target); !Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    // A loop that begins the function needs a block in front of it, from which the first values
    // come.
    uint32_t InsertEntry() {
        CBlock* const first = graph_.entry;
        CBlock* const entry = CBlock::Create(graph_.GetKernel(), 0, {});
        if (!entry)
            return kOutOfMemory;
        const uint32_t result = graph_.InsertBlockAt(entry, 0, false);
        if (!Succeeded(result))
            return result;
        graph_.entry = entry;
        // The insertion at the front has shifted all places, and ids follow the places again. This
        // must precede the orders, which store ids.
        for (uint32_t i = 0; i < graph_.GetBlockCount(); ++i)
            graph_.GetBlocks().GetElement(i)->id = i;
        return entry->AddEdgeTo(*first);
    }

    // ---- Calls through an interface

    // The body of one function that the call may reach.
    struct SBody {
        CBlock* exit;
        uint32_t instructionCount;
    };

    // The call stays in the current block, from which an edge leads to each body; current_ doesn't
    // move while bodies are added. The label behind the call isn't consumed here: Build adds it
    // next, into the empty block begun after the bodies.
    uint32_t AddVirtualCall(CVorn4LIRInstruction& call) {
        CVorn4LIRInstruction::SCallTargets targets;
        uint32_t result = call.GetCallTarget(targets);
        // The returns of the bodies aim at this label, so it has to follow the call directly.
        const CVorn4LIRInstruction* const label = instructions_.GetInstruction(next_ + 1);
        if (!Succeeded(result) || !targets.count || !label || !label->IsLabel())
            return kInvalidRequest;
        result = Append(call);

        Ktl::CDynamicArray<SBody, CAllocator> bodies;
        for (uint32_t i = 0; Succeeded(result) && i < targets.count; ++i) {
            SBody body;
            result = AddBody(targets.functions[i], body);
            if (Succeeded(result) && !bodies.Append(body))
                result = kOutOfMemory;
        }
        if (Succeeded(result))
            result = BeginBlock(nullptr);

        // The last body runs on into what follows the call; the others jump over those behind them.
        uint32_t span = 0;
        // Walks backwards so that span already holds the counts of all bodies behind. For bodies
        // counted as 5, 7 and 4 instructions, the second return gets a span of 4 and the first one
        // 11.
        for (uint32_t i = bodies.GetSize(); Succeeded(result) && i--;) {
            const SBody& body = bodies.GetElement(i);
            result = i == bodies.GetSize() - 1
                         ? RemoveReturn(*body.exit)
                         : AimReturn(*body.exit, label->GetImmediate(0), span);
            span += body.instructionCount;
        }
        // Copied instructions never pass FollowFlow, so their way back is drawn here, for the last
        // body as well as for those that jump.
        for (uint32_t i = 0; Succeeded(result) && i < bodies.GetSize(); ++i)
            result = bodies.GetElement(i).exit->AddEdgeTo(*current_);
        return result;
    }

    uint32_t AddBody(uint32_t function, SBody& body) {
        const CVorn4KernelFunction* const caller = graph_.GetFunction();
        // Subroutines are looked up through the owner of the calling function, so a graph without
        // a function can't resolve the call.
        const CVorn4KernelFunction* const callee =
            caller ? caller->GetOwner().GetSubroutine(function) : nullptr;
        if (!callee)
            return kInvalidRequest;
        CVorn4LIRControlFlowGraph* copy;
        uint32_t result = callee->GetGraph().Clone(
            graph_.GetBlockCount(), nesting_.ifDepth, nesting_.loopDepth, copy);
        if (!Succeeded(result))
            return result;
        // Copied instructions bypass Add, which gathers these flags for all others.
        graph_.hasLoops |= callee->GetGraph().hasLoops;
        graph_.hasDoublePrecision |= callee->GetGraph().hasDoublePrecision;
        body = {copy->exit, copy->GetInstructionCount()};
        // The copy doesn't own its blocks: each must go to the graph or end, whatever happens.
        for (CBlock* block : copy->GetBlocks()) {
            if (const uint32_t appended = graph_.AppendBlock(block); !Succeeded(appended))
                result = appended;
        }
        // Reads the entry from the copy and so must come before its release.
        if (Succeeded(result))
            result = current_->AddEdgeTo(*copy->entry);
        SafeRelease(copy);
        return result;
    }

    static CVorn7CommonFunctionInstruction* FindReturn(const CBlock& exit) {
        CVorn4LIRInstruction* const last = exit.GetLastInstruction();
        // The kind is tested first, as the opcode and the cast fit only function instructions. An
        // exit that is empty or ends otherwise gives null, and both callers refuse such a body.
        return last && last->GetKind() == EInstructionKind::Function &&
                       last->Is(ECommonOpcode::VFUNC_RET)
                   ? static_cast<CVorn7CommonFunctionInstruction*>(last)
                   : nullptr;
    }
    static uint32_t RemoveReturn(CBlock& exit) {
        if (!FindReturn(exit))
            return kInvalidRequest;
        exit.RemoveLastInstruction();
        return kSuccess;
    }
    static uint32_t AimReturn(CBlock& exit, uint32_t label, uint32_t span) {
        CVorn7CommonFunctionInstruction* const back = FindReturn(exit);
        if (!back)
            return kInvalidRequest;
        back->SetImmediate(0, label);
        back->SetReturnSpan(span);
        return kSuccess;
    }

    struct SJump {
        CBlock* from;
        // The immediate 0 of the label instruction, which is also the key in labels_.
        uint32_t label;
    };

    CVorn4LIRControlFlowGraph& graph_;
    const CVorn4LIRInstructionList& instructions_;
    const bool linksThenToElse_;

    uint32_t next_ = 0; // the instruction that is being added
    CBlock* current_ = nullptr;
    CBlock::SNesting nesting_;
    // For each open conditional the block with its condition; behind an else, the last block of the
    // part before.
    Ktl::CStack<CBlock*, CAllocator> openIfs_;
    // How many conditionals were open when each open loop began.
    Ktl::CStack<uint32_t, CAllocator> openLoops_;
    Ktl::CHashTable<uint32_t, CBlock*, CAllocator> labels_;
    // Jumps get their edges last: a label may stand behind the jump.
    Ktl::CStack<SJump, CAllocator> jumps_;
};

} // namespace

uint32_t BuildGraph(CVorn4LIRControlFlowGraph& graph, const CVorn4LIRInstructionList& instructions,
    bool linksThenToElse) {
    return CGraphBuilder(graph, instructions, linksThenToElse).Build();
}

} // namespace Dovr3D
