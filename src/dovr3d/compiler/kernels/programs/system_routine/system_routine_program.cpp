/*
 * Builds the breakpoint routine for the target's generation straight through a CRoutineWriter,
 * with no shader and no compile passes. Create makes the object, and Initialize then writes the
 * code into the kernel binary and notes how much scratch space each thread needs.
 */
#include "dovr3d/compiler/kernels/programs/system_routine/system_routine_program.h"

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/kernels/programs/system_routine/routine_writer.h"

namespace Dovr3D {

uint32_t CVorn6SystemInstructionKernelProgram::Create(
    const SProgramTarget& target, CVorn6SystemInstructionKernelProgram*& out) {
    out = nullptr;
    // A target that is not served gives the same result as a lack of memory.
    return IsServed(target) ? CreateObject(out, target) : kOutOfMemory;
}

uint32_t CVorn6SystemInstructionKernelProgram::Initialize() {
    const SProgramTarget& target = GetTarget();
    CVorn4CodeGeneratorContext* context = nullptr;
    uint32_t result =
        CVorn4CodeGeneratorContext::Create(target.adapter, target.descriptor, target.caps, context);
    if (Succeeded(result)) {
        CRoutineWriter writer(*context, GetKernelBinary());
        scratchSpaceSize_ =
            GetGeneration() == kGeneration6 ? WriteVorn6Routine(writer) : WriteVorn7Routine(writer);
        result = writer.GetResult();
    }
    // Reached after a failure too; the writer, which refers to the context, is gone by then.
    SafeRelease(context);
    return result;
}

} // namespace Dovr3D
