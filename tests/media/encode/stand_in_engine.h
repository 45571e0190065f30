// Makes a stream of the commands that the video engine has run: the bits that they insert, and for
// each slice the simplest macroblocks. Sizes, positions, references and weights come from the
// commands alone, so a decoder only agrees with it where headers and commands agree.
//
// Each row of macroblocks is flat, or each of its fields is. In an intra picture it is the source's
// brightness plus the row's number; elsewhere it is predicted, without a vector, from the
// references that the test chooses. MPEG-2's P pictures add one step of the quantiser, which shows
// that and the matrix.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "simulator/media/video_reader.h"

class CStandInEngine {
public:
    // The luma of each row of macroblocks: of its even lines, then of the odd ones.
    using SRows = std::vector<int>;

    struct SChoice {
        int brightness = 0;
        // Positions in the slice's lists; -1 leaves a list of a B slice unused.
        int references[2] = {0, -1};
    };

    // Of one picture; its last pass counts. Answers what the engine has reconstructed.
    SRows Pack(std::span<const sim::SVideoCommand> commands, SChoice choice);

    // Escaped, with start codes; one for each picture.
    std::vector<std::vector<uint8_t>> pictures;

private:
    void Put(uint32_t value, uint32_t count);
    void PutExpGolomb(uint32_t value);
    void Insert(const sim::SVideoCommand& command);
    void EndUnit();

    // Where the two halves of a row of macroblocks stand, in a frame or in one of its fields.
    std::array<uint32_t, 2> HalvesOf(uint32_t row, bool isBottom) const;
    void PutAvcSlice();
    std::array<int, 2> PutAvcPrediction(uint32_t row);
    std::array<int, 2> Predict(uint32_t list, uint32_t row) const;
    void PutMpeg2Group();
    void PutMpeg2Intra(int value, int& predictor);
    int PutMpeg2Prediction(uint32_t row);
    uint32_t GetBuffer(uint32_t narrowWord, uint32_t wideWord) const;

    SChoice choice_;
    std::map<uint32_t, SRows> reconstructed_; // by address
    SRows rows_;
    // The latest of each name; those for list 1 under a name of their own.
    std::map<std::string, sim::SVideoCommand> state_;

    std::vector<bool> unit_;
    bool isEscaped_ = false;
    uint32_t unescapedBytes_ = 0;
    bool awaitsMacroblocks_ = false;
};
