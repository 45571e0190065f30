// What the decoders before generation 6 share. There kernels on the render engine make the
// pictures, with a thread for each macroblock or slice; the bitstreams of VC-1 and AVC are first
// parsed by an engine of their own. No such adapter gets a Direct3D device today.
#pragma once

#include "commands/vorn5_bitstream.h"
#include "media/decode/batch_ring.h"
#include "media/decode/decoder.h"
#include "media/decode/kernel_path/surface_table.h"
#include "media/decode/picture_parameters.h"
#include "media/decode/state_buffers.h"
#include "media/hw/common/video_commands.h"

namespace Media {

class CKernelDecoder : public CDecoder {
protected:
    using SDescriptors = std::array<V6HDL::Vorn5::MediaDescriptor, 33>;

    // What the commands that open a picture differ in.
    struct SPictureStart {
        const CSurfaceTable& surfaces;
        SBindingTable table;
        uint32_t firstSurface;
        uint32_t surfaceEnd;
        const MediaOsResource& data;
        // An object that must run first on some adapters.
        std::span<const uint32_t> leadingObject = {};
    };

    explicit CKernelDecoder(const SDecoderSetup& setup)
        : CDecoder(setup), dialect_(setup.device, setup.caps) {}

    // Takes contexts, state buffers, and batches for objects of that size.
    HRESULT InitializeKernels(uint32_t objectSize);
    bool UsesBitstreamEngine() const {
        return setup_.level == EDecodeLevel::Bitstream && setup_.standard != ECodecStandard::Mpeg2;
    }
    CVideoCommands OpenKernelCommands() const { return {setup_.device, dialect_, kernelSlot_}; }
    const COwnedSurface& GetStateBuffer() const { return states_[frameIndex_]; }

    // ---- The state buffer

    // Lengths and offsets of constants count registers.
    V6HDL::Vorn5::MediaDescriptor Describe(uint32_t kernel, uint32_t constantLength = 0,
        uint32_t constantOffset = 0, uint32_t tableInUnits = 0) const;
    V6HDL::Vorn5::DecodeFrontEnd MakeFrontEnd(V6HDL::Vorn5::EFrontEndMode mode) const {
        return {setup_.caps.maxThreadsMinusOne, CStateBuffers::kDescriptors, mode};
    }
    template <class... Records>
    static bool Put(const CResourceLock& state, uint32_t offset, const Records&... records) {
        return V6HDL::CCommandWriter(state.GetBytes(), offset).Write(records...);
    }

    // ---- Batches of the render engine

    // Makes room for a picture or a pass, and writes the header.
    bool BeginBatch(CVideoCommands& commands) const;
    // Describes the target and the references, for MPEG-2 and VC-1.
    SPictureStart DescribeMpegPicture(
        const SMpegPicture& picture, CSurfaceTable& surfaces, const MediaOsResource& data) const;
    void WritePictureCommands(CVideoCommands& commands, const SPictureStart& start) const;
    // Chooses the media pipeline and writes its base addresses. `data` may be null.
    void WriteBases(CVideoCommands& commands, const MediaOsResource* data) const;
    static void WriteUrbPartition(CVideoCommands& commands, bool isForPass);
    void WriteConstants(CVideoCommands& commands, uint32_t offset, uint32_t size) const;
    // Fetches an object's data into the cache ahead of the object, on adapters that want it.
    void WritePrefetch(
        V6HDL::CCommandWriter& batch, uint32_t allocation, uint32_t offset, uint32_t size) const;
    bool WriteBatchEnd(V6HDL::CCommandWriter& batch) const;
    HRESULT FinishPicture(CVideoCommands& commands);

    // ---- The bitstream engine

    // The engine fills in objects of 64 bytes, but for their headers: those are copied into the
    // current batch first, from a batch that is written anew when the pictures change their shape.
    void WriteEmptyObjects(CVideoCommands& commands, const SPicture& picture, bool endsScoreboard);
    // Writes the first `size` bytes of the slice command, which is what the adapter's form has.
    template <class Slice>
    static void WriteSlice(CVideoCommands& commands, Slice slice, uint32_t size) {
        slice.Set(slice.kLength, size / 4 - 2);
        commands.WriteBytes(&slice, size);
    }
    // Submits the bitstream engine's batch, and lets the kernels wait for it.
    bool SubmitBitstream(CVideoCommands& commands) {
        return commands.Submit() >= 0 && HandOver(kVideoSlot, kernelSlot_);
    }

    const SVideoDialect dialect_;
    CStateBuffers states_;
    CBatchRing batches_;
    uint32_t kernelSlot_ = D3d::kMainSlot;

private:
    struct SEmptyObjects {
        uint32_t columns = 0;
        uint32_t rows = 0;
        bool endsScoreboard = false;
        uint32_t size = 0;
    };

    void SetReferences(const SMpegPicture& picture, CSurfaceTable& surfaces, bool isBackward) const;
    bool RewriteEmptyObjects(SEmptyObjects wanted);

    COwnedSurface emptyObjects_;
    SEmptyObjects written_;
};

// Makes each of `count` records longer where it lies, the last one first. `extend(index, added)`
// fills the new bytes, which are 0 before. False when the buffer has no room or can't be locked.
template <class Extend>
bool ExpandDeblockingData(
    const SDataBuffer& data, uint32_t count, uint32_t size, uint32_t newSize, Extend extend) {
    const CResourceLock lock(data.resource, 0);
    if (uint64_t{count} * newSize > lock.GetBytes().size())
        return false;
    for (uint32_t index = count; index-- > 0;) {
        uint8_t* record = lock.GetBytes().data() + index * newSize;
        std::memmove(record, lock.GetBytes().data() + index * size, size);
        std::memset(record + size, 0, newSize - size);
        extend(index, record + size);
    }
    return true;
}

} // namespace Media
