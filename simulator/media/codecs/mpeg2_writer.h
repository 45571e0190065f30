// Writes MPEG-2 video in 4:2:0, a macroblock at a time: ISO/IEC 13818-2, clause 6.2 and annex B.
// Coefficients always take the long way, as escapes.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "simulator/media/codecs/bit_stream.h"

namespace sim {

enum class EMpeg2Coding : uint32_t { Intra = 1, Predicted, Bidirectional };
enum class EMpeg2Structure : uint32_t { TopField = 1, BottomField, Frame };

// A picture's header. The elements have the names of the standard, in its order.
struct SMpeg2Picture {
    bool IsFrame() const { return structure == EMpeg2Structure::Frame; }

    EMpeg2Coding coding = EMpeg2Coding::Intra;
    std::array<uint32_t, 4> fCodes{15, 15, 15, 15}; // forward x and y, backward x and y
    uint32_t intraDcPrecision = 0;
    EMpeg2Structure structure = EMpeg2Structure::Frame;
    bool topFieldFirst = true;
    bool framePredFrameDct = false;
    bool concealmentMotionVectors = false;
    bool qScaleType = false;
    bool intraVlcFormat = false;
    bool alternateScan = false;
};

struct SMpeg2Vector {
    bool operator==(const SMpeg2Vector&) const = default;

    int32_t x = 0; // the horizontal part, in half samples
    // The vertical part, in half rows of the frame, or of the field that it leads into.
    int32_t y = 0;
};

struct SMpeg2Macroblock {
    // The codes of motion types, which are the same numbers in frames and in fields.
    static constexpr uint32_t kFieldMotion = 1;
    // One vector for the whole frame; in a field, one for each half.
    static constexpr uint32_t kWholeMotion = 2;
    static constexpr uint32_t kDualPrime = 3;

    struct SCoefficient {
        uint32_t place; // the coefficient's number in the order of the scan
        int32_t level;
    };

    bool isIntra = false;
    bool isForward = false;
    bool isBackward = false;
    uint32_t motionType = kWholeMotion;
    bool hasFieldTransform = false;
    // The new quantiser scale, if it changes with this macroblock.
    std::optional<uint32_t> quantiserScaleCode;
    // The first and the second vector, each forward and backward.
    SMpeg2Vector vectors[2][2];
    bool takesBottomField[2][2] = {};
    SMpeg2Vector dualPrimeDelta;
    // The coefficients of the blocks that are coded. The first one of an intra block is its mean.
    std::array<std::vector<SCoefficient>, 6> blocks;

    // Sets a block's coefficients from raster order.
    void SetCoefficients(uint32_t block, const std::array<int32_t, 64>& values);
};

// Writes a stream. `bits` is what it has so far. The writer knows from what the next vectors and
// means are predicted.
class CMpeg2Writer {
public:
    // The matrices for intra and other blocks, in raster order.
    using SMatrices = std::array<std::array<uint8_t, 64>, 2>;

    // Width and height count macroblocks.
    void WriteSequence(uint32_t width, uint32_t height, const SMatrices& matrices);
    void WritePicture(const SMpeg2Picture& picture);
    void BeginSlice(uint32_t row, uint32_t quantiserScaleCode);
    // Writes how far a macroblock is from the last one, or in a slice from the left edge.
    void WriteIncrement(uint32_t increment);
    // Writes a macroblock that lies `increment` behind the last one: those between are skipped.
    void WriteMacroblock(const SMpeg2Macroblock& macroblock, uint32_t increment);
    // Reads what WriteIncrement has written. Answers 0 for bits that are no increment.
    static uint32_t ReadIncrement(CBitReader& bits);

    CBitWriter bits;

private:
    void WriteType(const SMpeg2Macroblock& macroblock, bool hasPattern);
    void WriteVectors(const SMpeg2Macroblock& macroblock, uint32_t direction);
    void WriteVector(const SMpeg2Macroblock& macroblock, uint32_t which, uint32_t direction);
    void WriteComponent(int32_t difference, uint32_t fCode);
    void WriteBlock(const SMpeg2Macroblock& macroblock, uint32_t block);
    void ForgetVectors() { predictions_ = {}; }
    void ForgetMeans() { means_.fill(128 << picture_.intraDcPrecision); }

    SMpeg2Picture picture_;
    std::array<std::array<SMpeg2Vector, 2>, 2> predictions_{};
    std::array<int32_t, 3> means_{};
};

} // namespace sim
