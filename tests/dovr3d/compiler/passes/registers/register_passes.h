// Takes a kernel written as text through the passes around register allocation, in the order in
// which the compile driver runs them.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <span>

#include "containers/release.h"
#include "dovr3d/compiler/kernels/kernel_function.h"
#include "dovr3d/compiler/kernels/kernel_spilling.h"
#include "dovr3d/compiler/kernels/register_allocation.h"
#include "dovr3d/compiler/kernels/register_banks.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/liveness/component_liveness.h"
#include "dovr3d/compiler/passes/liveness/must_write_sets.h"
#include "dovr3d/compiler/passes/registers/copy_coalescing.h"
#include "dovr3d/compiler/passes/registers/interference_builder.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {

class CRegisterPasses {
public:
    explicit CRegisterPasses(const lir_text::CKernel& kernel)
        : kernel_(kernel), registerCount_(kernel.GetRegisterCount()) {
        ForEachGraph([](CVorn4LIRControlFlowGraph& graph) {
            EXPECT_EQ(ComputeDominators(graph), kSuccess);
            EXPECT_EQ(CollectDominatorSiblings(graph), kSuccess);
        });
        ComputeLiveness();
        ResetClasses();
    }
    ~CRegisterPasses() { SafeRelease(interference_); }
    CRegisterPasses(const CRegisterPasses&) = delete;

    CVorn4LIRInterferenceGraph& GetInterference() const { return *interference_; }
    // The registers of one class are the same register.
    uint32_t GetRegister(uint32_t reg) const { return classes_[reg].GetValue(); }
    uint32_t GetSpillRounds() const { return spillRounds_; }
    uint32_t GetRegistersUsed() const { return registersUsed_; }

    uint32_t BuildInterference(const SCoalescingOptions* coalescing = nullptr) {
        SafeRelease(interference_);
        uint32_t result = CVorn4LIRInterferenceGraph::Create(
            kernel_.GetFunctions().GetPlatformDescriptor(), registerCount_, interference_);
        if (!Succeeded(result))
            return result;
        CInterferenceBuilder builder(
            *interference_, {classes_.get(), registerCount_}, kernel_.GetSymbols(), false);
        result = builder.Initialize();
        const auto forEachGraph = [&](auto step) {
            ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
                if (Succeeded(result))
                    result = step(graph);
            });
        };
        forEachGraph([&](auto& graph) { return builder.CollectValues(graph); });
        interference_->LinkValues();
        for (bool isMerged = true; isMerged && Succeeded(result);) {
            interference_->ResetEdges();
            forEachGraph([&](auto& graph) { return builder.BuildInterferenceGraph(graph); });
            isMerged = false;
            forEachGraph([&](auto& graph) {
                isMerged |= coalescing &&
                            CoalesceCopies(graph, *interference_, {classes_.get(), registerCount_},
                                kernel_.GetSymbols(), *coalescing);
                return kSuccess;
            });
        }
        return result;
    }

    // Until everything has its place; false when the kernel doesn't fit.
    bool Allocate(SAllocationOptions options, const SCoalescingOptions& coalescing = {}) {
        constexpr uint32_t kMostRounds = 16;
        kernel_.GetSymbols().SetRenumberingCounter(registerCount_);
        for (uint32_t round = 0; round < kMostRounds; ++round) {
            EXPECT_EQ(BuildInterference(round ? nullptr : &coalescing), kSuccess);
            ApplyClasses();
            ComputeLiveness();
            SSpillCosts costs;
            EXPECT_EQ(costs.Initialize(registerCount_), kSuccess);
            ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
                EXPECT_EQ(ComputeSpillCosts(graph, costs), kSuccess);
            });
            if (options.usesBanks) {
                EXPECT_EQ(AssignRegisterBanks(kernel_.GetFunctions(), kernel_.GetSymbols(),
                              options.file, *interference_),
                    kSuccess);
            }
            SRegisterAllocation allocation;
            EXPECT_EQ(AllocateRegisters(
                          *interference_, kernel_.GetSymbols(), costs, CRegisterList(), options, allocation),
                kSuccess);
            if (allocation.IsComplete()) {
                registersUsed_ = allocation.registersUsed;
                ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
                    RenumberRegisters(graph, allocation.assignment);
                });
                return true;
            }
            if (allocation.IsStuck())
                return false;
            ++spillRounds_;
            EXPECT_EQ(InsertSpillCode(kernel_.GetFunctions(), kernel_.GetDecomposer(),
                          kernel_.GetSymbols(), *interference_, allocation.spilled,
                          {.knowsSiblings = true}),
                kSuccess);
            registerCount_ = kernel_.GetSymbols().GetRenumberingCounter();
            ResetClasses();
            ComputeLiveness();
        }
        return false;
    }

private:
    template <class Visit>
    void ForEachGraph(Visit visit) const {
        for (CVorn4KernelFunction* function : kernel_.GetFunctions().GetFunctions()) {
            if (function)
                visit(function->GetGraph());
        }
    }

    void ResetClasses() {
        classes_.reset(new CRegisterClass[registerCount_]);
        for (uint32_t reg = 0; reg < registerCount_; ++reg)
            classes_[reg].SetValue(reg);
    }

    void ApplyClasses() {
        CRegisterList endOfThreadRegisters;
        ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
            EXPECT_EQ(
                ApplyRegisterClasses(graph, {classes_.get(), registerCount_}, endOfThreadRegisters),
                kSuccess);
        });
        ResetClasses();
    }

    void ComputeLiveness() {
        for (CVorn4KernelFunction* function : kernel_.GetFunctions().GetFunctions()) {
            if (!function)
                continue;
            EXPECT_EQ(function->ComputeRegisterUsage(registerCount_), kSuccess);
            EXPECT_EQ(function->ResizeLiveSets(registerCount_), kSuccess);
            function->ClearLiveSets();
        }
        for (bool isChanged = true; isChanged;) {
            isChanged = false;
            for (CVorn4KernelFunction* function : kernel_.GetFunctions().GetFunctions()) {
                if (!function)
                    continue;
                EXPECT_EQ(function->AccumulateCalleeRegisterUsage(isChanged), kSuccess);
            }
        }
        SLivenessWorkspace workspace;
        EXPECT_EQ(workspace.Initialize(registerCount_), kSuccess);
        for (const bool isFinal : {false, true}) {
            for (bool isChanged = true; isChanged;) {
                isChanged = false;
                ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
                    EXPECT_EQ(ComputeComponentLiveness(graph, workspace,
                                  {.collectsSiblings = isFinal, .isFinal = isFinal}, isChanged),
                        kSuccess);
                });
            }
        }
    }
    const lir_text::CKernel& kernel_;
    uint32_t registerCount_;
    std::unique_ptr<CRegisterClass[]> classes_;
    CVorn4LIRInterferenceGraph* interference_ = nullptr;
    uint32_t spillRounds_ = 0;
    uint32_t registersUsed_ = 0;
};

} // namespace Dovr3D
