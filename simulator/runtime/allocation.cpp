#include "simulator/runtime/allocation.h"

#include <cstring>

namespace sim {

CAllocation::CAllocation(const SAllocationRecord& record, uint32_t address, void* systemMemory)
    : record_(record), address_(address), own_(NewPages(systemMemory ? 0 : record.size[2])),
      aperture_(NewPages(0)),
      bytes_(systemMemory ? static_cast<uint8_t*>(systemMemory) : own_.get(), record.size[2]) {}

CAllocation::Pages CAllocation::NewPages(size_t size) {
    if (!size)
        return nullptr;
    void* pages = operator new (RoundUp(size, kTileBytes), std::align_val_t{kTileBytes});
    std::memset(pages, 0, size);
    return Pages(static_cast<uint8_t*>(pages));
}

void* CAllocation::Lock(bool throughAperture) {
    ++locks_;
    throughAperture_ = throughAperture;
    if (!throughAperture || record_.Tiling() == ETiling::Linear)
        return bytes_.data();
    if (!aperture_) {
        aperture_ = NewPages(bytes_.size());
        ShowInAperture();
    }
    return aperture_.get();
}

bool CAllocation::Unlock() {
    if (!locks_)
        return false;
    if (--locks_ == 0) {
        TakeFromAperture();
        aperture_.reset();
    }
    return true;
}

void CAllocation::CopyAperture(bool intoAperture) {
    if (!aperture_)
        return;
    const ETiling tiling = record_.Tiling();
    const uint32_t pitch = record_.pitch[1];
    const uint32_t run = tiling == ETiling::X ? 512 : 16;
    const uint32_t rows = bytes_.size() / pitch / TileHeight(tiling) * TileHeight(tiling);
    for (uint32_t y = 0; y < rows; ++y) {
        for (uint32_t x = 0; x < pitch; x += run) {
            uint8_t* tiled = &bytes_[TiledOffset(tiling, pitch, x, y)];
            uint8_t* linear = aperture_.get() + size_t{y} * pitch + x;
            std::memcpy(intoAperture ? linear : tiled, intoAperture ? tiled : linear, run);
        }
    }
}

} // namespace sim
