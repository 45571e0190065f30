// Makes the pixels of one H.264 picture: writes a small stream for a decoder that has seen nothing
// yet. It begins with a frame for each reference, whose pixels are then taken from the memory. A
// frame whose vectors are needed is decoded anew, with all that this takes in turn; the others are
// grey, as cheap as can be.
#pragma once

#include <deque>
#include <map>
#include <optional>

#include "simulator/media/codecs/avc_picture.h"

namespace sim {

class CAvcReplay {
public:
    explicit CAvcReplay(const SVideoPicture& picture);

    // Answers no planes when the slices are too damaged to make a picture. Planes stay valid until
    // the thread's next replay.
    SPicturePlanes Decode(const SAvcCodedPicture& coded);

private:
    struct SFrame {
        SAvcReference reference;
        bool isShown = false;  // whether the picture that is being decoded refers to the frame
        uint32_t useCount = 0; // how many pictures that are still to be written refer to the frame
        // How many of those pictures know the frame as a short-term reference. Direct prediction
        // depends on whether it is one.
        uint32_t shortTermUseCount = 0;
        bool isLongTerm = false; // whether the frame is a long-term reference by now
        bool isWritten = false;
        uint32_t number = 0;
        uint32_t longTermIndex = 0;
    };
    struct SShape {
        bool isField = false;
        bool isBottom = false;
    };

    void Collect(const SAvcCodedPicture& coded, bool isShown);
    SFrame& FindFrame(const SAvcReference& reference);
    bool CanReplay(const SAvcCodedPicture& coded);

    // Writes all references but the frame `itself`.
    void WriteReferences(const SAvcCodedPicture& coded, const SFrame& itself);
    void KeepForLongTerm(const SAvcCodedPicture& coded, const SFrame& itself);
    // Writes a frame. `lacksBottom` tells whether the bottom or the top field is still to come, if
    // one is.
    void WriteFrame(SFrame& frame, std::optional<bool> lacksBottom = {});
    void WriteCoded(const SAvcCodedPicture& coded, const SFrame& frame);
    void WriteGrey(const SFrame& frame, SShape shape);
    void SendUnit();

    void Describe(SAvcSliceHeader& header, const SFrame& frame, SShape shape) const;
    std::vector<SAvcSliceHeader::SStep> MarkReferences(const SFrame& frame, SShape shape) const;
    std::vector<SAvcSliceHeader::SStep> OrderList(const SAvcCodedPicture& coded,
        std::span<const SAvcCodedSlice::SEntry> list, uint32_t number) const;
    uint32_t OrderCountOf(int32_t count) const;

    const SVideoPicture& picture_;
    CSoftwareDecoder& decoder_;
    SPicturePlanes newest_;
    std::vector<uint8_t> stream_; // the stream for the decoder, up to the next picture
    SAvcSequence sequence_;
    SAvcPictureSet greySet_;
    bool knowsMbaff_ = false;
    int32_t baseCount_ = 0;
    std::deque<SFrame> frames_;
    std::map<const SAvcReference*, SFrame*> frameOf_;
    // The frames that no picture needs any more, and those that have become long-term references,
    // since the last picture was written.
    std::vector<const SFrame*> unneeded_;
    std::vector<const SFrame*> becomeLongTerm_;
    uint32_t nextNumber_ = 0;
    uint32_t longTermCount_ = 0;
};

} // namespace sim
