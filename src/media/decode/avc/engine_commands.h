// Tells the video engine of one AVC picture and its slices, a command at a time. In which order
// the commands come is the decoder's business: the engine decoder and the codec layer differ there.
#pragma once

#include "commands/video_avc.h"
#include "media/decode/avc/avc_slices.h"
#include "media/decode/avc/multiview.h"
#include "media/hw/common/video_commands.h"

namespace Media {

inline constexpr uint32_t kAvcSlotCount = kAvcVectorSlotCount + 1;

// A slice with its place among the others.
struct SAvcEngineSlice : SAvcSlice {
    // For a long slice, its first macroblock and that of the next slice, which is 0 behind the last
    // slice. In a picture with macroblock pairs both numbers count pairs.
    uint32_t firstMacroblock = 0;
    uint32_t nextMacroblock = 0;
    const SAvcSlice* next = nullptr;
};

// Visits the good slices. Where the adapter needs a slice for the macroblocks before the first one,
// a slice without bytes comes first.
template <class Visit>
void ForEachEngineSlice(
    const SDecoderSetup& setup, const SAvcPicture& picture, const CAvcSlices& slices, Visit visit) {
    const std::span<const SAvcSlice> good = slices.GetGoodSlices();
    for (const SAvcSlice& slice : good) {
        const uint32_t first = slice.record ? slice.record->first_mb_in_slice : 0;
        if (&slice == &good.front() && first && NeedsLeadingAvcSlice(setup, picture))
            visit(SAvcEngineSlice{{slice.record, slice.location, 0, 0}, 0, first, &slice});
        visit(SAvcEngineSlice{slice, first, slice.record ? slice.record->NumMbsForSlice : 0u,
            &slice == &good.back() ? nullptr : &slice + 1});
    }
}

struct SAvcConventions {
    // Whether the frame store of a reference is its position in the picture's list.
    bool remapsPictureIds = false;
    // Whether the mode is a public one. Its slices name a reference by the position in the
    // picture's list and not by the picture's index. Their bit offsets leave emulation prevention
    // bytes out, so the engine skips the slice's header by itself.
    bool isPublicMode = false;
    // Whether an entry of a slice's list that has no picture says so.
    bool marksMissingReferences = true;
    const SAvcMultiview* views = nullptr;
};

class CAvcCommands {
public:
    using SDirectMode = V6HDL::WithAddresses<V6HDL::AvcDirectMode>;
    // Where the vectors of each slot lie.
    using SSlotAddresses = std::array<V6HDL::SAddress, kAvcSlotCount>;

    // All that is passed must outlive the object. `parser` is null for a picture that stands by
    // itself.
    CAvcCommands(CVideoCommands& commands, const SDecoderSetup& setup, const SAvcPicture& picture,
        const CAvcParser* parser = nullptr, SAvcConventions conventions = {});

    const SAvcPicture& GetPicture() const { return picture_; }

    // ---- For the picture

    // Frame stores without a picture get the reference of the lowest frame store that has one, or
    // the target.
    void SetReferences(V6HDL::WithAddresses<V6HDL::PipeBuffers>& buffers) const;
    V6HDL::Vorn6AvcPicture DescribeVorn6Picture() const;
    void WritePictureIds() const;
    void WritePicture() const;
    void WriteMatrices(const SAvcScalingLists& scalingLists) const;

    // The direct mode with the picture's own slot, and the scratch slot for every reference.
    SDirectMode DescribeDirectMode(const SSlotAddresses& slots) const;
    // Adds all the references of the picture.
    void AddReferences(SDirectMode& direct, const SSlotAddresses& slots) const;

    // ---- For a slice in the long format

    // Writes the lists that the slice's type has.
    void WriteReferenceLists(const DXVA_Slice_H264_Long& slice) const;
    void WriteWeights(const DXVA_Slice_H264_Long& slice) const;
    V6HDL::AvcSlice DescribeSlice(const SAvcEngineSlice& slice, bool isLast) const;
    // Generation 6 ends a picture with a slice that begins behind the picture.
    V6HDL::AvcSlice MoveBehindPicture(V6HDL::AvcSlice slice) const;

    // ---- For a slice in the short format

    // `sameInstant` has a bit for each position whose picture is of the current one's time.
    void WriteFrameStores(uint32_t sameInstant) const;
    void WriteNextSlice(const SAvcSlice& next) const;

    // ---- For both formats

    void WriteSliceData(const SAvcSlice& slice, bool isLast) const;

private:
    // An entry of the picture's list of reference frames.
    struct SEntry {
        uint32_t position;
        uint32_t index;
        uint32_t frameStore;
    };

    std::span<const SEntry> GetList() const { return {list_.data(), listSize_}; }
    void AddRepeatedEntries();
    const SEntry* Resolve(DXVA_PicEntry_H264 entry) const;
    // Two entries with one surface stand for two frames, each with a mark and a time of its own.
    bool IsLongTerm(const SEntry& entry) const {
        return picture_.parameters.RefFrameList[entry.position].GetFlag();
    }
    bool TellsViews() const { return conventions_.views && setup_.caps.IsVorn7_5(); }
    void AddViews(V6HDL::AvcFrameStores& stores, uint32_t sameInstant) const;

    CVideoCommands& commands_;
    const SDecoderSetup& setup_;
    const SAvcPicture& picture_;
    const CAvcParser* const parser_;
    const SAvcConventions conventions_;
    std::array<SEntry, kAvcFrameStoreCount> list_;
    uint32_t listSize_ = 0;
};

} // namespace Media
