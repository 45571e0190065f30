#include "dovr3d/compiler/translators/parallel/parallel_translator.h"

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/parallel/parallel_translator_vorn7.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "dovr3d/il/instruction_list.h"

namespace Dovr3D {

uint32_t CVorn4ChannelParallelShaderDecomposer::Create(const SDecomposerSetup& setup,
    CVorn4ShaderDecomposer& owner, CVorn4ChannelParallelShaderDecomposer*& out) {
    out = nullptr;
    const uint32_t generation = setup.descriptor.renderCoreGeneration;
    if (!IsCompilerGeneration(generation))
        return kInvalidRequest;
    if (generation == kGeneration6)
        return CreateObject(out, setup, owner);
    CVorn7_0ChannelParallelShaderDecomposer* translator = nullptr;
    const uint32_t result = CreateObject(translator, setup, owner);
    out = translator;
    return result;
}

CVorn4ChannelParallelShaderSymbolTable& CVorn4ChannelParallelShaderDecomposer::GetSymbols() const {
    return static_cast<CVorn4ChannelParallelShaderSymbolTable&>(GetSymbolTable());
}

uint32_t CVorn4ChannelParallelShaderDecomposer::DecomposeInstruction(
    uint32_t number, const CShaderInstructionList& instructions, CVorn4LIRInstructionList& list) {
    CShaderInstruction instruction;
    const uint32_t result = instructions.GetInstruction(number, instruction);
    if (!Succeeded(result) || instruction.GetOpcode() == EShaderOpcode::EndProgram)
        return result;
    CVectorTranslation t(*this, instruction, list);
    TranslateOperation(t);
    return t.GetResult();
}

} // namespace Dovr3D
