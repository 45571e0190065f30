// What the instrumentation asks of the kernel-mode driver, and the records that carry it.
//
// Every request answers whether it succeeded. When it failed, it leaves what it should fill in
// untouched. What the numbers of the kernel-mode driver mean is mostly between it and the
// performance tool.
#pragma once

#include <array>
#include <cstdint>

#include "services/kernel_thunks.h"

// The record of one request. The kernel-mode driver answers in the same bytes and puts a status in
// place of the command word: 0 means success.
template <class Data>
struct SInstrEscapeRecord {
    SEscapeHeader header;
    uint32_t command;
    uint32_t subcommand;
    Data data;
    SEscapeRoute route;
};

inline constexpr uint32_t kInstrEscapeCode = 12;
// The command word of the kernel-mode driver's instrumentation, which also wants a subcommand. All
// other command words belong to the metrics interface.
inline constexpr uint32_t kInstrCommandFamily = 0x10000;

// Completes the record's header and sends the record the way that its route says.
template <class Data>
bool SendInstrEscape(SInstrEscapeRecord<Data>& record) {
    return SendPrivateEscape(kInstrEscapeCode, sizeof record, &record, record.route) &&
           record.command == 0;
}

struct SRegisterPair {
    uint32_t offset;
    uint32_t value;

    bool operator==(const SRegisterPair&) const = default;
};
TESK_LAYOUT(SRegisterPair, 8, (offset, 0), (value, 4));

// --- Whether a performance tool collects

struct SCollectionState {
    uint32_t processId; // the process that is asked about
    uint8_t reserved[4092];
    char16_t folder[1024]; // of the tool's files; not always terminated
    uint32_t isActive;
    uint32_t isAllowed; // 1: the tool may instrument this process
    uint32_t isReferenced;
    uint32_t reserved6156[3];
};
TESK_LAYOUT(SInstrEscapeRecord<SCollectionState>, 6224, (command, 16), (subcommand, 20),
    (data.processId, 24), (data.folder, 4120), (data.isActive, 6168), (data.isAllowed, 6172),
    (data.isReferenced, 6176));

bool ReadCollectionState(uint32_t processId, SCollectionState& state);

bool ReadMemoryUsed(uint32_t& memoryUsed);

// --- Counters

// How fast the counters ran between two times.
bool FillCounterSetFrequencyFields(
    uint64_t beginTime, uint64_t endTime, uint32_t& first, uint64_t& second);

// The registers that select what the hardware counts, as one of the driver's metrics sets.
struct SCounterConfiguration {
    static constexpr uint32_t kMaxPairs = 128;

    uint32_t metricsSet;
    uint32_t generation; // numbers the sets that the tool made itself; 0 for the others
    uint32_t pairCount;
    SRegisterPair pairs[kMaxPairs];
    uint32_t streamProgram[285]; // of the query processor
};
TESK_LAYOUT(SCounterConfiguration, 2176, (metricsSet, 0), (generation, 4), (pairCount, 8),
    (pairs, 12), (streamProgram, 1036));

bool ReadCounterConfiguration(uint32_t metricsSet, SCounterConfiguration& configuration,
    uint32_t& samplingState, uint32_t& counterShift);
bool SendCounterConfiguration(const SCounterConfiguration& configuration);

bool ReadCounterArchitecture(HANDLE device, uint32_t& architecture, uint32_t& variant);

// Answers three words for the one passed. Only the kernel-mode driver and the tool know what they
// mean. No caller reaches this.
bool ReadCounterStatus(uint32_t question, std::array<uint32_t, 3>& answer);

struct SCounterSampling {
    uint32_t first;
    uint32_t second; // a multiple of 8, and at least 8
    uint32_t third;
};
bool ReadCounterSampling(SCounterSampling& sampling); // No caller reaches this.

bool ReadInstrumentationMode(uint32_t& mode);

// --- Limits on the execution units

// The registers that put the limits into force.
struct SExecutionLimits {
    static constexpr uint32_t kMaxPairs = 64;

    uint32_t state[28]; // the request sets the first two words: limit threads, limit cores
    uint32_t pairCount;
    SRegisterPair pairs[kMaxPairs];
    uint32_t reserved628[3];
};
TESK_LAYOUT(SInstrEscapeRecord<SExecutionLimits>, 696, (data.state, 24), (data.pairCount, 136),
    (data.pairs, 140));

// Fails when the answer has more pairs than the record has room for.
bool ReadExecutionLimits(bool limitThreads, bool limitCores, SExecutionLimits& limits);

// --- The one command of the metrics interface that the kernel-mode driver answers for us.

struct SMetricsCommand14Answer {
    uint32_t words[3];
};
bool SendMetricsCommand14(uint64_t argument, SMetricsCommand14Answer& answer);
