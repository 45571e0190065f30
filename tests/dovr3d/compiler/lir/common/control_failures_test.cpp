// What the control instructions answer when memory runs out.
#include <gtest/gtest.h>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/lir/common/cycle_counter.h"
#include "dovr3d/compiler/lir/common/end_of_thread.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/compiler/lir/common/kernel_trace.h"
#include "dovr3d/compiler/lir/common/sync_instruction.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;

// Checks creation first, with allocations failing in turn, and then emission with its first
// allocation failing. The callable gets a pool and a reference to the instruction pointer. The
// generation sets up the kernel and has to suit the platform that the callable creates for.
template <class Instruction, class Create>
void CheckFailures(const char* name, uint32_t generation, Create create) {
    SCOPED_TRACE(name);
    const uint32_t allocations = WithEachAllocationFailing([&] {
        CLIRPool pool;
        // Left without a value on purpose: creation has to set it on failure too, since the check
        // below takes null as the sign that memory ran out.
        Instruction* instruction;
        const uint32_t result = create(pool, instruction);
        EXPECT_EQ(result, instruction ? kSuccess : kOutOfMemory);
        SafeReleaseToPool(instruction);
    });
    EXPECT_GE(allocations, 2u) << "the instruction and its operands";

    // The kernel's stream has no room yet and gets none.
    CLIRPool pool;
    Instruction* instruction;
    ASSERT_EQ(create(pool, instruction), kSuccess);
    // The kernel and the instruction are made before the failure is armed, so that the failing
    // allocation is the first one that EmitCode asks for.
    CTestKernel kernel(generation);
    sim::FailAllocation(1);
    EXPECT_EQ(instruction->EmitCode(*kernel), kOutOfMemory);
    EXPECT_TRUE(sim::StopFailingAllocations());
    // A failed emission must leave no partial code behind.
    EXPECT_TRUE(kernel.GetCode().empty());
    instruction->Release();
}

// Each block names the instruction class, since its type cannot be deduced from the callable. RET
// and MEMORY_FENCE run for generation 6 and the others for generation 7; where Create takes a
// platform, it is that of the same generation.
TEST(ControlInstructions, ReportWhenMemoryRunsOut) {
    constexpr SPlatformDescriptor k6 = PlatformOf(kGeneration6), k7 = PlatformOf(kGeneration7);
    CheckFailures<CVorn6CommonFlowControlInstruction>(
        "IF_F", kGeneration7, [&](auto& pool, auto*& out) {
            return CVorn6CommonFlowControlInstruction::Create(pool, k7, IF_F, 8, 1, out);
        });
    CheckFailures<CVorn6CommonFunctionInstruction>(
        "RET", kGeneration6, [&](auto& pool, auto*& out) {
            return CVorn6CommonFunctionInstruction::Create(pool, k6, RET, 8, 1, 0, out);
        });
    CheckFailures<CVorn6CommonFunctionInstruction>(
        "VFUNC_RET", kGeneration7, [&](auto& pool, auto*& out) {
            return CVorn6CommonFunctionInstruction::Create(pool, k7, VFUNC_RET, 8, 1, 0, out);
        });
    CheckFailures<CVorn6CommonSyncInstruction>(
        "MEMORY_FENCE", kGeneration6, [](auto& pool, auto*& out) {
            return CVorn6CommonSyncInstruction::Create(pool, MEMORY_FENCE, 8, out);
        });
    CheckFailures<CVorn7CommonSyncInstruction>(
        "SYNC_BARRIER", kGeneration7, [](auto& pool, auto*& out) {
            return CVorn7CommonSyncInstruction::Create(pool, SYNC_BARRIER, 8, false, out);
        });
    CheckFailures<CVorn7CommonEOTInstruction>("EOT", kGeneration7,
        [](auto& pool, auto*& out) { return CVorn7CommonEOTInstruction::Create(pool, 8, out); });
    CheckFailures<CVorn7CommonDebugInstruction>(
        "READCYCLECOUNTER", kGeneration7, [](auto& pool, auto*& out) {
            return CVorn7CommonDebugInstruction::Create(pool, 8, 1, out);
        });
    CheckFailures<CVorn7CommonKernelTraceInstruction>(
        "EPILOGTRACE", kGeneration7, [](auto& pool, auto*& out) {
            return CVorn7CommonKernelTraceInstruction::Create(pool, EPILOGTRACE, 8, 1, false, out);
        });
}

} // namespace
} // namespace Dovr3D
