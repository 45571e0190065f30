// What the processor pays for a picture of 1920 x 1088: of MPEG-2 and VC-1 as a slice for each row
// and as macroblocks, of AVC as a predicted slice for each row, of JPEG as one scan with its
// tables.

#include <benchmark/benchmark.h>

#include "driver/open_adapter.h"
#include "media/decode/jpeg/jpeg_records.h"
#include "media/os/guids.h"
#include "platform/d3dddi_video.h"
#include "platform/dxva_decode.h"
#include "services/adapter_flag.h"
#include "simulator/runtime/device.h"

namespace {

using F = D3DDDI_DEVICEFUNCS;

constexpr uint16_t kColumns = 120;
constexpr uint16_t kRows = 68;

DXVADDI_DECODEBUFFERDESC MakeBuffer(sim::CDevice& device, D3DDDIFORMAT type, sim::SBytes bytes,
    D3DDDI_POOL pool = D3DDDIPOOL_SYSTEMMEM) {
    sim::SResource* resource = device.CreateResource({.format = type,
        .width = UINT(bytes.size()),
        .flags = D3DDDI_RESOURCEFLAGS::DecodeCompressedBuffer,
        .pool = pool});
    if (pool == D3DDDIPOOL_SYSTEMMEM)
        std::ranges::copy(bytes, resource->systemMemory[0].begin());
    DXVADDI_DECODEBUFFERDESC description{};
    description.hBuffer = resource->handle;
    description.CompressedBufferType = type;
    description.DataSize = bytes.size();
    return description;
}

using SBuffers = std::vector<DXVADDI_DECODEBUFFERDESC>;

// A predicted frame, which MPEG-2 and the main profile of VC-1 describe alike.
SBuffers MakeMpegBuffers(sim::CDevice& device) {
    DXVA_PictureParameters picture{};
    picture.wPicWidthInMBminus1 = kColumns - 1;
    picture.wPicHeightInMBminus1 = kRows - 1;
    picture.bPicStructure = 3;
    picture.bPicExtrapolation = 1;
    std::vector<DXVA_SliceInfo> slices;
    std::vector<DXVA_MBctrl_P> macroblocks;
    for (uint16_t row = 0; row < kRows; ++row)
        slices.push_back({0, row, 8000, 1000u * row, 0, 0, 38, kColumns, 8, 0});
    for (uint16_t address = 0; address < kColumns * kRows; ++address)
        macroblocks.push_back({{address, 0x0202, address, 0x0800, {1}}, {{1, 2}}});
    DXVADDI_DECODEBUFFERDESC records = MakeBuffer(device, D3DDDIFMT_MACROBLOCKDATA, macroblocks);
    records.NumMBsInBuffer = macroblocks.size();
    return {MakeBuffer(device, D3DDDIFMT_PICTUREPARAMSDATA, std::span(&picture, 1)),
        MakeBuffer(device, D3DDDIFMT_SLICECONTROLDATA, slices), records,
        MakeBuffer(device, D3DDDIFMT_BITSTREAMDATA, std::vector<BYTE>(1000 * kRows),
            D3DDDIPOOL_LOCALVIDMEM)};
}

// It refers to itself sixteen times, which counts as once.
SBuffers MakeAvcBuffers(sim::CDevice& device) {
    DXVA_PicParams_H264 picture{};
    picture.wFrameWidthInMbsMinus1 = kColumns - 1;
    picture.wFrameHeightInMbsMinus1 = kRows - 1;
    std::vector<DXVA_Slice_H264_Long> slices(kRows);
    for (uint32_t row = 0; row < kRows; ++row) {
        slices[row].BSNALunitDataLocation = 1000 * row;
        slices[row].SliceBytesInBuffer = 1000;
        slices[row].first_mb_in_slice = kColumns * row;
    }
    return {MakeBuffer(device, D3DDDIFMT_PICTUREPARAMSDATA, std::span(&picture, 1)),
        MakeBuffer(device, D3DDDIFMT_SLICECONTROLDATA, slices),
        MakeBuffer(device, D3DDDIFMT_BITSTREAMDATA, std::vector<BYTE>(1000 * kRows),
            D3DDDIPOOL_LOCALVIDMEM)};
}

SBuffers MakeJpegBuffers(sim::CDevice& device) {
    using namespace Media;
    constexpr uint32_t kBytes = 1000 * kRows;
    const SJpegParameters picture{16 * kColumns, 16 * kRows, 3, {1, 2, 3}, {0, 1, 1}, 1, 0, 1};
    const SJpegQuantisationRecord quantisation[] = {{0, 0, {}}, {1, 0, {}}};
    const SJpegHuffmanRecord huffman[] = {
        {0, 0, {}, {}}, {0, 1, {}, {}}, {1, 0, {}, {}}, {1, 1, {}, {}}};
    const SJpegScanRecord scan{
        3, {1, 2, 3}, {0, 1, 1}, {0, 1, 1}, 0, kColumns * kRows, 0, 0, 0, kBytes};
    return {MakeBuffer(device, D3DDDIFORMAT{kJpegPictureBuffer}, std::span(&picture, 1)),
        MakeBuffer(device, D3DDDIFORMAT{kJpegQuantisationBuffer}, std::span(quantisation)),
        MakeBuffer(device, D3DDDIFORMAT{kJpegHuffmanBuffer}, std::span(huffman)),
        MakeBuffer(device, D3DDDIFORMAT{kJpegScanBuffer}, std::span(&scan, 1)),
        MakeBuffer(
            device, D3DDDIFMT_BITSTREAMDATA, std::vector<BYTE>(kBytes), D3DDDIPOOL_LOCALVIDMEM)};
}

void DecodePicture(
    benchmark::State& state, const GUID& guid, SBuffers (*makeBuffers)(sim::CDevice&)) {
    sim::CKernelMode kernel(sim::kGeneration7);
    kernel.execution = sim::EExecution::Discarding;
    for (const auto flag : {EAdapterFlag::VideoEngineContext, EAdapterFlag::MultiFormatEngine,
             EAdapterFlag::DecodeStatusReports, EAdapterFlag::NoVc1SecondOutput,
             EAdapterFlag::DecodeJpeg})
        kernel.adapterBlock.SetBit(uint32_t(flag) / 32, uint32_t(flag) % 32, true);
    sim::CAdapter adapter(kernel, {}, OpenAdapter);
    sim::CDevice device(adapter);

    D3DDDIARG_CREATEDECODEDEVICE creation{&guid, {}, nullptr, nullptr};
    creation.VideoDesc.SampleWidth = 16 * kColumns;
    creation.VideoDesc.SampleHeight = 16 * kRows;
    sim::Check(device.Call(&F::pfnCreateDecodeDevice, &creation), "CreateDecodeDevice");
    const sim::SResource* surface =
        device.CreateResource({.format = guid == Media::kJpegGuid ? FourCc("IMC3") : FourCc("NV12"),
            .width = 16 * kColumns,
            .height = 16 * kRows,
            .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget});
    const D3DDDIARG_SETDECODERENDERTARGET target{creation.hDecode, surface->handle, 0};
    D3DDDIARG_DECODEBEGINFRAME begin{creation.hDecode, nullptr};
    HANDLE status[3];
    D3DDDIARG_DECODEENDFRAME end{creation.hDecode, status};

    SBuffers buffers = makeBuffers(device);
    const D3DDDIARG_DECODEEXECUTE call{creation.hDecode, UINT(buffers.size()), buffers.data()};
    for (auto _ : state) {
        sim::Check(device.Call(&F::pfnSetDecodeRenderTarget, &target), "SetDecodeRenderTarget");
        sim::Check(device.Call(&F::pfnDecodeBeginFrame, &begin), "DecodeBeginFrame");
        sim::Check(device.Call(&F::pfnDecodeExecute, &call), "DecodeExecute");
        sim::Check(device.Call(&F::pfnDecodeEndFrame, &end), "DecodeEndFrame");
    }
    device.Call(&F::pfnDestroyDecodeDevice, creation.hDecode);
}
BENCHMARK_CAPTURE(DecodePicture, Mpeg2Slices, Media::DXVA2_ModeMPEG2_VLD, MakeMpegBuffers);
BENCHMARK_CAPTURE(DecodePicture, Mpeg2Macroblocks, Media::DXVA2_ModeMPEG2_IDCT, MakeMpegBuffers);
BENCHMARK_CAPTURE(DecodePicture, Vc1Slices, Media::DXVA2_ModeVC1_D, MakeMpegBuffers);
BENCHMARK_CAPTURE(DecodePicture, Vc1Macroblocks, Media::DXVA2_ModeVC1_C, MakeMpegBuffers);
BENCHMARK_CAPTURE(DecodePicture, Avc, Media::DXVA2_ModeH264_E, MakeAvcBuffers);
BENCHMARK_CAPTURE(DecodePicture, Jpeg, Media::kJpegGuid, MakeJpegBuffers);

} // namespace
