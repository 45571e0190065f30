// Finds out which registers of a kernel interfere, by walking each block backwards from what is
// alive behind it.
//
// First all functions of the kernel tell which values there are, then all of them what is alive
// together. Only the second step is taken again when registers have been coalesced:
//
//     CInterferenceBuilder builder(interference, classes, symbols, pairsFlags);
//     uint32_t result = builder.Initialize();
//     ...for each function: result = builder.CollectValues(graph);
//     interference.LinkValues();
//     bool isMerged;
//     do {
//         interference.ResetEdges();
//         ...for each function: result = builder.BuildInterferenceGraph(graph);
//         isMerged = false;
//         ...for each function: isMerged |= CoalesceCopies(graph, ...);
//     } while (isMerged);
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "dovr3d/compiler/passes/registers/interference_graph.h"

namespace Dovr3D {

class CVorn4LIRBasicBlock;
class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

class CInterferenceBuilder {
public:
    // All arguments outlive the builder. `pairsFlags`: a dispatch of 32 channels keeps the flags of
    // its halves in the registers of a pair.
    CInterferenceBuilder(CVorn4LIRInterferenceGraph& interference,
        std::span<CRegisterClass> classes, const CVorn4ShaderSymbolTable& symbols, bool pairsFlags)
        : interference_(interference), classes_(classes), symbols_(symbols),
          pairsFlags_(pairsFlags) {}

    // Initialize, CollectValues and BuildInterferenceGraph answer result words.
    uint32_t Initialize();
    // Notes which values the function has. Answers 2 also for a value whose registers do not follow
    // each other.
    uint32_t CollectValues(const CVorn4LIRControlFlowGraph& graph);
    // Needs the liveness of the blocks. If that includes their dominator siblings, fewer values
    // interfere: it then tells which ones channels keep that wait in another branch.
    uint32_t BuildInterferenceGraph(const CVorn4LIRControlFlowGraph& graph);

    // How many instructions end the thread. A kernel without one would never end.
    uint32_t GetEndOfThreadCount() const { return endOfThreadCount_; }

private:
    using CLive = CVorn4LIRInterferenceGraph::CRegisters;
    using CRegisters = Ktl::CDynamicArray<uint32_t, CAllocator>;

    uint32_t CollectValue(ERegisterKind kind, std::span<const uint32_t> registers);
    void CollectPlacement(const CVorn4LIRInstruction& instruction);
    void CollectReadsOfNeighbours(const CVorn4LIRControlFlowGraph& graph);

    uint32_t VisitBlock(const CVorn4LIRControlFlowGraph& graph, const CVorn4LIRBasicBlock& block);
    const CLive& GetBetweenBlocks(const CVorn4LIRControlFlowGraph& graph);
    void CollectAroundLoop(const CVorn4LIRControlFlowGraph& graph, uint32_t firstBlock);
    void CollectWaitingFlags(const CVorn4LIRControlFlowGraph& graph, uint32_t firstBlock);
    template <class Registers>
    void AddRegisters(const Registers& codeRegisters, CLive& set);
    uint32_t VisitInstruction(const CVorn4LIRInstruction& instruction);
    uint32_t VisitCall(
        const CVorn4LIRControlFlowGraph& graph, const CVorn4LIRInstruction& instruction);
    bool CopiesPayload(const CVorn4LIRInstruction& instruction) const;
    void KeepSources(const CVorn4LIRInstruction& instruction);
    bool HasAlignmentConflict(const CVorn4LIRInstruction& instruction) const;
    void SeparateOldContents(const CVorn4LIRInstruction& instruction);
    void AddInterference(uint32_t reg, CLive& others, uint32_t source);
    uint32_t SpareWaitingChannels(const CVorn4LIRInstruction& instruction);
    void SpareWaitingFlags(const CVorn4LIRInstruction& instruction);
    CLive* FindHurt(EChannelPlacement placement);

    uint32_t GetRegister(uint32_t codeRegister) const;
    CLive& GetLive(uint32_t reg);

    CVorn4LIRInterferenceGraph& interference_;
    std::span<CRegisterClass> classes_;
    const CVorn4ShaderSymbolTable& symbols_;
    const bool pairsFlags_;
    uint32_t endOfThreadCount_ = 0;

    // The registers that are alive where the walk has come to.
    CLive general_;
    CLive flags_;
    // Registers that are alive where other channels wait or have gone, and those of them that a
    // write with each placement would destroy. `knownHurt_` has a bit for each placement whose set
    // is ready for the current block.
    CLive waiting_;
    std::array<CLive, kChannelPlacements> hurt_;
    uint32_t knownHurt_ = 0;
    // The registers that are alive at the start of any block of the function; empty until somebody
    // asks.
    CLive betweenBlocks_;
    // The registers that are alive at the start of a block of the current outermost loop, or right
    // behind it: where the channels wait that don't run in the loop.
    CLive aroundLoop_;
    // The flags that are alive where other channels wait, or around the current outermost
    // conditional.
    CLive waitingFlags_;
    // For each written register, by position, the one from which its value is moved.
    CRegisters moved_;
};

} // namespace Dovr3D
