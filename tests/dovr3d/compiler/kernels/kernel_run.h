// Compiles a kernel that was written as text, and runs the native code of one on the EU machine.
#pragma once

#include <optional>
#include <stdexcept>
#include <vector>

#include "containers/release.h"
#include "dovr3d/compiler/backend/codegen/eu_register_allocator.h"
#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/shaders/shader.h"
#include "simulator/eu/data_port.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {

// All optional passes, but for those that merge scattered constants and place messages.
inline constexpr SKernelCompileFlags kAllPasses = {
    .passes =
        ~(SKernelCompileFlags::kScatteredConstantMode | SKernelCompileFlags::kPlaceMessagePayloads),
    .options = SKernelCompileFlags::kRenameBeforeSpill | SKernelCompileFlags::kSinkInstructions |
               SKernelCompileFlags::kPropagateMoves,
    .analyses = SKernelCompileFlags::kDominatorSiblings};

struct SCompileWishes {
    EShaderStage stage = EShaderStage::Pixel;
    uint32_t ceiling = 128;
    uint32_t step = 4;
    uint32_t flagCount = 2;
    uint32_t dispatchWidth = 0;
    bool mustFinish = true;
    bool isRebuilt = false;
};

inline uint32_t CompileKernel(const lir_text::CKernel& kernel, const SCompileWishes& wishes,
    CVorn4KernelFunctionList::SCompileOutput& output) {
    constexpr SKernelCaps kCaps = MakeTestCaps();
    CVorn4EURegisterAllocator* messageRegisters;
    uint32_t result =
        CVorn4EURegisterAllocator::Create(kCaps.messageRegisterCount, messageRegisters);
    if (!Succeeded(result))
        return result;
    result = kernel.GetFunctions().Compile({.messageRegisters = messageRegisters,
                                               .mustFinish = wishes.mustFinish,
                                               .isRebuilt = wishes.isRebuilt,
                                               .decomposer = &kernel.GetDecomposer(),
                                               .symbols = &kernel.GetSymbols(),
                                               .caps = &kCaps,
                                               .registerCeiling = wishes.ceiling,
                                               .registerStep = wishes.step,
                                               .secondClassRegisters = wishes.flagCount,
                                               .stage = wishes.stage,
                                               .dispatchWidth = wishes.dispatchWidth},
        output);
    SafeRelease(messageRegisters);
    return result;
}

// Compiles the text, and when the passes have used up the room, once more without those that need
// it. A result word; the kernel is there in any case.
inline uint32_t CompileText(std::string_view text, const lir_text::SSetup& setup,
    SCompileWishes wishes, std::optional<lir_text::CKernel>& kernel,
    CVorn4KernelFunctionList::SCompileOutput& output) {
    for (const bool isRebuilt : {false, true}) {
        wishes.isRebuilt = isRebuilt;
        output = {};
        kernel.emplace(text, setup);
        const uint32_t result = CompileKernel(*kernel, wishes, output);
        if (!Succeeded(result) || !output.needsRebuild || !output.mayRebuild)
            return result;
    }
    return kInvalidRequest;
}

// What the registers hold that the main program names with USEREG, wherever the passes have put
// them.
inline std::vector<uint32_t> ReadShownRegisters(
    const lir_text::CKernel& kernel, const eu::CMachine& machine) {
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

// The kernel must have the hardware's registers; `prepare(machine, memory)` fills them. Answers
// the registers shown in the end. Throws when the kernel cannot run.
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
    return ReadShownRegisters(kernel, machine);
}

} // namespace Dovr3D
