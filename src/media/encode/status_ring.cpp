#include "media/encode/status_ring.h"

#include <algorithm>
#include <cstring>

#include "media/encode/encode_picture.h"
#include "media/os/decode_device.h"

namespace Media {

namespace {

constexpr uint32_t kRecordSize = sizeof(SEncodeStatusRecord);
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
    if (buffer_.CreateCodecBuffer(device, kFirstRecord + kRecordCount * kRecordSize) < 0)
        return E_OUTOFMEMORY;
    lock_ = CResourceLock(buffer_, 0);
    std::ranges::fill(lock_.GetBytes(), 0);
    return lock_ ? S_OK : E_OUTOFMEMORY;
}

uint8_t* CEncodeStatusRing::GetRecord(uint32_t index) const {
    return &lock_.GetBytes()[kFirstRecord + index % kRecordCount * kRecordSize];
}

void CEncodeStatusRing::Begin(const SEncodePicture& picture) {
    SEncodeStatusRecord record{};
    record.report.feedbackNumber = picture.feedbackNumber;
    record.report.picture = picture.reportedIndex;
    record.report.isField = picture.IsField();
    record.report.function = picture.IsPacked() ? EEncodeFunction::Pack : EEncodeFunction::Search;
    record.tag = tag_;
    std::memcpy(GetRecord(written_), &record, kRecordSize);
}

void CEncodeStatusRing::Commit() {
    ++tag_;
    written_ = (written_ + 1) % kRecordCount;
    // A caller that never asks loses the oldest, not all.
    if (written_ == read_)
        read_ = (read_ + 1) % kRecordCount;
}

void CEncodeStatusRing::Query(std::span<uint8_t> reports, SChecks checks) {
    const uint32_t waiting = (written_ - read_) % kRecordCount;
    const uint32_t reached = *reinterpret_cast<const volatile uint32_t*>(lock_.GetBytes().data());
    uint32_t finished = 0;
    for (uint32_t i = 0; i < reports.size() / kReportSize; ++i) {
        const std::span<uint8_t> place = reports.subspan(i * kReportSize);
        if (i >= waiting) {
            place[offsetof(SEncodeStatusReport, status)] = uint8_t(EEncodeStatus::NoEntry);
            continue;
        }
        SEncodeStatusRecord record;
        std::memcpy(&record, GetRecord(written_ - 1 - i), kRecordSize);
        const uint32_t distance = record.tag - reached;
        const bool isFinished = distance == 0 || distance > tag_ - reached;
        record.report.status = EEncodeStatus::Pending;
        WriteRecord(place, isFinished ? ReportFinished(record, checks) : record.report);
        finished += isFinished;
    }
    read_ = (read_ + finished) % kRecordCount;
}

} // namespace Media
