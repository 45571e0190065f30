#include "support/media/decode_buffers.h"

#include "media/decode/compressed_buffers.h"

SDecodeCall::SDecodeCall(sim::CDevice& device, const std::vector<SDecodeBuffer>& buffers) {
    for (const SDecodeBuffer& buffer : buffers) {
        const bool isForGpu = buffer.type == D3DDDIFMT_BITSTREAMDATA ||
                              buffer.type == D3DDDIFMT_DEBLOCKINGDATA ||
                              buffer.type == D3DDDIFMT_RESIDUALDIFFERENCEDATA ||
                              buffer.type == Media::kVc1BitplaneBuffer;
        std::vector<uint8_t> bytes = buffer.bytes;
        bytes.resize(std::max<size_t>(bytes.size(), 1));
        sim::SResource* resource =
            resources.emplace_back(device.CreateResource({.format = buffer.type,
                .width = UINT(bytes.size()),
                .flags = D3DDDI_RESOURCEFLAGS::DecodeCompressedBuffer,
                .pool = isForGpu ? D3DDDIPOOL_LOCALVIDMEM : D3DDDIPOOL_SYSTEMMEM}));
        if (isForGpu)
            device.Write(resource, bytes);
        else
            std::ranges::copy(bytes, resource->systemMemory[0].begin());
        DXVADDI_DECODEBUFFERDESC& description = descriptions.emplace_back();
        description.hBuffer = resource->handle;
        description.CompressedBufferType = buffer.type;
        description.DataOffset = buffer.offset;
        description.DataSize = buffer.statedSize.value_or(buffer.bytes.size());
        description.NumMBsInBuffer = buffer.macroblockCount;
    }
}
