// The order in which the passes run over a kernel: into SSA form, through the optimisations that
// the kernel program has switched on, and out again. Register allocation follows
// (allocation_loop.h).
//
// A pass is skipped when the kernel has nothing for it. The SSA mapping table and the liveness go
// stale as passes change the code; they are rebuilt where the next pass needs them, and nowhere
// else.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/kernel_content.h"
#include "dovr3d/compiler/passes/liveness/component_liveness.h"
#include "dovr3d/compiler/passes/simplify/copy_widening.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

class CPassPipeline {
public:
    CPassPipeline(CVorn4KernelFunctionList& kernel,
        const CVorn4KernelFunctionList::SCompileInput& input,
        CVorn4KernelFunctionList::SCompileOutput& output);

    // Answers a result word. When the output asks for a rebuild and the caller has another way to
    // compile the kernel, the pipeline stops early: registers are then not assigned.
    uint32_t Run();

private:
    // ---- Stages, in their order

    void EnterSSAForm();
    void LowerPointers();
    void FindContent();
    void OptimizeValues();
    void OptimizeConstants();
    void NumberAndIsolate();
    void OptimizeReads();
    void CheckPressure();
    void MoveCode();
    void PrepareForAllocation();

    // ---- Steps that several stages need

    void FindDominators();
    // Finds the liveness anew; instructions that nobody needs go.
    void Refresh(const SLivenessOptions& options);
    void Summarize();
    void RebuildMappingTable();
    // Rebuilds the SSA mapping table and removes dead code.
    void CleanUp();
    void RemoveDeadCode();
    void Widen(ECopyWidening copies);
    void InitializeUndefined(uint32_t firstRegister);
    void MergeConstantLoads(bool isDirect);
    void GroupScatteredConstants();
    void FoldReplicatedReads();

    // Step and the ForEachGraph functions do work that answers a result word, or nothing. After the
    // first failure they do no more.
    template <class Work>
    void Step(Work work);
    template <class Pass>
    void ForEachGraph(Pass pass);
    template <class Pass>
    void ForEachGraphFromLast(Pass pass);

    uint32_t GetRegisterCount() const;
    bool Wants(uint32_t passes) const { return flags_.passes & passes; }
    bool HasOption(uint32_t options) const { return flags_.options & options; }
    bool IsAdapterFlagSet(EAdapterFlag flag) const {
        return input_.adapter && input_.adapter->IsSet(flag);
    }

    CVorn4KernelFunctionList& kernel_;
    const CVorn4KernelFunctionList::SCompileInput& input_;
    CVorn4KernelFunctionList::SCompileOutput& output_;
    CVorn4ShaderSymbolTable& symbols_;
    const uint32_t simdWidth_;
    // What the kernel program wants, less what this kernel has no use for.
    SKernelCompileFlags flags_;
    SKernelContent content_;
    uint32_t result_ = kSuccess;
};

} // namespace Dovr3D
