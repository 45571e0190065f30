#include "media/hw/compositor/status_ring.h"

#include <algorithm>
#include <atomic>
#include <cstddef>

#include "platform/results.h"

namespace Media {

HRESULT CRenderStatusRing::Create(CMediaDevice& device) {
    if (const HRESULT result = buffer_.CreateBuffer(device, kEntryCount * sizeof(SRenderStatus));
        result < 0)
        return result;
    lock_ = CResourceLock(buffer_, D3d::kLockDoNotWait);
    return lock_ ? S_OK : E_FAIL;
}

SRenderStatus& CRenderStatusRing::GetEntry(uint32_t number) const {
    return reinterpret_cast<SRenderStatus*>(lock_.GetBytes().data())[number % kEntryCount];
}

HRESULT CRenderStatusRing::Write(MediaHwInterface& hw, uint32_t id) {
    GetEntry(written_) = {id, SRenderStatus::EState::Pending, ~id, {}};
    const uint32_t offset =
        written_ % kEntryCount * sizeof(SRenderStatus) + offsetof(SRenderStatus, completedId);
    CCommandBuffer commands = hw.GetOsInterface().GetCommandBuffer();
    hw.AddStateHeapHeader(commands);
    hw.AddPipeControl(commands, buffer_, offset, V6HDL::EPostSync::None, EFlushMode::WriteCaches);
    hw.AddPipeControl(
        commands, buffer_, offset, V6HDL::EPostSync::Data, EFlushMode::ReadCaches, id);
    if (const HRESULT result = commands.Submit(); result < 0)
        return result;
    ++written_;
    pending_ = std::min(pending_ + 1, kEntryCount - 1);
    return S_OK;
}

void CRenderStatusRing::Query(std::span<SRenderStatus> entries) {
    using enum SRenderStatus::EState;
    uint32_t doneCount = 0;
    for (uint32_t age = 0; age < entries.size(); ++age) {
        if (age >= pending_) {
            entries[age].state = NotSubmitted;
            continue;
        }
        SRenderStatus& entry = GetEntry(written_ - 1 - age);
        const uint32_t completedId = std::atomic_ref(entry.completedId).load();
        entries[age] = {entry.id, completedId == entry.id ? Done : Pending, completedId, {}};
        doneCount += completedId == entry.id;
    }
    pending_ -= doneCount;
}

} // namespace Media
