// The kernel that makes a VC-1 picture's second output on the render engine: the picture with its
// range mapped, or scaled up.
#pragma once

#include "media/decode/picture_parameters.h"
#include "media/decode/state_buffers.h"
#include "media/hw/common/binding_table_set.h"
#include "media/hw/common/video_commands.h"

namespace Media {

class CVc1SecondOutput {
public:
    explicit CVc1SecondOutput(const SDecoderSetup& setup) : setup_(setup) {}

    // False where the kernel is missing or memory ran out.
    bool Create(const SVideoDialect& dialect);
    // Writes and submits a whole batch. `decoded` is what the engine has written.
    bool Run(CVideoCommands& commands, const SMpegPicture& picture, const MediaOsSurface& decoded,
        uint32_t frameIndex);

private:
    bool WriteState(const SMpegPicture& picture, const MediaOsResource& state) const;
    bool PrepareObjects(const SMpegPicture& picture, const SVideoDialect& dialect);
    void BindPlanes(uint32_t entry, const MediaOsSurface& surface, uint32_t width, uint32_t height);

    const SDecoderSetup& setup_;
    CStateBuffers states_;
    MediaBindingTableSet surfaces_;
    COwnedSurface objects_;
    std::pair<uint32_t, uint32_t> objectsSize_{}; // the picture size that objects_ was written for
};

} // namespace Media
