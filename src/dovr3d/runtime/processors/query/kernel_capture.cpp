#include "dovr3d/runtime/processors/query/kernel_capture.h"

#include <cstring>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {

void CKernelCapture::Clear() {
    for (const SCapturedKernel& kernel : GetKernels())
        FreeMemory(kernel.code);
    kernels_ = {};
    count_ = 0;
}

bool CKernelCapture::Add(const uint8_t* code, uint32_t startAddress, uint32_t size) {
    SCapturedKernel& kernel = kernels_[count_++];
    if (!size)
        return true;
    auto* copy = code ? static_cast<uint8_t*>(AllocateMemory(0, size)) : nullptr;
    if (copy)
        kernel = {static_cast<uint8_t*>(std::memcpy(copy, code, size)), startAddress, size};
    return copy;
}

uint32_t CKernelCapture::Capture(CContext& context) {
    using enum EShaderStage;
    constexpr EShaderStage kStages[] = {Vertex, Geometry, Pixel, Hull, Domain, Compute};
    const CVorn6StateProcessorCache& cache = CVorn6PrivateStateProcessor::Of(context).GetCache();

    Clear();
    bool isComplete = true;
    for (const EShaderStage stage :
        std::span(kStages, context.GetGeneration() > kGeneration6 ? 6 : 3)) {
        // Reading the code in one piece joins its chunks.
        auto* program = const_cast<CVorn6KernelProgram*>(cache.GetProgram(stage));
        const uint8_t* code = program ? program->GetKernelBinary().GetLinearBuffer() : nullptr;
        const uint32_t start = cache.GetKernelStartAddress(stage);
        if (stage != Pixel) {
            isComplete &= Add(code, start, program ? program->GetKernelBinary().GetSize() : 0);
            continue;
        }
        for (const EPixelWidth width : kPixelWidths) {
            const SPixelKernel kernel =
                program ? cache.GetPixelProgram()->GetKernel(width) : SPixelKernel{};
            isComplete &=
                Add(code ? code + kernel.offset : nullptr, start + kernel.offset, kernel.size);
        }
    }
    return isComplete ? kSuccess : kOutOfMemory;
}

} // namespace Dovr3D
