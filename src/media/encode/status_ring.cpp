#include "media/encode/status_ring.h"

#include "media/encode/encode_picture.h"
#include "media/os/decode_device.h"

namespace Media {

namespace {

constexpr uint32_t kReportSize = sizeof(SEncodeStatusReport);

SEncodeStatusReport ReportFinished(
    const SEncodeStatusRecord& record, CEncodeStatusRing::SChecks checks) {
    SEncodeStatusReport report = record.report;
    const bool hasFailed = report.function == EEncodeFunction::Search
                               ? checks.kernels && record.kernelProgress != record.kFinished
                               : checks.packing && record.packingProgress != record.kFinished;
    if (hasFailed) {
        report.status = EEncodeStatus::Failed;
        return report;
    }
    report.status = EEncodeStatus::Done;
    report.bitstreamSize = record.bitstreamSize;
    report.qp = record.qpStatus;
    report.suggestedQpChange = record.imageStatusMask >> 16;
    report.passCount = record.passCount;
    return report;
}

} // namespace

HRESULT CEncodeStatusRing::Initialize(CMediaDevice& device) {
    COwnedSurface buffer;
    buffer.CreateCodecBuffer(device, sizeof(SMemory));
    return ring_.Map(std::move(buffer)) ? S_OK : E_OUTOFMEMORY;
}

void CEncodeStatusRing::Begin(const SEncodePicture& picture) {
    SEncodeStatusRecord& record = ring_.GetRecord() = {};
    record.report.feedbackNumber = picture.feedbackNumber;
    record.report.picture = picture.reportedIndex;
    record.report.isField = picture.IsField();
    record.report.function = picture.IsPacked() ? EEncodeFunction::Pack : EEncodeFunction::Search;
    record.tag = ring_.GetTag();
}

void CEncodeStatusRing::Query(std::span<uint8_t> reports, SChecks checks) {
    const uint32_t count = reports.size() / kReportSize;
    const uint32_t told = ring_.TellNewest(count, [&](uint32_t n, const auto& record) {
        const bool isFinished = ring_.IsReached(GetReachedTag(record.report.function), record.tag);
        SEncodeStatusReport report = record.report;
        report.status = EEncodeStatus::Pending;
        WriteRecord(
            reports.subspan(n * kReportSize), isFinished ? ReportFinished(record, checks) : report);
        return isFinished;
    });
    for (uint32_t n = told; n < count; ++n) {
        reports[n * kReportSize + offsetof(SEncodeStatusReport, status)] =
            uint8_t(EEncodeStatus::NoEntry);
    }
}

} // namespace Media
