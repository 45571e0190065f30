/*
 * Copies the machine code of the current kernels out of the state processor's cache into memory
 * that the capture owns. Capture drops the old copies, then goes stage by stage and stops at the
 * first failure. What was copied until then stays in kernels_ and is freed by the next Clear.
 */
#include "dovr3d/runtime/processors/query/kernel_capture.h"

#include <bit>
#include <cstring>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {

namespace {

// False when memory ran out.
bool Copy(SCapturedKernel& kernel, const uint8_t* code, uint32_t startAddress, uint32_t size) {
    // A kernel without code counts as copied, and its slot stays null. A size without readable
    // code is a failure.
    if (!size)
        return true;
    auto* copy = code ? static_cast<uint8_t*>(AllocateMemory(0, size)) : nullptr;
    if (copy)
        kernel = {static_cast<uint8_t*>(std::memcpy(copy, code, size)), startAddress, size};
    return copy;
}

// Casts the constness away, because reading the code in one piece joins its chunks.
auto& GetBinary(const CVorn6KernelProgram& program) {
    return const_cast<CVorn6KernelProgram&>(program).GetKernelBinary();
}

bool CopyStage(
    SCapturedKernel& kernel, const CVorn6StateProcessorCache& cache, EShaderStage stage) {
    const CVorn6KernelProgram* program = cache.GetProgram(stage);
    return !program || Copy(kernel, GetBinary(*program).GetLinearBuffer(),
                           cache.GetKernelStartAddress(stage), GetBinary(*program).GetSize());
}

bool CopyPixelStage(SCapturedKernel* kernels, const CVorn6StateProcessorCache& cache) {
    const auto* program = cache.GetPixelProgram();
    if (!program)
        return true;
    const uint8_t* code = GetBinary(*program).GetLinearBuffer();
    const uint32_t start = cache.GetKernelStartAddress(EShaderStage::Pixel);
    for (const EPixelWidth width : kPixelWidths) {
        const SPixelKernel part = program->GetKernel(width);
        // The pixel kernels share one binary, so the part's offset applies to both the code and
        // the start address: 0x1000 and 0x200 give 0x1200. The slot advances for an empty part
        // too, which keeps the widths in their places.
        if (!code || !Copy(*kernels++, code + part.offset, start + part.offset, part.size))
            return false;
    }
    return true;
}

} // namespace

void CKernelCapture::Clear() {
    using CAll = std::array<SCapturedKernel, sizeof kernels_ / sizeof(SCapturedKernel)>;
    // The 160 bytes are viewed as ten equal slots, so a stage added to the struct is freed without
    // a change here. The reset afterwards prevents a second Clear from freeing the copies again.
    for (const SCapturedKernel& kernel : std::bit_cast<CAll>(kernels_))
        FreeMemory(kernel.code);
    kernels_ = {};
}

uint32_t CKernelCapture::Capture(CContext& context) {
    using enum EShaderStage;
    const CVorn6StateProcessorCache& cache = CVorn6PrivateStateProcessor::Of(context).GetCache();
    Clear();
    bool isComplete = CopyStage(kernels_.vertex, cache, Vertex) &&
                      CopyStage(kernels_.geometry, cache, Geometry) &&
                      CopyPixelStage(kernels_.pixel.data(), cache);
    // On generation 6 the hull, domain and compute slots stay null.
    if (isComplete && context.GetGeneration() > kGeneration6) {
        isComplete = CopyStage(kernels_.hull, cache, Hull) &&
                     CopyStage(kernels_.domain, cache, Domain) &&
                     CopyStage(kernels_.compute, cache, Compute);
    }
    return isComplete ? kSuccess : kOutOfMemory;
}

} // namespace Dovr3D
