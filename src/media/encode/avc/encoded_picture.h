// An AVC picture as the kernels, the header writers and the slice commands see it: every number
// checked, and the references looked up.
#pragma once

#include <array>
#include <span>

#include "media/encode/avc/held_frames.h"
#include "media/encode/avc/parameter_records.h"
#include "media/encode/encoder_setup.h"

namespace Media {

struct SAvcReference {
    bool exists = false;
    uint8_t codedFields = 0; // 1 for the top, 2 for the bottom; 0 when it never was coded
    uint8_t dataSlot = 0;    // the slot of its macroblock data and reduced copies, 0 to 8
    int32_t orderCounts[2] = {};
    // The surface in which the picture is searched: the source or the reconstructed picture, large
    // enough, and what the kernels have made of it.
    MediaOsSurface searched;
    MediaOsResource macroblockData;
    // These are only set where the picture is packed: the reference as a decoder has it, the
    // engine's number for it from 0 to 15, and where its direct vectors lie.
    const SAvcHeldFrame* held = nullptr;
    uint8_t frameStore = 0;
    uint8_t vectorSlot = 0;
    MediaOsSurface reconstructed;
};

struct SAvcEncodedPicture {
    // Null for an entry that names no picture.
    const SAvcReference* FindReference(SAvcPictureEntry entry) const {
        return entry.index < references.size() && references[entry.index].exists
                   ? &references[entry.index]
                   : nullptr;
    }
    // The offset of the vectors in the macroblock data of this picture or of a reference.
    uint32_t GetVectorOffset(bool isBottomField) const {
        return vectorOffsets[common->IsField() && isBottomField];
    }

    const SEncodePicture* common = nullptr;
    // The caller's parameters with what the profile lacks taken out, the rate method that the
    // adapter has, and accuracy and convergence in their ranges. The count of references is the
    // caller's.
    const SAvcSequenceParameters* sequence = nullptr;
    const SAvcVuiParameters* vui = nullptr;
    // The caller's parameters with what the profile lacks taken out. The QP is 0 to 51, also with
    // each slice's delta.
    const SAvcPictureParameters* parameters = nullptr;
    // The picture's slices, of which there is at least one. The entries of a slice's lists beyond
    // the counts may be anything.
    std::span<const SAvcSliceParameters> slices;
    // The references by position in the parameters' list.
    std::array<SAvcReference, SAvcPictureParameters::kReferenceCount> references;
    // The frames that a decoder has when it comes to this picture, and how many it keeps.
    std::span<const SAvcHeldFrame> held;
    uint32_t mostHeldFrames = 0;

    uint32_t sliceRows = 0; // a power of two
    uint32_t dataSlot = 0;  // 0 to 8
    uint32_t vectorSlot = 0;
    // Where the codes of this frame or field begin in the macroblock data.
    uint32_t codeOffset = 0;
    // Where the motion vectors begin in the macroblock data: those of a frame or an upper field,
    // and those of a lower field.
    std::array<uint32_t, 2> vectorOffsets{};

    // The kernels' mode, 0 to 2, by the target usage; 0 under the caller's control.
    uint32_t kernelMode = 0;
    // Whether pictures are scaled for the hierarchical motion search, and for its coarser step.
    // That holds for the whole sequence: I pictures are scaled, too, but not searched.
    bool scalesForHme = false;
    bool scalesForSuperHme = false;
    // Where a B picture stands in its run of B frames: 1 for the first after a frame of another
    // type.
    uint32_t bPictureNumber = 0;

    // For rate control, and only set where one request both searches and packs.
    bool controlsRate = false;
    bool resetsRateControl = false;
    bool needsIntraPass = false;
    // The rate kernel's input: the image state of each of four passes, 128 bytes apart.
    std::span<const uint8_t> imageStates;
};

} // namespace Media
