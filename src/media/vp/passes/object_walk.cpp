/*
 * Cuts the target of a pass into blocks and hands a sink one 32-byte object for one or more of
 * them. The constructor reduces pass, kernel and sampling to walk_, and Emit reads nothing else,
 * so the bytes of walk_ can serve as the key of the result. Emit goes through the bands and their
 * rows, EmitRow through the columns of a row, and GetSpan decides for either direction how many
 * blocks join and which pixels count. Positions in the source and the subpicture aren't computed
 * from x and y but carried along in cursors, so each step must advance them together with the
 * position.
 */
#include "media/vp/passes/object_walk.h"

#include <algorithm>

#include "media/hw/common/block_coverage.h"

namespace Media {

namespace {

using namespace RenderFlag;

// The count must stay below 32, the width of the shifted value. A count of 16 gives 0xFFFF.
constexpr uint32_t LowBits(int32_t count) {
    return (1u << count) - 1;
}

// Hardware without masks writes whole blocks, and the end of the surface state cuts them off.
template <class Axis>
void CoverTarget(Axis& axis, int32_t band, int32_t phase, bool masksPixels) {
    const uint32_t all = LowBits(axis.blockSize);
    const int32_t size = axis.end - axis.begin;
    // For 100 pixels in blocks of 16 the rest is 4: the last block begins 4 before the end, and
    // its mask is 0xF. Without a rest lastBlock equals the end, where no block begins.
    const int32_t rest = size % axis.blockSize;
    axis.bandSize = band > 0 ? axis.blocksInObject * band * axis.blockSize : size;
    axis.lastBlock = axis.end - rest;
    // A phase of 3 with blocks of 16 gives 0xFFF8, which hides the three columns by which the walk
    // begins too far left.
    axis.firstMask = masksPixels ? all << phase & all : all;
    axis.lastMask = masksPixels && rest ? LowBits(rest) : all;
}

} // namespace

// The position in the source and in the subpicture.
struct CObjectWalk::SCursor {
    float source;
    float picture;
};

// The blocks of one object, in one direction.
struct CObjectWalk::SSpan {
    int32_t blocks = 1;
    uint32_t mask = 0;
    uint32_t pictureMask = 0;
    bool beginsPicture = false;
};

CObjectWalk::CObjectWalk(const VpPassParams& pass, const VpKernelEntry& kernel,
    const SSampling& sampling, bool compensatesPhase) {
    const RECT& target = pass.target.rect;
    const int32_t phase = sampling.phase;
    // A pass for one of two fields covers half the rows: 10 to 110 become 5 to 55.
    const int32_t rowShift = pass.Has(kBothFields) && !pass.Has(kOneField);
    SAxis& columns = walk_.columns = {.begin = target.left - (compensatesPhase ? phase : 0),
        .end = target.right,
        .blockSize = kernel.blockWidth,
        .blocksInObject = kernel.blocksAcross,
        .origin = sampling.source.originX,
        .step = sampling.source.stepX,
        .pictureOrigin = sampling.subpicture.originX,
        .pictureStep = sampling.subpicture.stepX};
    SAxis& rows = walk_.rows = {.begin = target.top >> rowShift,
        .end = target.bottom >> rowShift,
        .blockSize = kernel.blockHeight,
        .blocksInObject = kernel.blocksDown,
        .origin = sampling.source.originY,
        .step = sampling.source.stepY,
        .pictureOrigin = sampling.subpicture.originY,
        .pictureStep = sampling.subpicture.stepY};
    CoverTarget(columns, kernel.bandWidth, phase, compensatesPhase);
    CoverTarget(rows, kernel.bandHeight, 0, compensatesPhase);
    // A pass with a blend flag must have a subpicture, as it is read without a check.
    if (pass.Has(kAnyBlend)) {
        const RECT& picture = pass.subpicture->destination;
        columns.pictureBegin = picture.left;
        columns.pictureEnd = picture.right;
        rows.pictureBegin = picture.top;
        rows.pictureEnd = picture.bottom;
    }

    // Takes just the flags that Emit looks at. Any other would make the keys of equal walks
    // differ.
    walk_.flags =
        pass.request.flags & (kFastDeinterlace | kEnhancementUnit | kSampledScaling | kHighQuality);
    // With masks, begin has already moved left by the phase, so the first block is as wide as the
    // others.
    walk_.firstBlockPhase = compensatesPhase ? 0 : phase;
    walk_.stretch = sampling.stretch;
    // Also the switch for the uneven step: it stays 0 without a stretch. A source of 720 pixels in
    // a width of 1440 gives 0.5.
    if (sampling.stretch.centreEnd)
        walk_.stretchScale = float(GetWidth(pass.source.rect)) / sampling.sourceSize.width;
}

// `phase` tells by how many pixels the block begins before `position`. Only the first block of a
// row may do so.
CObjectWalk::SSpan CObjectWalk::GetSpan(
    const SAxis& axis, int32_t position, int32_t bandEnd, bool mayJoin, int32_t phase) {
    SSpan span;
    span.mask = position == axis.begin ? axis.firstMask : LowBits(axis.blockSize);
    // Both masks apply when a single block is the first and the last.
    if (position == axis.lastBlock)
        span.mask &= axis.lastMask;
    const int32_t begin = position - phase;
    const int32_t last = begin + axis.blockSize - 1;
    const bool meetsPicture = axis.pictureBegin <= last && begin < axis.pictureEnd;
    span.pictureMask = span.mask & GetCoverage(begin, axis.pictureBegin, axis.pictureEnd);
    span.beginsPicture = meetsPicture && begin <= axis.pictureBegin;
    const bool endsPicture = meetsPicture && axis.pictureEnd <= last;
    // Joined blocks share one mask and one start in the picture. So a block at an edge of the
    // picture stays alone, and a joined object must end before the partial block and within the
    // band. With two blocks of 8 at 16, a band that ends at 32 still lets them join.
    if (mayJoin && !span.beginsPicture && !endsPicture &&
        position + axis.blocksInObject * axis.blockSize <= std::min(axis.lastBlock, bandEnd))
        span.blocks = axis.blocksInObject;
    return span;
}

void CObjectWalk::Emit(IObjectSink& sink) const {
    const SAxis& columns = walk_.columns;
    const SAxis& rows = walk_.rows;
    uint32_t count = 0;
    SCursor down = {rows.origin, rows.pictureOrigin};
    for (int32_t bandTop = rows.begin; bandTop < rows.end; bandTop += rows.bandSize) {
        const int32_t bandBottom = std::min(rows.end, bandTop + rows.bandSize);
        // Bands side by side begin at the same row, so the cursor returns here for each of them.
        // After the last one it stands at the top of the next row of bands.
        const SCursor top = down;
        SCursor across = {columns.origin, columns.pictureOrigin};
        for (int32_t bandLeft = columns.begin; bandLeft < columns.end;
             bandLeft += columns.bandSize) {
            const SCursor left = across;
            down = top;
            for (int32_t y = bandTop; y < bandBottom;) {
                const SSpan span = GetSpan(rows, y, bandBottom, true, 0);
                // Discards what the cursor gathered above the subpicture, whose origin belongs to
                // its first block.
                if (span.beginsPicture)
                    down.picture = rows.pictureOrigin;
                SBlockObject object{};
                object.y = y;
                object.sourceY = down.source;
                object.subpictureY = down.picture;
                object.rows = span.mask;
                object.subpictureRows = span.pictureMask;
                // The assignment rewinds the cursor to the band's left edge for each row. EmitRow
                // moves it on to the right edge, where the next band takes it over.
                EmitRow(sink, object, across = left, bandLeft, span.blocks, count);
                y += span.blocks * rows.blockSize;
                down.source += span.blocks * rows.step * rows.blockSize;
                down.picture += span.blocks * rows.pictureStep * rows.blockSize;
            }
        }
    }
}

void CObjectWalk::EmitRow(IObjectSink& sink, SBlockObject& object, SCursor& cursor,
    int32_t bandBegin, int32_t blocksDown, uint32_t& count) const {
    const SAxis& axis = walk_.columns;
    const int32_t bandEnd = std::min(axis.end, bandBegin + axis.bandSize);
    // What the kernel is told when the step is even. The cursor advances by the real step in any
    // case.
    const float evenStep = walk_.flags & (kSampledScaling | kHighQuality) ? axis.step : 1;
    VpInlineData data;
    // The enhancement unit starts at an even column, so 7 becomes 6.
    for (int32_t x = walk_.flags & kEnhancementUnit ? bandBegin & ~1 : bandBegin; x < bandEnd;) {
        const int32_t phase = x == axis.begin ? walk_.firstBlockPhase : 0;
        const SSpan span = GetSpan(axis, x, bandEnd, x > axis.begin, phase);
        const float step =
            walk_.stretchScale
                ? walk_.stretch.GetStep(x - axis.begin + walk_.firstBlockPhase) * walk_.stretchScale
                : axis.step;
        if (span.beginsPicture)
            cursor.picture = axis.pictureOrigin;

        object.x = x;
        // Number and sourceX share their bytes, so only one may be written. The count runs on
        // through all bands.
        if (walk_.flags & kFastDeinterlace)
            object.number = count++;
        else
            object.sourceX = cursor.source;
        object.subpictureX = cursor.picture;
        object.columns = span.mask;
        object.subpictureColumns = span.pictureMask;
        object.blocksAcross = span.blocks;
        object.blockCount = span.blocks * blocksDown;
        object.stepX = walk_.stretchScale ? step : evenStep;
        data.Set(SPlace<SBlockObject>{0}, object);
        sink.Add(data);

        // A first block with a phase of 3 moves x by 13 of 16 pixels, but the cursors by all 16,
        // because their origins belong to the start of the block, left of x.
        x += span.blocks * axis.blockSize - phase;
        cursor.source += span.blocks * (step * axis.blockSize);
        cursor.picture += span.blocks * axis.pictureStep * axis.blockSize;
    }
}

} // namespace Media
