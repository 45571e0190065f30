// The ring into which the hardware's counter unit writes a report now and then.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/allocator.h"
#include "containers/object.h"
#include "services/counter_math.h"
#include "services/instrumentation_escapes.h"
#include "services/metrics/counter_setup.h"

namespace Dovr3D {

// Steps through the reports between two positions of a ring, pair by pair: the first alone, each
// with the one before it, the last alone, and then from the start again.
class CReportWindow {
public:
    static constexpr uint32_t kLargestReport = 256;

    struct SRing {
        const uint8_t* memory = nullptr;
        uint32_t graphicsAddress = 0;
        uint32_t size = 0;
    };
    struct SStep {
        // `previous` is null before the first report, `current` behind the last.
        const uint8_t* previous = nullptr;
        const uint8_t* current = nullptr;
        uint32_t index = 0; // from 1
        uint32_t count = 0;
        // Whether this is the first of several steps, and no report has been lost.
        bool isFirst = false;
    };

    void Restart() { consumed_ = count_ = 0; }
    // Head and tail are graphics addresses, which count only when the window is opened: by the
    // first call, or after the last step. Answers nothing when they lie before the ring. The
    // reports are valid until the next call.
    std::optional<SStep> ReadCounterReports(
        const SRing& ring, uint32_t head, uint32_t tail, bool hasWrapped, uint32_t reportSize);

private:
    const uint8_t* GetReport(const SRing& ring, uint32_t number);

    uint32_t start_ = 0;
    uint32_t reportSize_ = 0;
    uint32_t count_ = 0;
    uint32_t consumed_ = 0;
    // Holds the one report that straddles the end of the ring.
    uint8_t scratch_[kLargestReport];
};

// While a CounterStream lives, the kernel-mode driver keeps the counter unit switched on and the
// ring mapped.
class CounterStream final : public Ktl::CObject<CAllocator> {
public:
    // Null when anything fails.
    static CounterStream* Create();
    ~CounterStream() override;

    // Whether the unit's timer makes the reports; else a trigger does.
    bool IsTimed() const { return sampling_.state == ESamplingState::Running; }
    // What the timer adds to the unit's control register.
    uint32_t GetTimerControl() const { return IsTimed() ? sampling_.shift << 6 | 0x20 : 0; }

    const CReportWindow::SRing& GetRing() const { return ring_; }
    uint32_t GetSizeCode() const { return size_.code; }
    CReportWindow& GetWindow() { return window_; }

private:
    enum class EStatus { Done, Failed, Busy };

    CounterStream();
    EStatus SetCounterStreamEnable(bool on);
    EStatus MapCounterBuffer(bool on);
    bool SwitchOn(EStatus (CounterStream::*operation)(bool));

    const SSampling sampling_;
    const SCounterBufferSize size_;
    CReportWindow::SRing ring_;
    CReportWindow window_;
};

inline constexpr uint32_t kReportHeadRegister = 0x2364;
inline constexpr uint32_t kReportTailRegister = 0x2368;

// Completes the configuration with the registers that point the unit at the stream, which may be
// null, and opens the stream's window anew. True when the hardware must be given the configuration.
// It does nothing while no tool has asked for the counters.
bool BuildCounterRegisterProgram(
    SCounterConfiguration& configuration, uint32_t& currentSet, CounterStream* stream);

} // namespace Dovr3D
