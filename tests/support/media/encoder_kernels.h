// A kernel table with the encoders' binaries: each has a count, the offsets of its kernels, and
// kernels that begin with the binary's number and their own. It isn't signed.
#pragma once

#include <cstring>
#include <vector>

#include "media/os/kernel_table.h"

inline constexpr uint32_t kEncoderKernelDistance = 256;

inline std::vector<uint8_t> MakeEncoderKernelTable() {
    constexpr uint32_t kDistanceInWords = kEncoderKernelDistance / 4;
    std::vector<uint32_t> words(Media::CKernelTable::kPlainKernelCount + 1);
    const size_t headerWords = words.size();
    for (uint32_t binary = 0; binary + 1 < headerWords; ++binary) {
        const uint32_t count = binary <= 6 ? 34 : binary >= 26 && binary <= 29 ? 17 : 0;
        const size_t start = words.size();
        words.resize(start + (count + 1) * kDistanceInWords);
        words[start] = count;
        for (uint32_t number = 0; number < count; ++number) {
            words[start + 1 + number] = (number + 1) * kEncoderKernelDistance;
            words[start + (number + 1) * kDistanceInWords] = binary;
            words[start + (number + 1) * kDistanceInWords + 1] = number;
        }
        words[binary + 1] = 4 * (words.size() - headerWords);
    }
    std::vector<uint8_t> table(4 * words.size());
    std::memcpy(table.data(), words.data(), table.size());
    return table;
}
