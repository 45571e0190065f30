/*
 * Keeps the lists and the reserved tail of a batch within the sizes of the current client. Without
 * a client those sizes are all zero, so the bounds tests refuse every entry by themselves. The
 * counts kept here tell the submission how much of each list to send.
 */
#include "d3d9/device/submission/gpu_context.h"

#include <algorithm>

#include "services/program_allocator.h"

namespace D3d {

// Because this is noexcept, a null result makes the new expression yield null without running the
// constructor.
void* SGpuContext::operator new(size_t size) noexcept {
    return AllocateMemory(0, size);
}

void SGpuContext::operator delete(void* context) noexcept {
    FreeMemory(context);
}

uint32_t SGpuContext::GetOffset(const void* address) const {
    // An address below the buffer wraps to a huge value, so one comparison rejects both sides; the
    // end itself still passes.
    const uintptr_t offset =
        reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(commandBuffer);
    return offset <= GetSizes().commandBuffer ? offset : 0;
}

bool SGpuContext::SetReservedSize(uint32_t size) {
    if (size >= GetSizes().commandBuffer)
        return false;
    reservedTail = size;
    return true;
}

uint8_t* SGpuContext::GetReservedArea() const {
    if (!HasClient() || reservedTail == 0)
        return nullptr;
    return commandBuffer + GetSizes().commandBuffer - reservedTail;
}

bool SGpuContext::SetAllocationListEntry(uint32_t index, D3DKMT_HANDLE allocation, bool isWritten) {
    if (index >= GetSizes().allocationList)
        return false;
    D3DDDI_ALLOCATIONLIST& entry = allocationList[index];
    entry.hAllocation = allocation;
    entry.Value = (entry.Value & ~D3DDDI_ALLOCATIONLIST::WriteOperation) |
                  (isWritten ? UINT{D3DDDI_ALLOCATIONLIST::WriteOperation} : 0);
    // The count is the highest index plus one: setting entry 4 first makes it 5, so entries 0 to 3
    // count too.
    allocationsUsed = std::max(allocationsUsed, index + 1);
    return true;
}

bool SGpuContext::SetPatchLocationList(const D3DDDI_PATCHLOCATIONLIST* entries, uint32_t count) {
    if (!HasClient() || count > GetSizes().patchList)
        return false;
    std::copy_n(entries, count, patchList);
    patchLocationsUsed = count;
    return true;
}

bool SGpuContext::AddPatchLocation(
    uint32_t allocationIndex, uint32_t allocationOffset, uint32_t patchOffset, uint32_t driverId) {
    if (patchLocationsUsed >= GetSizes().patchList)
        return false;
    patchList[patchLocationsUsed++] = {.AllocationIndex = allocationIndex,
        .SlotId = 0,
        .DriverId = driverId,
        .AllocationOffset = allocationOffset,
        .PatchOffset = patchOffset,
        .SplitOffset = 0};
    return true;
}

// Sizes and buffer pointers stay, so the next client can start at once.
void SGpuContext::Reset() {
    writePointer = commandBuffer;
    client = ECommandBufferClient::None;
    reservedTail = lastReservation = allocationsUsed = patchLocationsUsed = 0;
}

} // namespace D3d
