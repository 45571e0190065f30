#include "media/encode/kernels/untuned_tables.h"

namespace Media {

namespace {

constexpr SSearchTable MakeInterSearchTable() {
    SSearchTable table;
    table.fill({0x120FF10F, 0x1E22E20D, 0x20E2FF10, 0x2EDD06FC, 0x11D33FF1, 0xEB1FF33D, 0x4EF1F1F1,
        0xF1F21211, 0x0DFFFFE0, 0x11201F1F, 0x1105F1CF, 0, 0, 0, 0x00020002, 0x00020002, //
        0x2B1C0B03, 0x03020104, 0x04020200, 0x07070605,                                  //
        0x2B1C0B03, 0x03020104, 0x04020200, 0x07070605,                                  //
        0x2B1C0B03, 0x03020104, 0x04020200, 0x07070605,                                  //
        0x2B1C0B03, 0x03020104, 0x04020200, 0x07070605});
    return table;
}

} // namespace

const SSearchTable& GetInterSearchTable() {
    static constexpr SSearchTable kTable = MakeInterSearchTable();
    return kTable;
}

const std::array<uint32_t, 5>& GetModeCosts(EPictureType type) {
    static constexpr std::array<uint32_t, 5> kOfIAtQp0 = {0x1E03000A};
    static constexpr std::array<uint32_t, 5> kOfPAtQp26 = {
        0x5B493D29, 0x281C0D2B, 0x001A001E, 0x2B1D1A05, 0x39392F2D};
    return type == EPictureType::I ? kOfIAtQp0 : kOfPAtQp26;
}

} // namespace Media
