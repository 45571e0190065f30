// The picture of 2 x 2 macroblocks that some adapters must decode behind every AVC picture.
#pragma once

#include "media/decode/avc/engine_commands.h"
#include "media/decode/engine/built_in_picture.h"

namespace Media {

class CAvcExtraPicture : public CBuiltInPicture {
public:
    // The sizes that the picture needs of the decoder's own buffers.
    static constexpr uint32_t kRowStoreBytes = 128;
    static constexpr uint32_t kSlotBytes = 32768;

    static bool IsWanted(const SDecoderSetup& setup);
    bool Allocate(CMediaDevice& device);

    SAvcPicture Describe() const;
    SAvcEngineSlice GetSlice();

private:
    DXVA_Slice_H264_Long header_{};
};

// The sizes of the buffers that both ways of decoding AVC on the video engine need.
struct SAvcBufferSizes {
    SAvcBufferSizes(const SDecoderSetup& setup, bool hasExtraPicture)
        : rowStore(
              std::max(setup.widthInMbs * 64, hasExtraPicture * CAvcExtraPicture::kRowStoreBytes)),
          slot(std::max(V6HDL::AvcDirectMode::GetVectorBytes(
                            setup.caps.IsVorn6(), setup.widthInMbs, setup.GetMaxHeightInMbs()),
              hasExtraPicture * CAvcExtraPicture::kSlotBytes)) {}

    uint32_t rowStore;
    uint32_t slot; // for the direct vectors of one picture
};

} // namespace Media
