#include "media/encode/kernels/untuned_tables.h"

#include <algorithm>

namespace Media {

SSearchTable MakeInterSearchTable(std::span<const uint32_t> path) {
    constexpr uint32_t kPathWords = 14;
    constexpr std::array<uint32_t, 4> kCosts = {0x2B1C0B03, 0x03020104, 0x04020200, 0x07070605};
    std::array<uint32_t, 32> record{};
    std::ranges::copy(path.first(std::min<size_t>(path.size(), kPathWords)), record.begin());
    record[14] = record[15] = 0x00020002;
    for (uint32_t set = 16; set < record.size(); set += kCosts.size())
        std::ranges::copy(kCosts, record.begin() + set);
    SSearchTable table;
    table.fill(record);
    return table;
}

const std::array<uint32_t, 5>& GetModeCosts(EPictureType type) {
    static constexpr std::array<uint32_t, 5> kOfIAtQp0 = {0x1E03000A};
    static constexpr std::array<uint32_t, 5> kOfPAtQp26 = {
        0x5B493D29, 0x281C0D2B, 0x001A001E, 0x2B1D1A05, 0x39392F2D};
    return type == EPictureType::I ? kOfIAtQp0 : kOfPAtQp26;
}

} // namespace Media
