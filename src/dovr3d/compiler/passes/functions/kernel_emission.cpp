/*
 * Lays the kernel's functions one behind another in the context's instruction stream and adds what
 * links the main program to the rest. The loop in EmitCode treats slot 0 specially: behind the
 * main program a hull shader gets a jump, while other stages get an inserted call if the adapter's
 * flag asks for it. The distance of the jump is patched once the last function is out, when the
 * length of the code is final.
 */
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/lir/native_emitter.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/code_emission.h"
#include "dovr3d/shaders/shader.h"
#include "services/adapter_flag.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

// Jumps by adding to the instruction pointer, which counts bytes on every generation. LeadToEnd
// fills in the distance, which isn't known yet.
uint32_t AddJump(CVorn4CodeGeneratorContext& context) {
    constexpr SNativeOperand kPointer = ArchitectureRegister(EURegister::kInstructionPointer);
    CNativeEmitter emitter(context, *context.GetStream());
    emitter.Emit(EUOpcode::Add, kOnce, kPointer, kPointer.ForAllChannels(), Immediate(0));
    // Recorded right behind the jump, so that the last block end leads EmitCode back to it.
    return emitter.HasFailed() ? emitter.GetResult() : context.RecordBlockEnd();
}

uint32_t LeadToEnd(CVorn4CodeGeneratorContext& context, uint32_t jump) {
    const std::span<SEUInstruction> code = context.GetInstructions();
    if (code.empty())
        return kOutOfMemory;
    // The distance runs from the jump itself to just behind the last instruction: a jump at index
    // 10 among 25 instructions adds 15 instruction sizes.
    code[jump].Set(
        EUField::kImmediate, static_cast<uint32_t>(code.size() - jump) * kNativeInstructionSize);
    return kSuccess;
}

} // namespace

uint32_t CVorn4KernelFunctionList::EmitCode(CVorn4CodeGeneratorContext& context) {
    context.ClearBlockEnds();
    const bool hasCalls = functions_.GetSize() > 1 && shader_;
    // The phase of a hull shader doesn't end the thread, which goes on behind the phase's
    // functions.
    const bool runsOn = hasCalls && shader_->GetStage() == EShaderStage::Hull;
    const bool needsEntryCall =
        hasCalls && !runsOn &&
        context.GetAdapterFlags().IsSet(EAdapterFlag::CallBeforeLastInstruction);
    uint32_t result = kSuccess;
    uint32_t jumpToEnd = 0;
    // The first failure ends the loop, and its result is returned without patching.
    for (uint32_t i = 0; Succeeded(result) && i < functions_.GetSize(); ++i) {
        if (const CVorn4KernelFunction* function = functions_.GetElement(i))
            result = EmitGraph(function->GetGraph(), context);
        if (Succeeded(result) && i == 0 && needsEntryCall)
            result = context.InsertCallBeforeLastInstruction();
        if (Succeeded(result) && i == 0 && runsOn) {
            result = AddJump(context);
            jumpToEnd = Succeeded(result) ? context.GetBlockEnds().back() : 0;
        }
    }
    return Succeeded(result) && runsOn ? LeadToEnd(context, jumpToEnd) : result;
}

} // namespace Dovr3D
