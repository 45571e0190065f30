#include "simulator/media/codecs/picture.h"

namespace sim {

void DecodeJpegPicture(const SVideoPicture&, CLeftData&) {}

} // namespace sim
