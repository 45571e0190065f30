#include "simulator/media/codecs/decoding.h"

namespace sim {

void DecodePicture(const SVideoPicture& picture, uint32_t codec, CLeftData& leftData) {
    constexpr void (*kDecode[])(const SVideoPicture&, CLeftData&) = {
        DecodeMpeg2Picture, DecodeVc1Picture, DecodeAvcPicture, DecodeJpegPicture};
    kDecode[codec](picture, leftData);
}

} // namespace sim
