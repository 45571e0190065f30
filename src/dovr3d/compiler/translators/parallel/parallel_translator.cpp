/*
 * Picks the translator class by the stage's generation and runs each instruction through a
 * translation object of its own, which writes to the caller's list and holds the result that is
 * returned at the end.
 */
#include "dovr3d/compiler/translators/parallel/parallel_translator.h"

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/parallel/parallel_translator_vorn7.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D {

uint32_t CVorn4ChannelParallelShaderDecomposer::Create(
    CVorn4ShaderDecomposer& stage, CVorn4ChannelParallelShaderDecomposer*& out) {
    out = nullptr;
    if (!IsCompilerGeneration(stage.GetGeneration()))
        return kInvalidRequest;
    if (stage.GetGeneration() == kGeneration6)
        return CreateObject(out, stage);
    CVorn7_0ChannelParallelShaderDecomposer* translator = nullptr;
    const uint32_t result = CreateObject(translator, stage);
    // CreateObject learns the class to make from the pointer it is given, so the derived class
    // needs a pointer of its own type.
    out = translator;
    return result;
}

CVorn4ChannelParallelShaderSymbolTable& CVorn4ChannelParallelShaderDecomposer::GetSymbols() const {
    return static_cast<CVorn4ChannelParallelShaderSymbolTable&>(stage_.GetSymbolTable());
}

uint32_t CVorn4ChannelParallelShaderDecomposer::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    CVectorTranslation t(*this, instruction, list);
    TranslateOperation(t);
    return t.GetResult();
}

} // namespace Dovr3D
