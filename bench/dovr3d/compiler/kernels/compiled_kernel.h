// A kernel written as text that goes through the whole back half of the compiler.
#pragma once

#include <chrono>
#include <cstdint>
#include <stdexcept>
#include <string_view>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/shaders/shader.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {

// All optional passes but those that need what only a stage of the pipeline has.
inline constexpr SKernelCompileFlags kAllPasses = {
    .passes =
        ~(SKernelCompileFlags::kScatteredConstantMode | SKernelCompileFlags::kBypassTiedSources |
            SKernelCompileFlags::kPlaceMessagePayloads),
    .options = SKernelCompileFlags::kRenameBeforeSpill | SKernelCompileFlags::kSinkInstructions |
               SKernelCompileFlags::kPropagateMoves,
    .analyses = SKernelCompileFlags::kDominatorSiblings};

class CCompiledKernel {
public:
    enum class EEnd { PressureKnown, RegistersAssigned };

    // Compiles the text; `end` tells how far. Throws when the compiler refuses it, lest a benchmark
    // measure how fast it fails.
    CCompiledKernel(
        std::string_view text, const SKernelCompileFlags& flags, EEnd end = EEnd::RegistersAssigned)
        : kernel_(text, {.flags = flags}), instructionsIn_(CountInstructions()) {
        constexpr SKernelCaps kCaps = MakeTestCaps();
        const bool finishes = end == EEnd::RegistersAssigned;
        const CVorn4KernelFunctionList::SCompileInput input = {.mustFinish = finishes,
            .decomposer = &kernel_.GetDecomposer(),
            .symbols = &kernel_.GetSymbols(),
            .caps = &kCaps,
            // No kernel does with no register: without leave to finish, the compiler gives up as
            // soon as it knows how many are alive.
            .registerCeiling = finishes ? kCaps.generalRegisterCount : 0,
            .registerStep = 4,
            .secondClassRegisters = 2,
            .stage = EShaderStage::Pixel};
        CVorn4KernelFunctionList::SCompileOutput output;
        const auto start = std::chrono::steady_clock::now();
        const uint32_t result = kernel_.GetFunctions().Compile(input, output);
        seconds_ = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        if (result != kSuccess || output.needsRebuild == finishes)
            throw std::runtime_error("the kernel does not compile");
        registersUsed_ = output.registersUsed;
    }

    double GetSeconds() const { return seconds_; }
    uint32_t GetInstructionsIn() const { return instructionsIn_; }
    uint32_t GetRegistersUsed() const { return registersUsed_; }

    uint32_t CountNativeInstructions() const {
        CTestKernel native(kGeneration7);
        if (kernel_.GetFunctions().EmitCode(*native) != kSuccess)
            throw std::runtime_error("the kernel has no native code");
        return static_cast<uint32_t>(native.GetCode().size());
    }

private:
    uint32_t CountInstructions() const {
        uint32_t count = 0;
        for (const CVorn4LIRBasicBlock* block : kernel_.GetGraph().GetBlocks())
            count += block->GetInstructions().GetCount();
        return count;
    }

    lir_text::CKernel kernel_;
    uint32_t instructionsIn_;
    uint32_t registersUsed_ = 0;
    double seconds_ = 0;
};

} // namespace Dovr3D
