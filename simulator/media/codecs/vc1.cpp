#include "simulator/media/codecs/picture.h"

namespace sim {

void DecodeVc1Picture(const SVideoPicture&, CLeftData&) {}

} // namespace sim
