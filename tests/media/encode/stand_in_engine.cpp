#include "stand_in_engine.h"

#include <algorithm>
#include <bit>
#include <string>
#include <utility>

#include "simulator/gpu/bits.h"

using sim::Bit;
using sim::Bits;

CStandInEngine::SRows CStandInEngine::Pack(
    std::span<const sim::SVideoCommand> commands, SChoice choice) {
    choice_ = choice;
    pictures.emplace_back();
    for (const sim::SVideoCommand& command : commands) {
        std::string name(command.name);
        if (name == "AvcReferences" || name == "AvcWeights")
            name += char('0' + Bit(command[1], 0));
        state_[name] = command;
        if (name == "PipeMode") {
            pictures.back().clear();
            rows_.clear();
        } else if (name == "InsertBits") {
            Insert(command);
        } else if (name == "JumpToBatch" && std::exchange(awaitsMacroblocks_, false)) {
            if (Bits(state_.at("PipeMode")[1], 1, 0) == 0)
                PutMpeg2Group();
            else
                PutAvcSlice();
            EndUnit();
        }
    }
    return reconstructed_[GetBuffer(1, 1)] = rows_;
}

void CStandInEngine::Put(uint32_t value, uint32_t count) {
    while (count-- > 0)
        unit_.push_back(value >> count & 1);
}

void CStandInEngine::PutExpGolomb(uint32_t value) {
    Put(value + 1, 2 * std::bit_width(value + 1) - 1);
}

void CStandInEngine::Insert(const sim::SVideoCommand& command) {
    const uint32_t count = 32 * (command.words.size() - 3) + Bits(command[1], 13, 8);
    for (uint32_t i = 0; i < count; ++i)
        unit_.push_back(Bit(command[2 + i / 32], i % 32 ^ 7));
    isEscaped_ = Bit(command[1], 3);
    unescapedBytes_ = Bits(command[1], 7, 4);
    awaitsMacroblocks_ = Bit(command[1], 2) && !Bit(command[1], 1);
    if (!awaitsMacroblocks_)
        EndUnit();
}

void CStandInEngine::EndUnit() {
    Put(0, -unit_.size() % 8);
    uint32_t zeros = 0;
    for (size_t at = 0; at < unit_.size() / 8; ++at) {
        uint8_t byte = 0;
        for (size_t bit = 0; bit < 8; ++bit)
            byte = byte << 1 | unit_[8 * at + bit];
        if (isEscaped_ && at >= unescapedBytes_ && zeros >= 2 && byte <= 3) {
            pictures.back().push_back(3);
            zeros = 0;
        }
        pictures.back().push_back(byte);
        zeros = byte ? 0 : zeros + 1;
    }
    unit_.clear();
}

uint32_t CStandInEngine::GetBuffer(uint32_t narrowWord, uint32_t wideWord) const {
    const sim::SVideoCommand& buffers = state_.at("PipeBuffers");
    return sim::Above(buffers[buffers.words.size() == 58 ? wideWord : narrowWord], 6);
}

std::array<uint32_t, 2> CStandInEngine::HalvesOf(uint32_t row, bool isBottom) const {
    if (!Bit(state_.at("AvcPicture")[4], 0))
        return {2 * row, 2 * row + 1};
    return {4 * row + isBottom, 4 * row + 2 + isBottom};
}

// Without the arithmetic coder.
void CStandInEngine::PutAvcSlice() {
    constexpr uint32_t kIntraSlice = 2;
    constexpr uint32_t kRawMacroblock = 25;
    constexpr uint32_t kBottomField = 3;
    const sim::SVideoCommand& picture = state_.at("AvcPicture");
    const sim::SVideoCommand& slice = state_.at("AvcSlice");
    const uint32_t lessOne = picture.words.size() > 13;
    const uint32_t columns = Bits(picture[2], 7, 0) + lessOne;
    if (rows_.empty() && Bit(picture[4], 0))
        rows_ = reconstructed_[GetBuffer(1, 1)]; // the other field
    rows_.resize(2 * (Bits(picture[2], 23, 16) + lessOne));
    const uint32_t end = Bits(slice[5], 24, 16) * columns + Bits(slice[5], 8, 0);
    for (uint32_t at = Bits(slice[4], 31, 24) * columns + Bits(slice[4], 23, 16); at < end; ++at) {
        const uint32_t row = at / columns;
        std::array<int, 2> values;
        if (Bits(slice[1], 3, 0) != kIntraSlice) {
            values = PutAvcPrediction(row);
        } else {
            values.fill(choice_.brightness + row);
            PutExpGolomb(kRawMacroblock);
            Put(0, -unit_.size() % 8);
            for (uint32_t sample = 0; sample < 384; ++sample)
                Put(sample < 256 ? values[0] : 128, 8);
        }
        const auto halves = HalvesOf(row, Bits(picture[3], 9, 8) == kBottomField);
        for (uint32_t half = 0; half < 2; ++half)
            rows_.at(halves[half]) = values[half];
    }
    Put(1, 1);
}

std::array<int, 2> CStandInEngine::PutAvcPrediction(uint32_t row) {
    const sim::SVideoCommand& slice = state_.at("AvcSlice");
    const bool isB = Bits(slice[1], 3, 0) == 1;
    const bool uses[] = {choice_.references[0] >= 0, isB && choice_.references[1] >= 0};
    PutExpGolomb(0); // none is skipped
    PutExpGolomb(isB ? uses[0] + 2 * uses[1] : 0);
    std::array<int, 2> sum{};
    for (uint32_t list = 0; list < 2; ++list) {
        if (!uses[list])
            continue;
        const uint32_t count = Bits(slice[2], 21 + 8 * list, 16 + 8 * list);
        if (count == 2)
            Put(!choice_.references[list], 1);
        else if (count > 2)
            PutExpGolomb(choice_.references[list]);
        const std::array<int, 2> values = Predict(list, row);
        for (uint32_t half = 0; half < 2; ++half)
            sum[half] += values[half];
    }
    Put(0xF, 2 * (uses[0] + uses[1])); // no vectors
    PutExpGolomb(0);                   // no residual
    if (uses[0] && uses[1])
        return {(sum[0] + 1) / 2, (sum[1] + 1) / 2};
    return sum;
}

// Weights are only right for a prediction from one list.
std::array<int, 2> CStandInEngine::Predict(uint32_t list, uint32_t row) const {
    const uint32_t position = choice_.references[list];
    const char suffix = '0' + list;
    const uint32_t entry =
        state_.at(std::string("AvcReferences") + suffix)[2 + position / 4] >> 8 * (position % 4);
    const uint32_t store = Bits(entry, 4, 1);
    const SRows& reference = reconstructed_.at(GetBuffer(7 + store, 19 + 2 * store));
    const auto halves = HalvesOf(row, Bit(entry, 0));
    std::array<int, 2> values{reference.at(halves[0]), reference.at(halves[1])};
    const sim::SVideoCommand& slice = state_.at("AvcSlice");
    if (Bits(slice[3], 31, 30) != 1)
        return values;
    const uint32_t luma = state_.at(std::string("AvcWeights") + suffix)[2 + 3 * position];
    const int shift = Bits(slice[2], 2, 0);
    for (int& value : values) {
        value = std::clamp(
            ((value * int16_t(luma) + (1 << shift >> 1)) >> shift) + int16_t(luma >> 16), 0, 255);
    }
    return values;
}

// A slice begins with the group and with each row; at most five macroblocks into that.
void CStandInEngine::PutMpeg2Group() {
    constexpr std::pair<uint32_t, uint32_t> kIncrements[] = {
        {1, 1}, {3, 3}, {2, 3}, {3, 4}, {2, 4}};
    const sim::SVideoCommand& picture = state_.at("Mpeg2Picture");
    const sim::SVideoCommand& group = state_.at("Mpeg2SliceGroup");
    const uint32_t columns = Bits(picture[3], 15, 0) + 1;
    rows_.resize(2 * (Bits(picture[3], 31, 16) + 1));
    const uint32_t first = Bits(group[2], 15, 8) * columns + Bits(group[2], 7, 0);
    const uint32_t end = Bits(group[2], 31, 24) * columns + Bits(group[2], 23, 16);
    int predictor = 0;
    for (uint32_t at = first; at < end; ++at) {
        const uint32_t row = at / columns;
        const bool beginsSlice = at == first || at % columns == 0;
        if (beginsSlice) {
            Put(0, -unit_.size() % 8);
            Put(0x101 + row, 32);
            Put(Bits(group[3], 4, 0) << 1, 6);
            predictor = 128;
        }
        const auto [code, length] = kIncrements[beginsSlice ? at % columns : 0];
        Put(code, length);
        int value = choice_.brightness + row;
        if (Bits(picture[2], 10, 9) == 1)
            PutMpeg2Intra(value, predictor);
        else
            value = PutMpeg2Prediction(row);
        rows_.at(2 * row) = rows_.at(2 * row + 1) = value;
    }
}

// Six blocks that have only their mean; grey but for the luma.
void CStandInEngine::PutMpeg2Intra(int value, int& predictor) {
    constexpr uint32_t kShortSizeCodes[] = {4, 0, 1, 5, 6};
    const uint32_t flags = state_.at("Mpeg2Picture")[1];
    Put(1, 1);
    if (!Bit(flags, 10))
        Put(0, 1); // frame transform
    if (Bit(flags, 9))
        Put(7, 3); // no vector for concealment, and a marker
    for (uint32_t block = 0; block < 6; ++block) {
        const int difference =
            (value - std::exchange(predictor, value)) * (1 << Bits(flags, 15, 14));
        const uint32_t size = std::bit_width(uint32_t(std::abs(difference)));
        if (block >= 4)
            Put(0, 2);
        else if (size <= 4)
            Put(kShortSizeCodes[size], size == 1 || size == 2 ? 2 : 3);
        else
            Put(~1u, size - 1);
        Put(difference < 0 ? difference - 1 : difference, size);
        Bit(flags, 7) ? Put(6, 4) : Put(2, 2);
    }
}

int CStandInEngine::PutMpeg2Prediction(uint32_t row) {
    constexpr int kNonLinearScales[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 14, 16, 18, 20, 22, 24};
    const sim::SVideoCommand& picture = state_.at("Mpeg2Picture");
    const bool isB = Bits(picture[2], 10, 9) == 3;
    const bool uses[] = {choice_.references[0] >= 0, isB && choice_.references[1] >= 0};
    isB ? Put(2, uses[0] && uses[1] ? 2 : uses[1] ? 3 : 4) : Put(1, 1);
    if (!Bit(picture[1], 10))
        isB ? Put(2, 2) : Put(4, 3); // frame prediction, and frame transform
    int sum = 0;
    for (uint32_t direction = 0; direction < 2; ++direction) {
        if (uses[direction]) {
            Put(3, 2); // no vector
            sum += reconstructed_.at(GetBuffer(7 + direction, 19 + 2 * direction)).at(2 * row);
        }
    }
    if (isB)
        return uses[0] && uses[1] ? (sum + 1) / 2 : sum;

    // The four blocks of luma, each with a first coefficient of 1. The last matrix is theirs.
    Put(7, 3);
    Put(0xAAAA, 16);
    const uint32_t code = Bits(state_.at("Mpeg2SliceGroup")[3], 5, 0);
    const int scale = Bit(picture[1], 8) ? kNonLinearScales[code] : 2 * code;
    return sum + 3 * Bits(state_.at("QuantMatrix")[2], 7, 0) * scale / 32 / 8;
}
