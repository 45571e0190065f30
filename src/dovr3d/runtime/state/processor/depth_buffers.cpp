// What the generations share when they bind a depth buffer with its hierarchical depth.
#include <bit>

#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "dovr3d/runtime/state/processor/number_conversions.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

// Answers for the bound depth view, and asks for nothing if the draw neither tests nor writes
// depth or stencil. With usable hierarchical depth, only a stale hierarchy matters. Without it,
// the depth buffer itself must be brought up to date, and a pending stencil expansion is asked
// about before a pending fast clear.
EDepthOperation CVorn6PrivateStateProcessor::GetPendingDepthResolve() {
    const SDepthLevelRecord* level = FindDepthLevel(record_->depthView);
    if (!level || !UsesDepthBuffer())
        return EDepthOperation::None;
    if (IsHierarchicalDepthUsable())
        return level->state->isHierarchyStale ? EDepthOperation::ResolveHierarchy
                                              : EDepthOperation::None;
    if (level->state->isStencilExpansionPending)
        return EDepthOperation::ResolveDepthAndStencil;
    return level->state->isFastClearPending ? EDepthOperation::ResolveDepth : EDepthOperation::None;
}

bool CVorn6PrivateStateProcessor::KeepsStencilApart(const SDepthLevelRecord& level) const {
    // On generation 6 the stencil stays between the depths once it has gone back there.
    return level.separateStencil && level.state->isValid &&
           (level.state->isStencilExpansionPending || !isVorn6_ ||
               adapter_.IsSet(EAdapterFlag::HierarchicalDepthWithStencilLevels));
}

// Counts writes as well as tests, since a draw may write depth or stencil with both tests off.
bool CVorn6PrivateStateProcessor::UsesDepthBuffer() const {
    const V6HDL::DepthStencilState& state = record_->GetDepthStencil();
    return state.Get(state.kDepthTest) || state.Get(state.kStencilTest) || WritesDepth() ||
           WritesStencil();
}

void CVorn6PrivateStateProcessor::SetDepthBufferClearOp(bool on) {
    // Leaves early when nothing changes, which spares the draw a flush of the depth cache.
    if (record_->pixelStage.clearsDepth == on)
        return;
    record_->EditPixelStage().clearsDepth = on;
    record_->changes.Add(EChange::Multisample);
    RequestFlush(FlushFlags::kDepthCache);
}

void CVorn6PrivateStateProcessor::SetDepthResolveOp(EDepthOperation operation) {
    SPixelStageSettings& settings = record_->EditPixelStage();
    // Looks at the old settings before they are overwritten, so that leaving a resolve flushes the
    // cache just as entering one does.
    if (settings.resolvesDepth || settings.resolvesHierarchy || operation != EDepthOperation::None)
        RequestFlush(FlushFlags::kDepthCache);
    settings.resolvesDepth = operation == EDepthOperation::ResolveDepth;
    settings.resolvesHierarchy = operation == EDepthOperation::ResolveHierarchy;
    record_->changes.Add(EChange::DepthStencil);
}

uint32_t CVorn6PrivateStateProcessor::EncodeDepth(float depth, ESurfaceFormat format) {
    using enum ESurfaceFormat;
    // These formats hold the depth as a float, so its bits go in unchanged: 1.0 becomes
    // 0x3F800000. The range relies on the order of the formats. It must be tested before
    // HasStencil, which would otherwise send a float format with stencil to the 24-bit conversion.
    if (format == R32Float || (format >= D32FloatX32 && format <= X32S8X24))
        return std::bit_cast<uint32_t>(depth);
    if (HasStencil(format))
        return FloatToUnorm24(depth);
    return format == R16Unorm ? FloatToUnorm16(depth) : 0;
}

SExtent CVorn6PrivateStateProcessor::GetLastDepthPixel(const CSurfaceState& view) const {
    SExtent last;
    // GetUnevenLimit fills `last` when it applies. Otherwise the size of the view is made into the
    // last pixel inside: 1920 by 1080 gives 1919 and 1079.
    if (!GetUnevenLimit(last)) {
        last.width = static_cast<const CSurface1DState&>(view).width - 1;
        last.height = view.HasRows() ? static_cast<const CSurface2DState&>(view).height - 1 : 0;
    }
    // A view without rows gets height 0 even if the limit above supplied another one.
    return {last.width, view.HasRows() ? last.height : 0};
}

uint32_t CVorn6PrivateStateProcessor::ListWritten(
    CResource& resource, V6HDL::AddressRecord& record) const {
    // An allocation of 0 means that the resource could not be listed. It is still stored in the
    // record, so the caller must heed the result.
    const uint32_t allocation = GetResourceManager().ResolveResource(resource, EAccess::Write);
    record.Set(V6HDL::AddressRecord::kAllocation, allocation);
    return allocation ? kSuccess : kOutOfBatchSpace;
}

void CVorn6PrivateStateProcessor::NoteHierarchicalDepthUse(
    SDepthLevelRecord& level, bool isClearValueValid) {
    // These notes stay even if the batch is lost. The worst that can come of them is a resolve for
    // which there was no need.
    SDepthLevelState& state = level.state.EditForGood();
    // A fast clear has set its own clear value.
    if (!record_->pixelStage.clearsDepth &&
        (!isClearValueValid || state.clearDepth != SDepthLevelState::kNoClearDepth))
        SetDepthClearValue(state.clearDepth, record_->depthView->format);
    // Both marks are only ever added here, so a draw that writes nothing keeps what earlier draws
    // left pending. GetPendingDepthResolve reads them once hierarchical depth is no longer usable.
    state.isFastClearPending |= WritesDepth();
    state.isStencilExpansionPending |= level.separateStencil && WritesStencil();
}

} // namespace Dovr3D
