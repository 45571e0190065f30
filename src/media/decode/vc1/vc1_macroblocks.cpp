#include "media/decode/vc1/vc1_macroblocks.h"

namespace Media {

CVc1Macroblocks::CVc1Macroblocks(const SMpegPicture& picture, const CRecordBuffer& buffer)
    : picture_(picture), buffer_(buffer), count_(buffer.GetStatedMacroblockCount()),
      capacity_(picture.IsIntra() ? buffer.GetRecords<DXVA_MBctrl_I>().size()
                                  : buffer.GetRecords<DXVA_MBctrl_P>().size()) {
    // When a second output is scaled up, applications count the macroblocks of that output.
    if (picture.hasSecondOutput && picture.GetUpsampling())
        count_ = std::min(count_, picture.GetMacroblockCount());
}

uint32_t CVc1Macroblocks::GetOverlappingBlocks(uint32_t index) const {
    if (index >= count_ || picture_.IsBidirectional())
        return 0;
    const DXVA_MBctrl_I& record = (*this)[index];
    if (!(record.wMBtype & record.kOverlap))
        return 0;
    if (IsIntra(index))
        return kAllBlocks;
    return record.wMBtype & record.kFourVectors && picture_.IsProgressive()
               ? record.wPatternCode >> 12
               : 0;
}

uint64_t CVc1Macroblocks::GetTransforms(uint32_t index, bool reordersSubBlocks) const {
    constexpr uint32_t kSubBlockCounts[] = {1, 2, 2, 4};
    constexpr uint64_t kAllCoded = 0x040404040404;
    uint64_t transforms = 0;
    for (uint32_t block = 0; const uint8_t given : (*this)[index].bNumCoef) {
        const uint32_t count = kSubBlockCounts[given & 3];
        uint64_t transform = reordersSubBlocks ? given & 3 : given;
        for (uint32_t subBlock = 0; reordersSubBlocks && subBlock < count; ++subBlock)
            transform |= (given >> (1 + count - subBlock) & 1) << (2 + subBlock);
        transforms |= transform << 8 * block++;
    }
    return !transforms && picture_.IsInterlacedFrame() && IsIntra(index) ? kAllCoded : transforms;
}

} // namespace Media
