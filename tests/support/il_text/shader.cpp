#include "support/il_text/shader.h"

#include "dovr3d/shaders/compute_shader.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "support/il_text/printer.h"

namespace il_text {

using namespace Dovr3D;

namespace {

void DeclareInput(CShader& shader, const SDeclaration& declaration, uint32_t reg) {
    const uint32_t usageIndex = declaration.usageIndex + reg - declaration.first;
    if (auto* pixelShader = dynamic_cast<CPixelShader*>(&shader))
        pixelShader->DeclareInput(
            reg, declaration.usage, usageIndex, declaration.mask, declaration.interpolation);
    else
        shader.DeclareInput(reg, declaration.usage, declaration.mask);
}

void DeclareWritable(CShader& shader, const SDeclaration& declaration, uint32_t reg) {
    if (declaration.returnKind == EResourceReturnKind::Structured)
        shader.DeclareWritableStructuredResource(reg, declaration.stride, false);
    else if (declaration.returnKind == EResourceReturnKind::Raw)
        shader.DeclareWritableRawResource(reg, false);
    else
        shader.DeclareWritableResource(reg, declaration.dimension, declaration.returnKind, false);
}

void DeclareMemory(CComputeShader& shader, const SDeclaration& declaration, uint32_t reg) {
    if (declaration.file == ERegisterType::ThreadMemory)
        shader.DeclareThreadMemory(reg, declaration.arraySize, declaration.stride);
    else if (declaration.returnKind == EResourceReturnKind::Structured)
        shader.DeclareStructuredGroupMemory(reg, declaration.stride, declaration.arraySize);
    else
        shader.DeclareRawGroupMemory(reg, declaration.arraySize, declaration.stride);
}

void DeclareRegister(CShader& shader, const SDeclaration& declaration, uint32_t reg) {
    switch (declaration.file) {
    case ERegisterType::Temporary:
        if (declaration.arraySize)
            shader.DeclareIndexedTemporaryArray(reg, declaration.arraySize);
        else
            shader.DeclareTemporary(reg);
        break;
    case ERegisterType::Input:
        DeclareInput(shader, declaration, reg);
        break;
    case ERegisterType::Output:
        shader.DeclareOutput(reg, declaration.usage,
            declaration.usageIndex + reg - declaration.first, declaration.mask);
        break;
    case ERegisterType::Sampler:
        shader.DeclareSampler(reg);
        break;
    case ERegisterType::Resource:
        shader.DeclareResource(reg, declaration.dimension, declaration.returnKind);
        break;
    case ERegisterType::ConstantBuffer:
        shader.DeclareConstantBuffer(reg);
        break;
    case ERegisterType::DirectConstant:
        shader.DeclareDirectConstant(reg);
        break;
    case ERegisterType::WritableResource:
        DeclareWritable(shader, declaration, reg);
        break;
    case ERegisterType::GroupMemory:
    case ERegisterType::ThreadMemory:
        DeclareMemory(dynamic_cast<CComputeShader&>(shader), declaration, reg);
        break;
    case ERegisterType::Pointer:
        dynamic_cast<CComputeShader&>(shader).DeclarePointer(reg);
        break;
    default:
        throw std::runtime_error("nothing declares this register file");
    }
}

} // namespace

void FillShader(CShader& shader, std::string_view text) {
    SProgram program = ParseProgram(text);
    for (const SDeclaration& declaration : program.declarations) {
        for (uint32_t reg = declaration.first; reg <= declaration.last; ++reg)
            DeclareRegister(shader, declaration, reg);
        if (declaration.first == declaration.last)
            continue;
        if (declaration.file == ERegisterType::Input)
            shader.DeclareInputRange(declaration.first, declaration.last);
        else if (declaration.file == ERegisterType::Output)
            shader.DeclareOutputRange(declaration.first, declaration.last);
    }
    for (CShaderInstruction& instruction : program.instructions) {
        if (!Succeeded(shader.AppendInstruction(instruction)))
            throw std::runtime_error("refused: " + Print(instruction));
    }
}

} // namespace il_text
