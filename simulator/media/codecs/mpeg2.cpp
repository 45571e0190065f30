#include "simulator/media/codecs/picture.h"

namespace sim {

void DecodeMpeg2Picture(const SVideoPicture&, CLeftData&) {}

} // namespace sim
