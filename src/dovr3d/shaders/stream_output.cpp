/*
 * Gathers the description of a stream output in steps. The constructor takes the counts and
 * strides, Initialize refuses bad counts and makes the lists, and only then can declarations and
 * elements be added. Each accepted declaration also marks its buffer in a bit mask, from which the
 * number of used buffers is counted.
 */
#include "dovr3d/shaders/stream_output.h"

#include <algorithm>
#include <bit>

namespace Dovr3D {
namespace {

template <class Registers>
void Declare(Registers& registers, uint32_t reg, EShaderUsage usage, uint32_t mask) {
    registers.Declare(reg);
    registers.AddComponents(reg, mask);
    registers.SetUsage(reg, mask, usage);
}

} // namespace

CStreamOutput::CStreamOutput(
    uint32_t declarationCount, std::span<const uint32_t> strides, uint32_t rasterizedStream)
    : declarationCount_(declarationCount), strideCount_(strides.size()),
      rasterizedStream_(rasterizedStream) {
    // The copy is cut to the array's size, while `strideCount_` keeps the full number: of five
    // strides four are copied, and Initialize then refuses the object.
    std::copy_n(strides.begin(), std::min(strides.size(), strides_.size()), strides_.begin());
}

uint32_t CStreamOutput::Initialize() {
    if (strideCount_ > kBufferCount)
        return kInvalidRequest;
    if (!declarations_.Resize(declarationCount_))
        return kOutOfMemory;
    const uint32_t result = inputs_.Initialize();
    return Succeeded(result) ? outputs_.Initialize() : result;
}

uint32_t CStreamOutput::SetDeclaration(
    uint32_t index, const SStreamOutputDeclaration& declaration) {
    if (index >= declarationCount_ || declaration.buffer >= kBufferCount)
        return kInvalidRequest;
    declarations_.GetElement(index) = declaration;
    // Declarations for buffers 0 and 2 give the mask 0b101, which counts as two buffers however
    // many declarations share them.
    usedBuffers_ |= 1u << declaration.buffer;
    return kSuccess;
}

void CStreamOutput::AddInputElement(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    // A primitive number without a register can't go into the register list, so only a flag
    // records it.
    if (reg == SStreamOutputDeclaration::kHole && usage == EShaderUsage::PrimitiveId)
        hasSpecialInput_ = true;
    else
        Declare(inputs_, reg, usage, mask);
}

void CStreamOutput::AddOutputElement(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    Declare(outputs_, reg, usage, mask);
}

uint32_t CStreamOutput::GetRegisteredDeclarationCount() const {
    return static_cast<uint32_t>(
        std::ranges::count_if(GetDeclarations(), [](const auto& declaration) {
            return declaration.reg != SStreamOutputDeclaration::kHole;
        }));
}

uint32_t CStreamOutput::GetUsedBufferCount() const {
    return static_cast<uint32_t>(std::popcount(usedBuffers_));
}

} // namespace Dovr3D
