// Writes the commands that are no pipeline state: flushes, and moves between registers and memory.
//
// Every writer advances the cursor and checks nothing: the caller has reserved what the matching
// size function answers. "Relocated" writers name memory by its index in the batch's allocation
// table; the others by its address, for contexts whose commands carry addresses.
#pragma once

#include <cstdint>

#include "commands/memory_commands.h"
#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/result.h"
#include "dovr3d/runtime/context/flush_flags.h"

namespace Dovr3D {

class CContext;
class CPrivateCommandTransport;

using V6HDL::EPostSync;

class CCommandProcessor : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kLoadRegisterImmediateSize = V6HDL::SetRegister::kBytes;
    static constexpr uint32_t kBatchEndSize = V6HDL::EndBatch::kBytes;

    static uint32_t Create(
        CContext& context, CPrivateCommandTransport& transport, CCommandProcessor*& out);

    // ---- Flushes, with FlushFlags. A flush that has no write of its own may store the current
    // sequence number in the second place of the completion record.

    // The size of any flush below. WriteFlush may need less, as it never writes relocation records.
    virtual uint32_t GetFlushSize() const = 0;
    void WriteFlushDefault(uint8_t*& cursor, uint32_t flags) {
        WriteFlushRelocated(cursor, flags, EPostSync::None, 0, 0, 0);
    }
    void WriteFlushRelocated(uint8_t*& cursor, uint32_t flags, EPostSync postSync,
        uint32_t allocationIndex, uint32_t offset, uint64_t data);
    void WriteFlush(
        uint8_t*& cursor, uint32_t flags, EPostSync postSync, uint64_t address, uint64_t data);
    // Called when a new batch begins.
    void ResetFlushCounter() { flushCounter_ = 0; }

    // ---- Registers and memory

    void WriteLoadRegisterImmediate(uint8_t*& cursor, uint32_t reg, uint32_t value) const;

    uint32_t GetStoreDataSize() const;
    void WriteStoreDataRelocated(
        uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset, uint64_t value) const;
    void WriteStoreData(uint8_t*& cursor, uint64_t address, uint64_t value) const;

    uint32_t GetRegisterToMemorySize() const;
    void WriteRegisterToMemoryRelocated(
        uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset, uint32_t reg) const;
    void WriteRegisterToMemory(uint8_t*& cursor, uint64_t address, uint32_t reg) const;

    uint32_t GetReportSize() const;
    void WriteReportRelocated(uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset) const;
    void WriteReport(uint8_t*& cursor, uint64_t address) const;

    // Loading registers from memory, and the predicate. Generation 6 has neither: the functions
    // write nothing there, and the sizes are 0.
    virtual uint32_t GetMemoryToRegisterSize() const { return 0; }
    virtual void WriteMemoryToRegisterRelocated(uint8_t*& /*cursor*/, uint32_t /*allocationIndex*/,
        uint32_t /*offset*/, uint32_t /*reg*/) const {}
    virtual void WriteMemoryToRegister(
        uint8_t*& /*cursor*/, uint64_t /*address*/, uint32_t /*reg*/) const {}
    virtual uint32_t GetPredicateSize() const { return 0; }
    virtual void WritePredicate(uint8_t*& /*cursor*/, V6HDL::EPredicateLoad,
        V6HDL::EPredicateCombination, V6HDL::EPredicateComparison) const {}

    // ---- The course of a batch

    void WriteSwitchWord(uint8_t*& cursor, bool isOn) const; // No caller reaches this.
    // No caller reaches this.
    void WriteNoopWithId(uint8_t*& cursor, bool storesId, uint32_t id) const;
    void WriteBatchStart(uint8_t*& cursor, uint64_t address) const; // No caller reaches this.
    void WriteBatchEnd(uint8_t*& cursor) const;

protected:
    // One command of a flush sequence with the place that it writes to.
    struct SFlushCommand {
        V6HDL::FlushAndWrite command;
        V6HDL::AddressRecord record;
    };
    struct SFlushRequest {
        uint32_t flags;
        // The last command of the sequence, with the caller's write and none of the flags yet.
        SFlushCommand own;
        bool isRelocated;
    };

    CCommandProcessor(CContext& context, CPrivateCommandTransport& transport);

    virtual void WriteFlushSequence(uint8_t*& cursor, const SFlushRequest& request) = 0;
    // Lets the command store the current sequence number in place of whatever it was to write.
    void MakeCompletionWrite(SFlushCommand& flush, bool isRelocated) const;
    static void SetReadCaches(V6HDL::FlushAndWrite& command, uint32_t flags);
    static void SetWriteCaches(V6HDL::FlushAndWrite& command, uint32_t flags);

    uint32_t GetRelocatedSize(uint32_t commandSize) const;
    void WriteRelocation(uint8_t*& cursor, const V6HDL::AddressRecord& record) const;

    CContext& context_;
    CPrivateCommandTransport& transport_;
    const bool usesRelocations_;
    uint32_t flushCounter_ = 0;
};

class CVorn6CommandProcessor final : public CCommandProcessor {
public:
    CVorn6CommandProcessor(CContext& context, CPrivateCommandTransport& transport)
        : CCommandProcessor(context, transport) {}

    uint32_t GetFlushSize() const override;

private:
    void WriteFlushSequence(uint8_t*& cursor, const SFlushRequest& request) override;
};

// How the third-level cache is shared out, in KiB.
struct SL3Configuration {
    uint32_t sharedMemory;
    uint32_t urb;
    uint32_t data;
    uint32_t readOnly;
    uint32_t instructions;
    uint32_t constants;
    uint32_t textures;
};

class CVorn7CommandProcessor final : public CCommandProcessor {
public:
    // How much the functions below write. No caller reaches this.
    static constexpr uint32_t kL3ConfigurationSize = 3 * kLoadRegisterImmediateSize;
    static constexpr uint32_t kTopologyFilterSize = V6HDL::FilterTopology::kBytes;
    static constexpr uint32_t kUrbClearSize = V6HDL::ClearUrbRange::kBytes;

    CVorn7CommandProcessor(CContext& context, CPrivateCommandTransport& transport)
        : CCommandProcessor(context, transport) {}

    uint32_t GetFlushSize() const override;
    uint32_t GetMemoryToRegisterSize() const override;
    void WriteMemoryToRegisterRelocated(
        uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset, uint32_t reg) const override;
    void WriteMemoryToRegister(uint8_t*& cursor, uint64_t address, uint32_t reg) const override;
    uint32_t GetPredicateSize() const override { return V6HDL::CombinePredicate::kBytes; }
    void WritePredicate(uint8_t*& cursor, V6HDL::EPredicateLoad load,
        V6HDL::EPredicateCombination combination,
        V6HDL::EPredicateComparison comparison) const override;

    void WriteL3Configuration(uint8_t*& cursor, const SL3Configuration& sizes) const;
    // `hardwareTopology` is the hardware's own code of the topology that passes.
    void WriteTopologyFilter(uint8_t*& cursor, uint32_t hardwareTopology) const;
    // No caller reaches this.
    void WriteTopologyFilterOff(uint8_t*& cursor) const { WriteTopologyFilter(cursor, 0); }
    // `start` and `length` are in units of 32 bytes.
    void WriteUrbClear(uint8_t*& cursor, uint32_t start, uint32_t length) const;

private:
    void WriteFlushSequence(uint8_t*& cursor, const SFlushRequest& request) override;
    void WriteFlushSlot(uint8_t*& cursor, const SFlushCommand* flush, bool isRelocated) const;
    void CountFlush(V6HDL::FlushAndWrite& command, uint32_t flags);
};

} // namespace Dovr3D
