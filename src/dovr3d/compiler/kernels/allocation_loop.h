// Takes a kernel out of SSA form and gives it the hardware's registers.
//
// Each round finds which values interfere and tries to place them, with a budget that grows up to
// the ceiling. What finds no place is spilled, and the next round begins with the code that this
// takes.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/kernels/register_allocation.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/liveness/component_liveness.h"
#include "dovr3d/compiler/passes/registers/interference_graph.h"

namespace Dovr3D {

class CAllocationLoop {
public:
    // `flags` has what the pipeline has found to be of use.
    CAllocationLoop(CVorn4KernelFunctionList& kernel,
        const CVorn4KernelFunctionList::SCompileInput& input, const SKernelCompileFlags& flags,
        CVorn4KernelFunctionList::SCompileOutput& output);
    ~CAllocationLoop();
    CAllocationLoop(const CAllocationLoop&) = delete;

    // Needs the liveness and the register summaries. Answers 2 when the kernel doesn't fit and the
    // caller has no other way to compile it.
    uint32_t Run();

private:
    // After this many rounds the loop gives up. Spill code can need registers itself, and a kernel
    // that still finds no place for all its values never will.
    static constexpr uint32_t kMostRounds = 32;
    // A kernel that needs hardly more registers than there are lacks only a few in each round, and
    // then others. From this round on, every second one leaves some free, so that more is spilled.
    static constexpr uint32_t kFirstSparingRound = 16;
    static constexpr uint32_t kSparedRegisters = 16;

    uint32_t ResetClasses(uint32_t count);
    uint32_t FindLiveness(const SLivenessOptions& options);
    uint32_t BuildInterference();
    uint32_t EstimateCosts();
    uint32_t AttemptBudgets();
    uint32_t Finish();
    uint32_t MakeRoom();

    std::span<CRegisterClass> GetClasses() const { return {classes_, registerCount_}; }
    uint32_t RoundToStep(uint32_t registers) const;
    bool IsSparing() const { return round_ >= kFirstSparingRound && round_ % 2 == 0; }
    bool KnowsSiblings() const { return flags_.analyses & SKernelCompileFlags::kDominatorSiblings; }

    CVorn4KernelFunctionList& kernel_;
    const CVorn4KernelFunctionList::SCompileInput& input_;
    const SKernelCompileFlags& flags_;
    CVorn4KernelFunctionList::SCompileOutput& output_;
    CVorn4ShaderSymbolTable& symbols_;

    uint32_t registerCount_;
    CRegisterClass* classes_ = nullptr;
    CVorn4LIRInterferenceGraph* interference_ = nullptr;
    CRegisterList endOfThreadRegisters_;
    SSpillCosts costs_;
    SRegisterAllocation allocation_;
    uint32_t round_ = 0;
    bool hasSpilled_ = false;
    bool mayRename_;
};

} // namespace Dovr3D
