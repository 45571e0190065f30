/*
 * Owns the processors, streams and managers of one context and settles the order in which they are
 * made, replaced and released. CreateMembers stops at the first failure, and the destructor copes
 * with a context that is only partly made. Reset renews the transport, state processor and clear
 * processor while the rest live on. The reclaim functions gather what the state processor and the
 * two streams can give up.
 */
#include "dovr3d/runtime/context/context.h"

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/processors/clear/clear_processor.h"
#include "dovr3d/runtime/processors/compute_group_processor.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/processors/query/query_processor.h"
#include "dovr3d/runtime/resources/constant_buffer_stream.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/vertex_fetch_stream.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/metrics/instrumentation_hook.h"

namespace Dovr3D {

namespace {

// Makes the members in this order, until one fails.
template <class... Members>
uint32_t CreateMembers(CContext& context, Members*&... members) {
    // The fold runs from left to right and stops at the first failure, so `result` holds that
    // error and the later members are left untouched.
    uint32_t result = kSuccess;
    (Succeeded(result = Members::Create(context, members)) && ...);
    return result;
}

} // namespace

uint32_t CContext::Create(IHostDevice& owner, const SPlatformDescriptor& platform,
    const SContextOptions& options, CContext*& out) {
    DiscoverCollection();
    return CreateObject(out, owner, platform, options);
}

void CContext::SafeRelease(CContext*& context) {
    // The qualification is needed: inside the class the plain name finds this very function, which
    // would call itself.
    Dovr3D::SafeRelease(context);
}

// On failure the whole context is released and the caller's pointer cleared, so the caller must
// not go on using a copy of it.
uint32_t CContext::Reset(CContext*& context) {
    if (!context)
        return kOutOfMemory;
    Dovr3D::SafeRelease(context->clearProcessor_);
    context->constantBufferStream_->ReleaseSlots();
    // The state processor goes before the flush, which would otherwise tell it of a new batch. The
    // transport must still be there to drop the unfinished batch.
    context->ReleaseStateProcessor();
    (void)context->commandTransport_->Flush(FlushFlags::kDiscardBatch); // This submits nothing.
    Dovr3D::SafeRelease(context->commandTransport_);

    const uint32_t result = CreateMembers(
        *context, context->commandTransport_, context->stateProcessor_, context->clearProcessor_);
    if (!Succeeded(result))
        SafeRelease(context);
    return result;
}

CContext::CContext(
    IHostDevice& owner, const SPlatformDescriptor& platform, const SContextOptions& options)
    : owner_(owner), adapterFlags_(owner.GetAdapterFlags()), platform_(platform),
      options_(options) {}

CContext::~CContext() {
    Dovr3D::SafeRelease(computeGroupProcessor_);
    Dovr3D::SafeRelease(queryProcessor_);
    Dovr3D::SafeRelease(clearProcessor_);
    Dovr3D::SafeRelease(vertexFetchStream_);
    Dovr3D::SafeRelease(constantBufferStream_);
    ReleaseStateProcessor();
    Dovr3D::SafeRelease(primitiveProcessor_);
    Dovr3D::SafeRelease(resourceManager_);
    Dovr3D::SafeRelease(commandTransport_);
}

// The resource manager precedes the transport, which uses it without a null check; the query and
// state processors follow, and the transport does check for those.
uint32_t CContext::Initialize() {
    return CreateMembers(*this, primitiveProcessor_, resourceManager_, commandTransport_,
        queryProcessor_, stateProcessor_, vertexFetchStream_, clearProcessor_,
        constantBufferStream_, computeGroupProcessor_);
}

void CContext::ReleaseStateProcessor() {
    if (stateProcessor_)
        stateProcessor_->Uninitialize();
    Dovr3D::SafeRelease(stateProcessor_);
}

CCommandProcessor* CContext::GetCommandProcessor() const {
    return commandTransport_->GetCommandProcessor();
}

bool CContext::ReclaimTransientMemory() {
    const bool hasReleased = stateProcessor_->ReleaseUnusedMemory();
    // The streams are asked first in the expression. The other way round, a success of the state
    // processor would skip them.
    return ReclaimStreamChunks() || hasReleased;
}

bool CContext::ReclaimTransientSpace() {
    const bool hasReleased = stateProcessor_->ReleaseRetainedMemory();
    return ReclaimStreamChunks() || hasReleased;
}

bool CContext::ReclaimStreamChunks() {
    const bool hasRetired = vertexFetchStream_->RetireUnusedChunks();
    return constantBufferStream_->ReclaimUnboundChunks() || hasRetired;
}

} // namespace Dovr3D
