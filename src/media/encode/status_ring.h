// The encoder's status buffer: a record for each request, which the GPU completes, and a word for
// each of the two engines that tells how far it has come. It stays mapped.
#pragma once

#include <cstdint>
#include <span>

#include "media/encode/interface_records.h"
#include "media/hw/common/progress_ring.h"

namespace Media {

struct SEncodePicture;

struct SEncodeStatusRecord {
    // What the two progress words hold when their engine has begun, and when it is done.
    static constexpr uint32_t kBegun = 1;
    static constexpr uint32_t kFinished = 255;

    SEncodeStatusReport report;
    uint32_t tag;
    uint32_t packingProgress;
    uint32_t kernelProgress;
    uint32_t bitstreamSize;
    uint32_t syntaxBitCount;
    uint32_t imageStatusMask;
    uint32_t imageStatus;
    uint32_t qpStatus;
    uint32_t unused[15];
    uint32_t passCount;
};
static_assert(sizeof(SEncodeStatusRecord) == 116);
static_assert(offsetof(SEncodeStatusRecord, kernelProgress) == 28);
static_assert(offsetof(SEncodeStatusRecord, qpStatus) == 48);

class CEncodeStatusRing {
public:
    // Which progress word must say kFinished for a picture not to have failed.
    struct SChecks {
        bool packing;
        bool kernels;
    };

    HRESULT Initialize(CMediaDevice& device);

    const MediaOsResource& GetBuffer() const { return ring_.GetBuffer(); }
    // The offset in the buffer of a member of the request's record: GetOffset(offsetof(...)).
    uint32_t GetOffset(uint32_t member) const {
        return ring_.GetOffset(&ring_.GetRecord()) + member;
    }
    uint32_t GetKernelProgressOffset() const {
        return GetOffset(offsetof(SEncodeStatusRecord, kernelProgress));
    }
    // The tag that the request's last batch writes, and where it writes it.
    uint32_t GetTag() const { return ring_.GetTag(); }
    uint32_t GetTagOffset(EEncodeFunction function) const {
        return ring_.GetOffset(&GetReachedTag(function));
    }

    // Begin is to be called before the request's first batch, and Commit after its last. A request
    // that fails leaves no record.
    void Begin(const SEncodePicture& picture);
    void Commit() { ring_.Commit(); }

    // Reports on the newest requests first. Those that are done are not told again.
    void Query(std::span<uint8_t> reports, SChecks checks);

private:
    // The render engine writes eight bytes for its tag, so an unused word follows.
    struct SMemory {
        uint32_t packedTag;
        uint32_t unused;
        SEncodeStatusRecord records[512];
        uint32_t searchedTag;
        uint32_t unusedToo;
    };
    static_assert(offsetof(SMemory, searchedTag) == 59400);

    // Neither engine waits for the other, so a later request may be done before an earlier one.
    uint32_t& GetReachedTag(EEncodeFunction function) const {
        SMemory& memory = ring_.GetMemory();
        return function == EEncodeFunction::Search ? memory.searchedTag : memory.packedTag;
    }

    CProgressRing<SMemory> ring_;
};

} // namespace Media
