// What became of the last pictures, in memory that the GPU writes.
//
// The processor notes each picture in a record; its batch marks the record and saves the engine's
// error register there, and a small batch behind it moves a fence on.
#pragma once

#include <array>
#include <bit>

#include "media/hw/common/progress_ring.h"
#include "media/hw/common/video_commands.h"

namespace Media {

// The bytes of a DXVA_Status_VC1 or DXVA_Status_H264.
struct SDecodeStatus {
    static constexpr uint32_t kStatusByte = 8;

    SDecodeStatus() = default;
    template <class Status>
    SDecodeStatus(const Status& status) : bytes(std::bit_cast<decltype(bytes)>(status)) {}

    std::array<uint8_t, 12> bytes;
};

// Until the memory is allocated, the ring writes nothing and has nothing to tell.
class CStatusRing {
public:
    bool Allocate(CMediaDevice& device);

    // WriteStart writes into the picture's batch before the picture's work, and WriteEnd behind it.
    void WriteStart(CVideoCommands& commands) const;
    void WriteEnd(CVideoCommands& commands, const SDecodeStatus& status) const;
    // To be called once the picture's batch has been submitted, with the writer of the context that
    // finishes the picture.
    HRESULT SubmitFence(CVideoCommands& commands, SBatchFlags flags);

    // Fills entries of 12 bytes, the newest picture first.
    void Query(std::span<uint8_t> entries, bool isVorn6);

private:
    struct SRecord {
        SDecodeStatus status;
        uint32_t tag;
        uint32_t progress;
        uint32_t errors;
    };
    struct SMemory {
        uint32_t reachedTag;
        uint32_t unused;
        SRecord records[512];
    };
    static_assert(sizeof(SRecord) == 24 && sizeof(SMemory) == 12296);

    V6HDL::SAddress AddressOf(CVideoCommands& commands, const uint32_t& word) const;

    CProgressRing<SMemory> ring_;
};

} // namespace Media
