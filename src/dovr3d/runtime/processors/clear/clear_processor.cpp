#include "dovr3d/runtime/processors/clear/clear_processor.h"

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/vorn7_clear_processor.h"

namespace Dovr3D {
namespace {

template <class Processor>
uint32_t CreateAs(CContext& context, CPublicClearProcessor*& out) {
    Processor* processor = nullptr;
    const uint32_t result = CreateObject(processor, context);
    out = processor;
    return result;
}

} // namespace

// Makes the clear processor of generation 6 or 7: the state processor has refused all other
// generations.
uint32_t CPublicClearProcessor::Create(CContext& context, CPublicClearProcessor*& out) {
    return context.GetGeneration() == kGeneration6 ? CreateAs<CVorn6ClearProcessor>(context, out)
                                                   : CreateAs<CVorn7ClearProcessor>(context, out);
}

} // namespace Dovr3D
