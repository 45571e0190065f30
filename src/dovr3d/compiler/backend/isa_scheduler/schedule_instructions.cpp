// Connects the code generator context with the scheduler.

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "dovr3d/compiler/backend/isa_scheduler/scheduler.h"
#include "dovr3d/shaders/shader.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

// Whoever works on the scheduler sets this to get its dumps.
constexpr bool kWritesDumps = false;

} // namespace

// Without the scheduling pass or without block ends this succeeds and leaves both the kernel and
// cycleRatio untouched, so the caller must give cycleRatio a value beforehand.
uint32_t CVorn4CodeGeneratorContext::ScheduleInstructions(
    const CShader* shader, const SKernelCompileFlags& flags, uint32_t* cycleRatio) {
    uint32_t result = kSuccess;
    if (flags.passes & SKernelCompileFlags::kIsaScheduling && !GetBlockEnds().empty()) {
        const std::span<SEUInstruction> instructions = GetInstructions();
        ISAScheduler::CScheduler scheduler({.instructions = instructions,
            .blockEnds = GetBlockEnds(),
            .platform = descriptor_,
            .writesDumps = kWritesDumps,
            .kind = kind_,
            .generalRegisterCount = caps_.generalRegisterCount,
            .ilInstructionCount = shader ? shader->GetInstructionCount() : 0,
            .shaderId = shader ? static_cast<uint32_t>(shader->GetHash()) : 0});
        // Block ends without instructions count as memory that ran out. Schedule is then not
        // called, and the ratio below comes out as 0.
        result = instructions.empty() ? kOutOfMemory : scheduler.Schedule();
        if (cycleRatio)
            *cycleRatio = scheduler.GetCycleRatio();
    }
    // Happens on every path, also after a failure or with the pass off, so that these indices are
    // not applied to other code later.
    ClearBlockEnds();
    return result;
}

} // namespace Dovr3D
