// Takes a kernel written as text through the passes around register allocation, in the order in
// which the compile driver runs them.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <span>

#include "containers/release.h"
#include "dovr3d/compiler/kernels/kernel_interference.h"
#include "dovr3d/compiler/kernels/kernel_liveness.h"
#include "dovr3d/compiler/kernels/kernel_spilling.h"
#include "dovr3d/compiler/kernels/kernel_ssa.h"
#include "dovr3d/compiler/kernels/register_allocation.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {

// With all of these off no registers are merged, so a test can go on naming them by the numbers in
// its text.
inline constexpr SCoalescingOptions kNoCoalescing = {
    .coalescesCopies = false, .coalescesSplits = false, .coalescesJoins = false};

// Steps build on each other: BuildInterference has to come before TryToAllocate and Spill, and
// EstimateSpillCosts before TryToAllocate. Allocate runs the whole sequence. The kernel is held by
// reference and changed in place, so it must outlive this object.
class CRegisterPasses {
public:
    // `knowsSiblings`: the kernel's text was made with the flag for dominator siblings.
    explicit CRegisterPasses(const lir_text::CKernel& kernel, bool knowsSiblings = false)
        : kernel_(kernel), knowsSiblings_(knowsSiblings),
          registerCount_(kernel.GetRegisterCount()) {
        // New registers are numbered behind those of the text: if the highest there is 21,
        // spilling begins with 22.
        kernel_.GetSymbols().SetRenumberingCounter(registerCount_);
        ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
            uint32_t result = ComputeDominators(graph);
            // The siblings are collected from the dominators, so a failure there is passed on
            // instead.
            if (Succeeded(result) && knowsSiblings)
                result = CollectDominatorSiblings(graph);
            return result;
        });
        FindLiveness();
        ResetClasses();
    }
    // The graph is owned here, and a copy of this object would release it a second time.
    ~CRegisterPasses() { SafeRelease(interference_); }
    CRegisterPasses(const CRegisterPasses&) = delete;

    // Needs a successful BuildInterference first, since the pointer is null until then.
    CVorn4LIRInterferenceGraph& GetInterference() const { return *interference_; }

    uint32_t BuildInterference(const SCoalescingOptions& coalescing = kNoCoalescing) {
        // Spilling may have raised registerCount_, so the graph is made anew at the present size
        // instead of being filled again.
        SafeRelease(interference_);
        const uint32_t result = CVorn4LIRInterferenceGraph::Create(
            kernel_.GetFunctions().GetPlatformDescriptor(), registerCount_, interference_);
        if (!Succeeded(result))
            return result;
        // The classes are handed over to be changed: registers that are coalesced end up in one
        // class, which ApplyClasses then writes into the kernel.
        return BuildInterferenceGraph(kernel_.GetFunctions(), kernel_.GetSymbols(), GetClasses(),
            {.coalescing = coalescing}, *interference_);
    }
    // Writes the register that stands for its class in the place of each one.
    void ApplyClasses() {
        // Asked for by the call but not used afterwards; TryToAllocate passes an empty list of its
        // own.
        CRegisterList endOfThreadRegisters;
        ASSERT_EQ(ApplyRegisterClasses(kernel_.GetFunctions(), GetClasses(), endOfThreadRegisters),
            kSuccess);
    }
    void EstimateSpillCosts() {
        ASSERT_EQ(costs_.Initialize(registerCount_), kSuccess);
        ForEachGraph(
            [&](CVorn4LIRControlFlowGraph& graph) { return ComputeSpillCosts(graph, costs_); });
    }
    uint32_t TryToAllocate(const SAllocationOptions& options, SRegisterAllocation& allocation) {
        return AllocateRegisters(
            *interference_, kernel_.GetSymbols(), costs_, CRegisterList(), options, allocation);
    }
    void Spill(const SRegisterAllocation& allocation) {
        ASSERT_EQ(
            InsertSpillCode(kernel_.GetFunctions(), kernel_.GetDecomposer(), kernel_.GetSymbols(),
                *interference_, allocation.spilled, {.knowsSiblings = knowsSiblings_}),
            kSuccess);
        // The spill code has taken new numbers from the counter. The count must be read back
        // before the next two calls, which size their tables by it. The interference graph still
        // describes the old registers until BuildInterference runs again.
        registerCount_ = kernel_.GetSymbols().GetRenumberingCounter();
        ResetClasses();
        FindLiveness();
    }

    // Until everything has its place. Answers how often that took spilling, or -1 when the kernel
    // doesn't fit.
    int Allocate(const SAllocationOptions& options) {
        constexpr int kMostRounds = 16;
        for (int round = 0; round < kMostRounds; ++round) {
            // Only the first round uses the default coalescing options; after a spill nothing is
            // merged any more.
            EXPECT_EQ(BuildInterference(round ? kNoCoalescing : SCoalescingOptions()), kSuccess);
            ApplyClasses();
            // ApplyClasses has just replaced registers in the instructions, so the liveness found
            // earlier no longer fits them.
            FindLiveness();
            EstimateSpillCosts();
            SRegisterAllocation allocation;
            EXPECT_EQ(TryToAllocate(options, allocation), kSuccess);
            if (allocation.IsComplete()) {
                // From here on the kernel holds the numbers of the hardware, while liveness,
                // classes and interference still speak of the old ones.
                ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
                    RenumberRegisters(graph, allocation.assignment);
                    return kSuccess;
                });
                // 0 when the first attempt was complete, 1 after a single Spill, and so on.
                return round;
            }
            if (allocation.IsStuck())
                return -1;
            Spill(allocation);
        }
        // Every round ended in a spill and there was still no complete allocation, so this counts
        // as not fitting.
        return -1;
    }

private:
    // A failed ASSERT leaves this function but not its caller, which goes on to its next step. The
    // step returns a result code, which ForEachFunction hands back to be checked here.
    template <class Step>
    void ForEachGraph(Step step) {
        ASSERT_EQ(kernel_.GetFunctions().ForEachFunction(
                      [&](CVorn4KernelFunction& function) { return step(function.GetGraph()); }),
            kSuccess);
    }
    std::span<CRegisterClass> GetClasses() const { return {classes_.get(), registerCount_}; }
    // Each register starts as a class of its own, standing for itself.
    void ResetClasses() {
        classes_.reset(new CRegisterClass[registerCount_]);
        for (uint32_t reg = 0; reg < registerCount_; ++reg)
            classes_[reg].SetValue(reg);
    }
    // All three analyses are sized by registerCount_, so this has to run again whenever that or
    // the instructions change.
    void FindLiveness() {
        CVorn4KernelFunctionList& functions = kernel_.GetFunctions();
        ASSERT_EQ(ComputeMustWriteSets(functions, registerCount_), kSuccess);
        ASSERT_EQ(ComputeLiveness(functions, registerCount_, {.collectsSiblings = knowsSiblings_}),
            kSuccess);
        ASSERT_EQ(ComputeRegisterSummaries(functions, registerCount_), kSuccess);
    }

    const lir_text::CKernel& kernel_;
    const bool knowsSiblings_;
    uint32_t registerCount_;
    std::unique_ptr<CRegisterClass[]> classes_;
    CVorn4LIRInterferenceGraph* interference_ = nullptr;
    SSpillCosts costs_;
};

} // namespace Dovr3D
