#include "media/decode/codec_layer/status_reports.h"

#include <atomic>

#include "platform/results.h"

namespace Media {

namespace {

constexpr uint32_t kStarted = 1;
constexpr uint32_t kFinished = 0xFF;

} // namespace

bool CCodecStatusReports::Allocate(CMediaDevice& device) {
    buffer_.CreateBuffer(device, sizeof(SMemory));
    lock_ = CResourceLock(buffer_, 0);
    if (lock_)
        memory_ = new (lock_.GetBytes().data()) SMemory{};
    return memory_;
}

void CCodecStatusReports::WriteStore(
    CVideoCommands& commands, const uint32_t& word, uint32_t value) const {
    const uint32_t offset = reinterpret_cast<const uint8_t*>(&word) - lock_.GetBytes().data();
    commands.WriteStore(commands.Listed(buffer_, offset), value);
}

void CCodecStatusReports::StartStatus(CVideoCommands& commands) const {
    if (memory_)
        WriteStore(commands, memory_->entries[writeIndex_].progress, kStarted);
}

void CCodecStatusReports::EndStatus(CVideoCommands& commands, const SCodecReport& report) {
    if (!memory_)
        return;
    SEntry& entry = memory_->entries[writeIndex_];
    entry = {report, tag_, 0};
    WriteStore(commands, entry.progress, kFinished);
}

HRESULT CCodecStatusReports::SubmitStatusTag(CVideoCommands& commands, SBatchFlags flags) {
    if (!memory_)
        return S_OK;
    writeIndex_ = (writeIndex_ + 1) % kEntryCount;
    commands.WriteHeader(0, flags);
    WriteStore(commands, memory_->completedTag, tag_++);
    return commands.Submit();
}

uint32_t CCodecStatusReports::QueryStatus(std::span<SCodecReport> reports) {
    using enum ECodecStatus;
    const uint32_t count =
        std::min<size_t>(reports.size(), (writeIndex_ - readIndex_) % kEntryCount);
    if (!count) {
        if (!reports.empty())
            reports[0].status = Unavailable;
        return 0;
    }
    const uint32_t completed =
        std::atomic_ref(memory_->completedTag).load(std::memory_order_acquire);
    for (uint32_t n = 0; n < count; ++n) {
        const SEntry& entry = memory_->entries[(writeIndex_ - n - 1) % kEntryCount];
        const uint32_t ahead = entry.tag - completed;
        const bool isOver = ahead == 0 || ahead > tag_ - completed;
        reports[n] = entry.report;
        reports[n].status = !isOver ? InFlight : entry.progress == kFinished ? Decoded : Incomplete;
        readIndex_ = (readIndex_ + isOver) % kEntryCount;
    }
    return count;
}

} // namespace Media
