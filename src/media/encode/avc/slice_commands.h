// The video engine's commands for the slices of an AVC picture. Each slice has its references and
// weights, its state, the headers to insert, and a call of its macroblocks' records, which are
// commands themselves. This class owns the buffer of the vectors that direct prediction reads.
#pragma once

#include "commands/video_encode.h"
#include "media/encode/avc/encoded_picture.h"
#include "media/encode/bit_writer.h"
#include "media/encode/encode_codec.h"

namespace Media {

// Where the header writers have left a picture's headers. A header that the picture lacks has no
// bits.
struct SAvcHeaders {
    SBitRun delimiter;
    SBitRun sequence;
    SBitRun picture;
    SBitRun callers; // the caller's own headers, escaped already
    std::span<const SBitRun> slices;
    uint32_t size = 0; // of all, in bytes
};

class CAvcSliceCommands {
public:
    explicit CAvcSliceCommands(const CEncodeContext& context) : context_(context) {}

    HRESULT Initialize();

    // Adds the room that Write needs to the plan.
    static void Reserve(const SAvcHeaders& headers, SPackingPlan& plan);
    void Write(CPackingCommands& commands, const SAvcEncodedPicture& picture,
        const SAvcHeaders& headers, SPackingPass pass) const;

private:
    bool InsertsEndCodes(const SAvcPictureParameters& picture) const;
    V6HDL::WithAddresses<V6HDL::PackingDirectMode> MakeDirectMode(
        CPackingCommands& commands, const SAvcEncodedPicture& picture) const;
    V6HDL::PackingAvcSlice MakeSliceState(const SAvcEncodedPicture& picture,
        const SAvcSliceParameters& slice, SPackingPass pass) const;

    const CEncodeContext& context_;
    COwnedSurface directVectors_;
};

} // namespace Media
