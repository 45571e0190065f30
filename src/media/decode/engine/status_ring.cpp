#include "media/decode/engine/status_ring.h"

#include <algorithm>

#include "platform/results.h"

namespace Media {

namespace {

constexpr uint32_t kStarted = 1;
constexpr uint32_t kFinished = 0xFF;
constexpr uint8_t kDecodeError = 2;

} // namespace

bool CStatusRing::Allocate(CMediaDevice& device) {
    COwnedSurface buffer;
    buffer.CreateCodecBuffer(device, sizeof(SMemory));
    return ring_.Map(std::move(buffer));
}

V6HDL::SAddress CStatusRing::AddressOf(CVideoCommands& commands, const uint32_t& word) const {
    return commands.Listed(ring_.GetBuffer(), ring_.GetOffset(&word));
}

void CStatusRing::WriteStart(CVideoCommands& commands) const {
    if (ring_)
        commands.WriteStore(AddressOf(commands, ring_.GetRecord().progress), kStarted);
}

void CStatusRing::WriteEnd(CVideoCommands& commands, const SDecodeStatus& status) const {
    if (!ring_)
        return;
    SRecord& record = ring_.GetRecord();
    record = {status, ring_.GetTag(), 0, 0};
    commands.WriteFlush();
    commands.WriteSaveRegister(V6HDL::kDecodeErrorRegister, AddressOf(commands, record.errors));
    commands.WriteStore(AddressOf(commands, record.progress), kFinished);
}

HRESULT CStatusRing::SubmitFence(CVideoCommands& commands, SBatchFlags flags) {
    if (!ring_)
        return S_OK;
    commands.WriteHeader(0, flags);
    commands.WriteStore(AddressOf(commands, ring_.GetMemory().reachedTag), ring_.GetTag());
    ring_.Commit();
    return commands.Submit();
}

void CStatusRing::Query(std::span<uint8_t> entries, bool isVorn6) {
    if (!ring_)
        return;
    constexpr size_t kEntryBytes = sizeof(SDecodeStatus);
    const uint32_t errorBits = isVorn6 ? 0x3F : 0xFFFF;
    const size_t count = entries.size() / kEntryBytes;
    for (size_t n = 0; n < count; ++n)
        entries[n * kEntryBytes + SDecodeStatus::kStatusByte] = 0;
    ring_.TellNewest(count, [&](uint32_t n, const SRecord& record) {
        if (!ring_.HasReached(record.tag))
            return false;
        uint8_t* entry = &entries[n * kEntryBytes];
        std::ranges::copy(record.status.bytes, entry);
        if (record.progress != kFinished || record.errors & errorBits)
            entry[SDecodeStatus::kStatusByte] = kDecodeError;
        return true;
    });
}

} // namespace Media
