/*
 * Writes a batch straight into the free space of a GPU context that several clients share. Nothing
 * written counts until Keep or Submit reserves it; until then DropUnkept can take it back. Any
 * failure marks the writer as no longer fitting, so later steps do nothing and the caller may
 * check once at the end. Each Keep, Submit or Discard opens the buffer again for the next
 * commands.
 */
#include "media/os/command_buffer.h"

#include <algorithm>
#include <bit>

#include "platform/results.h"

namespace Media {

namespace {

using V6HDL::MediaCommandBufferHeader;

constexpr uint32_t kMediaListLimit = 64;
constexpr uint32_t kProductWithRepeatedTail = 13;
// From generation 7.5 on a batch's size is a multiple of this, in bytes.
constexpr uint32_t kBatchAlignment = 16;

} // namespace

CCommandBuffer::CCommandBuffer(
    CMediaDevice& device, uint32_t slot, D3d::ECommandBufferClient client)
    : device_(device), slot_(slot), client_(client), context_(device.GetGpuContext(slot)) {
    Open();
}

CCommandBuffer::~CCommandBuffer() {
    DropUnkept();
}

void CCommandBuffer::Open() {
    if (!context_)
        return;
    D3d::LH_D3DDEVICE& device = device_.GetDevice();
    device.SetCommandBufferClient(device.GetGpuContextIndex(slot_), client_);
    // Commands already kept refer to allocations by index, so the list may start over only when
    // the context is empty.
    if (context_->GetUsedSize() == 0)
        device_.GetAllocationList(slot_).Clear();
    // DropUnkept returns to this count, which removes the patches of commands that were not kept.
    keptPatches_ = context_->patchLocationsUsed;
    TakeFreeSpace(context_->GetUsedSize());
}

void CCommandBuffer::TakeFreeSpace(uint32_t offset) {
    // The free space can be negative, and the writer must then get no room at all.
    const uint32_t end = context_->GetUsedSize() + std::max(context_->GetFreeSpace(), 0);
    static_cast<CCommandWriter&>(*this) = CCommandWriter({context_->GetBase(), end}, offset);
    if (context_->client != client_)
        Fail();
}

void CCommandBuffer::DropUnkept() {
    // Once another client has the context, its patches and commands are not ours to drop.
    if (!context_ || context_->client != client_)
        return;
    context_->patchLocationsUsed = keptPatches_;
    if (context_->GetUsedSize() == 0)
        context_->Reset();
}

bool CCommandBuffer::WriteHeader(uint32_t tailSize, SBatchFlags flags) {
    MediaCommandBufferHeader header;
    // The header counts in KiB: a tail of 4096 bytes is written as 4.
    header.Set(header.kTailKiB, tailSize >> 10);
    if (device_.GetAdapterInfo().GetProductCode() == kProductWithRepeatedTail) {
        header.Set(header.kRepeatsTail, true);
        header.Set(header.kRepeatedTailKiB, tailSize >> 10);
    }
    header.Set(header.kMediaReset, flags.allowsMediaReset);
    header.Set(header.kLargePicture, flags.isLargePicture);
    header.Set(header.kThirdFlag, flags.thirdFlag);
    header.Set(header.kWorkloadTag, std::bit_cast<uint32_t>(device_.workloadTag));
    return Write(header) && ReserveTail(tailSize);
}

bool CCommandBuffer::ReserveTail(uint32_t size) {
    if (Fits() && context_->SetReservedSize(size))
        TakeFreeSpace(GetOffset());
    else
        Fail();
    return Fits();
}

std::span<uint8_t> CCommandBuffer::GetTail() const {
    return Fits() ? std::span(context_->GetReservedArea(), context_->reservedTail)
                  : std::span<uint8_t>();
}

uint32_t CCommandBuffer::AddAllocation(D3DKMT_HANDLE allocation, bool isWritten) {
    if (!Fits())
        return 0;
    uint32_t limit = context_->GetSizes().allocationList;
    // Index 0 stands for none, so a limit of 64 leaves a media batch 63 allocations.
    if (client_ == D3d::ECommandBufferClient::Media)
        limit = std::min(limit, kMediaListLimit);
    const int32_t index = device_.GetAllocationList(slot_).Add(allocation, isWritten, limit);
    if (index < 0)
        Fail();
    return std::max(index, 0);
}

bool CCommandBuffer::AddPatchLocation(
    uint32_t index, uint32_t allocationOffset, uint32_t patchOffset, uint32_t driverId) {
    if (Fits() && !context_->AddPatchLocation(index, allocationOffset, patchOffset, driverId))
        Fail();
    return Fits();
}

bool CCommandBuffer::Keep() {
    // The buffer has changed hands when something flushed the device meanwhile.
    const bool isKept = Fits() && context_->client == client_ &&
                        context_->GetBase() == buffer_.data() &&
                        context_->ReserveSpace(GetOffset() - context_->GetUsedSize());
    if (!isKept)
        DropUnkept();
    // Done in both cases: after success writing goes on behind the kept commands, after failure at
    // the end of what was kept before.
    Open();
    return isKept;
}

HRESULT CCommandBuffer::Submit(const D3d::SBufferSizes& request) {
    // The negation wraps in unsigned arithmetic: offset 20 gives 12, which leads to 32, and offset
    // 32 gives 0.
    const uint32_t padding = -GetOffset() % kBatchAlignment;
    if (client_ == D3d::ECommandBufferClient::Media &&
        device_.GetGeneration() >= Dovr3D::kGeneration7_5 && padding <= GetRemaining())
        WriteZeros(padding);
    // The list is copied before Keep, which opens the buffer again and may clear the list.
    if (!Fits() || !device_.GetAllocationList(slot_).CopyTo(*context_) || !Keep()) {
        Discard();
        return E_FAIL;
    }
    D3d::LH_D3DDEVICE& device = device_.GetDevice();
    const bool isSubmitted =
        device.SubmitCommandBuffer(device.GetGpuContextIndex(slot_), false, request);
    // Failed submissions are counted too.
    ++device_.workloadTag.submissionCount;
    Open();
    return isSubmitted ? S_OK : E_FAIL;
}

void CCommandBuffer::Discard() {
    // This also drops commands that were kept but not yet submitted, unless the context now
    // belongs to another client.
    if (context_ && context_->client == client_)
        context_->Reset();
    Open();
}

} // namespace Media
