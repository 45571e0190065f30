// The quantisation and Huffman tables that the application has sent. They hold until replaced.
#pragma once

#include "commands/video_jpeg.h"
#include "media/decode/jpeg/jpeg_records.h"

namespace Media {

struct SJpegTables {
    static constexpr uint32_t kQuantisationCount = 4;
    static constexpr uint32_t kHuffmanCount = 2;

    // LoadQuantTables and LoadHuffmanTables stop at a bad record and answer false. What the records
    // before it have loaded stays.
    bool LoadQuantTables(std::span<const SJpegQuantisationRecord> records);
    bool LoadHuffmanTables(std::span<const SJpegHuffmanRecord> records);

    std::array<std::array<uint8_t, 64>, kQuantisationCount> quantisation{}; // in raster order
    std::array<V6HDL::JpegDcCodes, kHuffmanCount> dc{};
    std::array<V6HDL::JpegAcCodes, kHuffmanCount> ac{};
};

} // namespace Media
