// The part of an encoder that knows one standard. It keeps the caller's parameters and the
// references, writes the headers, runs its kernels and tells the video engine of picture and
// slices. The encoder decides when these things happen, and the packer writes the commands around
// them.
//
// A request calls the setters in the order of its buffers, then PreparePicture, RunKernels where it
// searches, the two writers for each pass where it packs, and CommitPicture when all has gone well.
// Until then nothing may change that a later picture depends on.
#pragma once

#include <memory>
#include <span>

#include "media/encode/encode_context.h"

namespace Media {

class CKernelTable;
class CPackingCommands;

struct SPackingPass {
    uint32_t index;
    bool isLast; // the last of the extra passes: never the first pass
};

class IEncodeCodec : public CMediaObject {
public:
    // The caller's bytes. They may lie at any address and have any size, but matrices always have
    // kEncodeMatricesSize bytes.
    using SCallerBytes = std::span<uint8_t>;

    virtual ~IEncodeCodec() = default;

    // To be called when the context has its buffers. The kernel table is gone afterwards.
    virtual HRESULT Initialize(const CKernelTable& kernels) = 0;

    virtual HRESULT SetSequenceParams(SCallerBytes bytes) = 0;
    // S_FALSE ends a request that only searches, with success: there is nothing to search for.
    virtual HRESULT SetPictureParams(SCallerBytes bytes) = 0;
    // Slices have come in the same request whenever PreparePicture is called.
    virtual HRESULT SetSliceParams(SCallerBytes bytes) = 0;
    virtual HRESULT SetQuantMatrices(SCallerBytes bytes) = 0;
    virtual HRESULT SetVuiParams(SCallerBytes bytes) = 0;

    virtual SMacroblockLayout QueryBufferInfo() const = 0;
    // Prepares the codec for an application that controls the encoder's kernels itself. To be
    // called before the setup's isCallerControlled is set.
    virtual HRESULT SetAlternateKernelMode() { return S_OK; }
    // Writes into the registry's report, once.
    virtual void WriteReport() const = 0;

    // Checks all that can be refused, completes the picture and writes its headers. Submits no
    // batch.
    virtual HRESULT PreparePicture(SEncodePicture& picture) = 0;
    // Submits every batch of the kernels. Where the picture waits for packing, this calls the
    // context's turns.WaitForPacked before the first kernel that needs it. The encoder signals.
    virtual HRESULT RunKernels(const SEncodePicture& picture) = 0;
    // Writes what follows the buffers' addresses: the picture's state and the matrices.
    virtual void WritePictureState(
        CPackingCommands& commands, const SEncodePicture& picture, SPackingPass pass) = 0;
    // Also writes the codes that end a sequence; the packer's stores follow.
    virtual void WriteSlices(
        CPackingCommands& commands, const SEncodePicture& picture, SPackingPass pass) = 0;
    virtual void CommitPicture(const SEncodePicture& picture) = 0;
};

// Null when memory ran out.
std::unique_ptr<IEncodeCodec> NewAvcCodec(CEncodeContext& context);
std::unique_ptr<IEncodeCodec> NewMpeg2Codec(CEncodeContext& context);

} // namespace Media
