/*
 * Creates the state processor that fits the context's generation, initializes it and hands it out
 * with one reference.
 */
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_instrumented_state_processor.h"
#include "services/metrics/instrumentation_hook.h"

namespace Dovr3D {
namespace {

CVorn6PrivateStateProcessor* NewProcessor(CContext& context) {
    if (context.GetGeneration() == kGeneration6)
        return new CVorn6_0StateProcessor(context);
    // The hook is asked only here, so a processor keeps its kind for life.
    return IsHookActive() ? new CVorn7InstrumentedStateProcessor(context)
                          : new CVorn7StateProcessor(context);
}

} // namespace

uint32_t CPublicStateProcessor::Create(CContext& context, CPublicStateProcessor*& out) {
    // Cleared first, so that the early returns leave null.
    out = nullptr;
    const uint32_t generation = context.GetGeneration();
    if (generation < kGeneration6 || generation > kGeneration7_5)
        return kUnsupportedGeneration;
    CVorn6PrivateStateProcessor* processor = NewProcessor(context);
    if (!processor)
        return kOutOfMemory;
    // The reference is taken before Initialize, so that a failure can be undone by releasing it,
    // after Uninitialize.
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
