// The MPEG-2 picture that some adapters of generation 6 must decode behind every VC-1 picture but a
// skipped frame. It comes after the VC-1 picture's status commands, in the same batch.
#pragma once

#include "media/decode/decoder_setup.h"
#include "media/decode/engine/built_in_picture.h"

namespace Media {

class CMpeg2ExtraPicture : public CBuiltInPicture {
public:
    static constexpr uint32_t kCommandBytes = 556;

    static bool IsWanted(const SDecoderSetup& setup);
    bool Allocate(CMediaDevice& device);
    void Write(CVideoCommands& commands, const MediaOsResource& deblockingRowStore,
        const MediaOsResource& mpcRowStore) const;
};

} // namespace Media
