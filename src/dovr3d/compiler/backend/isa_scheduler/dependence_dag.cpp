/*
 * Turns a block into nodes and the edges that keep them in order. Build analyzes the instructions,
 * groups them with FormNode and then walks the nodes from last to first, so the register states
 * know only what lies behind the current node. Each node first gets its edges and then enters the
 * states itself. Barriers cut the walk into regions, and a new region number discards the old
 * states. A failed append during the walk sets isOutOfMemory_, which ends the walk and decides the
 * result of Build.
 */
#include "dovr3d/compiler/backend/isa_scheduler/dependence_dag.h"

#include <algorithm>

#include "services/result.h"

namespace Dovr3D::ISAScheduler {

uint32_t CDependenceDAG::Build(std::span<const SEUInstruction> block) {
    // The register states and region_ are not reset here, because BuildEdges makes the old states
    // stale by counting region_ up.
    nodes_.Clear();
    edges_.Clear();
    edgeRegisters_.Clear();
    readers_.Clear();
    isAnalyzable_ = true;
    isOutOfMemory_ = isScheduled_ = false;
    workUnits_ = emittedLength_ = scheduledLength_ = 0;

    if (const uint32_t result = AnalyzeInstructions(block); !Succeeded(result))
        return result;
    // FormNode answers the index behind the node, so a bundle of three instructions that starts at
    // 4 continues the loop at 7.
    for (uint32_t i = 0; i < instructions_.GetSize();)
        i = FormNode(i);
    BuildEdges();
    return isOutOfMemory_ ? kOutOfMemory : kSuccess;
}

uint32_t CDependenceDAG::AnalyzeInstructions(std::span<const SEUInstruction> block) {
    const auto count = static_cast<uint32_t>(block.size());
    // A block has at most one node for each instruction. Room for that many is reserved here
    // because FormNode does not check whether its append succeeds.
    if (!instructions_.Resize(count) || !nodes_.Reserve(count))
        return kOutOfMemory;
    for (uint32_t i = 0; i < count; ++i) {
        CInstInfo& instruction = instructions_[i];
        if (const uint32_t result = instruction.Analyze(block[i], decoder_, generation_);
            !Succeeded(result))
            return result;
        constexpr uint32_t kChannelsPerUnit = 4;
        // Sixteen channels count as 4 units, and a single channel still counts as 1.
        workUnits_ += std::max(instruction.GetChannels() / kChannelsPerUnit, 1u);
        // One instruction that cannot be analyzed makes the answer false for the whole block, but
        // the others are still analyzed.
        isAnalyzable_ &= instruction.IsAnalyzable();
    }
    return kSuccess;
}

void CDependenceDAG::BuildEdges() {
    // A new region makes the register states of an earlier block stale.
    ++region_;
    uint32_t regionEnd = nodes_.GetSize();
    uint32_t nextBarrier = kNone;
    for (uint32_t number = nodes_.GetSize(); number-- > 0 && !isOutOfMemory_;) {
        // No node is added while edges are made, so this pointer stays valid for the whole step.
        current_ = &nodes_[number];
        current_->firstEdge = edges_.GetSize();
        if (current_->barrier != EBarrier::None) {
            // This must come before the barrier's own dependencies, when the predecessor counts
            // reflect only edges from nodes behind it.
            AddBarrierEdges(number, regionEnd);
            // The end is exclusive, so the next region still contains this barrier. Of two
            // adjacent barriers 3 and 4, node 3 thus finds node 4 without predecessors and links
            // to it.
            regionEnd = number + 1;
            nextBarrier = number;
            // The states behind the barrier are dropped, since the barrier already orders those
            // nodes. Its own registers are recorded in the new region, so earlier nodes can still
            // get register edges to it.
            ++region_;
        } else if (nextBarrier != kNone) {
            AddOrderingEdge(nextBarrier);
        }
        const auto instructions =
            std::span(instructions_.begin() + current_->first, current_->count);
        // All instructions of the node are linked before any of them is recorded. With a single
        // loop, a bundle whose instructions share a register would get an edge to itself.
        for (const CInstInfo& instruction : instructions)
            AddDependencies(number, instruction);
        for (const CInstInfo& instruction : instructions)
            UpdateRegisterState(number, instruction);
    }
}

// Links the barrier with the nodes behind it that wait for nothing else. Any other node waits for
// one of these, and so for the barrier.
void CDependenceDAG::AddBarrierEdges(uint32_t node, uint32_t end) {
    for (uint32_t later = node + 1; later < end; ++later) {
        if (nodes_[later].predecessorCount == 0)
            AddOrderingEdge(later);
    }
}

void CDependenceDAG::AddOrderingEdge(uint32_t later) {
    // Barrier and Memory are also what AddDependencies passes for memory accesses, so both can
    // share one edge between the same nodes.
    AddEdge(later, EEdgeKind::Barrier, 0, ERegisterClass::Memory,
        GetSlots(ERegisterClass::Memory).first);
}

CDependenceDAG::SRegisterState& CDependenceDAG::GetState(uint32_t slot) {
    SRegisterState& state = registers_[slot];
    // A stale state is replaced on first use, which spares a pass over all slots at each barrier.
    if (state.region != region_)
        state = {.region = region_};
    return state;
}

void CDependenceDAG::AddDependencies(uint32_t node, const CInstInfo& instruction) {
    for (const SRegisterAccess& access : instruction.GetAccesses()) {
        const SRegisterRange& range = access.range;
        const bool isMemory = range.registerClass == ERegisterClass::Memory;
        const auto link = [&](uint32_t later, EEdgeKind kind, uint32_t slot) {
            // Memory edges are stored as barriers, but their latency is still asked for with the
            // real kind.
            AddEdge(later, isMemory ? EEdgeKind::Barrier : kind,
                instruction.GetEdgeLatency(kind, range.registerClass, model_), range.registerClass,
                slot);
        };
        for (uint32_t i = 0; i < range.count; ++i) {
            const uint32_t slot = range.firstSlot + i * range.step;
            SRegisterState& state = GetState(slot);
            // A reader waits for no other reader, only the nearest writer behind it has to wait
            // for it.
            if (access.access != EAccess::Write) {
                if (state.writer != kNone)
                    link(state.writer, EEdgeKind::WriteAfterRead, slot);
                continue;
            }
            // When a bundle writes a register twice, the second write would find the same readers
            // and writer again, as the state does not change until the whole node is linked.
            if (state.linkedWriter == node)
                continue;
            state.linkedWriter = node;
            // If nodes 0, 1 and 2 write, read and write one register, node 1 gets an edge to 2,
            // and node 0 then gets one to reader 1 and one to writer 2.
            for (uint32_t reader = state.readers; reader != kNone; reader = readers_[reader].next)
                link(readers_[reader].node, EEdgeKind::ReadAfterWrite, slot);
            if (state.writer != kNone)
                link(state.writer, EEdgeKind::WriteAfterWrite, slot);
        }
    }
}

void CDependenceDAG::UpdateRegisterState(uint32_t node, const CInstInfo& instruction) {
    for (const SRegisterAccess& access : instruction.GetAccesses()) {
        const SRegisterRange& range = access.range;
        for (uint32_t i = 0; i < range.count; ++i) {
            SRegisterState& state = GetState(range.firstSlot + i * range.step);
            // Readers are put at the front of the list, so an entry of this node can only be the
            // first one.
            const bool isReader = state.readers != kNone && readers_[state.readers].node == node;
            if (access.access == EAccess::Read) {
                if (isReader)
                    continue;
                if (!readers_.Append({node, state.readers})) {
                    isOutOfMemory_ = true;
                    return;
                }
                state.readers = readers_.GetSize() - 1;
                continue;
            }
            // Later readers and writers of the register wait for this node, so the nodes before it
            // need no edges to them.
            state.writer = node;
            // A node that also reads the register keeps its own entry, because an earlier writer
            // must still be linked to it as a reader. The entries behind it are cut off.
            if (isReader)
                readers_[state.readers].next = kNone;
            else
                state.readers = kNone;
        }
    }
}

void CDependenceDAG::AddEdge(
    uint32_t later, EEdgeKind kind, uint32_t latency, ERegisterClass registerClass, uint32_t slot) {
    // All edges from a node are made before those of the next one. So if the later node has an edge
    // from this one, it is the newest.
    SDagNode& laterNode = nodes_[later];
    const uint32_t newest = laterNode.newestIncomingEdge;
    // Edge numbers only grow. If the current node's edges start at 7, a newest edge 9 is its own,
    // while 5 came from another node and is no sibling.
    const uint32_t sibling = newest != kNone && newest >= current_->firstEdge ? newest : kNone;
    const auto isSame = [&](const SEdge& other) {
        return other.kind == kind && other.registerClass == registerClass;
    };
    uint32_t edge = sibling;
    while (edge != kNone && !isSame(edges_[edge]))
        edge = edges_[edge].sibling;
    if (edge == kNone) {
        edge = edges_.GetSize();
        // Both arrays grow together, so that an edge and its registers share one index.
        if (!edges_.Append({later, sibling, static_cast<uint16_t>(latency), kind, registerClass}) ||
            (keepsEdgeRegisters_ && !edgeRegisters_.Append({}))) {
            isOutOfMemory_ = true;
            return;
        }
        laterNode.newestIncomingEdge = edge;
        ++laterNode.predecessorCount;
        ++current_->edgeCount;
    }
    if (keepsEdgeRegisters_) {
        constexpr uint32_t kWordBits = 32;
        const uint32_t number = slot - GetSlots(registerClass).first;
        // Register number 37 sets bit 5 of word 1. An edge that is found again gathers further
        // registers this way.
        edgeRegisters_[edge][number / kWordBits] |= 1u << number % kWordBits;
    }
}

} // namespace Dovr3D::ISAScheduler
