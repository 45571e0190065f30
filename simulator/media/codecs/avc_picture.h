// What the engine was told of one H.264 picture, in a form that outlives the batch: later pictures
// may need its vectors, and then its slices are decoded once more.
#pragma once

#include <array>
#include <memory>

#include "simulator/media/codecs/avc_syntax.h"
#include "simulator/media/codecs/picture.h"

namespace sim {

struct SAvcCodedPicture;

// A frame to which slices refer, or to whose fields they do. Arrays of two are for its top and
// bottom field.
struct SAvcReference {
    // A number that the frame keeps from picture to picture. By it the engine finds out to which
    // frame the vectors refer that another picture has left.
    uint32_t identity = 0;
    uint32_t address = 0;
    std::array<bool, 2> isNamed{};
    std::array<int32_t, 2> orderCounts{};
    bool isLongTerm = false;
    // The pictures that have left the vectors which direct prediction reads; null where it reads
    // none.
    std::array<std::shared_ptr<const SAvcCodedPicture>, 2> vectors;
};

struct SAvcCodedSlice {
    struct SEntry {
        uint32_t reference; // the picture's place among the references
        bool isBottom;
    };

    // The slice's header, without the frame number, order count, modifications and markings.
    SAvcSliceHeader header;
    std::array<std::vector<SEntry>, 2> lists;
    std::vector<uint8_t> data; // the slice's macroblocks, without the bytes that hide start codes
    uint32_t firstBit = 0;
};

struct SAvcCodedPicture : SCodedPicture {
    SAvcSequence sequence;
    SAvcPictureSet set;
    bool isField = false;
    bool isBottom = false;
    std::array<int32_t, 2> orderCounts{};
    uint32_t address = 0;
    std::vector<SAvcReference> references;
    std::vector<SAvcCodedSlice> slices;
};

// Throws eu::CRefusal for commands that no driver may give.
std::shared_ptr<SAvcCodedPicture> ReadAvcPicture(
    const SVideoPicture& picture, const CLeftData& leftData);

// Notes that the picture leaves its vectors where the commands say, for as many macroblocks as it
// has.
void LeaveAvcVectors(const SVideoPicture& picture, std::shared_ptr<const SAvcCodedPicture> coded,
    CLeftData& leftData);

} // namespace sim
