#include "d3d9/state/draw/draw_emission.h"

#include <cassert>

#include "d3d9/device/context/hardware_work.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/clear_processor.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

using namespace Dovr3D;

// Each resolve brings one thing in a depth buffer up to date, and no more than so many can be due.
constexpr uint32_t kMostDepthResolves = 4;

uint32_t ResolveDepth(LH_D3DCONTEXT& context) {
    CSurfaceState* view = context.GetTargets().GetDepthView();
    for (uint32_t done = 0; view && done < kMostDepthResolves; ++done) {
        const EDepthOperation operation = context.GetStateProcessor().GetPendingDepthResolve();
        if (operation == EDepthOperation::None) [[likely]]
            break;
        const CStatisticsPause pause(context);
        const uint32_t result =
            context.GetHardwareContext().GetClearProcessor()->ResolveDepthView(*view, operation);
        if (!Succeeded(result))
            return result;
        // The resolve may have drawn into the depth buffer, so the caches must be flushed before
        // others read it.
        context.GetStateProcessor().RequestCacheFlushes();
    }
    return kSuccess;
}

uint32_t WriteStateAndPrimitive(LH_D3DCONTEXT& context) {
    CPublicStateProcessor& state = context.GetStateProcessor();
    CPublicPrimitiveProcessor& primitive = *context.GetHardwareContext().GetPrimitiveProcessor();
    CPrivateCommandTransport& transport = *context.GetHardwareContext().GetCommandTransport();

    state.DropUnchangedDirtyBlocks();
    const uint32_t stateSize = state.GetStateSize();
    const uint32_t size = stateSize + primitive.GetDrawSize();
    uint8_t* cursor = nullptr;
    const uint32_t result = transport.ReserveSpace(size, cursor);
    if (!Succeeded(result))
        return result;

    const uint8_t* const end = cursor + size;
    if (stateSize)
        state.EmitState(cursor);
    primitive.Draw(cursor);
    assert(cursor <= end);
    transport.ReleaseSpace(end - cursor);
    return kSuccess;
}

uint32_t TryDraw(LH_D3DCONTEXT& context) {
    uint32_t result = ResolveDepth(context);
    if (Succeeded(result))
        result = context.GetStateProcessor().ValidateState();
    // State that was validated for a batch which has gone meanwhile is of no use to the next.
    if (Succeeded(result) && AcquireCommandBuffer(context))
        result = kOutOfBatchSpace;
    return Succeeded(result) ? WriteStateAndPrimitive(context) : result;
}

} // namespace

bool EmitDraw(LH_D3DCONTEXT& context) {
    return Succeeded(RunHardwareWork(context, [&] { return TryDraw(context); }));
}

} // namespace D3d
