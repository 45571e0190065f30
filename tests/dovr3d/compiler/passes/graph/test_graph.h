// A graph without instructions, drawn as its edges.
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <utility>
#include <vector>

#include "containers/release.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

// Holds its graph for as long as it lives and names blocks by their position, so analyses that
// need nothing but edges can be tested without shader text.
class CTestGraph {
public:
    // The entry is block 0, the exit the last one.
    CTestGraph(uint32_t blockCount, std::initializer_list<std::pair<uint32_t, uint32_t>> edges)
        : graph_(CVorn4LIRControlFlowGraph::Create({}, nullptr)) {
        CVorn4LIRBasicBlock* block;
        // All blocks have to exist before the first edge, since an edge may lead forward. EXPECT
        // is used because a fatal assertion cannot return from a constructor.
        for (uint32_t i = 0; i < blockCount; ++i)
            EXPECT_EQ(graph_->CreateBlock(nullptr, {}, block), kSuccess);
        for (auto [from, to] : edges)
            EXPECT_EQ((*this)[from].AddEdgeTo((*this)[to]), kSuccess);
        graph_->entry = &(*this)[0];
        // At least one block is needed: with a count of 0 the index would wrap around.
        graph_->exit = &(*this)[blockCount - 1];
    }
    ~CTestGraph() { SafeRelease(graph_); }
    // A copy would release the same graph a second time.
    CTestGraph(const CTestGraph&) = delete;

    CVorn4LIRBasicBlock& operator[](uint32_t index) {
        return *graph_->GetBlocks().GetElement(index);
    }
    CVorn4LIRControlFlowGraph& operator*() { return *graph_; }
    CVorn4LIRControlFlowGraph* operator->() { return graph_; }

    // Static, so it also serves graphs that were built from text.
    static std::vector<uint32_t> Ids(const CVorn4LIRBasicBlock::CBlockArray& blocks) {
        std::vector<uint32_t> ids;
        for (const CVorn4LIRBasicBlock* block : blocks)
            ids.push_back(block->id);
        return ids;
    }

private:
    CVorn4LIRControlFlowGraph* graph_;
};

} // namespace Dovr3D
