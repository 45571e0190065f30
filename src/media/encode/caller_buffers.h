// What an application has handed an encoder: the resources that it has bound, and the buffers of a
// request. Parameters go on to the codec; packed headers and control tables are kept here until
// they are needed.
#pragma once

#include <array>

#include "media/encode/encode_codec.h"

namespace Media {

class CCallerBuffers final : CResourceObserver {
public:
    explicit CCallerBuffers(CEncodeContext& context)
        : CResourceObserver(context.device), context_(context) {}

    HRESULT Initialize();

    // The resource that is set last is the source picture.
    HRESULT SetCurrent(HANDLE resource, uint32_t subresource);
    // Gives the current resource a role, if there is one, and begins a picture's parts anew.
    HRESULT BindCurrent(const void* role);

    // Fills in the encoder's part of a picture that has its function. S_FALSE when the request
    // encodes nothing: the codec says so, or it lacks a buffer in video memory.
    HRESULT Take(const SEncodeInput& input, IEncodeCodec& codec, SEncodePicture& picture);
    // False when the codec has ended the request before all its buffers were read.
    bool WasReadWhole() const { return wasReadWhole_; }

    void CountPart() { ++part_; }
    void DropPackedHeaders() { packedHeadersSize_ = 0; }

private:
    void ForgetResource(const D3d::D3DRESOURCE& resource) override;

    HRESULT TakeBuffer(
        const SEncodeBufferDescriptor& buffer, IEncodeCodec& codec, SEncodePicture& picture);
    HRESULT TakeParameters(const SEncodeBufferDescriptor& buffer, IEncodeCodec& codec);
    HRESULT TakeSubresource(
        const SEncodeBufferDescriptor& buffer, HANDLE bound, MediaOsResource& resource) const;
    HRESULT TakePackedHeaders(const SEncodeBufferDescriptor& buffer);
    HRESULT TakeControlTables(std::span<const uint8_t> bytes);
    uint32_t GetHeight(HANDLE surfaces) const;
    bool FindWholePictures(HANDLE surfaces, bool needsEvenRows, D3d::D3DRESOURCE*& whole) const;
    bool HasBuffersFor(const SEncodePicture& picture) const;

    CEncodeContext& context_;
    HANDLE current_ = nullptr;
    uint32_t currentIndex_ = 0;
    HANDLE bitstream_ = nullptr;
    HANDLE macroblockData_ = nullptr;
    HANDLE controlInput_ = nullptr;
    HANDLE controlOutput_ = nullptr;
    HANDLE reconstructed_ = nullptr;
    uint32_t part_ = 0;

    bool hasSlices_ = false;
    bool wasReadWhole_ = false;
    CHeapBlock packedHeaders_;
    uint32_t packedHeadersSize_ = 0;
    std::array<uint8_t, kMostControlTables * kControlTableSize> controlTables_{};
    uint32_t controlTablesSize_ = 0;
};

} // namespace Media
