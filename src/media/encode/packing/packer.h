// Has the video engine pack a picture: a batch for each pass, with the buffers' addresses in front
// of the codec's commands and the stores that tell of the pass behind them. The packer owns the
// memory that the engine works in.
#pragma once

#include <array>

#include "commands/video_encode.h"
#include "media/encode/encode_codec.h"
#include "media/encode/packing/packing_commands.h"

namespace Media {

class CPacker {
public:
    explicit CPacker(CEncodeContext& context);

    HRESULT Initialize();

    // To be called before the picture's first batch: has the command buffer grow where a pass would
    // not fit.
    HRESULT MakeRoom(const SEncodePicture& picture);
    HRESULT Pack(IEncodeCodec& codec, const SEncodePicture& picture);
    // Submits the tag in a batch of its own behind the last pass, as the engine may run nothing of
    // that pass.
    HRESULT SubmitTag(const SEncodePicture& picture);

private:
    void WritePass(CPackingCommands& commands, IEncodeCodec& codec, const SEncodePicture& picture,
        SPackingPass pass) const;
    void WritePipeMode(
        CPackingCommands& commands, const SEncodePicture& picture, SPackingPass pass) const;
    void WritePipeBuffers(CPackingCommands& commands, const SEncodePicture& picture) const;
    void WriteStreamBuffers(CPackingCommands& commands, const SEncodePicture& picture) const;
    void WriteRateStatistics(
        CPackingCommands& commands, const SPackingPlan& plan, SPackingPass pass) const;
    void WritePassStatus(CPackingCommands& commands) const;
    void WriteImageStatus(CPackingCommands& commands) const;
    V6HDL::SAddress InStatusRecord(CPackingCommands& commands, uint32_t member) const;

    CEncodeContext& context_;
    const SEncoderSetup& setup_;
    SVideoDialect dialect_;
    const V6HDL::SPackingRegisters& registers_;

    COwnedSurface intraRowStore_;
    COwnedSurface deblockingRowStore_;
    COwnedSurface bitstreamRowStore_;
    // What a pass tells the next one about each macroblock; pictures take these buffers in turn.
    std::array<COwnedSurface, 3> macroblockStatus_;
    uint32_t statusTurn_ = 0;
    // The first word is 0 when the pass before has kept the picture within its limits.
    COwnedSurface imageStatus_;
};

} // namespace Media
