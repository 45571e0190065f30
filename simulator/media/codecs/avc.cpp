#include "simulator/media/codecs/picture.h"

namespace sim {

void DecodeAvcPicture(const SVideoPicture&, CLeftData&) {}

} // namespace sim
