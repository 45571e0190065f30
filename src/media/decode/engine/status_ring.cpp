#include "media/decode/engine/status_ring.h"

#include <algorithm>
#include <atomic>

#include "platform/results.h"

namespace Media {

namespace {

constexpr uint32_t kStarted = 1;
constexpr uint32_t kFinished = 0xFF;
constexpr uint8_t kDecodeError = 2;

} // namespace

bool CStatusRing::Allocate(CMediaDevice& device) {
    buffer_.CreateCodecBuffer(device, sizeof(SMemory));
    lock_ = CResourceLock(buffer_, 0);
    if (lock_)
        memory_ = new (lock_.GetBytes().data()) SMemory{};
    return memory_;
}

V6HDL::SAddress CStatusRing::AddressOf(CVideoCommands& commands, const uint32_t& word) const {
    return commands.Listed(
        buffer_, reinterpret_cast<const uint8_t*>(&word) - lock_.GetBytes().data());
}

void CStatusRing::WriteStart(CVideoCommands& commands) const {
    if (memory_)
        commands.WriteStore(AddressOf(commands, memory_->records[next_].progress), kStarted);
}

void CStatusRing::WriteEnd(CVideoCommands& commands, const SDecodeStatus& status) {
    if (!memory_)
        return;
    SRecord& record = memory_->records[next_];
    record = {status, nextFence_, 0, 0};
    commands.WriteFlush();
    commands.WriteSaveRegister(V6HDL::kDecodeErrorRegister, AddressOf(commands, record.errors));
    commands.WriteStore(AddressOf(commands, record.progress), kFinished);
}

HRESULT CStatusRing::SubmitFence(CVideoCommands& commands, SBatchFlags flags) {
    if (!memory_)
        return S_OK;
    next_ = (next_ + 1) % kRecordCount;
    commands.WriteHeader(0, flags);
    commands.WriteStore(AddressOf(commands, memory_->completedFence), nextFence_++);
    return commands.Submit();
}

void CStatusRing::Query(std::span<uint8_t> entries, bool isVorn6) {
    if (!memory_)
        return;
    const uint32_t errorBits = isVorn6 ? 0x3F : 0xFFFF;
    const uint32_t pending = (next_ - firstUnreported_) % kRecordCount;
    const uint32_t completed =
        std::atomic_ref(memory_->completedFence).load(std::memory_order_acquire);
    for (uint32_t n = 0; n < entries.size() / sizeof(SDecodeStatus); ++n) {
        uint8_t* entry = &entries[n * sizeof(SDecodeStatus)];
        entry[SDecodeStatus::kStatusByte] = 0;
        if (n >= pending)
            continue;
        const SRecord& record = memory_->records[(next_ - n - 1) % kRecordCount];
        const uint32_t ahead = record.fence - completed;
        if (ahead != 0 && ahead <= nextFence_ - completed)
            continue;
        std::ranges::copy(record.status.bytes, entry);
        if (record.progress != kFinished || record.errors & errorBits)
            entry[SDecodeStatus::kStatusByte] = kDecodeError;
        firstUnreported_ = (firstUnreported_ + 1) % kRecordCount;
    }
}

} // namespace Media
