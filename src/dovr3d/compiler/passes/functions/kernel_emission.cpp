#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/code_emission.h"
#include "dovr3d/shaders/shader.h"
#include "services/adapter_flag.h"
#include "services/result.h"

namespace Dovr3D {

uint32_t CVorn4KernelFunctionList::EmitCode(CVorn4CodeGeneratorContext& context) {
    context.ClearBlockEnds();
    const bool needsEntryCall =
        functions_.GetSize() > 1 && shader_ && shader_->GetStage() != EShaderStage::Hull &&
        context.GetAdapterFlags().IsSet(EAdapterFlag::CallBeforeLastInstruction);
    uint32_t result = kSuccess;
    for (uint32_t i = 0; Succeeded(result) && i < functions_.GetSize(); ++i) {
        if (const CVorn4KernelFunction* function = functions_.GetElement(i))
            result = EmitGraph(function->GetGraph(), context);
        if (Succeeded(result) && i == 0 && needsEntryCall)
            result = context.InsertCallBeforeLastInstruction();
    }
    return result;
}

} // namespace Dovr3D
