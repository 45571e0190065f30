// The state records, and what is asked of the next emission.
#include "dovr3d/runtime/state/processor/public_state_processor.h"

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/resources/surface_views.h"
#include "dovr3d/runtime/state/processor/generation_limits.h"
#include "dovr3d/runtime/state/processor/state_record.h"

namespace Dovr3D {
namespace {

// Visits every place in which the record holds a reference; places may be empty.
template <typename Visitor>
void ForEachReference(SStateRecord& record, Visitor visit) {
    for (SStageState& stage : record.stages)
        for (CSamplerState*& sampler : stage.samplers)
            visit(sampler);
    for (SVertexBufferBinding& buffer : record.vertexBuffers)
        visit(buffer.resource);
    visit(record.indexBuffer.resource);
    for (CSurfaceState*& target : record.renderTargets)
        visit(target);
}

} // namespace

CPublicStateProcessor::CPublicStateProcessor(CContext& context, const SGenerationLimits& limits)
    : context_(context), limits_(limits) {}

uint32_t CPublicStateProcessor::InitializeRecords() {
    record_ = ownRecord_ = CreateRecord();
    return ownRecord_ ? kSuccess : kOutOfMemory;
}

void CPublicStateProcessor::DestroyRecords() {
    for (SStateRecord* record : records_)
        ReleaseBindings(*record);
    for (SStateRecord* record : records_)
        delete record;
    records_.Clear();
    record_ = ownRecord_ = nullptr;
}

void CPublicStateProcessor::ReleaseBindings(SStateRecord& record) {
    ForEachReference(record, [this]<typename Object>(Object*& object) {
        if constexpr (std::is_same_v<Object, CSurfaceState>)
            ReleaseView(std::exchange(object, nullptr));
        else
            SafeRelease(object);
    });
}

SStateRecord* CPublicStateProcessor::CreateRecord() {
    auto* record = new SStateRecord;
    if (!record)
        return nullptr;
    InitializeRecord(*record);
    if (!records_.AddTail(record))
        Ktl::SafeDelete(record);
    return record;
}

bool CPublicStateProcessor::SetCurrentRecord(SStateRecord* record) {
    if (record && record != record_) {
        record_ = record;
        ResumeRecord();
    }
    return record;
}

bool CPublicStateProcessor::CopyRecordToCurrent(SStateRecord* record) {
    if (!record || record == record_)
        return false;
    ForEachReference(*record, [](auto* object) {
        if (object)
            object->IncRefCount();
    });
    ReleaseBindings(*record_);
    *record_ = *record;
    InvalidateAllState();
    return true;
}

void CPublicStateProcessor::DestroyRecord(SStateRecord* record) {
    if (!record || record == ownRecord_)
        return;
    if (record == record_)
        SetCurrentRecord(ownRecord_);
    ReleaseBindings(*record);
    records_.Remove(record);
    delete record;
}

void CPublicStateProcessor::RequestFlush(uint32_t flushBits) {
    record_->Edit(EBlock::Flush, record_->flush).flags |= flushBits;
}

void CPublicStateProcessor::RequestStall() {
    RequestFlush(FlushFlags::kStall);
    record_->flush.storesSequence = true;
}

void CPublicStateProcessor::RequestCacheFlushes() {
    RequestFlush(FlushFlags::kWriteCaches | FlushFlags::kTextureCache | FlushFlags::kConstantCache);
    InvalidateVertexBuffers();
    record_->flush.isComplete = true;
}

void CPublicStateProcessor::InvalidateVertexBuffers() {
    RequestFlush(FlushFlags::kVertexCache);
    record_->changedVertexBuffers |= usedVertexBuffers_;
    record_->changes.Add(EChange::VertexBuffers);
}

void CPublicStateProcessor::SetStatisticsEnable(bool on) {
    record_->isCounting = on;
    SetStatisticsMask(record_->statisticsMask);
}

void CPublicStateProcessor::SetStatisticsMask(uint32_t mask) {
    record_->statisticsMask = mask;
    ApplyStatistics(record_->isCounting ? mask : 0);
}

void CPublicStateProcessor::ApplyStatistics(uint32_t mask) {
    SStateRecord& record = *record_;
    SHardwareStateImage& image = record.image;
    record.Update(EBlock::VertexFetchStatistics, image.vertexFetchStatistics,
        V6HDL::CountVertexFetch::kStatistics, (mask & kCountVertexFetch) != 0);
    record.Update(EBlock::VertexStage, image.vertexStage, V6HDL::ConfigureVertexStage::kStatistics,
        (mask & kCountVertexStage) != 0);
    // The clipper's statistics follow the rasterizer's.
    if (record.Update(EBlock::Rasterizer, image.rasterizer, V6HDL::ConfigureRasterizer::kStatistics,
            (mask & kCountClipper) != 0))
        record.derive.Add(EDerive::Clipper);
    const bool countsPixels = mask & (kCountPixelStage | kCountDepthPasses);
    if (record.pixelStage.countsPixels != countsPixels)
        record.EditPixelStage().countsPixels = countsPixels;
}

// A target of two samples draws each twice. While samples are counted, the two copies are masked.
void CPublicStateProcessor::BeginOcclusionQuery() {
    ++activeOcclusionQueries_;
    if (record_->multisample.sampleCount == 2)
        record_->changes.Add(EChange::Multisample);
}

void CPublicStateProcessor::EndOcclusionQuery() {
    if (activeOcclusionQueries_)
        --activeOcclusionQueries_;
    if (record_->multisample.sampleCount == 2)
        record_->changes.Add(EChange::Multisample);
}

uint32_t CPublicStateProcessor::CopyBufferValue(CResource&, uint32_t, CSurfaceState&, uint8_t*&) {
    return kSuccess;
}

uint32_t CPublicStateProcessor::WriteBufferCounterValue(CSurfaceState&, uint32_t, uint8_t*&) {
    return kSuccess;
}

} // namespace Dovr3D
