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

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

class CPassPipeline {
public:
    CPassPipeline(CVorn4KernelFunctionList& kernel,
        const CVorn4KernelFunctionList::SCompileInput& input,
        CVorn4KernelFunctionList::SCompileOutput& output);

    // A result word. When the output asks for a rebuild and the caller has another way to compile
    // the kernel, it stops early: registers are then not assigned.
    uint32_t Run();

private:
    // ---- Stages, in their order

    uint32_t EnterSSAForm();
    void FindContent();
    uint32_t OptimizeValues();
    uint32_t OptimizeConstants();
    uint32_t NumberAndIsolate();
    uint32_t OptimizeReads();
    uint32_t CheckPressure();
    uint32_t MoveCode();
    uint32_t PrepareForAllocation();

    // ---- Steps that several stages need

    // Finds the liveness anew; instructions that nobody needs go.
    bool HasCalls();
    uint32_t Refresh(const SLivenessOptions& options);
    uint32_t Summarize();
    uint32_t RebuildMappingTable();
    // Rebuilds the table and removes dead code.
    uint32_t CleanUp();
    void RemoveDeadCode();
    uint32_t MergeConstantLoads(bool isDirect);
    uint32_t GroupScatteredConstants();
    uint32_t FoldReplicatedReads();

    // Runs a pass over each function until one fails.
    template <class Pass>
    uint32_t ForEachGraph(Pass pass);
    template <class Pass>
    uint32_t ForEachGraphFromLast(Pass pass);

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
};

} // namespace Dovr3D
