// The three files that the driver shares with a performance tool. The tool reads and writes them
// while they are mapped here, so their layout is a contract, and what it may change at any time is
// read with ReadShared.
//
//  configuration  what to collect, for which process, and which overrides are on
//  data           what there is to collect and to override, in words
//  statistics     what one process has collected
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

inline constexpr uint32_t kMetricsMagic = 0x12344321;

template <class Number>
Number ReadShared(const Number& field) {
    return std::atomic_ref(const_cast<Number&>(field)).load(std::memory_order_acquire);
}

template <class Number>
void WriteShared(Number& field, Number value) {
    std::atomic_ref(field).store(value, std::memory_order_release);
}

// --- What is collected

// A slot is an enable word in the configuration and a value in the statistics.
inline constexpr uint32_t kMetricsSlotCount = 26;
inline constexpr uint32_t kFrameCountSlot = 0;
inline constexpr uint32_t kFrameRateSlot = 1;

// A timer has two slots from 2 on: its time and how often it was stopped.
enum class EMetricsTimer : uint32_t {
    CompileVertexShader = 0,
    CompileHullShader = 1,
    CompileDomainShader = 2,
    CompileGeometryShader = 3,
    CompileClipper = 4,
    CompileStripsAndFans = 5,
    CompilePixelShader = 6,
    CompileComputeShader = 7,
    Frame = 8,
};
inline constexpr uint32_t kMetricsTimerCount = 9;

constexpr uint32_t TimeSlot(EMetricsTimer timer) {
    return 2 + 2 * static_cast<uint32_t>(timer);
}

// A value has two slots from 20 on: what it was last set to and how often it was set.
enum class EMetricsValue : uint32_t {
    VideoMemoryUsed = 0,
    TextureMemoryUsed = 1,
    SoftwareVertexProcessing = 2,
};

constexpr uint32_t ValueSlot(EMetricsValue value) {
    return 20 + 2 * static_cast<uint32_t>(value);
}

enum class EMetricsEvent : uint64_t { EndOfFrame = 0 };

// --- Overrides of the pipeline

enum class EMetricsOverride : uint32_t {
    NullHardware = 0,
    SoftwareVertexProcessing = 1,
    HardwareVertexProcessing = 2,
    NullQuery = 3,
    CullAtVertexFetch = 4,
    CullAtSetup = 5,
    CullAtWindower = 6,
    LimitThreads = 7,
    LimitCores = 8,
};
inline constexpr uint32_t kMetricsOverrideCount = 9;

// The bits of an override's word.
inline constexpr uint32_t kOverrideOn = 0x1;
inline constexpr uint32_t kOverrideChanged = 0x10000000;

// Whether the override holds for the target process alone. The tool's requests for such overrides
// stand in targetOverrides, those for the others in overrideRequests.
bool IsOverridePerProcess(EMetricsOverride override);

// --- Configuration: "GfxMetrics.cfg"

enum class ECollectionState : uint32_t {
    Idle = 0,
    Stopping = 1,
    Collecting = 2, // for the target process
    Changing = 3,
};

struct SMetricsConfigurationFile {
    uint32_t magic;
    uint32_t enabledOffset;
    uint32_t metricCount;
    uint8_t reserved12[500];
    uint32_t eventsMagic;
    uint32_t eventsOffset;
    uint32_t eventCount;
    uint8_t reserved524[500];
    uint32_t enabled[kMetricsSlotCount]; // 1: collected
    uint32_t targetProcess;
    ECollectionState state;
    uint32_t overrideRequests[kMetricsOverrideCount];
    uint32_t reserved1172;
    uint32_t targetOverrides[kMetricsOverrideCount]; // as the target process sees them
    uint8_t reserved1212[324];
};
static_assert(sizeof(SMetricsConfigurationFile) == 1536);
static_assert(offsetof(SMetricsConfigurationFile, eventsMagic) == 512);
static_assert(offsetof(SMetricsConfigurationFile, enabled) == 1024);
static_assert(offsetof(SMetricsConfigurationFile, targetProcess) == 1128);
static_assert(offsetof(SMetricsConfigurationFile, overrideRequests) == 1136);
static_assert(offsetof(SMetricsConfigurationFile, targetOverrides) == 1176);

// --- Data: "GfxMetrics.dat"

inline constexpr uint32_t kMetricsDescriptionCount = 14;

struct SMetricRecord {
    char16_t name[256];
    char16_t shortName[1024];
    char16_t description[1024];
    uint32_t type;
    uint32_t slot;
    uint32_t reserved[2];
};
static_assert(sizeof(SMetricRecord) == 4624);

struct SOverrideRecord {
    char16_t name[256];
    char16_t shortName[1024];
    char16_t description[1024];
    uint32_t index;
    uint32_t isPerProcess;
};
static_assert(sizeof(SOverrideRecord) == 4616);

struct SEventRecordDescription {
    char16_t name[256];
    char16_t shortName[1024];
    char16_t description[1024];
    char16_t interpretation[1024];
    uint32_t event;
};
static_assert(sizeof(SEventRecordDescription) == 6660);

struct SMetricsDataFile {
    uint32_t magic;
    uint32_t metricsOffset;
    uint32_t metricCount;
    uint32_t overridesOffset;
    uint32_t overrideCount;
    uint8_t reserved20[492];
    uint32_t eventsMagic;
    uint32_t eventsCode;
    uint32_t eventsOffset;
    uint32_t eventCount;
    uint8_t reserved528[496];
    SMetricRecord metrics[kMetricsDescriptionCount];
    SOverrideRecord overrides[kMetricsOverrideCount];
    SEventRecordDescription endOfFrame;
    uint8_t reserved113964[212];
};
static_assert(sizeof(SMetricsDataFile) == 114176);
static_assert(offsetof(SMetricsDataFile, eventsMagic) == 512);
static_assert(offsetof(SMetricsDataFile, metrics) == 1024);
static_assert(offsetof(SMetricsDataFile, overrides) == 65760);
static_assert(offsetof(SMetricsDataFile, endOfFrame) == 107304);

// --- Statistics: "GfxDrvMetrics-", the process's number and ".stat"

struct SMetricsEvent {
    EMetricsEvent event;
    uint64_t time; // of the performance counter
    uint64_t value;
    uint64_t reserved;
};

struct SMetricsTimer {
    uint64_t startTime;
    uint32_t depth; // starts that were not stopped yet
    uint32_t reserved;
};

struct SMetricsStatisticsFile {
    static constexpr uint32_t kEventCapacity = 64; // one less than this many wait in the ring

    uint64_t magic;
    uint32_t valuesOffset;
    uint8_t reserved12[500];
    uint32_t eventsOffset;
    uint8_t reserved516[508];
    uint64_t values[kMetricsSlotCount];
    uint8_t readIndex; // moved by the tool
    uint8_t reserved1233[3];
    uint8_t writeIndex;
    uint8_t reserved1237[3];
    uint32_t droppedEvents;
    uint32_t reserved1244;
    SMetricsEvent events[kEventCapacity];
    SMetricsTimer timers[kMetricsTimerCount];
    uint8_t endMark;
    uint8_t reserved3441[143];
};
static_assert(sizeof(SMetricsStatisticsFile) == 3584);
static_assert(offsetof(SMetricsStatisticsFile, eventsOffset) == 512);
static_assert(offsetof(SMetricsStatisticsFile, values) == 1024);
static_assert(offsetof(SMetricsStatisticsFile, readIndex) == 1232);
static_assert(offsetof(SMetricsStatisticsFile, writeIndex) == 1236);
static_assert(offsetof(SMetricsStatisticsFile, droppedEvents) == 1240);
static_assert(offsetof(SMetricsStatisticsFile, events) == 1248);
static_assert(offsetof(SMetricsStatisticsFile, timers) == 3296);
static_assert(offsetof(SMetricsStatisticsFile, endMark) == 3440);

// What a file holds when the driver makes it. The files are zeroed before.
void WriteNewFile(SMetricsConfigurationFile& file);
void WriteNewFile(SMetricsDataFile& file);
void WriteNewFile(SMetricsStatisticsFile& file);
