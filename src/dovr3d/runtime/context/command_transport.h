// The only way from the hardware layer into the device's command buffer. The transport begins and
// ends each batch, hands the lists to the device and submits; the commands between are its callers'
// part.
//
// A writer calls AcquireCommandBuffer, asks how much it will write, reserves that, resolves its
// resources, writes, and releases what it didn't use. After kOutOfBatchSpace it flushes and begins
// again: a flush gives the buffer away and empties the allocation table.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "dovr3d/base/result.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/context/host_device.h"
#include "platform/d3dddi_callbacks.h"

namespace Dovr3D {

class CCommandProcessor;
class CContext;
class CResource;

class CPrivateCommandTransport : public Ktl::CObject<CAllocator> {
public:
    // The most bytes that the allocations of one batch may have together.
    static constexpr uint64_t kAllocationBudget = 0x80000000;
    // Room for the batch's own state at the end of the buffer, until the first submission.
    static constexpr uint32_t kFirstStateAreaSize = 7168;

    static uint32_t Create(CContext& context, CPrivateCommandTransport*& out);
    explicit CPrivateCommandTransport(CContext& context);
    ~CPrivateCommandTransport() override;
    uint32_t Initialize();

    // True when the buffer changed hands: somebody else had it, or it was submitted since.
    virtual bool AcquireCommandBuffer();
    // The bytes that can be reserved; 0 while a reservation is open.
    virtual uint32_t GetAvailableSpace() const;
    // Reserves room for commands, one reservation at a time. Without room the answer is
    // kOutOfBatchSpace and `cursor` null.
    virtual uint32_t ReserveSpace(uint32_t size, uint8_t*& cursor);
    // Closes the reservation and gives back its last bytes.
    virtual void ReleaseSpace(uint32_t unusedSize = 0);
    // Ends the batch and submits it. A batch that cannot be submitted is thrown away.
    [[nodiscard]] virtual uint32_t Flush(uint32_t flags = FlushFlags::kEverything);

    CCommandProcessor* GetCommandProcessor() const { return commandProcessor_; }
    // No caller reaches this.
    uint32_t GetLastSubmittedSequence() const { return lastSubmittedSequence_; }
    uint32_t GetBatchEndSize() const;
    uint32_t GetStateAreaSize() const { return stateAreaSize_; }

    // Whether this batch has had all state once; from then on only what changes is sent.
    bool IsFullStateSent() const { return isFullStateSent_; }
    void SetFullStateSent() { isFullStateSent_ = true; }
    bool IsComputeUsed() const { return isComputeUsed_; }
    void SetComputeUsed() { isComputeUsed_ = true; }

    // ---- Values that the GPU leaves where a query wants them. No caller reaches this: the query
    // processors write for themselves.

    // Place 0 is for WriteQueryData, place 1 for WriteQueryCountAndData. The transport keeps a
    // reference to the resource, which may be null.
    void SetQueryPlace(uint32_t which, CResource* resource, uint32_t offset);
    // Stores the value once all that was drawn has reached memory.
    uint32_t WriteQueryData(uint64_t value);
    // Stores how many samples have passed the depth test, and `value` behind that number.
    uint32_t WriteQueryCountAndData(uint64_t value);

    // ---- For the resource manager and the command processor

    uint32_t GetAllocationListCapacity() const { return device_.GetAllocationListSize(client_); }
    bool SetAllocationEntry(uint32_t index, uint32_t handle, bool isWritten) {
        return device_.SetAllocationListEntry(index, handle, isWritten);
    }
    // Has the word at `address` patched with the address of a place in a listed allocation, where
    // commands carry addresses.
    void AddPatchLocation(const uint8_t* address, uint32_t allocationIndex, uint32_t offset);

private:
    struct SQueryPlace {
        CResource* resource = nullptr;
        uint32_t offset = 0;
    };

    // Calls write(cursor, allocation, address) with the place's index in the batch, or its address.
    template <class Write>
    uint32_t WriteTo(const SQueryPlace& place, uint32_t size, Write write);
    uint32_t Reserve(uint32_t size, uint8_t*& cursor);
    uint32_t StartBatch();
    uint32_t EndBatch();
    bool Submit();
    void AdjustStateArea();
    void DropBatch();
    void BeginNextBatch();

    CContext& context_;
    IHostDevice& device_;
    const ECommandBufferClient client_;
    CCommandProcessor* commandProcessor_ = nullptr;
    Ktl::CDynamicArray<D3DDDI_PATCHLOCATIONLIST, CAllocator> patchLocations_;
    uint32_t patchLocationCount_ = 0;
    SQueryPlace queryPlaces_[2];
    uint32_t lastSubmittedSequence_ = 0;
    uint32_t stateAreaSize_ = kFirstStateAreaSize;
    // The bytes that are kept free so that every batch can be ended.
    uint32_t closingSize_ = 0;
    uint32_t reservedSize_ = 0;
    bool isReservationOpen_ = false;
    bool isBatchStarted_ = false;
    bool isFlushing_ = false;
    bool isFullStateSent_ = false;
    bool isComputeUsed_ = false;
};

// The transport of a deferred context: it has no room and submits nothing.
class CPrivateDeferredCommandTransport final : public CPrivateCommandTransport {
public:
    using CPrivateCommandTransport::CPrivateCommandTransport;

    bool AcquireCommandBuffer() override { return false; }
    uint32_t GetAvailableSpace() const override { return 0; }
    uint32_t ReserveSpace(uint32_t, uint8_t*& cursor) override {
        cursor = nullptr;
        return kOutOfBatchSpace;
    }
    void ReleaseSpace(uint32_t) override {}
    uint32_t Flush(uint32_t) override { return kSuccess; }
};

} // namespace Dovr3D
