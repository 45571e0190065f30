#include "media/encode/mpeg2/search_surfaces.h"

namespace Media {

namespace {

// Entries of the binding table. References take two: forward and backward.
constexpr uint32_t kData = 0;
constexpr uint32_t kPreviousData = 1;
constexpr uint32_t kSourceLuma = 3;
constexpr uint32_t kSourceChroma = 4;
constexpr uint32_t kReferenceLuma = 5;
constexpr uint32_t kSearchedSource = 9;
constexpr uint32_t kSearchedReferences = 10;

// An interlaced frame is searched by its fields too, through entries of their own.
struct SFieldEntries {
    uint32_t source;
    uint32_t forward;
    uint32_t backward[3];
};
constexpr SFieldEntries kVorn6FieldEntries{12, 14, {13, 13, 13}};
constexpr SFieldEntries kVorn7_5FieldEntries{14, 12, {13, 15, 17}};

// The encoder's own buffers have a row for each macroblock, as the caller's do.
MediaOsSurface DescribeData(const MediaOsResource& data) {
    if (data.resource)
        return MediaOsSurface::FromHandle(*data.device, data.resource, data.subresource);
    MediaOsSurface rows{data};
    rows.width = rows.pitch = kMacroblockCodeSize;
    rows.height = data.GetSize() / kMacroblockCodeSize;
    return rows;
}

} // namespace

CSurfaceRecords SetupMpeg2SearchSurfaces(
    const CKernelStage& stage, const SMpeg2SearchedPicture& picture, bool readsPreviousData) {
    const MediaOsSurface& source = picture.common.source;
    const SPictureView view = GetPictureView(picture.common);
    CSurfaceRecords surfaces = stage.NewSurfaces(kMpeg2Table);
    surfaces.BindBufferOfRows(
        kData, DescribeData(picture.common.macroblockData), EKernelAccess::Write);
    if (readsPreviousData) {
        surfaces.BindBufferOfRows(
            kPreviousData, DescribeData(picture.previousData), EKernelAccess::Read);
    }
    surfaces.BindLuma(kSourceLuma, source, view);
    surfaces.BindChroma(kSourceChroma, source, view, EPlaneKind::Luma);
    surfaces.BindForSearch(kSearchedSource, source, view);
    for (const uint32_t direction : {0, 1}) {
        surfaces.BindLuma(kReferenceLuma + direction, picture.references[direction], view);
        surfaces.BindForSearch(
            kSearchedReferences + direction, picture.references[direction], view);
    }
    if (picture.IsInterlacedFrame()) {
        const SFieldEntries& entries =
            stage.GetCaps().IsVorn7_5() ? kVorn7_5FieldEntries : kVorn6FieldEntries;
        surfaces.BindForSearch(entries.source, source, view);
        surfaces.BindForSearch(entries.forward, picture.references[0], view);
        for (const uint32_t entry : entries.backward)
            surfaces.BindForSearch(entry, picture.references[1], view);
    }
    return surfaces;
}

} // namespace Media
