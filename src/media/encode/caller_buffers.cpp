/*
 * Keeps the resources that an application binds to an encoder, and turns the buffer list of a
 * request into a picture. SetCurrent names a resource and BindCurrent gives it a role; the handles
 * last across requests until they are replaced or their resource is forgotten. Take then walks the
 * list, sends parameters to the codec, and looks up video memory by a bound handle and an index
 * from the buffer. Bindings must therefore come before the request that uses them.
 */
#include "media/encode/caller_buffers.h"

#include <algorithm>

#include "d3d9/resources/resource.h"
#include "d3d9/resources/stand_ins.h"

namespace Media {

using enum EEncodeBuffer;

HRESULT CCallerBuffers::Initialize() {
    // Only a first size: TakePackedHeaders makes the block larger when headers need it.
    constexpr uint32_t kUsualPackedHeadersSize = 10240;
    return !context_.setup.Packs() || packedHeaders_.Allocate(kUsualPackedHeadersSize)
               ? S_OK
               : E_OUTOFMEMORY;
}

HRESULT CCallerBuffers::SetCurrent(HANDLE resource, uint32_t subresource) {
    if (!resource)
        return E_INVALIDARG;
    current_ = resource;
    currentIndex_ = subresource;
    return S_OK;
}

HRESULT CCallerBuffers::BindCurrent(const void* role) {
    // Even a null role starts the count of parts anew; the current resource then gets no role, as
    // suits a source picture.
    part_ = 0;
    if (!role)
        return S_OK;
    EEncodeBuffer type;
    std::memcpy(&type, role, sizeof type);
    switch (type) {
    case Bitstream:
        bitstream_ = current_;
        return S_OK;
    case MacroblockData:
        macroblockData_ = current_;
        return S_OK;
    case ControlInput:
        controlInput_ = current_;
        return S_OK;
    case ControlOutput:
        controlOutput_ = current_;
        return S_OK;
    case Reconstructed:
        reconstructed_ = current_;
        return S_OK;
    default:
        return E_INVALIDARG;
    }
}

// Clears each handle to the resource, which may hold several roles at once, so that no later
// request looks it up.
void CCallerBuffers::ForgetResource(const D3d::D3DRESOURCE& resource) {
    for (HANDLE* bound : {&current_, &bitstream_, &macroblockData_, &controlInput_, &controlOutput_,
             &reconstructed_}) {
        if (D3d::D3DRESOURCE::FromHandle(*bound) == &resource)
            *bound = nullptr;
    }
}

HRESULT CCallerBuffers::Take(
    const SEncodeInput& input, IEncodeCodec& codec, SEncodePicture& picture) {
    // Packed headers and control tables are not reset here, so those of an earlier request still
    // count until they are dropped or replaced.
    hasSlices_ = wasReadWhole_ = false;
    if (!input.buffers)
        return E_INVALIDARG;
    for (uint32_t i = 0; i < input.bufferCount; ++i) {
        SEncodeBufferDescriptor buffer;
        std::memcpy(&buffer, static_cast<const void*>(input.buffers + i), sizeof buffer);
        const HRESULT result = TakeBuffer(buffer, codec, picture);
        // S_FALSE from the codec stops only a request that just searches; one that packs reads on.
        // Leaving here keeps wasReadWhole_ false.
        if (result < 0 || (result == S_FALSE && !picture.IsPacked()))
            return result;
    }
    wasReadWhole_ = true;
    if (!HasBuffersFor(picture))
        return S_FALSE;

    // The engine wants source and reconstructed pictures laid out alike. A surface that stands in
    // for the caller's has an even number of rows of macroblocks.
    const bool needsEvenRows = GetHeight(current_) != GetHeight(reconstructed_);
    D3d::D3DRESOURCE* source;
    D3d::D3DRESOURCE* reconstructed;
    if (!FindWholePictures(current_, needsEvenRows, source) ||
        !FindWholePictures(reconstructed_, needsEvenRows, reconstructed))
        return E_OUTOFMEMORY;
    picture.source = MediaOsSurface::FromHandle(context_.device, source, currentIndex_);
    picture.reconstructedPictures = reconstructed;
    // This span and that of the tables point into this object's memory, which a later request may
    // overwrite or reallocate.
    picture.packedHeaders = {packedHeaders_.data(), packedHeadersSize_};
    picture.control.part = part_;
    picture.control.tables = {controlTables_.data(), controlTablesSize_};
    // With SearchAndPack the data goes to one of the context's buffers, so the caller's size
    // doesn't matter.
    const bool hasRoom = picture.function == EEncodeFunction::SearchAndPack ||
                         picture.macroblockData.GetSize() >= context_.setup.GetMacroblockDataSize();
    return hasSlices_ && picture.source.IsLive() && hasRoom ? S_OK : E_INVALIDARG;
}

uint32_t CCallerBuffers::GetHeight(HANDLE surfaces) const {
    return MediaOsSurface::FromHandle(context_.device, surfaces, 0).height;
}

// The video engine reads and writes whole macroblocks. Where the surfaces end within one, or lack
// the last of an even number of rows that is needed, others stand in for them, as they do with
// decoders. False when there is no memory for those.
bool CCallerBuffers::FindWholePictures(
    HANDLE surfaces, bool needsEvenRows, D3d::D3DRESOURCE*& whole) const {
    whole = D3d::D3DRESOURCE::FromHandle(surfaces);
    const MediaOsSurface first = MediaOsSurface::FromHandle(context_.device, surfaces, 0);
    // Only packing needs whole macroblocks in the surfaces, so an encoder that just searches keeps
    // the caller's.
    if (!context_.setup.Packs() || first.format != EMediaFormat::NV12)
        return true;
    const D3d::D3DSUBRESOURCE* picture =
        D3d::GetWholePicture(*first.GetSubresource(), needsEvenRows);
    whole = picture ? &picture->GetResource() : nullptr;
    return whole;
}

bool CCallerBuffers::HasBuffersFor(const SEncodePicture& picture) const {
    if (picture.IsPacked() && !picture.bitstream.IsLive())
        return false;
    if (picture.function == EEncodeFunction::SearchAndPack)
        return true;
    // Control buffers matter only when a caller steers the search; without them Take answers
    // S_FALSE, not an error.
    const bool needsControl = picture.IsSearched() && context_.setup.isCallerControlled;
    return picture.macroblockData.IsLive() &&
           (!needsControl || (picture.control.input.IsLive() && picture.control.output.IsLive()));
}

HRESULT CCallerBuffers::TakeBuffer(
    const SEncodeBufferDescriptor& buffer, IEncodeCodec& codec, SEncodePicture& picture) {
    switch (buffer.type) {
    case Sequence:
    case Picture:
    case Slices:
    case Matrices:
    case PackedHeaders:
    case Display:
    case ControlTables:
        return buffer.data ? TakeParameters(buffer, codec) : E_INVALIDARG;
    case Bitstream:
        return TakeSubresource(buffer, bitstream_, picture.bitstream);
    case MacroblockData:
        picture.control.statedDataSize = buffer.size;
        return TakeSubresource(buffer, macroblockData_, picture.macroblockData);
    case ControlInput:
        // The division rounds down, so a last record that is cut short doesn't count.
        picture.control.macroblockCount = buffer.size / kControlInputSize;
        picture.control.inputOffset = buffer.offset;
        return TakeSubresource(buffer, controlInput_, picture.control.input);
    case ControlOutput:
        return TakeSubresource(buffer, controlOutput_, picture.control.output);
    // Types without a case are skipped with success, whereas BindCurrent refuses them.
    default:
        return S_OK;
    }
}

HRESULT CCallerBuffers::TakeParameters(const SEncodeBufferDescriptor& buffer, IEncodeCodec& codec) {
    const std::span bytes(static_cast<uint8_t*>(buffer.data), buffer.size);
    switch (buffer.type) {
    case Sequence:
        return codec.SetSequenceParams(bytes);
    case Picture:
        return codec.SetPictureParams(bytes);
    case Slices:
        hasSlices_ = true;
        return codec.SetSliceParams(bytes);
    case Matrices:
        return bytes.size() >= kEncodeMatricesSize ? codec.SetQuantMatrices(bytes) : E_INVALIDARG;
    case Display:
        return codec.SetVuiParams(bytes);
    case PackedHeaders:
        return TakePackedHeaders(buffer);
    default:
        return TakeControlTables(bytes);
    }
}

HRESULT CCallerBuffers::TakeSubresource(
    const SEncodeBufferDescriptor& buffer, HANDLE bound, MediaOsResource& resource) const {
    if (!buffer.data)
        return E_INVALIDARG;
    // For video memory the buffer's data is not content but a 32-bit index into the bound
    // resource, copied out since it may lie at any address.
    uint32_t index;
    std::memcpy(&index, buffer.data, sizeof index);
    resource = MediaOsResource::FromHandle(context_.device, bound, index);
    return resource.GetAllocationHandle() ? S_OK : E_INVALIDARG;
}

HRESULT CCallerBuffers::TakePackedHeaders(const SEncodeBufferDescriptor& buffer) {
    if (!context_.setup.Packs())
        return S_OK;
    // Done before the checks, so that refused headers don't leave an earlier request's in force.
    DropPackedHeaders();
    // Adding in 64 bits keeps the sum from wrapping: an offset of 4294967295 and a size of 1 would
    // give 0 in 32 bits.
    if (uint64_t{buffer.offset} + buffer.size > UINT32_MAX ||
        buffer.size > context_.GetHeaderBuffer().size())
        return E_INVALIDARG;
    if (buffer.size > packedHeaders_.size() && !packedHeaders_.Allocate(buffer.size))
        return E_OUTOFMEMORY;
    std::copy_n(static_cast<const uint8_t*>(buffer.data) + buffer.offset, buffer.size,
        packedHeaders_.data());
    packedHeadersSize_ = buffer.size;
    return S_OK;
}

HRESULT CCallerBuffers::TakeControlTables(std::span<const uint8_t> bytes) {
    // Counts whole tables only: bytes for one and a half count as one, and what exceeds
    // kMostControlTables is ignored.
    const uint32_t count = std::min<uint32_t>(bytes.size() / kControlTableSize, kMostControlTables);
    if (count == 0)
        return E_INVALIDARG;
    controlTablesSize_ = count * kControlTableSize;
    std::copy_n(bytes.data(), controlTablesSize_, controlTables_.data());
    return S_OK;
}

} // namespace Media
