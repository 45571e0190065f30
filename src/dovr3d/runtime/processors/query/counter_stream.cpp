/*
 * Sets up the counter unit's ring through escapes to the kernel-mode driver, and finds the reports
 * in it. Create switches the unit on and maps the ring, whose addresses then sit in ring_.
 * BuildCounterRegisterProgram writes these into a configuration and restarts the window. After the
 * GPU has run, ReadCounterReports steps through the ring, with the count and start that it worked
 * out when consumed_ was 0.
 */
#include "dovr3d/runtime/processors/query/counter_stream.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_overrides.h"

namespace Dovr3D {

namespace {

enum class ECounterOperation : uint32_t { Enable = 1, Disable = 3, Map = 7, Unmap = 8 };

struct SMappingRecord {
    uint8_t reserved0[28];
    uint32_t start;
    uint32_t reserved32;
    uint32_t end;
};

#pragma pack(push, 4)
// Packed to 4 bytes because the 8-byte mapping pointer lies at byte 92, and normal alignment would
// move it to 96. The driver answers in the same block, so status and addresses are read from it
// after Send.
struct SCounterEscape {
    static constexpr uint32_t kCode = 11;

    SEscapeHeader header{};
    uint32_t unit = 2;
    uint32_t reserved20 = 0;
    ECounterOperation operation{};
    uint32_t reserved28 = 0;
    uint32_t status = 0;
    uint32_t enableKind = 0;
    uint32_t reserved40[2] = {};
    uint32_t bufferSize = 0;
    uint32_t reserved52[10] = {};
    const SMappingRecord* mapping = nullptr;
    uint32_t graphicsAddress = 0;
    uint32_t reserved104[4] = {};

    bool IsBusy() const { return status == 1 || status == 4 || status == 6 || status == 7; }
    bool Send() {
        return SendPrivateEscape(
            kCode, sizeof *this, this, {.flags = SEscapeRoute::HardwareAccess});
    }
};
#pragma pack(pop)
static_assert(sizeof(SCounterEscape) == 120);
static_assert(offsetof(SCounterEscape, status) == 32 && offsetof(SCounterEscape, bufferSize) == 48);
static_assert(offsetof(SCounterEscape, mapping) == 92);

// The beginning of a configuration's streamProgram.
struct SStreamProgram {
    uint32_t bufferMarker;
    SRegisterPair buffer[3];
    uint32_t setupMarker;
    // Must have room for all nine pairs of kUnitSetup, which are copied in without a bounds check.
    SRegisterPair setup[9];
};
static_assert(offsetof(SStreamProgram, setupMarker) == 1064 - 1036);

constexpr uint32_t kReportBufferRegister = 0x23B0;
// The order matters: two of the registers are written several times.
constexpr SRegisterPair kUnitSetup[] = {{0x9160, 0x00F6FF03}, {0x9164, 0x08000000},
    {0x91BC, 0xF1600000}, {0x9150, 0xFF3FFFFF}, {0x9154, 0}, {0x91C4, 0xF0000000},
    {0x91C4, 0xE1600000}, {0x91BC, 0xF0000000}, {0x91BC, 0xE0400000}};

} // namespace

std::optional<CReportWindow::SStep> CReportWindow::ReadCounterReports(
    const SRing& ring, uint32_t head, uint32_t tail, bool hasWrapped, uint32_t reportSize) {
    if (head < ring.graphicsAddress || tail < ring.graphicsAddress)
        return std::nullopt;
    if (consumed_ == 0) {
        reportSize_ = reportSize;
        // Without a wrap the reports run from tail to head. A wrapped ring is full: 65536 bytes
        // hold 341 reports of 192 bytes with 64 bytes over, so the oldest whole report begins 64
        // bytes behind the head.
        count_ = std::min(hasWrapped ? ring.size : head - tail, ring.size) / reportSize;
        start_ = (hasWrapped ? head + ring.size % reportSize : tail) - ring.graphicsAddress;
    }
    if (consumed_ > count_)
        consumed_ = 0;
    SStep step;
    if (consumed_ > 0)
        step.previous = GetReport(ring, consumed_ - 1);
    if (consumed_ < count_)
        step.current = GetReport(ring, consumed_);
    // Three reports make four steps: none and 0, 0 and 1, 1 and 2, 2 and none. An empty window
    // makes one step with both sides null.
    step.index = ++consumed_;
    step.count = count_ + 1;
    step.isFirst = consumed_ == 1 && count_ > 0 && !hasWrapped;
    return step;
}

const uint8_t* CReportWindow::GetReport(const SRing& ring, uint32_t number) {
    const uint32_t offset = (uint64_t{reportSize_} * number + start_) % ring.size;
    const uint32_t beforeEnd = ring.size - offset;
    if (reportSize_ <= beforeEnd)
        return ring.memory + offset;
    // With 192-byte reports in a ring of 65536, one at offset 65408 has 128 bytes before the end
    // and 64 at the start. One scratch buffer is enough, since the window is no longer than the
    // ring and crosses its end at most once.
    std::memcpy(scratch_, ring.memory + offset, beforeEnd);
    std::memcpy(scratch_ + beforeEnd, ring.memory, reportSize_ - beforeEnd);
    return scratch_;
}

CounterStream::CounterStream()
    : sampling_(GetSamplingState()),
      size_(EncodeCounterBufferSize(GetCounterArchitecture(nullptr), true, 0)) {}

CounterStream* CounterStream::Create() {
    auto* stream = new CounterStream;
    if (stream && stream->size_.size && stream->SwitchOn(&CounterStream::SetCounterStreamEnable) &&
        stream->SwitchOn(&CounterStream::MapCounterBuffer))
        return stream;
    // The destructor sends both switch-off operations, also for a step that wasn't reached.
    delete stream;
    return nullptr;
}

CounterStream::~CounterStream() {
    MapCounterBuffer(false);
    SetCounterStreamEnable(false);
}

// The operation answers Busy when a process that has ended left it switched on.
bool CounterStream::SwitchOn(EStatus (CounterStream::*operation)(bool)) {
    EStatus status = (this->*operation)(true);
    if (status == EStatus::Busy) {
        (this->*operation)(false);
        // Tried once more only; a second Busy counts as failure.
        status = (this->*operation)(true);
    }
    return status == EStatus::Done;
}

CounterStream::EStatus CounterStream::SetCounterStreamEnable(bool on) {
    SCounterEscape escape{.operation = on ? ECounterOperation::Enable : ECounterOperation::Disable};
    if (on) {
        escape.enableKind = 2;
        escape.bufferSize = size_.size;
    }
    if (!escape.Send())
        return EStatus::Failed;
    return escape.IsBusy() ? EStatus::Busy : escape.status ? EStatus::Failed : EStatus::Done;
}

CounterStream::EStatus CounterStream::MapCounterBuffer(bool on) {
    SCounterEscape escape{.operation = on ? ECounterOperation::Map : ECounterOperation::Unmap};
    if (!escape.Send())
        return EStatus::Failed;
    if (escape.status)
        return escape.IsBusy() ? EStatus::Busy : EStatus::Failed;
    // Emptied before the checks below, so a mapping that they refuse leaves no stale addresses.
    ring_ = {};
    if (!on)
        return EStatus::Done;
    const SMappingRecord* mapping = escape.mapping;
    // Added in 64 bits, so that a start near the top of the 32-bit range can't wrap and pass the
    // test.
    if (!mapping || uint64_t{mapping->start} + size_.size > mapping->end)
        return EStatus::Failed;
    ring_ = {reinterpret_cast<const uint8_t*>(uintptr_t{mapping->start}), escape.graphicsAddress,
        size_.size};
    return EStatus::Done;
}

bool BuildCounterRegisterProgram(
    SCounterConfiguration& configuration, uint32_t& currentSet, CounterStream* stream) {
    if (!IsReferenced())
        return false;
    SStreamProgram program;
    std::memcpy(&program, configuration.streamProgram, sizeof program);
    if (stream) {
        stream->GetWindow().Restart();
        const uint32_t address = stream->GetRing().graphicsAddress;
        program.bufferMarker = SRegisterList::kWritten;
        // Head and tail both begin at the ring's address, so the distance between them starts at
        // 0. The address must leave the low bits free, which carry settings.
        program.buffer[0] = {kReportTailRegister, address | 1};
        program.buffer[1] = {kReportBufferRegister, address | 4};
        program.buffer[2] = {kReportHeadRegister, address | stream->GetSizeCode() << 3};
    }
    // A setup that is already there is kept, whether the configuration brought it or an earlier
    // call filled it in.
    if (!program.setupMarker) {
        program.setupMarker = SRegisterList::kWritten;
        std::ranges::copy(kUnitSetup, program.setup);
    }
    std::memcpy(configuration.streamProgram, &program, sizeof program);
    // The exchange stands first so that the new set is noted in either case. With a stream the
    // answer is true even for an unchanged set, because the ring's registers must be written
    // again.
    return std::exchange(currentSet, configuration.metricsSet) != configuration.metricsSet ||
           stream;
}

} // namespace Dovr3D
