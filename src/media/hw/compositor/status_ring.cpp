#include "media/hw/compositor/status_ring.h"

#include "platform/results.h"

namespace Media {

HRESULT CRenderStatusRing::Create(CMediaDevice& device) {
    COwnedSurface buffer;
    const HRESULT result = buffer.CreateBuffer(device, sizeof(SMemory));
    return result < 0 || ring_.Map(std::move(buffer)) ? result : E_FAIL;
}

HRESULT CRenderStatusRing::Write(MediaHwInterface& hw, uint32_t id) {
    SRenderStatus& entry = ring_.GetRecord() = {id, SRenderStatus::EState::Pending, ~id, {}};
    const uint32_t offset = ring_.GetOffset(&entry.completedId);
    CCommandBuffer commands = hw.GetOsInterface().GetCommandBuffer();
    hw.AddStateHeapHeader(commands);
    hw.AddPipeControl(
        commands, ring_.GetBuffer(), offset, V6HDL::EPostSync::None, EFlushMode::WriteCaches);
    hw.AddPipeControl(
        commands, ring_.GetBuffer(), offset, V6HDL::EPostSync::Data, EFlushMode::ReadCaches, id);
    const HRESULT result = commands.Submit();
    if (result >= 0)
        ring_.Commit();
    return result;
}

void CRenderStatusRing::Query(std::span<SRenderStatus> entries) {
    using enum SRenderStatus::EState;
    const uint32_t told = ring_.TellNewest(entries.size(), [&](uint32_t n, SRenderStatus& entry) {
        const uint32_t completedId = std::atomic_ref(entry.completedId).load();
        const bool isDone = completedId == entry.id;
        entries[n] = {entry.id, isDone ? Done : Pending, completedId, {}};
        return isDone;
    });
    for (SRenderStatus& entry : entries.subspan(told))
        entry.state = NotSubmitted;
}

} // namespace Media
