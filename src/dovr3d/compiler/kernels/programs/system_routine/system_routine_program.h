// The routine that a thread enters at a breakpoint. It saves the thread's registers for a debugger,
// waits until that lets it go on, and takes them back as they are then.
//
// It is compiled from no shader. Its buffer is entry 0 of the binding table: a save area for each
// thread that the hardware has, and behind them a far larger area for each, which the routine
// writes only to push the saved registers out of the caches. The scratch size is that of both.
//
// No caller reaches this: no context asks for breakpoints.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/kernels/programs/kernel_program.h"

namespace Dovr3D {

class CVorn6SystemInstructionKernelProgram final : public CVorn6KernelProgram {
public:
    static uint32_t Create(
        const SProgramTarget& target, CVorn6SystemInstructionKernelProgram*& out);
    explicit CVorn6SystemInstructionKernelProgram(const SProgramTarget& target)
        : CVorn6KernelProgram(target) {}
    uint32_t Initialize();
};

} // namespace Dovr3D
