#include "media/decode/codec_layer/status_reports.h"

#include "platform/results.h"

namespace Media {

namespace {

constexpr uint32_t kStarted = 1;
constexpr uint32_t kFinished = 0xFF;

} // namespace

bool CCodecStatusReports::Allocate(CMediaDevice& device) {
    COwnedSurface buffer;
    buffer.CreateBuffer(device, sizeof(SMemory));
    return ring_.Map(std::move(buffer));
}

void CCodecStatusReports::WriteStore(
    CVideoCommands& commands, const uint32_t& word, uint32_t value) const {
    commands.WriteStore(commands.Listed(ring_.GetBuffer(), ring_.GetOffset(&word)), value);
}

void CCodecStatusReports::StartStatus(CVideoCommands& commands) const {
    if (ring_)
        WriteStore(commands, ring_.GetRecord().progress, kStarted);
}

void CCodecStatusReports::EndStatus(CVideoCommands& commands, const SCodecReport& report) const {
    if (!ring_)
        return;
    SEntry& entry = ring_.GetRecord();
    entry = {report, ring_.GetTag(), 0};
    WriteStore(commands, entry.progress, kFinished);
}

HRESULT CCodecStatusReports::SubmitStatusTag(CVideoCommands& commands, SBatchFlags flags) {
    if (!ring_)
        return S_OK;
    commands.WriteHeader(0, flags);
    WriteStore(commands, ring_.GetMemory().reachedTag, ring_.GetTag());
    ring_.Commit();
    return commands.Submit();
}

uint32_t CCodecStatusReports::QueryStatus(std::span<SCodecReport> reports) {
    using enum ECodecStatus;
    if (!reports.empty())
        reports[0].status = Unavailable;
    if (!ring_)
        return 0;
    return ring_.TellNewest(reports.size(), [&](uint32_t n, const SEntry& entry) {
        const bool isOver = ring_.HasReached(entry.tag);
        reports[n] = entry.report;
        reports[n].status = !isOver ? InFlight : entry.progress == kFinished ? Decoded : Incomplete;
        return isOver;
    });
}

} // namespace Media
