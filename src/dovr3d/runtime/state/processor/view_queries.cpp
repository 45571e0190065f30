#include "dovr3d/runtime/state/processor/view_queries.h"

#include "surface_layout/offset_query.h"

namespace Dovr3D {

SFaceOrigin LocateCubeFace(
    const CResource& cube, uint32_t face, uint32_t level, uint32_t bitsPerElement) {
    if (!cube.GetLayout())
        return {};
    SarqOffsetRequest request{};
    request.flags = SarqOffsetFlags::kRender;
    request.mipLevel = level;
    request.face = face;
    SarqResGetOffset(cube.GetLayout(), &request);
    return {request.renderOffset, bitsPerElement ? request.xOffset * 8 / bitsPerElement : 0,
        request.yOffset};
}

} // namespace Dovr3D
