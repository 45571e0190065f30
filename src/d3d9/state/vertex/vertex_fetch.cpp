/*
 * Passes buffer bindings to the state processor and issues the packet that draws from them. A draw
 * first drops leftovers with KeepOnly, then binds its streams and indices, and then calls
 * IssueBatch. boundStreams_ and indexBuffer_ record what is bound, and MarkBuffersRead and
 * UnbindResource work from that record. The buffers are held as plain pointers, so a resource must
 * be unbound before it goes.
 */
#include "d3d9/state/vertex/vertex_fetch.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/draw/draw_emission.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/resources/resource.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/each_bit.h"

namespace D3d {

CVertexFetch::CVertexFetch(LH_D3DCONTEXT& context)
    : context_(context), processor_(context.GetStateProcessor()) {}

void CVertexFetch::BindVertexStream(
    uint32_t stream, D3DRESOURCE& buffer, uint32_t offset, uint32_t stride, uint32_t stepRate) {
    const D3DSUBRESOURCE& bytes = buffer.GetFirstSubresource();
    buffers_[stream] = &buffer;
    boundStreams_ |= 1u << stream;
    processor_.SetVertexBufferResource(stream, bytes.GetDovr3DResource());
    processor_.SetVertexBufferStride(stream, stride);
    // The ring offset is read at the time of the call, so a binding doesn't follow the buffer if
    // that offset changes later; the stream must then be bound again.
    processor_.SetVertexBufferOffset(stream, bytes.GetRingOffset() + offset);
    processor_.SetVertexBufferInstanceData(stream, stepRate != kPerVertex);
    // 0 is a real step rate, which is why kPerVertex is ~0 and not 0.
    if (stepRate != kPerVertex)
        processor_.SetVertexBufferStepRate(stream, stepRate);
}

void CVertexFetch::BindIndexStream(D3DRESOURCE& buffer, uint32_t offset, uint32_t indexSize) {
    const D3DSUBRESOURCE& bytes = buffer.GetFirstSubresource();
    indexBuffer_ = &buffer;
    processor_.SetIndexBuffer(bytes.GetDovr3DResource());
    processor_.SetIndexFormat(indexSize == 2 ? ESurfaceFormat::R16Uint : ESurfaceFormat::R32Uint);
    processor_.SetIndexBufferOffset(bytes.GetRingOffset() + offset);
}

// With streams 0, 1 and 3 bound and a mask of 0b0011, stream 3 is unbound. Its entry in buffers_
// stays behind, so an entry counts only while its bit in boundStreams_ is set.
void CVertexFetch::KeepOnly(uint32_t streams, bool keepsIndices) {
    for (const uint32_t stream : CEachBit(boundStreams_ & ~streams))
        processor_.SetVertexBufferResource(stream, nullptr);
    boundStreams_ &= streams;
    if (!keepsIndices && std::exchange(indexBuffer_, nullptr))
        processor_.SetIndexBuffer(nullptr);
}

bool CVertexFetch::IssueBatch(const SBatch& batch) {
    Dovr3D::CPublicPrimitiveProcessor& packet =
        *context_.GetHardwareContext().GetPrimitiveProcessor();
    processor_.SetPrimitiveTopology(batch.topology);
    packet.SetVertexAccessType(
        batch.isIndexed ? Dovr3D::EVertexAccess::Indexed : Dovr3D::EVertexAccess::Sequential);
    packet.SetVertexCountPerInstance(batch.elementCount);
    // The base goes into one of two fields: a sequential draw starts at it, while an indexed draw
    // adds it to each index. A sequential draw therefore needs a base that is not negative, which
    // the caller must ensure.
    packet.SetStartVertexLocation(batch.isIndexed ? 0 : batch.baseVertex);
    packet.SetBaseVertexLocation(batch.isIndexed ? batch.baseVertex : 0);
    packet.SetInstanceCount(batch.instanceCount);
    packet.SetStartInstanceLocation(0);

    context_.SetPipelineOwner(&context_);
    // A draw that was not emitted must leave no trace, so the notes about the draw and its GPU
    // work come after this check.
    if (!EmitDraw(context_))
        return false;
    context_.NoteDraw();
    if (processor_.HasReadTargets()) [[unlikely]]
        processor_.SetHasReadTargets(context_.GetTargets().NoteDrawn());
    context_.GetGpuUsage().RecordGpuWork(GpuWork::kReadsTextures | GpuWork::kWritesTargets |
                                         GpuWork::kWritesDepth | GpuWork::kReadsBuffers);
    return true;
}

void CVertexFetch::MarkBuffersRead() const {
    for (const uint32_t stream : CEachBit(boundStreams_))
        buffers_[stream]->GetFirstSubresource().MarkUsed(EGpuUse::Read);
    if (indexBuffer_)
        indexBuffer_->GetFirstSubresource().MarkUsed(EGpuUse::Read);
}

// One resource may feed several streams and the indices too, so a mask of all streams with other
// buffers is built first and KeepOnly drops the rest at once.
void CVertexFetch::UnbindResource(const D3DRESOURCE& resource) {
    uint32_t others = 0;
    for (const uint32_t stream : CEachBit(boundStreams_))
        others |= uint32_t{buffers_[stream] != &resource} << stream;
    KeepOnly(others, indexBuffer_ != &resource);
}

} // namespace D3d
