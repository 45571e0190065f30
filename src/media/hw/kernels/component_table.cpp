#include "media/hw/kernels/component_table.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace Media {

bool CComponentTable::Load(CHeapBlock file) {
    file_ = std::move(file);
    uint32_t offsets[kKernelCount + 1];
    if (file_.size() < sizeof offsets)
        return false;
    std::memcpy(offsets, file_.data(), sizeof offsets);
    if (std::ranges::max(offsets) > file_.size() - sizeof offsets)
        return false;
    for (uint32_t number = 0; number < kKernelCount; ++number) {
        kernels_[number] = {.code = GetKernelOfFile({file_.data(), file_.size()}, kKernelCount,
                                number, kLinkTableKernel),
            .id = int32_t(number)};
    }
    return LoadLinks(GetCode(kLinkTableKernel));
}

bool CComponentTable::LoadLinks(std::span<const uint8_t> table) {
    SLinkTableHeader header;
    if (table.size() < sizeof header)
        return false;
    std::memcpy(&header, table.data(), sizeof header);
    const uint32_t count = (table.size() - sizeof header) / sizeof(MediaKernelLinkEntry);
    const auto read = [&](uint32_t index) {
        MediaKernelLinkEntry entry;
        std::memcpy(&entry, &table[sizeof header + index * sizeof entry], sizeof entry);
        return entry;
    };

    uint32_t exportCount = 0;
    for (uint32_t index = 0; index < count; ++index) {
        const MediaKernelLinkEntry entry = read(index);
        exportCount += entry.IsExport();
        if (entry.IsExport() && entry.symbol < kSymbolCount)
            exports_[entry.symbol] = entry;
        if (entry.kernel < kKernelCount)
            ++firstLink_[entry.kernel + 1];
    }
    if (header.version != header.kVersion || header.exportCount != exportCount ||
        header.importCount != count - exportCount || exportCount > kSymbolCount)
        return false;
    numbering_ = header.numbering;

    std::partial_sum(firstLink_.begin(), firstLink_.end(), firstLink_.begin());
    if (!links_.Allocate(firstLink_.back()))
        return false;
    auto next = firstLink_;
    for (uint32_t index = 0; index < count; ++index) {
        if (const MediaKernelLinkEntry entry = read(index); entry.kernel < kKernelCount)
            links_[next[entry.kernel]++] = entry;
    }
    return true;
}

SMediaKernel* CComponentTable::GetKernel(uint32_t number) {
    return GetCode(number).empty() ? nullptr : &kernels_[number];
}

std::span<const uint8_t> CComponentTable::GetCode(uint32_t number) const {
    return number < kKernelCount ? kernels_[number].code : std::span<const uint8_t>();
}

uint32_t CComponentTable::GetLargestSize() const {
    size_t largest = 0;
    for (const SMediaKernel& kernel : kernels_) {
        if (kernel.id != kLinkTableKernel)
            largest = std::max(largest, kernel.code.size());
    }
    return largest;
}

std::span<const MediaKernelLinkEntry> CComponentTable::GetLinks(uint32_t number) const {
    if (number >= kKernelCount)
        return {};
    return {links_.data() + firstLink_[number], links_.data() + firstLink_[number + 1]};
}

const MediaKernelLinkEntry* CComponentTable::FindExport(uint32_t symbol) const {
    return symbol < kSymbolCount && exports_[symbol].IsExport() ? &exports_[symbol] : nullptr;
}

} // namespace Media
