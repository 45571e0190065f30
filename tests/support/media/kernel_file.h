// Kernel files for the hardware context and the composing renderers. Each kernel is its own number,
// again and again, in 16 bits.
#pragma once

#include <cstring>
#include <vector>

#include "media/hw/kernels/kernel_library.h"
#include "media/hw/kernels/rule_tables.h"
#include "support/media/media_test.h"

// Room for a kernel's 16-bit number sixteen times. The link table has its own size.
inline constexpr uint32_t kComponentBytes = 32;

inline std::vector<uint8_t> MakeKernelFile(
    std::span<const Media::MediaKernelLinkEntry> links = {}) {
    using Media::CComponentTable;
    // One word more than there are kernels. Word 0 stays zero, and word n + 1 gets the end of
    // kernel n, counted from the end of these words. Two ordinary kernels at the front give 0, 32,
    // 64.
    std::vector<uint8_t> file((CComponentTable::kKernelCount + 1) * sizeof(uint32_t));
    const size_t start = file.size();
    const auto append = [&](const auto& value) {
        file.resize(file.size() + sizeof value);
        std::memcpy(&file[file.size() - sizeof value], &value, sizeof value);
    };
    for (uint16_t number = 0; number < CComponentTable::kKernelCount; ++number) {
        if (number == CComponentTable::kLinkTableKernel) {
            Media::SLinkTableHeader header{.numbering = Media::Component::kNumbering};
            // The header precedes the entries, so they are counted before anything is appended.
            for (const auto& link : links)
                ++(link.IsExport() ? header.exportCount : header.importCount);
            append(header);
            for (const auto& link : links)
                append(link);
        } else {
            for (uint32_t count = 0; count < kComponentBytes / sizeof number; ++count)
                append(number);
        }
        const uint32_t end = file.size() - start;
        std::memcpy(&file[(number + 1) * sizeof end], &end, sizeof end);
    }
    return file;
}

// For every generation, signed where it must be.
inline void PutKernelFiles() {
    // Opens the fixture's protected static helpers to this free function; no object is made.
    struct CDisk : MediaTest {
        using MediaTest::PutSystemFile;
        using MediaTest::Sign;
    };
    const std::vector<uint8_t> plain = MakeKernelFile();
    // Static, so signing happens once per process.
    static const std::vector<uint8_t> kSigned = CDisk::Sign(plain);
    // Generations 7 and 8 get the plain file, 9 and 10 the signed one.
    for (uint32_t generation = 7; generation <= 10; ++generation)
        CDisk::PutSystemFile(
            Media::GetKernelFileName(generation), generation >= 9 ? kSigned : plain);
}
