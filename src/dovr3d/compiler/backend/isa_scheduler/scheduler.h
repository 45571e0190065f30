// Reorders the native instructions of a finished kernel so that they wait less for each other's
// results.
//
// Instructions move within their basic block only. A jump, a barrier or the end of the thread keeps
// its place, so distances that were written into jumps, and positions that were recorded, stay
// right. Each instruction keeps its bytes.
//
//     CScheduler scheduler({.instructions = code, .blockEnds = ends, .platform = platform});
//     result = scheduler.Schedule();
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/backend/codegen/kernel_kind.h"
#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "dovr3d/compiler/backend/isa_scheduler/dependence_dag.h"
#include "dovr3d/compiler/backend/isa_scheduler/reused_array.h"
#include "services/platform_descriptor.h"

namespace Dovr3D::ISAScheduler {

struct SSchedulerKernel {
    // The kernel's native instructions, before compaction.
    std::span<SEUInstruction> instructions;
    // The index of each basic block's last instruction, in ascending order. Instructions behind the
    // last block keep their order.
    std::span<const uint32_t> blockEnds;
    SPlatformDescriptor platform;

    // The members from here on are for the dumps, which are written when `writesDumps` is set.
    bool writesDumps = false;
    EKernelKind kind{};
    uint32_t generalRegisterCount = 128;
    uint32_t ilInstructionCount = 0;
    uint32_t shaderId = 0;
};

struct SBasicBlock {
    uint32_t number;
    uint32_t first;
    uint32_t count;
    // Estimated cycles until the last instruction issues, in the order of emission and in the new
    // one. Both are 0 for a block that kept its order.
    uint32_t emittedLength;
    uint32_t scheduledLength;
};

// Schedules one kernel. Owns what it needs for that; the instructions and block ends stay their
// owner's.
class CScheduler {
public:
    explicit CScheduler(const SSchedulerKernel& kernel);

    // Answers a result word. After a failure the kernel is as it was.
    uint32_t Schedule();

    // The estimated cycles for each unit of work, by which kernels of different widths compare.
    uint32_t GetCycleRatio() const { return workUnits_ ? scheduledLength_ / workUnits_ : 0; }

    const SSchedulerKernel& GetKernel() const { return kernel_; }
    // A number that differs for every scheduler of the process.
    uint32_t GetNumber() const { return number_; }
    std::span<const SBasicBlock> GetBlocks() const { return {blocks_.begin(), blocks_.GetSize()}; }

private:
    uint32_t ScheduleBlocks(CDependenceDAG& dag);
    uint32_t ScheduleBlock(CDependenceDAG& dag, SBasicBlock& block, bool isListed);
    void CopyInstructions(const CDependenceDAG& dag, const SBasicBlock& block);

    const SSchedulerKernel kernel_;
    const uint32_t number_;
    CReusedArray<SBasicBlock> blocks_;
    // The kernel in its new order.
    CReusedArray<SEUInstruction> scheduled_;
    uint32_t workUnits_ = 0;
    uint32_t scheduledLength_ = 0;
};

} // namespace Dovr3D::ISAScheduler
