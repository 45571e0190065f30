#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"

namespace Dovr3D {

CVorn6PrivateStateProcessor* NewVorn7StateProcessor(CContext& context);

uint32_t CPublicStateProcessor::Create(CContext& context, CPublicStateProcessor*& out) {
    out = nullptr;
    const uint32_t generation = context.GetGeneration();
    if (generation < kGeneration6 || generation > kGeneration7_5)
        return kUnsupportedGeneration;
    CVorn6PrivateStateProcessor* processor = generation == kGeneration6
        ? new CVorn6_0StateProcessor(context)
        : NewVorn7StateProcessor(context);
    if (!processor)
        return kOutOfMemory;
    processor->IncRefCount();
    out = processor;
    const uint32_t result = processor->Initialize();
    if (!Succeeded(result)) {
        processor->Uninitialize();
        SafeRelease(out);
    }
    return result;
}

} // namespace Dovr3D
