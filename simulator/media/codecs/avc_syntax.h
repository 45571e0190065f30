// Reads and writes the headers of H.264: parameter sets and slice headers.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "simulator/media/codecs/start_codes.h"

namespace sim {

enum class EAvcUnit : uint8_t { Slice = 1, IdrSlice = 5, SequenceSet = 7, PictureSet = 8 };

// Appends a unit to the stream, escaped, behind a start code of four bytes.
void AppendAvcUnit(std::vector<uint8_t>& stream, std::span<const uint8_t> unit);
// Answers a unit's first byte, which says what the unit is and whether others refer to it.
constexpr uint8_t AvcUnitByte(EAvcUnit unit, bool isReference) {
    return uint8_t(isReference << 5 | uint8_t(unit));
}

// Quantisation matrices in the order of the scan: six for 4 x 4 blocks, of which sixteen values
// count, and two for 8 x 8.
struct SAvcMatrices {
    std::array<std::array<uint8_t, 64>, 8> lists;
    std::array<bool, 8> isPresent{};
    std::array<bool, 8> isDefault{}; // whether the standard's list counts, and not that in `lists`
};

struct SAvcSequence {
    uint32_t profile = 100;
    uint32_t constraints = 0;
    uint32_t level = 51;
    uint32_t id = 0;
    uint32_t chromaFormat = 1;
    bool hasMatrices = false;
    SAvcMatrices matrices;
    uint32_t log2MaxFrameNum = 16;
    uint32_t orderCountType = 0;
    uint32_t log2MaxOrderCount = 16;
    bool isDeltaOrderAlwaysZero = false;
    int32_t offsetForDisposable = 0;
    int32_t offsetToBottom = 0;
    std::vector<int32_t> offsetsForReferences;
    uint32_t referenceCount = 16;
    bool allowsGaps = false;
    uint32_t widthInMbs = 0;
    uint32_t heightInMbs = 0; // of frames, not of fields
    bool hasFramesOnly = true;
    bool isMbaff = false;
    bool infersDirect8x8 = true;
};

struct SAvcPictureSet {
    uint32_t id = 0;
    uint32_t sequence = 0;
    bool isCabac = false;
    bool hasBottomOrder = true;
    // How many groups the slices form; of more than 1, the rest of the header is not read.
    uint32_t sliceGroups = 1;
    std::array<uint32_t, 2> defaultCounts{1, 1};
    bool isWeighted = false;
    // How B slices weigh references: 1 for explicit weights, 2 for implicit ones.
    uint32_t bipredictiveWeights = 0;
    int32_t initialQp = 26;
    int32_t initialQs = 26;
    std::array<int32_t, 2> chromaQpOffsets{};
    bool hasDeblockingControl = true;
    bool constrainsIntra = false;
    bool hasRedundantCount = false;
    bool hasTransform8x8 = false;
    bool hasMatrices = false;
    SAvcMatrices matrices;
};

enum class EAvcSlice : uint8_t { P, B, I, SwitchingP, SwitchingI };

struct SAvcSliceHeader {
    // A step in ordering a list or in marking references. In a list, kinds 0 and 1 go back and
    // forth by a number of pictures, and 2 names a long-term one. For markings, the kinds are the
    // standard's operations 1 to 6.
    struct SStep {
        uint32_t kind;
        uint32_t value = 0;
        uint32_t second = 0;
    };
    struct SWeight {
        bool operator==(const SWeight&) const = default;

        int32_t weight = 1;
        int32_t offset = 0;
    };
    using SWeights = std::array<std::array<SWeight, 3>, 32>; // by entry and component

    bool IsIdr() const { return unit == EAvcUnit::IdrSlice; }
    uint32_t ListCount() const {
        return type == EAvcSlice::B ? 2 : type == EAvcSlice::P || type == EAvcSlice::SwitchingP;
    }
    bool HasWeights(const SAvcPictureSet& set) const {
        return type == EAvcSlice::B ? set.bipredictiveWeights == 1 : ListCount() && set.isWeighted;
    }

    EAvcUnit unit = EAvcUnit::Slice;
    bool isReference = true;
    // The number of the slice's first macroblock, or of its first pair of them.
    uint32_t firstMacroblock = 0;
    EAvcSlice type = EAvcSlice::I;
    uint32_t pictureSet = 0;
    uint32_t frameNum = 0;
    bool isField = false;
    bool isBottom = false;
    uint32_t idrId = 0;
    uint32_t orderCount = 0; // the lower bits of the picture's order count
    int32_t bottomOrderDelta = 0;
    std::array<int32_t, 2> orderDeltas{};
    uint32_t redundantCount = 0;
    bool isSpatialDirect = false;
    std::array<uint32_t, 2> counts{};
    std::array<std::vector<SStep>, 2> modifications;
    std::array<uint32_t, 2> weightDenominators{}; // of luma and chroma, as powers of two
    std::array<SWeights, 2> weights;
    // Whether the picture becomes a long-term reference; only for IDR pictures.
    bool isLongTerm = false;
    std::vector<SStep> markings;
    uint32_t cabacInit = 0;
    int32_t qp = 26;
    int32_t qs = 26;
    bool isForSwitching = false;
    uint32_t deblockingMode = 0; // 1: no deblocking; 2: none across slices
    int32_t alphaOffset = 0;     // for deblocking, in units of 2
    int32_t betaOffset = 0;
};

SAvcSequence ReadAvcSequence(std::span<const uint8_t> unit);
SAvcPictureSet ReadAvcPictureSet(std::span<const uint8_t> unit);
// Answers the number of the set with which a slice must be read.
uint32_t ReadAvcPictureSetId(std::span<const uint8_t> unit);
// Reads a slice's header. `end` gets the place of the first bit behind it, counted from the unit's
// second byte.
SAvcSliceHeader ReadAvcSliceHeader(std::span<const uint8_t> unit, const SAvcSequence& sequence,
    const SAvcPictureSet& set, uint32_t& end);

// These functions write a whole unit of the stream each. Only a slice's macroblocks are left to the
// caller.
CBitWriter WriteAvcSequence(SAvcSequence sequence);
CBitWriter WriteAvcPictureSet(SAvcPictureSet set);
CBitWriter WriteAvcSliceHeader(
    SAvcSliceHeader header, const SAvcSequence& sequence, const SAvcPictureSet& set);

} // namespace sim
