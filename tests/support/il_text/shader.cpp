/*
 * Fills a shader object from text. FillShader cuts the text of a hull shader at its phase lines
 * and gives each piece to FillProgram, which parses it, declares its registers one by one through
 * DeclareRegister and then appends its instructions. The shader's current phase is the state that
 * ties the steps together, so the pieces must be handled in the order of the text. Failures are
 * thrown, and what was declared or appended before them stays in the shader.
 */
#include "support/il_text/shader.h"

#include <sstream>

#include "dovr3d/shaders/compute_shader.h"
#include "dovr3d/shaders/domain_shader.h"
#include "dovr3d/shaders/hull_shader.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "support/il_text/printer.h"

namespace il_text {

using namespace Dovr3D;

namespace {

void DeclareInput(CShader& shader, const SDeclaration& declaration, uint32_t reg) {
    // Registers of a range count up from the index of the first: with v4-v7 and texcoord1, v6 gets
    // 1 + 6 - 4 = 3.
    const uint32_t usageIndex = declaration.usageIndex + reg - declaration.first;
    const auto* hull = dynamic_cast<CHullShader*>(&shader);
    // Until BeginPhase has run for the first time, the inputs of a hull shader are those of its
    // control points. Within a phase they take the last branch.
    if (hull && hull->GetCurrentPhase() == EHullPhase::None)
        shader.DeclareControlPointInput(reg, declaration.usage, declaration.mask);
    else if (auto* pixelShader = dynamic_cast<CPixelShader*>(&shader))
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

// What arraySize and stride mean depends on the kind. Structured memory has elements and their
// size, and takes the stride first: gm0[64], structured, 12 passes 12, 64. Raw memory has bytes
// and an alignment: gm0[64], raw, 4 passes 64, 4.
void DeclareMemory(CComputeShader& shader, const SDeclaration& declaration, uint32_t reg) {
    if (declaration.file == ERegisterType::ThreadMemory)
        shader.DeclareThreadMemory(reg, declaration.arraySize, declaration.stride);
    else if (declaration.returnKind == EResourceReturnKind::Structured)
        shader.DeclareStructuredGroupMemory(reg, declaration.stride, declaration.arraySize);
    else
        shader.DeclareRawGroupMemory(reg, declaration.arraySize, declaration.stride);
}

// Each tessellation factor has a usage of its own.
EShaderUsage GetUsage(const SDeclaration& declaration, uint32_t reg) {
    // The factors are reached by adding to the enumerator's number, so those from QuadEdgeFactor0
    // to LineFactor0 have to stay consecutive. Starting at QuadEdgeFactor0 with index 0, the third
    // register of a range gets the value two further on.
    const bool isFactor = declaration.usage >= EShaderUsage::QuadEdgeFactor0 &&
                          declaration.usage <= EShaderUsage::LineFactor0;
    return static_cast<EShaderUsage>(
        static_cast<uint32_t>(declaration.usage) +
        (isFactor ? declaration.usageIndex + reg - declaration.first : 0));
}

// A template, so that hull and domain shaders can share it.
template <class Shader>
void DeclarePatchConstant(Shader& shader, const SDeclaration& declaration, uint32_t reg) {
    shader.DeclarePatchConstantRead(reg, declaration.usage, declaration.mask);
    // The range is declared again with each further register: for 0 to 3 it is 0-1, 0-2 and 0-3.
    // Its end has thus been declared by the time it is named.
    if (reg != declaration.first)
        shader.DeclarePatchConstantReadRange(declaration.first, reg);
}

// The casts to a reference throw std::bad_cast when the shader is of a kind that lacks the
// register file, such as group memory in a pixel shader.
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
        shader.DeclareOutput(reg, GetUsage(declaration, reg),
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
    case ERegisterType::PrimitiveId:
        if (auto* hull = dynamic_cast<CHullShader*>(&shader))
            hull->DeclarePrimitiveId();
        else
            dynamic_cast<CDomainShader&>(shader).DeclarePrimitiveId();
        break;
    case ERegisterType::PatchConstant:
        if (auto* hull = dynamic_cast<CHullShader*>(&shader))
            DeclarePatchConstant(*hull, declaration, reg);
        else
            DeclarePatchConstant(dynamic_cast<CDomainShader&>(shader), declaration, reg);
        break;
    case ERegisterType::OutputControlPoint:
        dynamic_cast<CHullShader&>(shader).DeclareControlPointRead(
            reg, declaration.usage, declaration.mask);
        if (reg != declaration.first)
            dynamic_cast<CHullShader&>(shader).DeclareControlPointReadRange(declaration.first, reg);
        break;
    case ERegisterType::PatchFactor:
        dynamic_cast<CHullShader&>(shader).DeclareTessellationFactorOutput(
            reg, GetUsage(declaration, reg), declaration.mask);
        break;
    default:
        throw std::runtime_error("nothing declares this register file");
    }
}

void FillProgram(CShader& shader, std::string_view text) {
    // The whole piece is parsed before the shader is touched, so a syntax error leaves nothing of
    // it behind. Declarations come first, even those that the text has after an instruction.
    SProgram program = ParseProgram(text);
    for (const SDeclaration& declaration : program.declarations) {
        for (uint32_t reg = declaration.first; reg <= declaration.last; ++reg)
            DeclareRegister(shader, declaration, reg);
        // Only inputs and outputs get their range here, once all its registers are declared. Patch
        // constants and control points have done so in DeclareRegister; for other files, as in
        // r0-r7, a range is mere shorthand.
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

void BeginPhase(CHullShader& shader, std::string_view line) {
    std::istringstream words{std::string(line)};
    std::string word;
    // The first read takes the word phase, the second replaces it with the kind.
    words >> word >> word;
    if (!Succeeded(word == "control" ? shader.BeginControlPointPhase()
                   : word == "fork"  ? shader.BeginForkPhase()
                                     : shader.BeginJoinPhase()))
        throw std::bad_alloc();
    // Applies to the phase just begun, in either order: fork 3 unroll sets 3 instances and
    // requests unrolling. Any other word makes stoul throw.
    while (words >> word)
        word == "unroll" ? shader.RequestUnroll() : shader.SetInstanceCount(std::stoul(word));
}

} // namespace

void FillShader(CShader& shader, std::string_view text) {
    auto* hull = dynamic_cast<CHullShader*>(&shader);
    // For shaders other than hull shaders the test ends at once and phase is never read.
    for (size_t phase; hull && (phase = text.find("phase ")) != text.npos;) {
        FillProgram(shader, text.substr(0, phase));
        // A phase line at the very end may lack its newline; find then gives npos, which the
        // minimum turns into the length of the text.
        const size_t end = std::min(text.find('\n', phase), text.size());
        BeginPhase(*hull, text.substr(phase, end - phase));
        // The phase line has to go, or the next search would find it again.
        text.remove_prefix(end);
    }
    // This is the body of the last phase, or the whole text if there was none.
    FillProgram(shader, text);
}

} // namespace il_text
