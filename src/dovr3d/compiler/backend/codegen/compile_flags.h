// Which passes a kernel program wants. Each stage hands its own record to the compile driver.
#pragma once

#include <cstdint>

namespace Dovr3D {

struct SKernelCompileFlags {
    uint32_t passes = 0;
    uint32_t options = 0;
    // How many registers at the top of the budget the allocator keeps out of its ordinary search.
    uint32_t reservedRegisters = 0;
    uint32_t analyses = 0;

    enum EPass : uint32_t {
        kValueNumbering = 1u << 0,
        kEarlyConstantBlocks = 1u << 1,
        kLateConstantBlocks = 1u << 2,
        kRegisterCandidates = 1u << 3,
        kFoldMoveModifiers = 1u << 4,
        kScheduleBlocks = 1u << 5,
        kMarkSampleRuns = 1u << 6, // with kScheduleBlocks. No caller reaches this.
        kPlaceMessagePayloads = 1u << 7,
        kCoalesceCopies = 1u << 8,
        kCoalesceSplits = 1u << 9,
        kCoalesceJoins = 1u << 10,
        kScatteredConstantModeShift = 11,
        kScatteredConstantMode = 7u << kScatteredConstantModeShift,
        kIsaScheduling = 1u << 14,
        kPropagateImmediates = 1u << 15,
        kHoistLoopInvariants = 1u << 16,
        kAnalyzeUniformValues = 1u << 17,
        kCombineBufferLoads = 1u << 18,
        kRotatingStartRegister = 1u << 19,
        kCombineInstructions = 1u << 20,
        kCombineInstructionsMode = 1u << 21,
        kAssignRegisterBanks = 1u << 22,
        kScalarizeUniformAtomics = 1u << 24,
        kFoldDoublePrecision = 1u << 25,
        kForwardThroughAccumulator = 1u << 26, // No caller reaches this.
        kSplitWideAlu = 1u << 27,
        kBypassTiedSources = 1u << 30,
        kCoalesceLoads = 1u << 31, // No caller reaches this.
    };
    enum EOption : uint32_t {
        kRenameBeforeSpill = 1u << 0,
        kAllowRebuild = 1u << 1,
        kSinkInstructions = 1u << 2,
        kPropagateMoves = 1u << 3,
    };
    enum EAnalysis : uint32_t {
        kDominatorSiblings = 1u << 0,
    };

    // The passes that vertex and pixel kernels want on every generation.
    static constexpr uint32_t kCommonPasses =
        kValueNumbering | kEarlyConstantBlocks | kLateConstantBlocks | kRegisterCandidates |
        kFoldMoveModifiers | kScheduleBlocks | kCoalesceCopies | kCoalesceSplits | kIsaScheduling |
        kPropagateImmediates | kHoistLoopInvariants | kRotatingStartRegister |
        kCombineInstructions | kCombineInstructionsMode | kAssignRegisterBanks;
    static constexpr uint32_t kAllOptions =
        kRenameBeforeSpill | kAllowRebuild | kSinkInstructions | kPropagateMoves;
};
static_assert(sizeof(SKernelCompileFlags) == 16);

} // namespace Dovr3D
