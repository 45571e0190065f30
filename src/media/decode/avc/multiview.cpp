#include "media/decode/avc/multiview.h"

namespace Media {

SAvcMultiview SAvcMultiview::From(const DXVA_PicParams_H264_MVC& parameters) {
    constexpr uint16_t kNoView = 0xFFFF;
    SAvcMultiview views{};
    views.currentViewId = parameters.curr_view_id;
    views.isAnchor = parameters.anchor_pic_flag;
    views.isInterView = parameters.inter_view_flag;

    // The lists go by the view's place among the views, which need not be its id.
    uint32_t view = 0;
    for (uint32_t i = kAvcFrameStoreCount; i-- > 0;) {
        views.viewIds[i] = parameters.ViewIDList[i];
        if (parameters.view_id[i] == parameters.curr_view_id)
            view = i;
    }
    const DXVA_PicParams_H264_MVC& p = parameters;
    views.interViewCounts[0] = std::min<uint32_t>(kAvcFrameStoreCount,
        views.isAnchor ? p.num_anchor_refs_l0[view] : p.num_non_anchor_refs_l0[view]);
    views.interViewCounts[1] = std::min<uint32_t>(kAvcFrameStoreCount,
        views.isAnchor ? p.num_anchor_refs_l1[view] : p.num_non_anchor_refs_l1[view]);
    for (uint32_t i = 0; i < kAvcFrameStoreCount; ++i) {
        const uint16_t id0 =
            views.isAnchor ? +p.anchor_ref_l0[view][i] : +p.non_anchor_ref_l0[view][i];
        const uint16_t id1 =
            views.isAnchor ? +p.anchor_ref_l1[view][i] : +p.non_anchor_ref_l1[view][i];
        views.interViewIds[0][i] = i < views.interViewCounts[0] ? id0 : kNoView;
        views.interViewIds[1][i] = i < views.interViewCounts[1] ? id1 : kNoView;
    }
    return views;
}

bool SAvcMultiview::IsInterViewReference(uint32_t list, uint16_t viewId) const {
    for (uint32_t i = 0; i < interViewCounts[list]; ++i) {
        if (interViewIds[list][i] == viewId)
            return true;
    }
    return false;
}

bool CAvcViews::Parse(const CRecordBuffer& buffer, bool hasFields) {
    const auto* views = buffer.GetRecord<SAvcMultiview>();
    if (!views)
        return false;
    views_ = *views;
    for (uint8_t& count : views_.interViewCounts)
        count = std::min<uint32_t>(count, kAvcFrameStoreCount);
    isActive_ = !hasFields && !(views_.flags & SAvcMultiview::kIsOff);
    remapsPictureIds_ |= isActive_;
    return true;
}

void CAvcViews::Parse(const DXVA_PicParams_H264_MVC& parameters) {
    views_ = SAvcMultiview::From(parameters);
    isActive_ = true;
}

} // namespace Media
