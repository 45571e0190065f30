#include "media/decode/caps/buffer_caps.h"

#include <algorithm>

#include "media/decode/compressed_buffers.h"
#include "platform/dxva_decode.h"

namespace Media {

namespace {

using namespace DecodeBuffers;

constexpr D3DDDI_POOL kForGpu = D3DDDIPOOL_LOCALVIDMEM;
constexpr uint32_t kFilmGrainBuffer = 158;

struct SSizes {
    uint32_t width;
    uint32_t height;
    uint32_t columns = (width + 15) / 16;
    uint32_t rows = (height + 15) / 16;
    uint32_t macroblocks = columns * rows;
};

void AddAvcBuffers(SBufferList& list, const SSizes& size, uint32_t largestWidth, uint32_t buffers) {
    list.Add(D3DDDIFMT_DEBLOCKINGDATA, 64, size.macroblocks, kForGpu);
    list.Add(D3DDDIFMT_SLICECONTROLDATA, sizeof(DXVA_Slice_H264_Long), size.macroblocks);
    if (buffers & kVectors)
        list.Add(D3DDDIFMT_MOTIONVECTORBUFFER, 128, size.macroblocks);
    if (buffers & kMatrices)
        list.Add(D3DDDIFMT_INVERSEQUANTIZATIONDATA, sizeof(DXVA_Qmatrix_H264), 1);
    if (buffers & kBitstream)
        list.Add(D3DDDIFMT_BITSTREAMDATA, std::min(largestWidth / 2, size.width),
            size.height * 3 / 2, kForGpu);
    if (buffers & kFilmGrain)
        list.Add(kFilmGrainBuffer, 902, 1);
    if (buffers & kMultiview)
        list.Add(kAvcMultiviewBuffer, 104, 1);
}

void AddMpegBuffers(SBufferList& list, const SSizes& size, uint32_t buffers) {
    if (buffers & kDeblocking)
        list.Add(D3DDDIFMT_DEBLOCKINGDATA, 8, size.macroblocks, kForGpu);
    if (buffers & kMatrices) {
        list.Add(D3DDDIFMT_INVERSEQUANTIZATIONDATA, sizeof(DXVA_QmatrixData), 1);
        list.Add(D3DDDIFMT_SLICECONTROLDATA, sizeof(DXVA_SliceInfo), size.macroblocks);
        list.Add(D3DDDIFMT_BITSTREAMDATA, size.columns * 512, size.rows, kForGpu);
    } else if (buffers & kBitstream) {
        list.Add(D3DDDIFMT_SLICECONTROLDATA, sizeof(DXVA_SliceInfo), size.height);
        list.Add(D3DDDIFMT_BITSTREAMDATA, size.width / 2, size.height * 3 / 2, kForGpu);
    }
    if (buffers & kVc1Extension)
        list.Add(kVc1ExtensionBuffer, 12, 1);
    if (buffers & kBitplanes)
        list.Add(kVc1BitplaneBuffer, (size.columns + 1) / 2, size.rows, kForGpu);
}

} // namespace

SBufferList CodecHal_GetCompressedBufferInfo(
    SPictureSize asked, SPictureSize largest, uint32_t buffers) {
    SBufferList list;
    if (!buffers)
        return {.count = 3};
    if (!asked.width || !asked.height)
        asked = largest;
    // A stream of standard definition may go from 480 lines to 576.
    const SSizes size{asked.width, asked.width == 720 ? 576 : asked.height};
    const bool isAvc = buffers & kAvc;
    list.Add(D3DDDIFMT_PICTUREPARAMSDATA,
        isAvc ? sizeof(DXVA_PicParams_H264_MVC) : sizeof(DXVA_PictureParameters), 1);
    list.Add(D3DDDIFMT_MACROBLOCKDATA, size.macroblocks + 1, sizeof(DXVA_MBctrl_P));
    list.Add(D3DDDIFMT_RESIDUALDIFFERENCEDATA, size.macroblocks + 2, isAvc ? 1824 : 1536, kForGpu);
    if (isAvc)
        AddAvcBuffers(list, size, largest.width, buffers);
    else
        AddMpegBuffers(list, size, buffers);
    return list;
}

SBufferList GetJpegBufferInfo(SPictureSize size) {
    constexpr uint32_t kLargest = 4096;
    const bool isUsable = size.width && size.height && size.height <= kLargest / 3;
    SBufferList list;
    list.Add(D3DDDIFMT_MACROBLOCKDATA, kLargest, 1);
    list.Add(D3DDDIFMT_BITSTREAMDATA, isUsable ? size.width : kLargest,
        isUsable ? 3 * size.height : kLargest, kForGpu);
    // The buffers for picture parameters, quantiser tables, Huffman tables and scans.
    list.Add(160, 18, 1);
    list.Add(161, 66, 4);
    list.Add(162, 180, 8);
    list.Add(163, 32, 4);
    return list;
}

} // namespace Media
