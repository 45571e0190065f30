/*
 * Packs a parsed picture header for a decoder: its elements go into the bits of a 12-byte
 * extension, its bit planes into a map with four bits for each macroblock. Both functions work
 * only from the sequence and the picture given and keep nothing between calls.
 */
#include "support/media/vc1_private.h"

#include <algorithm>

#include "simulator/media/codecs/vc1/long_picture.h"

using namespace sim::vc1;

namespace {

uint32_t GetQuantiserUse(const SPicture& header) {
    constexpr uint32_t kAllMacroblocks = 3;
    enum EUse { One, AtEdges, OfTwo, Any };
    if (!header.variesQuantiser)
        return One;
    if (header.quantiserProfile != kAllMacroblocks)
        return AtEdges;
    return header.hasTwoQuantisers ? OfTwo : Any;
}

// A mask of four edges by profile: all, two neighbours, one or none. The remainder by 15 wraps the
// pair round: edges 0 to 3 give 3, 6, 12 and 9.
uint32_t GetQuantiserEdges(const SPicture& header) {
    const uint32_t edges[] = {15, (3u << header.quantiserEdge) % 15, 1u << header.quantiserEdge, 0};
    return edges[header.quantiserProfile];
}

// Frame types 0, 1 and 2 become 1, 2 and 0; the pair of field types goes as it is.
uint32_t GetType(const SPicture& header) {
    constexpr uint8_t kTypes[] = {1, 2, 0, 3, 4};
    return header.IsField() ? header.fieldTypes : kTypes[uint32_t(header.frameType)];
}

} // namespace

SVc1Extension MakeVc1Extension(const SSequence& sequence, const SPicture& header) {
    const uint32_t quantiser = header.Quantiser(sequence);
    // A difference of 7 says that the alternate is given outright; otherwise quantiser 10 and
    // difference 2 make 13.
    const uint32_t alternate = header.quantiserDifference == 7
                                   ? header.alternateQuantiser
                                   : quantiser + header.quantiserDifference + 1;
    const uint32_t coding = header.IsField() ? 3 - header.isTopFieldFirst : uint32_t(header.coding);
    const uint32_t overlap = header.overlapCondition ? header.overlapCondition + 1 : 0;
    uint32_t raw = 0;
    for (uint32_t i = 0; i < kPlanes.size(); ++i)
        raw |= (header.*kPlanes[i]).isRaw << i;
    // Copied into bytes below, so an entry above 255 would lose its upper bits.
    const uint32_t bytes[] = {
        header.fraction < kScaleFactors.size() ? kScaleFactors[header.fraction] : 0u,
        quantiser,
        alternate & 31,
        coding | GetType(header) << 2 | overlap << 5,
        header.isUniform | header.hasHalfStep << 1u | GetQuantiserUse(header) << 2 |
            GetQuantiserEdges(header) << 4,
        header.vectorRange | header.differentialRange << 2,
        header.referenceDistance,
        header.hasTwoReferences | header.refersToFartherField << 1u |
            header.hasFourVectorSwitch << 3u | uint32_t(header.VectorMode(sequence)) << 4,
        header.patternTable | header.dcTable << 3u | header.chromaAcTable << 4 |
            header.lumaAcTable << 6,
        header.modeTable | header.hasOneTransform << 3u | header.transform << 4,
        header.twoVectorTable | header.fourVectorTable << 2 | header.vectorTable << 4,
        raw | 1 << 7,
    };
    SVc1Extension extension;
    std::ranges::copy(bytes, extension.begin());
    return extension;
}

std::vector<uint8_t> PackVc1Planes(const SSequence& sequence, const SPicture& header) {
    const uint32_t columns = sequence.Columns(), pitch = (columns + 1) / 2;
    const uint32_t rows = sequence.Rows(header.IsField());
    std::vector<uint8_t> packed(pitch * rows);
    const auto planes = GetStoredPlanes(header.Type());
    for (uint32_t i = 0; i < planes.size(); ++i) {
        const std::vector<bool> none, &bits = planes[i] ? (header.*planes[i]).bits : none;
        for (uint32_t at = 0; at < bits.size(); ++at) {
            const uint32_t column = at % columns;
            // An even column has the lower half of the byte. With 5 columns the pitch is 3, so
            // macroblock 8 (row 1, column 3) sets bit 6 of byte 4 for plane 2.
            packed[at / columns * pitch + column / 2] |= bits[at] << (4 * (column % 2) + i);
        }
    }
    return packed;
}
