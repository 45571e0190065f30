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

// Beyond those that a decomposer hands out.
constexpr uint32_t kEndLabel = 0xFFFE;

uint32_t JumpToEnd(CVorn4CodeGeneratorContext& context) {
    constexpr SNativeOperand kPointer = ArchitectureRegister(EURegister::kInstructionPointer);
    CNativeEmitter emitter(context, *context.GetStream());
    emitter.Emit(EUOpcode::Jmpi, kOnce, kPointer, kPointer.ForAllChannels(),
        Immediate(kEndLabel, EUType::D));
    return emitter.HasFailed() ? emitter.GetResult() : context.RecordBlockEnd();
}

} // namespace

uint32_t CVorn4KernelFunctionList::EmitCode(CVorn4CodeGeneratorContext& context) {
    context.ClearBlockEnds();
    const bool hasCalls = functions_.GetSize() > 1 && shader_;
    // The phase of a hull shader ends no thread, which goes on behind the phase's functions.
    const bool runsOn = hasCalls && shader_->GetStage() == EShaderStage::Hull;
    const bool needsEntryCall =
        hasCalls && !runsOn &&
        context.GetAdapterFlags().IsSet(EAdapterFlag::CallBeforeLastInstruction);
    uint32_t result = kSuccess;
    for (uint32_t i = 0; Succeeded(result) && i < functions_.GetSize(); ++i) {
        if (const CVorn4KernelFunction* function = functions_.GetElement(i))
            result = EmitGraph(function->GetGraph(), context);
        if (Succeeded(result) && i == 0 && needsEntryCall)
            result = context.InsertCallBeforeLastInstruction();
        if (Succeeded(result) && i == 0 && runsOn)
            result = JumpToEnd(context);
    }
    return Succeeded(result) && runsOn ? context.AddLabel(kEndLabel) : result;
}

} // namespace Dovr3D
