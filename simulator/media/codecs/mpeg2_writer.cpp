#include "simulator/media/codecs/mpeg2_writer.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/start_codes.h"
#include "simulator/media/codecs/zigzag.h"

namespace sim {
namespace {

struct SCode {
    uint16_t bits;
    uint8_t length;
};

// The codes of table B.1, for increments from 1 on.
constexpr SCode kIncrements[33] = {{1, 1}, {3, 3}, {2, 3}, {3, 4}, {2, 4}, {3, 5}, {2, 5}, {7, 7},
    {6, 7}, {11, 8}, {10, 8}, {9, 8}, {8, 8}, {7, 8}, {6, 8}, {23, 10}, {22, 10}, {21, 10},
    {20, 10}, {19, 10}, {18, 10}, {35, 11}, {34, 11}, {33, 11}, {32, 11}, {31, 11}, {30, 11},
    {29, 11}, {28, 11}, {27, 11}, {26, 11}, {25, 11}, {24, 11}};
constexpr SCode kIncrementEscape = {8, 11};

// The codes of tables B.2 to B.4, by coded blocks, then by quantiser, then by prediction.
enum { kNone, kForward, kBackward, kBoth, kIntra };
constexpr SCode kTypes[3][2][2][5] = {
    {{{}, {{}, {}, {}, {}, {1, 1}}}, {{}, {{}, {}, {}, {}, {1, 2}}}},
    {{{{}, {1, 3}}, {{1, 2}, {1, 1}, {}, {}, {3, 5}}}, {{}, {{1, 5}, {2, 5}, {}, {}, {1, 6}}}},
    {{{{}, {2, 4}, {2, 3}, {2, 2}}, {{}, {3, 4}, {3, 3}, {3, 2}, {3, 5}}},
        {{}, {{}, {3, 6}, {2, 6}, {2, 5}, {1, 6}}}},
};

// The codes of table B.9, for patterns from 1 on.
constexpr SCode kPatterns[63] = {{11, 5}, {9, 5}, {13, 6}, {13, 4}, {23, 7}, {19, 7}, {31, 8},
    {12, 4}, {22, 7}, {18, 7}, {30, 8}, {19, 5}, {27, 8}, {23, 8}, {19, 8}, {11, 4}, {21, 7},
    {17, 7}, {29, 8}, {17, 5}, {25, 8}, {21, 8}, {17, 8}, {15, 6}, {15, 8}, {13, 8}, {3, 9},
    {15, 5}, {11, 8}, {7, 8}, {7, 9}, {10, 4}, {20, 7}, {16, 7}, {28, 8}, {14, 6}, {14, 8}, {12, 8},
    {2, 9}, {16, 5}, {24, 8}, {20, 8}, {16, 8}, {14, 5}, {10, 8}, {6, 8}, {6, 9}, {18, 5}, {26, 8},
    {22, 8}, {18, 8}, {13, 5}, {9, 8}, {5, 8}, {5, 9}, {12, 5}, {8, 8}, {4, 8}, {4, 9}, {7, 3},
    {10, 5}, {8, 5}, {12, 6}};

// The codes of table B.10, without the sign.
constexpr SCode kMotions[17] = {{1, 1}, {1, 2}, {1, 3}, {1, 4}, {3, 6}, {5, 7}, {4, 7}, {3, 7},
    {11, 9}, {10, 9}, {9, 9}, {17, 10}, {16, 10}, {15, 10}, {14, 10}, {13, 10}, {12, 10}};

// The codes of tables B.12 and B.13.
constexpr SCode kMeanSizes[2][12] = {{{4, 3}, {0, 2}, {1, 2}, {5, 3}, {6, 3}, {14, 4}, {30, 5},
                                         {62, 6}, {126, 7}, {254, 8}, {510, 9}, {511, 9}},
    {{0, 2}, {1, 2}, {2, 2}, {6, 3}, {14, 4}, {30, 5}, {62, 6}, {126, 7}, {254, 8}, {510, 9},
        {1022, 10}, {1023, 10}}};

void Put(CBitWriter& bits, SCode code) {
    bits.Put(code.bits, code.length);
}

} // namespace

void SMpeg2Macroblock::SetCoefficients(uint32_t block, const std::array<int32_t, 64>& values) {
    blocks[block].clear();
    for (uint32_t place = 0; place < values.size(); ++place) {
        if (values[kZigZag[place]])
            blocks[block].push_back({place, values[kZigZag[place]]});
    }
}

void CMpeg2Writer::WriteSequence(uint32_t width, uint32_t height, const SMatrices& matrices) {
    constexpr uint32_t kSquarePixels = 1, k25Frames = 3, kMostBitRate = 0x3FFFF;
    const uint32_t pixelWidth = 16 * width, pixelHeight = 16 * height;
    PutStartCode(bits, 0xB3);
    bits.Put(pixelWidth, 12);
    bits.Put(pixelHeight, 12);
    bits.Put(kSquarePixels << 4 | k25Frames, 8);
    bits.Put(kMostBitRate, 18);
    bits.Put(1, 1);
    bits.Put(0x3FF << 1, 11); // the buffer's size, and no constrained parameters
    for (const auto& matrix : matrices) {
        bits.Put(1, 1);
        for (const uint8_t position : kZigZag)
            bits.Put(matrix[position], 8);
    }
    PutStartCode(bits, 0xB5);
    bits.Put(1, 4);
    bits.Put(0x44, 8); // main profile, high level
    bits.Put(0, 1);    // fields may come
    bits.Put(1, 2);    // 4:2:0
    bits.Put(pixelWidth >> 12, 2);
    bits.Put(pixelHeight >> 12, 2);
    bits.Put(1, 13);
    bits.Put(0, 16);
}

void CMpeg2Writer::WritePicture(const SMpeg2Picture& picture) {
    picture_ = picture;
    PutStartCode(bits, 0);
    bits.Put(0, 10);
    bits.Put(uint32_t(picture.coding), 3);
    bits.Put(0xFFFF, 16);
    // Here MPEG-1 has its f_codes. A 7 says that those of MPEG-2 follow in the extension below.
    for (uint32_t direction = 1; direction < uint32_t(picture.coding); ++direction)
        bits.Put(7, 4);
    bits.Put(0, 1);
    PutStartCode(bits, 0xB5);
    bits.Put(8, 4);
    for (const uint32_t fCode : picture.fCodes)
        bits.Put(fCode, 4);
    bits.Put(picture.intraDcPrecision, 2);
    bits.Put(uint32_t(picture.structure), 2);
    for (const bool flag : {picture.topFieldFirst && picture.IsFrame(), picture.framePredFrameDct,
             picture.concealmentMotionVectors, picture.qScaleType, picture.intraVlcFormat,
             picture.alternateScan})
        bits.Put(flag, 1);
    bits.Put(0, 4);
}

void CMpeg2Writer::BeginSlice(uint32_t row, uint32_t quantiserScaleCode) {
    PutStartCode(bits, row + 1);
    bits.Put(quantiserScaleCode, 5);
    bits.Put(0, 1);
    ForgetVectors();
    ForgetMeans();
}

void CMpeg2Writer::WriteIncrement(uint32_t increment) {
    for (; increment > std::size(kIncrements); increment -= std::size(kIncrements))
        Put(bits, kIncrementEscape);
    Put(bits, kIncrements[increment - 1]);
}

uint32_t CMpeg2Writer::ReadIncrement(CBitReader& bits) {
    for (uint32_t before = 0;; before += std::size(kIncrements)) {
        const auto isNext = [&](SCode code) {
            CBitReader ahead = bits;
            if (bits.CountLeft() < code.length || ahead.Get(code.length) != code.bits)
                return false;
            bits = ahead;
            return true;
        };
        const SCode* code = std::ranges::find_if(kIncrements, isNext);
        if (code != std::end(kIncrements))
            return before + (code - kIncrements) + 1;
        if (!isNext(kIncrementEscape))
            return 0;
    }
}

void CMpeg2Writer::WriteMacroblock(const SMpeg2Macroblock& macroblock, uint32_t increment) {
    if (increment > 1) {
        ForgetMeans();
        if (picture_.coding == EMpeg2Coding::Predicted)
            ForgetVectors();
    }
    WriteIncrement(increment);
    uint32_t pattern = 0;
    for (const auto& block : macroblock.blocks)
        pattern = pattern << 1 | !block.empty();
    WriteType(macroblock, pattern);
    if (macroblock.quantiserScaleCode)
        bits.Put(*macroblock.quantiserScaleCode, 5);

    const bool hasConcealment = macroblock.isIntra && picture_.concealmentMotionVectors;
    if (macroblock.isForward || hasConcealment)
        WriteVectors(macroblock, 0);
    if (macroblock.isBackward)
        WriteVectors(macroblock, 1);
    if (hasConcealment)
        bits.Put(1, 1);
    if (macroblock.isIntra ? !hasConcealment : !macroblock.isForward && !macroblock.isBackward)
        ForgetVectors();

    if (!macroblock.isIntra) {
        ForgetMeans();
        if (pattern)
            Put(bits, kPatterns[pattern - 1]);
    }
    for (uint32_t block = 0; block < macroblock.blocks.size(); ++block) {
        if (macroblock.isIntra || !macroblock.blocks[block].empty())
            WriteBlock(macroblock, block);
    }
}

void CMpeg2Writer::WriteType(const SMpeg2Macroblock& macroblock, bool hasPattern) {
    const uint32_t prediction =
        macroblock.isIntra ? kIntra : macroblock.isForward | macroblock.isBackward << 1;
    const SCode code =
        kTypes[uint32_t(picture_.coding) - 1][macroblock.quantiserScaleCode.has_value()]
              [macroblock.isIntra || hasPattern][prediction];
    if (!code.length)
        Refuse("no macroblock of MPEG-2 is like that");
    Put(bits, code);
    if (picture_.framePredFrameDct && picture_.IsFrame())
        return;
    if (macroblock.isForward || macroblock.isBackward)
        bits.Put(macroblock.motionType, 2);
    if (picture_.IsFrame() && (macroblock.isIntra || hasPattern))
        bits.Put(macroblock.hasFieldTransform, 1);
}

void CMpeg2Writer::WriteVectors(const SMpeg2Macroblock& macroblock, uint32_t direction) {
    const bool isFrame = picture_.IsFrame();
    const uint32_t type = macroblock.isIntra
                              ? isFrame ? macroblock.kWholeMotion : macroblock.kFieldMotion
                              : macroblock.motionType;
    const bool hasTwo = isFrame ? type == macroblock.kFieldMotion : type == macroblock.kWholeMotion;
    const bool hasSelect = type != macroblock.kDualPrime && (hasTwo || !isFrame);
    for (uint32_t which = 0; which <= hasTwo; ++which) {
        if (hasSelect)
            bits.Put(macroblock.takesBottomField[which][direction], 1);
        WriteVector(macroblock, which, direction);
    }
    if (!hasTwo)
        predictions_[1][direction] = predictions_[0][direction];
}

void CMpeg2Writer::WriteVector(
    const SMpeg2Macroblock& macroblock, uint32_t which, uint32_t direction) {
    const SMpeg2Vector vector = macroblock.vectors[which][direction];
    SMpeg2Vector& prediction = predictions_[which][direction];
    const bool isDualPrime = !macroblock.isIntra && macroblock.motionType == macroblock.kDualPrime;
    // Predictions count rows of the frame, vectors into a field count its own.
    const bool isFieldInFrame = picture_.IsFrame() && !macroblock.isIntra &&
                                macroblock.motionType != macroblock.kWholeMotion;
    const auto putDelta = [&](int32_t delta) {
        if (isDualPrime)
            bits.Put(delta ? delta < 0 ? 3 : 2 : 0, delta ? 2 : 1);
    };
    WriteComponent(vector.x - prediction.x, picture_.fCodes[2 * direction]);
    putDelta(macroblock.dualPrimeDelta.x);
    WriteComponent(vector.y - (prediction.y >> isFieldInFrame), picture_.fCodes[2 * direction + 1]);
    putDelta(macroblock.dualPrimeDelta.y);
    prediction = {vector.x, vector.y * (1 << isFieldInFrame)};
}

void CMpeg2Writer::WriteComponent(int32_t difference, uint32_t fCode) {
    const uint32_t residualBits = fCode - 1;
    const int32_t limit = 16 << residualBits;
    // A vector is written as its difference from the one before. A difference beyond the limit goes
    // round to the other end.
    if (difference < -limit)
        difference += 2 * limit;
    else if (difference >= limit)
        difference -= 2 * limit;
    if (difference < -limit || difference >= limit)
        Refuse("a vector that its f_code can't tell");
    const uint32_t distance = std::abs(difference) + (1 << residualBits) - 1;
    Put(bits, kMotions[distance >> residualBits]);
    if (difference) {
        bits.Put(difference < 0, 1);
        bits.Put(distance, residualBits);
    }
}

void CMpeg2Writer::WriteBlock(const SMpeg2Macroblock& macroblock, uint32_t block) {
    constexpr uint32_t kEscape = 1, kEscapeBits = 6, kRunBits = 6, kLevelBits = 12;
    const uint32_t component = block < 4 ? 0 : block - 3;
    uint32_t next = 0;
    if (macroblock.isIntra) {
        const auto& coefficients = macroblock.blocks[block];
        const int32_t mean =
            coefficients.empty() || coefficients[0].place ? 0 : coefficients[0].level;
        // The greatest difference between the means of two blocks that can be written. Only in
        // damaged pictures do they lie further apart.
        constexpr int32_t kMostDifference = 2047;
        const int32_t difference = std::clamp(
            mean - std::exchange(means_[component], mean), -kMostDifference, kMostDifference);
        const uint32_t size = std::bit_width(uint32_t(std::abs(difference)));
        Put(bits, kMeanSizes[component > 0][size]);
        bits.Put(difference < 0 ? difference + (1 << size) - 1 : difference, size);
        next = 1;
    }
    for (const SMpeg2Macroblock::SCoefficient& coefficient : macroblock.blocks[block]) {
        if (coefficient.place < next)
            continue;
        bits.Put(kEscape, kEscapeBits);
        bits.Put(coefficient.place - next, kRunBits);
        bits.Put(coefficient.level, kLevelBits);
        next = coefficient.place + 1;
    }
    if (macroblock.isIntra && picture_.intraVlcFormat)
        bits.Put(6, 4);
    else
        bits.Put(2, 2);
}

} // namespace sim
