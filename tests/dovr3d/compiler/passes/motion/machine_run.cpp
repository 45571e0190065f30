/*
 * Brings a kernel that has left SSA form onto the machine: it fills in missing payload registers,
 * allocates the others and answers what RunMessageKernel gives.
 */
#include "dovr3d/compiler/passes/motion/machine_run.h"

#include <stdexcept>

#include "dovr3d/compiler/kernels/message_run.h"
#include "dovr3d/compiler/passes/registers/register_passes.h"

namespace Dovr3D {

std::vector<uint32_t> RunOnMachine(const lir_text::CKernel& kernel, const lir_text::SSetup& setup,
    const std::vector<uint32_t>& inputs) {
    // Without the pass that places messages, all begin with the same register.
    for (CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks()) {
        for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            SPassState& state = instruction->passState;
            // A first payload register of zero counts as not placed. Registers that the placement
            // pass has chosen are kept.
            if (setup.generation == kGeneration6 && state.payloadLength &&
                !state.payloadRegisters[0])
                state.payloadRegisters[0] = 1;
        }
    }
    CRegisterPasses registers(kernel, true);
    const uint32_t flagCount = setup.generation == kGeneration6 ? 2 : 4;
    // A negative answer means that the kernel doesn't fit. The exception lets callers treat this
    // like any other failed run.
    if (registers.Allocate({.budget = 128, .flagCount = flagCount}) < 0)
        throw std::runtime_error("does not fit");

    return RunMessageKernel(kernel, setup, inputs);
}

} // namespace Dovr3D
