#include "media/encode/avc/kernels/cost_tables.h"

#include <span>

#include "media/encode/kernels/state_heaps.h"
#include "media/encode/kernels/untuned_tables.h"

namespace Media {

namespace {

constexpr uint32_t kSearchTableCount = 9;

constexpr SSearchTable MakeIntraSearchTable() {
    SSearchTable table{};
    for (auto& record : table)
        record[16] = record[20] = record[24] = record[28] = 0x0E010005;
    return table;
}

// clang-format off
// The costs for P and for B pictures, for each kind.
constexpr SSkipCosts kVorn6SkipCosts[][2] = {
    {{0, 1, 2, 3, 4, 5, 6, 7, 12, 13, 13, 14, 15, 15, 20, 21, 21, 23, 28, 28, 29, 30, 30, 31, 36, 36},
     {0, 1, 3, 5, 7, 12, 13, 14, 15, 20, 20, 21, 22, 23, 28, 28, 29, 29, 30, 30, 31, 31, 36, 36, 36, 37}},
    {{0, 2, 4, 6, 9, 11, 13, 15, 25, 26, 27, 29, 30, 31, 40, 42, 43, 46, 56, 57, 59, 60, 61, 62, 72, 72},
     {0, 3, 7, 10, 14, 25, 27, 29, 31, 40, 41, 42, 44, 46, 56, 57, 58, 59, 60, 61, 62, 63, 72, 73, 73, 74}},
    {{0, 7, 14, 27, 31, 41, 43, 45, 47, 56, 57, 58, 59, 60, 62, 73, 74, 76, 78, 88, 89, 90, 91, 92, 93, 94},
     {0, 10, 27, 40, 43, 46, 56, 58, 59, 60, 62, 63, 73, 74, 75, 77, 79, 89, 91, 92, 94, 95, 104, 105, 106, 107}},
};
constexpr SSkipCosts kVorn7SkipCosts[][2] = {
    {{0, 1, 2, 3, 4, 5, 6, 7, 9, 10, 11, 12, 13, 14, 24, 26, 27, 30, 40, 41, 43, 44, 45, 46, 56, 56},
     {0, 1, 3, 5, 7, 9, 10, 12, 14, 24, 25, 26, 28, 30, 40, 41, 42, 43, 44, 45, 46, 47, 56, 57, 57, 58}},
    {kVorn6SkipCosts[1][0], kVorn6SkipCosts[1][1]},
    {{0, 6, 12, 25, 30, 40, 42, 43, 46, 47, 56, 57, 58, 59, 60, 63, 72, 74, 76, 78, 88, 89, 90, 91, 92, 93},
     {0, 9, 27, 31, 43, 46, 56, 57, 59, 60, 62, 63, 73, 75, 76, 78, 79, 88, 89, 90, 91, 91, 92, 93, 94, 94}},
};
// clang-format on

} // namespace

// The fast mode shares the thorough mode's table, of which it takes four steps.
void LoadCostTables(const CHeapAccess& heap) {
    static constexpr SSearchTable kIntra = MakeIntraSearchTable();
    for (uint32_t table = 0; table < kSearchTableCount; ++table) {
        heap.Put(EncodeHeap::SearchTable(table),
            table % 3 == 0 ? kIntra : MakeInterSearchTable(GetSearchPath(table >= 3)));
    }
}

const SSkipCosts& GetSkipCosts(bool isVorn6, EPictureType type, ESkipCosts kind) {
    return (isVorn6 ? kVorn6SkipCosts : kVorn7SkipCosts)[uint32_t(kind)][type == EPictureType::B];
}

// The weights of the lowest QPs and of the highest are known exactly.
uint32_t GetLambda(EPictureType type, uint32_t qp) {
    constexpr uint16_t kOfP[] = {0, 6, 12, 18, 27, 33, 39, 45, 54};
    constexpr uint16_t kOfB[] = {0, 9, 21, 30, 42};
    const bool isB = type == EPictureType::B;
    const std::span<const uint16_t> lowest = isB ? std::span<const uint16_t>(kOfB) : kOfP;
    if (qp < lowest.size())
        return lowest[qp];

    const SSkipCosts& costs = GetSkipCosts(false, type, ESkipCosts::OfMacroblocks);
    // A cost is stored as four bits, and how far they are shifted.
    const auto expand = [&](uint32_t half) { return (costs[half] & 0xF) << (costs[half] >> 4); };
    const uint32_t highest = isB ? 936 : 840;
    return qp / 2 + 1 < costs.size() ? 3 * (expand(qp / 2) + expand((qp + 1) / 2)) : highest;
}

const std::array<uint32_t, 16>& GetSearchPath(bool isExhaustive) {
    static constexpr std::array<uint32_t, 16> kDiamond = {0x120FF10F, 0x1E22E20D, 0x20E2FF10,
        0x2EDD06FC, 0x11D33FF1, 0xEB1FF33D, 0x4EF1F1F1, 0xF1F21211, 0x0DFFFFE0, 0x11201F1F,
        0x1105F1CF};
    static constexpr std::array<uint32_t, 16> kSpiral = {0x0101F00F, 0x0F0F1010, 0xF0F0F00F,
        0x01010101, 0x10101010, 0x0F0F0F0F, 0xF0F0F00F, 0x0101F0F0, 0x01010101, 0x10101010,
        0x0F0F1010, 0x0F0F0F0F, 0xF0F0F00F, 0xF0F0F0F0};
    return isExhaustive ? kSpiral : kDiamond;
}

} // namespace Media
