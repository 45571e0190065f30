// The instructions of one basic block and why they must keep their order.
//
// Instructions that have to stay side by side form one node; most nodes are a single instruction.
// Edges lead from a node to those behind it that have to wait for it. ListSchedule then finds an
// order in which they wait less.
//
// The graph looks at the block's instructions, which stay where they are, and keeps its memory from
// one block to the next.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "dovr3d/compiler/backend/isa_scheduler/dag_node.h"
#include "dovr3d/compiler/backend/isa_scheduler/instruction_info.h"
#include "dovr3d/compiler/backend/isa_scheduler/issue_timeline.h"
#include "dovr3d/compiler/backend/isa_scheduler/machine_model.h"
#include "dovr3d/compiler/backend/isa_scheduler/register_range.h"
#include "dovr3d/compiler/backend/isa_scheduler/reused_array.h"

namespace Dovr3D {

class CVorn6EUInstructionDecoder;

namespace ISAScheduler {

class CDependenceDAG {
public:
    CDependenceDAG(CVorn6EUInstructionDecoder& decoder, uint32_t generation)
        : decoder_(decoder), generation_(generation), model_(GetMachineModel(generation)) {}

    // Records which registers cause each edge. Only the dumps need that.
    void KeepEdgeRegisters() { keepsEdgeRegisters_ = true; }

    // Build and ListSchedule answer a result word.
    uint32_t Build(std::span<const SEUInstruction> block);
    uint32_t ListSchedule();

    // Whether everything is known that a new order must respect.
    bool IsAnalyzable() const { return isAnalyzable_; }

    // The nodes in their new order. Only a scheduled block has one.
    bool IsScheduled() const { return isScheduled_; }
    const CIssueTimeline& GetSchedule() const { return schedule_; }

    std::span<const SDagNode> GetNodes() const { return {nodes_.begin(), nodes_.GetSize()}; }
    std::span<const SEdge> GetEdges(const SDagNode& node) const {
        return {edges_.begin() + node.firstEdge, node.edgeCount};
    }
    // Answers the registers that cause an edge. The edge must come from GetEdges.
    const CEdgeRegisters& GetEdgeRegisters(const SEdge& edge) const {
        return edgeRegisters_[static_cast<uint32_t>(&edge - edges_.begin())];
    }
    const CInstInfo& GetInstruction(uint32_t index) const { return instructions_[index]; }

    // The number of cycles until the last node issues, in the order of emission and in the new one.
    uint32_t GetEmittedLength() const { return emittedLength_; }
    uint32_t GetScheduledLength() const { return scheduledLength_; }
    // The work of the block, in units of four channels of one instruction.
    uint32_t GetWorkUnits() const { return workUnits_; }

private:
    static constexpr uint32_t kNone = UINT32_MAX;

    // Who touched a register last. Edges are made from the last node to the first, so only nodes
    // behind the current one are known.
    struct SRegisterState {
        uint32_t region = 0; // the state is stale unless this is the current region
        uint32_t writer = kNone;
        uint32_t readers = kNone; // the readers before that writer, as an entry of readers_
        // The last node for which edges were made as a writer of the register.
        uint32_t linkedWriter = kNone;
    };
    struct SReader {
        uint32_t node;
        uint32_t next;
    };

    // A node that waits for nothing more, and what decides when it gets its place.
    struct SReadyNode {
        uint32_t height;
        uint32_t releaseCycle;
        uint32_t node;

        // Whether the other node goes first.
        bool operator<(const SReadyNode& other) const {
            if (height != other.height)
                return height < other.height;
            if (releaseCycle != other.releaseCycle)
                return releaseCycle > other.releaseCycle;
            return node > other.node;
        }
    };

    uint32_t AnalyzeInstructions(std::span<const SEUInstruction> block);

    // ---- Nodes
    // FormNode answers the index of the instruction behind the node.
    uint32_t FormNode(uint32_t first);
    void AddInstruction(SDagNode& node, EBundleKind bundle);
    void FormAccBundle(SDagNode& node);
    void FormWawBundle(SDagNode& node);
    void FormA0SendBundle(SDagNode& node);
    void FormAtomicSendBundle(SDagNode& node);

    // ---- Edges. They are made from the last node to the first.
    void BuildEdges();
    void AddBarrierEdges(uint32_t node, uint32_t end);
    void AddDependencies(uint32_t node, const CInstInfo& instruction);
    void UpdateRegisterState(uint32_t node, const CInstInfo& instruction);
    void AddEdge(uint32_t later, EEdgeKind kind, uint32_t latency, ERegisterClass registerClass,
        uint32_t slot);
    void AddOrderingEdge(uint32_t later);
    SRegisterState& GetState(uint32_t slot);

    // ---- Order
    void ComputeEmittedOrderTiming();
    uint32_t ComputeHeights();
    bool AddReadyNode(uint32_t number);
    const SDagNode& PlaceNode(uint32_t number);

    CVorn6EUInstructionDecoder& decoder_;
    const uint32_t generation_;
    const SMachineModel& model_;
    bool keepsEdgeRegisters_ = false;

    CReusedArray<CInstInfo> instructions_;
    CReusedArray<SDagNode> nodes_;
    CReusedArray<SEdge> edges_;
    CReusedArray<CEdgeRegisters> edgeRegisters_;
    bool isAnalyzable_ = true;
    uint32_t workUnits_ = 0;
    uint32_t emittedLength_ = 0;
    uint32_t scheduledLength_ = 0;

    // The next members are used only while edges are made.
    std::array<SRegisterState, kSlotCount> registers_{};
    CReusedArray<SReader> readers_;
    uint32_t region_ = 0; // the stretch between two barriers
    SDagNode* current_ = nullptr;
    bool isOutOfMemory_ = false;

    CReusedArray<SReadyNode> ready_; // a heap
    CIssueTimeline schedule_;
    bool isScheduled_ = false;
};

} // namespace ISAScheduler
} // namespace Dovr3D
