#include "media/decode/jpeg/jpeg_tables.h"

#include <algorithm>

#include "media/hw/common/scan_tables.h"

namespace Media {

bool SJpegTables::LoadQuantTables(std::span<const SJpegQuantisationRecord> records) {
    for (const SJpegQuantisationRecord& record : records) {
        if (record.precision != 0 || record.id >= kQuantisationCount)
            return false;
        for (uint32_t k = 0; k < kZigZag8x8.size(); ++k)
            quantisation[record.id][kZigZag8x8[k]] = record.values[k];
    }
    return true;
}

bool SJpegTables::LoadHuffmanTables(std::span<const SJpegHuffmanRecord> records) {
    for (const SJpegHuffmanRecord& record : records) {
        if (record.tableClass > 1 || record.id >= kHuffmanCount)
            return false;
        const auto load = [&](auto& codes) {
            std::copy_n(
                record.countsByLength, codes.countsByLength.size(), codes.countsByLength.begin());
            std::copy_n(record.values, codes.values.size(), codes.values.begin());
        };
        if (record.tableClass == 0)
            load(dc[record.id]);
        else
            load(ac[record.id]);
    }
    return true;
}

} // namespace Media
