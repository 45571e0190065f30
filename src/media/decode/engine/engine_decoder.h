// What the decoders of generations 6 to 7.5 share: the video engine's context, its row stores, the
// status ring and the commands with which every picture begins and ends.
//
//   CVideoCommands commands(setup_.device, dialect_);
//   if (!BeginPicture(commands, picture, bytes, patches))
//       return E_OUTOFMEMORY;
//   SPipeCommands pipe = DescribePipe(commands, picture, buffers.data);
//   pipe.buffers[PipeBuffers::kReferences] = commands.Read(reference);
//   WritePipe(commands, pipe);
//   ...                                     // the codec's picture commands and its slices
//   return FinishPicture(commands, status);
#pragma once

#include "media/decode/decoder.h"
#include "media/decode/engine/status_ring.h"

namespace Media {

class CEngineDecoder : public CDecoder {
protected:
    struct SPipeCommands {
        V6HDL::PipeMode mode;
        V6HDL::VideoSurface surface;
        V6HDL::WithAddresses<V6HDL::PipeBuffers> buffers;
        V6HDL::WithAddresses<V6HDL::IndirectBases> bases;
    };

    explicit CEngineDecoder(const SDecoderSetup& setup)
        : CDecoder(setup), dialect_(setup.device, setup.caps) {}

    // A subclass calls this before it makes its own buffers.
    HRESULT Initialize() override;
    void GetDecodeStatus(std::span<uint8_t> entries) final;

    // Tags the picture, takes its target, makes room and writes the header. `bytes` and `patches`
    // are what the codec's own commands need: all that this class writes is allowed for.
    bool BeginPicture(
        CVideoCommands& commands, const SPicture& picture, uint32_t bytes, uint32_t patches = 0);
    // Does the work of BeginPicture for a picture that has been tagged already.
    bool OpenPictureBatch(
        CVideoCommands& commands, const SPicture& picture, uint32_t bytes, uint32_t patches);
    // Describes the pipe with the target, the data, the deblocking row store and all cache
    // settings. The references and the intra row store are the codec's to add.
    SPipeCommands DescribePipe(
        CVideoCommands& commands, const SPicture& picture, const SDataBuffer& data) const {
        return DescribePipe(commands, picture, data, picture.target);
    }
    // Describes the pipe with `target` in the place of the picture's own target. Its chroma begins
    // at the row that is the surface's height.
    SPipeCommands DescribePipe(CVideoCommands& commands, const SPicture& picture,
        const SDataBuffer& data, const MediaOsSurface& target) const;
    // Describes the buffers with the first row store and the cache settings.
    V6HDL::WithAddresses<V6HDL::BitstreamBuffers> DescribeBitstreamBuffers(
        CVideoCommands& commands) const;
    // Begins with a flush, and notes in the status ring that the picture has begun.
    void WritePipe(CVideoCommands& commands, const SPipeCommands& pipe) const;

    // Ends the status record and submits.
    HRESULT FinishPicture(CVideoCommands& commands, const SDecodeStatus& status);
    // Submits the batch, then the fence. For a codec that can't use FinishPicture, because it has
    // work of its own between the steps.
    HRESULT SubmitPicture(CVideoCommands& commands);

    // Copies from the start of one buffer to the start of the other, between two flushes. Fails the
    // writer where either buffer is shorter.
    static void CopyBuffer(CVideoCommands& commands, const MediaOsResource& source,
        const MediaOsResource& destination, uint32_t size);
    // Whether the surface is as high as an odd number of macroblocks.
    static bool HasOddHeight(const MediaOsSurface& surface) { return surface.height % 32 == 16; }
    // Copies a frame of `height` rows between surfaces of odd heights (see HasOddHeight), in a
    // batch of its own: `commands` holds nothing before and after.
    bool CopyFieldSurface(CVideoCommands& commands, const MediaOsSurface& source,
        const MediaOsSurface& destination, uint32_t height);

    const SVideoDialect dialect_;
    CStatusRing statusRing_;
    COwnedSurface deblockingRowStore_;
    COwnedSurface mpcRowStore_;
};

} // namespace Media
