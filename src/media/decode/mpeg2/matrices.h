// The quantiser matrices of an MPEG-2 stream, in raster order. Each holds until another is sent.
#pragma once

#include <algorithm>

#include "media/hw/common/scan_tables.h"
#include "platform/dxva_decode.h"

namespace Media {

struct SMpeg2Matrices {
    static constexpr uint32_t kCount = 2; // intra and non-intra; chroma has the luma's

    SMpeg2Matrices() {
        std::ranges::copy(kMpeg2DefaultIntraMatrix, values[0].begin());
        values[1].fill(kMpeg2DefaultNonIntraValue);
    }

    // Loads the matrices that the application has sent. False when it has sent none.
    bool Load(const DXVA_QmatrixData* data) {
        for (uint32_t kind = 0; data && kind < kCount; ++kind) {
            for (uint32_t i = 0; data->bNewQmatrix[kind] && i < kZigZag8x8.size(); ++i)
                values[kind][kZigZag8x8[i]] = data->Qmatrix[kind][i];
        }
        return data;
    }

    std::array<uint16_t, 64> values[kCount];
};

} // namespace Media
