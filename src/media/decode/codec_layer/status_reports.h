// The codec layer's reports on its last pictures, in memory that the GPU writes.
//
// A picture's batch marks its entry as begun and as finished; a small batch behind it moves a tag
// on. Unlike the engine decoders' ring, it knows nothing of the engine's error register.
#pragma once

#include "media/decode/picture.h"
#include "media/hw/common/progress_ring.h"
#include "media/hw/common/video_commands.h"

namespace Media {

enum class ECodecStatus : uint32_t { Decoded, InFlight, Incomplete, Unavailable };

struct SCodecReport {
    struct SPictureName {
        uint8_t unused[24];
        uint32_t index;
        EPictureStructure structure;
    };

    uint32_t statusId;
    uint32_t unused;
    SPictureName decoded;
    SPictureName deblocked;
    ECodecStatus status;
    uint32_t macroblockCount;
};
static_assert(sizeof(SCodecReport) == 80 && offsetof(SCodecReport, status) == 72);

// Until the memory is allocated, this object writes nothing and has nothing to tell.
class CCodecStatusReports {
public:
    static constexpr uint32_t kEntryCount = 512;

    bool Allocate(CMediaDevice& device);

    // StartStatus writes into the picture's batch before the picture's work, and EndStatus behind
    // it.
    void StartStatus(CVideoCommands& commands) const;
    void EndStatus(CVideoCommands& commands, const SCodecReport& report) const;
    // To be called once the picture's batch has been submitted.
    HRESULT SubmitStatusTag(CVideoCommands& commands, SBatchFlags flags);

    // Fills reports, the newest picture first, and answers how many. With none pending, the first
    // report says that nothing is available.
    uint32_t QueryStatus(std::span<SCodecReport> reports);

private:
    struct SEntry {
        SCodecReport report;
        uint32_t tag;
        uint32_t progress;
    };
    struct SMemory {
        uint32_t reachedTag;
        uint32_t unused;
        SEntry records[kEntryCount];
    };
    static_assert(sizeof(SMemory) == 45064);

    void WriteStore(CVideoCommands& commands, const uint32_t& word, uint32_t value) const;

    CProgressRing<SMemory> ring_;
};

} // namespace Media
