// Compiles a kernel that was written as text, and runs the native code of one on the EU machine.
#pragma once

#include <stdexcept>
#include <vector>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/kernels/kernel_function.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/runtime/shaders/shader.h"
#include "support/eu_machine/data_port.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {

struct SCompileWishes {
    EShaderStage stage = EShaderStage::Pixel;
    uint32_t ceiling = 128;
    uint32_t flagCount = 2;
    uint32_t dispatchWidth = 0;
    bool mustFinish = true;
    // For kernels of generation 6 with messages.
    CVorn4EURegisterAllocator* messageRegisters = nullptr;
};

inline uint32_t CompileKernel(const lir_text::CKernel& kernel, const SCompileWishes& wishes,
    CVorn4KernelFunctionList::SCompileOutput& output) {
    constexpr SKernelCaps kCaps = MakeTestCaps();
    return kernel.GetFunctions().Compile({.messageRegisters = wishes.messageRegisters,
                                             .mustFinish = wishes.mustFinish,
                                             .decomposer = &kernel.GetDecomposer(),
                                             .symbols = &kernel.GetSymbols(),
                                             .caps = &kCaps,
                                             .registerCeiling = wishes.ceiling,
                                             .registerStep = 4,
                                             .secondClassRegisters = wishes.flagCount,
                                             .stage = wishes.stage,
                                             .dispatchWidth = wishes.dispatchWidth},
        output);
}

// The kernel must have the hardware's registers; `prepare(machine, memory)` fills them. Answers
// what the registers hold in the end that the main program names with USEREG, wherever the passes
// have put them. Throws when the kernel cannot run.
template <class Prepare>
std::vector<uint32_t> RunNativeKernel(
    const lir_text::CKernel& kernel, uint32_t generation, uint32_t width, Prepare prepare) {
    constexpr uint32_t kScratchSize = 0x10000; // doublewords
    const CTestKernel native(generation, width);
    if (!Succeeded(kernel.GetFunctions().EmitCode(*native)) || !Succeeded(native->ResolveLabels()))
        throw std::runtime_error("there is no native code");

    eu::CMachine machine(generation, width);
    eu::CDataPort memory(generation);
    memory.surfaces[eu::CDataPort::kScratch].resize(kScratchSize, 0xDEADBEEF);
    machine.SetSendHandler([&](const eu::SMessage& message) {
        if (!message.endsThread)
            memory(message);
    });
    prepare(machine, memory);
    if (const auto ran = machine.Run(native.GetCode()); !ran)
        throw std::runtime_error(ran.message());

    std::vector<uint32_t> shown;
    for (const CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            if (instruction->GetKind() != EInstructionKind::DataMovement ||
                !instruction->Is(ECommonOpcode::USEREG))
                continue;
            for (const uint32_t reg : instruction->SourceRegisters(0)) {
                const auto elements = machine.Get<uint32_t>(eu::R(reg));
                shown.insert(shown.end(), elements.begin(), elements.end());
            }
        }
    }
    return shown;
}

} // namespace Dovr3D
