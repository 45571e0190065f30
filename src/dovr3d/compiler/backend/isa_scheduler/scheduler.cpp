/*
 * Cuts a kernel into its basic blocks, lets one dependence DAG find a new order for each, and
 * gathers the result in a second array. The DAG is rebuilt for each block, so whatever is needed
 * of a block, its order, lengths and dump, is taken before the next one. The kernel's own
 * instructions are read throughout and overwritten only at the end, once every block has
 * succeeded.
 */
#include "dovr3d/compiler/backend/isa_scheduler/scheduler.h"

#include <algorithm>
#include <atomic>

#include "containers/release.h"
#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/isa_scheduler/scheduler_dumps.h"
#include "services/result.h"

namespace Dovr3D::ISAScheduler {

namespace {

// Fewer instructions than this leave nothing to gain; with more than the largest number, cycles
// might not fit their 32 bits.
constexpr uint32_t kSmallestBlock = 3;
constexpr uint32_t kLargestBlock = 1u << 20;

// Atomic, because schedulers may be created on several threads at once. The first number is 1.
uint32_t TakeNumber() {
    static std::atomic<uint32_t> last = 0;
    return ++last;
}

} // namespace

CScheduler::CScheduler(const SSchedulerKernel& kernel) : kernel_(kernel), number_(TakeNumber()) {}

uint32_t CScheduler::Schedule() {
    const auto count = static_cast<uint32_t>(kernel_.instructions.size());
    // Gives the array its full size at once, since CopyInstructions writes to positions in it and
    // does not append.
    if (!scheduled_.Resize(count))
        return kOutOfMemory;
    CVorn6EUInstructionDecoder* decoder;
    uint32_t result = CVorn6EUInstructionDecoder::Create(kernel_.platform, decoder);
    if (!Succeeded(result))
        return result;
    {
        // The DAG works with the decoder, so this scope ends its life before the decoder is
        // released.
        CDependenceDAG dag(*decoder, kernel_.platform.renderCoreGeneration);
        if (kernel_.writesDumps)
            dag.KeepEdgeRegisters();
        result = ScheduleBlocks(dag);
    }
    SafeRelease(decoder);
    if (Succeeded(result))
        std::copy(scheduled_.begin(), scheduled_.end(), kernel_.instructions.begin());
    return result;
}

uint32_t CScheduler::ScheduleBlocks(CDependenceDAG& dag) {
    const auto count = static_cast<uint32_t>(kernel_.instructions.size());
    uint32_t first = 0;
    for (uint32_t number = 0; first < count; ++number) {
        const bool isListed = number < kernel_.blockEnds.size();
        // Clamping before adding 1 keeps an end beyond the kernel in range and the sum from
        // overflowing. With 10 instructions and the ends 3 and 7, the blocks are 0 to 3 and 4 to
        // 7, and the unlisted rest is 8 to 9.
        const uint32_t end = isListed ? std::min(kernel_.blockEnds[number], count - 1) + 1 : count;
        // A repeated end gives an empty block. It is skipped but uses up its number, so block
        // numbers can have gaps.
        if (end <= first)
            continue;
        SBasicBlock block = {.number = number,
            .first = first,
            .count = end - first,
            .emittedLength = 0,
            .scheduledLength = 0};
        if (const uint32_t result = ScheduleBlock(dag, block, isListed); !Succeeded(result))
            return result;
        if (!blocks_.Append(block))
            return kOutOfMemory;
        // Must follow Append, because DumpDAG takes the last block of the list as the one that the
        // DAG describes.
        if (kernel_.writesDumps)
            DumpDAG(dag, *this);
        first = end;
    }
    if (kernel_.writesDumps) {
        DumpSummary(*this);
        DumpTiming(*this);
    }
    return kSuccess;
}

uint32_t CScheduler::ScheduleBlock(CDependenceDAG& dag, SBasicBlock& block, bool isListed) {
    uint32_t result = dag.Build(kernel_.instructions.subspan(block.first, block.count));
    // Instructions behind the last listed block, blocks that can't be analyzed and those of
    // unsuitable size are built but not scheduled; CopyInstructions then takes them over as they
    // are.
    const bool isReordered = isListed && dag.IsAnalyzable() && block.count >= kSmallestBlock &&
                             block.count <= kLargestBlock;
    if (Succeeded(result) && isReordered)
        result = dag.ListSchedule();
    if (!Succeeded(result))
        return result;

    CopyInstructions(dag, block);
    block.emittedLength = dag.GetEmittedLength();
    block.scheduledLength = dag.GetScheduledLength();
    workUnits_ += dag.GetWorkUnits();
    scheduledLength_ += dag.GetScheduledLength();
    return kSuccess;
}

void CScheduler::CopyInstructions(const CDependenceDAG& dag, const SBasicBlock& block) {
    const SEUInstruction* emitted = &kernel_.instructions[block.first];
    SEUInstruction* to = scheduled_.begin() + block.first;
    if (!dag.IsScheduled()) {
        std::copy_n(emitted, block.count, to);
        return;
    }
    const CIssueTimeline& schedule = dag.GetSchedule();
    for (uint32_t number = schedule.GetFirst(); number != CIssueTimeline::kNone;
         number = schedule.GetNext(number)) {
        // A node can hold several instructions that belong together. They are copied as one run,
        // in their emitted order, and the nodes together must fill exactly the block's place.
        const SDagNode& node = dag.GetNodes()[number];
        to = std::copy_n(emitted + node.first, node.count, to);
    }
}

} // namespace Dovr3D::ISAScheduler
