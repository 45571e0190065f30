// The passes into, through and out of SSA form in the order in which the compile driver runs them,
// without the optimisations between them.
#pragma once

#include <string>
#include <vector>

#include "dovr3d/compiler/kernels/kernel_liveness.h"
#include "dovr3d/compiler/kernels/kernel_ssa.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/liveness/entry_setup.h"
#include "dovr3d/compiler/passes/ssa/loop_end_copies.h"
#include "dovr3d/compiler/passes/ssa/phi_isolation.h"
#include "support/lir_text/kernel.h"
#include "support/lir_text/printer.h"

namespace Dovr3D {

// Prepare, EnterSSA, Isolate and LeaveSSA are called in this order, with Refresh in between where
// liveness is needed again. The kernel is changed in place and the class keeps only references to
// it, so the kernel has to outlive it.
class CPassOrder {
public:
    // The width isn't taken from the kernel: for a kernel of 16 channels the caller has to pass 16
    // here as well.
    explicit CPassOrder(const lir_text::CKernel& kernel, uint32_t simdWidth = 8)
        : kernel_(kernel), functions_(kernel.GetFunctions()), simdWidth_(simdWidth) {}

    // All of them answer a result word.

    uint32_t ComputeDominance() const {
        return ForEachGraph([](CVorn4LIRControlFlowGraph& graph) {
            uint32_t result = kSuccess;
            // The order matters, as frontiers are derived from the dominators. After a failure the
            // remaining steps are skipped.
            for (auto compute : {ComputeDominators, ComputePostDominators,
                     ComputeDominanceFrontiers, CollectDominatorSiblings}) {
                if (Succeeded(result))
                    result = compute(graph);
            }
            return result;
        });
    }

    // More than an analysis: once liveness is computed, dead instructions are removed from each
    // function, so the code may be shorter afterwards.
    uint32_t Refresh(const SLivenessOptions& options = {}) const {
        uint32_t result = ComputeMustWriteSets(functions_, kernel_.GetRegisterCount());
        if (Succeeded(result))
            result = ComputeLiveness(functions_, kernel_.GetRegisterCount(), options);
        if (!Succeeded(result))
            return result;
        return ForEachGraph([](CVorn4LIRControlFlowGraph& graph) {
            RemoveDeadInstructions(graph);
            return kSuccess;
        });
    }

    uint32_t Prepare() const {
        uint32_t result = ComputeDominance();
        if (Succeeded(result))
            result = Refresh();
        // Works on the kernel's own graph alone, not on that of each function. The summaries
        // follow last, so they see the code with its registers initialised.
        if (Succeeded(result))
            result = InitializeUndefinedRegisters(
                kernel_.GetGraph(), lir_text::kFirstVirtualRegister, 0);
        return Succeeded(result) ? Summarize() : result;
    }
    uint32_t Summarize() const {
        return ComputeRegisterSummaries(functions_, kernel_.GetRegisterCount());
    }

    uint32_t EnterSSA() const {
        const uint32_t result =
            BuildSSAForm(functions_, simdWidth_, kernel_.GetRegisterCount(), kernel_.GetSymbols());
        // Active from here until LeaveSSA switches it off, even when building the form has failed.
        kernel_.GetSSAMappingTable().SetActive(true);
        return result;
    }

    uint32_t Isolate() const {
        return ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
            // Phis get their copies first; the copies at loop ends are split only if that has
            // worked.
            const uint32_t result = IsolatePhis(graph, simdWidth_, kernel_.GetSymbols());
            return Succeeded(result) ? SplitLoopEndCopies(graph, simdWidth_, kernel_.GetSymbols())
                                     : result;
        });
    }

    // Summaries are made anew, as registers have changed since Prepare. The register count is
    // asked for here and not kept from before, because entering SSA form and isolation add
    // registers and each needs a class. LeaveSSAForm fills the classes, and applying them renames
    // the registers in the code.
    uint32_t LeaveSSA() const {
        kernel_.GetSSAMappingTable().SetActive(false);
        uint32_t result = Summarize();
        std::vector<CRegisterClass> classes(kernel_.GetRegisterCount());
        if (Succeeded(result))
            result = LeaveSSAForm(functions_, kernel_.GetSymbols(), classes);
        // Needed for the call only; the list is dropped.
        CRegisterList endOfThreadRegisters;
        return Succeeded(result) ? ApplyRegisterClasses(functions_, classes, endOfThreadRegisters)
                                 : result;
    }

    std::string PrintFunctions(bool asBlocks = false) const {
        std::string text;
        // The visitor can't fail, so the result is ignored.
        ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
            text += asBlocks ? lir_text::PrintBlocks(graph, simdWidth_)
                             : lir_text::Print(graph, simdWidth_);
            return kSuccess;
        });
        return text;
    }

private:
    // Lets a pass that knows a single graph run on each function of the kernel. The visitor has to
    // answer a result word, even if it has nothing to report.
    template <class Visit>
    uint32_t ForEachGraph(Visit visit) const {
        return functions_.ForEachFunction(
            [&](CVorn4KernelFunction& function) { return visit(function.GetGraph()); });
    }

    const lir_text::CKernel& kernel_;
    CVorn4KernelFunctionList& functions_;
    uint32_t simdWidth_;
};

} // namespace Dovr3D
