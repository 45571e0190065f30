#include "media/decode/vc1/vc1_slices.h"

namespace Media {

bool CVc1Slices::Read(const SPicture& picture, const SCompressedBuffers& buffers) {
    count_ = 0;
    const auto records = buffers.slices.GetRecords<DXVA_SliceInfo>();
    if (records.size() > slices_.size())
        return false;
    for (const DXVA_SliceInfo record : records) {
        if (record.dwSliceDataLocation > buffers.data.size)
            continue;
        const uint32_t bytes = std::min(
            record.dwSliceBitsInBuffer / 8, buffers.data.size - record.dwSliceDataLocation);
        const uint32_t headerBytes = record.wMBbitOffset / 8;
        // The rows of a second field may be counted on from those of the first, as they are in the
        // stream.
        const uint32_t rowsBefore =
            picture.isSecondField && record.wVerticalPosition >= picture.pictureHeightInMbs
                ? picture.pictureHeightInMbs
                : 0;
        const uint32_t row = count_ ? record.wVerticalPosition - rowsBefore : 0;
        if (headerBytes > bytes || row >= picture.pictureHeightInMbs ||
            (count_ && row <= slices_[count_ - 1].firstRow))
            continue;
        if (count_)
            slices_[count_ - 1].endRow = row;
        slices_[count_++] = {record.dwSliceDataLocation + headerBytes, bytes - headerBytes,
            record.wMBbitOffset % 8u, row, picture.pictureHeightInMbs};
    }
    return true;
}

uint32_t GetSkippedPictureSize(
    const SDecoderSetup& setup, const SMpegPicture& picture, bool hasInterleavedChroma) {
    const MediaOsSurface& target = picture.target;
    const uint32_t rows =
        setup.usesMfx || hasInterleavedChroma ? target.height * 3 / 2 : target.height * 2;
    const uint32_t tileRows = target.tiling == ETiling::Y   ? 32
                              : target.tiling == ETiling::X ? 8
                                                            : 1;
    return std::min({(rows + tileRows - 1) / tileRows * tileRows * target.pitch, target.GetSize(),
        picture.forward.GetSize()});
}

} // namespace Media
