// One request to encode, after it has been checked. The encoder fills in what the caller has bound;
// the codec adds what its parameters say.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/encode/interface_records.h"
#include "media/os/os_resource.h"

namespace Media {

enum class EPictureType : uint8_t { I = 1, P, B };
enum class EEncodeStructure : uint8_t { TopField = 1, BottomField, Frame };

struct SEncodeGeometry {
    uint32_t GetWidth() const { return 16 * widthInMbs; }
    uint32_t GetHeight() const { return 16 * heightInMbs; }

    bool operator==(const SEncodeGeometry&) const = default;

    // The size of the frame, as the sequence says.
    uint32_t rawWidth = 0;
    uint32_t rawHeight = 0;
    uint32_t widthInMbs = 0;
    uint32_t heightInMbs = 0;
};

// What the caller adds where it steers the search. Nobody has held `macroblockCount` and
// `inputOffset` against the picture or the buffers.
struct SCallerControl {
    MediaOsResource input;
    MediaOsResource output;
    uint32_t macroblockCount = 0;
    uint32_t inputOffset = 0;
    uint32_t statedDataSize = 0; // the stated size of the macroblock data
    uint32_t part = 0;           // how many parts have been searched since the last binding
    std::span<const uint8_t> tables;
};

// What the packer needs of the codec.
struct SPackingPlan {
    // The references by the engine's numbering.
    std::array<MediaOsSurface, 16> references;
    uint32_t vectorOffset = 0; // in the macroblock data
    bool deblocks = false;
    // Each extra pass repeats the picture, unless the engine finds that the pass before has been
    // good enough.
    uint32_t extraPasses = 0;
    // No less than the commands that the codec writes in one pass.
    uint32_t commandBytes = 0;
    uint32_t patchCount = 0;
    // Live with rate control, which learns from this buffer how each pass went.
    MediaOsResource rateStatistics;
    uint32_t passCountOffset = 0;
};

struct SEncodePicture {
    bool IsSearched() const { return function != EEncodeFunction::Pack; }
    bool IsPacked() const { return function != EEncodeFunction::Search; }
    bool IsField() const { return structure != EEncodeStructure::Frame; }
    bool IsBottomField() const { return structure == EEncodeStructure::BottomField; }
    // The rows of macroblocks: those of the field, where the picture is one.
    uint32_t GetRows() const { return IsField() ? (size.heightInMbs + 1) / 2 : size.heightInMbs; }
    uint32_t GetMacroblockCount() const { return size.widthInMbs * GetRows(); }

    // ---- From the encoder

    EEncodeFunction function = EEncodeFunction::Search;
    MediaOsSurface source; // always live
    MediaOsResource bitstream;
    // The caller's buffer, at least as large as the setup says. For SearchAndPack the codec chooses
    // one of the context's.
    MediaOsResource macroblockData;
    SCallerControl control;
    // The headers that the caller wants in front of the slices, with start codes.
    std::span<const uint8_t> packedHeaders;
    // The resource whose subresources are the reconstructed pictures, or null.
    HANDLE reconstructedPictures = nullptr;

    // ---- From the codec. The encoder then checks that the surfaces have room for the size.

    EPictureType type = EPictureType::I;
    EEncodeStructure structure = EEncodeStructure::Frame;
    SEncodeGeometry size;
    uint32_t feedbackNumber = 0;
    uint8_t reportedIndex = 0;
    MediaOsSurface reconstructed; // needed for packing
    bool isNewFrame = true;       // not a second field
    // Whether this is the encoder's first picture, or the first of another size.
    bool isFirst = false;
    // Whether the codec's kernels read what packing has made of earlier pictures, or write where
    // packing may still be reading.
    bool waitsForPacking = false;
    // Other pictures' sources that the kernels read: those of the picture's references, where the
    // caller has them searched.
    std::array<MediaOsResource, 16> searchedSources;
    SPackingPlan packing;
};

// Whether the surface is in NV12 and has room for frames of that size.
bool HoldsFrame(const MediaOsSurface& surface, const SEncodeGeometry& size);

} // namespace Media
