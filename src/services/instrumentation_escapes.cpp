/*
 * Asks the kernel-mode driver for instrumentation data, one record for each request. A function
 * fills a zeroed record, SendInstrEscape sends it, and the answer is unpacked from the same bytes.
 * An input field can therefore hold an answer afterwards, and some answers even use the subcommand
 * word. The layouts asserted here are the contract with the kernel-mode driver, so fields can't be
 * moved or resized on this side alone.
 */
#include "services/instrumentation_escapes.h"

#include <algorithm>

namespace {

// Subcommands of kInstrCommandFamily.
enum ESubcommand : uint32_t {
    CollectionState = 1,
    MemoryUsed = 2,
    CounterFrequency = 3,
    GetCounterConfiguration = 4,
    SetCounterConfiguration = 5,
    CounterArchitecture = 6,
    CounterStatus = 7,
    CounterSampling = 9,
    InstrumentationMode = 10,
    ExecutionLimits = 11,
};

// Goes into the command word itself, unlike the subcommands above.
constexpr uint32_t kMetricsCommand14 = 14;

struct SMemoryUsed {
    uint32_t reserved;
    uint32_t memoryUsed;
    uint32_t reserved32[6];
};

struct SCounterFrequency {
    uint64_t beginTime; // the answer puts two words in its place
    uint64_t endTime;
    uint64_t reserved;
};

// Two words longer than the request that sets a configuration, 2248 bytes against 2240. The
// record's size is sent along, so the two types can't stand in for each other.
struct SCounterConfigurationAnswer {
    SCounterConfiguration configuration;
    uint32_t samplingState;
    uint32_t counterShift;
    uint64_t reserved;
};

struct SCounterConfigurationRequest {
    SCounterConfiguration configuration;
    uint64_t reserved;
};

// Shared by CounterArchitecture and metrics command 14. The argument goes in behind the two words
// that come back, so they don't overlap.
struct STwoWords {
    uint32_t answer[2];
    uint64_t argument;
};

// The answer's words lie in reverse order; ReadCounterStatus turns them round.
struct SCounterStatus {
    uint32_t question;
    uint32_t third;
    uint32_t second;
    uint32_t first;
    uint64_t reserved;
};

// Holds two of the three values; the first comes back in the subcommand word.
struct SCounterSamplingAnswer {
    uint32_t second;
    uint32_t third;
    uint64_t reserved[2];
};

// Nothing in it is read, but it gives the record its 192 bytes.
struct SInstrumentationMode {
    uint8_t reserved[136];
};

template <class Data>
using Record = SInstrEscapeRecord<Data>;

TESK_LAYOUT(Record<SMemoryUsed>, 88, (data.memoryUsed, 28));
TESK_LAYOUT(Record<SCounterFrequency>, 80, (data.beginTime, 24), (data.endTime, 32));
TESK_LAYOUT(Record<SCounterConfigurationAnswer>, 2248, (data.configuration, 24),
    (data.samplingState, 2200), (data.counterShift, 2204));
TESK_LAYOUT(Record<SCounterConfigurationRequest>, 2240, (data.configuration, 24));
TESK_LAYOUT(Record<STwoWords>, 72, (data.answer, 24), (data.argument, 32));
TESK_LAYOUT(Record<SCounterStatus>, 80, (data.question, 24), (data.third, 28), (data.second, 32),
    (data.first, 36));
TESK_LAYOUT(Record<SCounterSamplingAnswer>, 80, (data.second, 24), (data.third, 28));
TESK_LAYOUT(Record<SInstrumentationMode>, 192);

// A record with nothing but the command. It travels through the kernel adapter.
template <class Data>
Record<Data> MakeRequest(uint32_t subcommand) {
    // Zeroes the reserved bytes and the route too, so no leftovers of the stack are sent.
    Record<Data> record{};
    record.command = kInstrCommandFamily;
    record.subcommand = subcommand;
    return record;
}

} // namespace

bool ReadCollectionState(uint32_t processId, SCollectionState& state) {
    auto record = MakeRequest<SCollectionState>(CollectionState);
    record.data.processId = processId;
    if (!SendInstrEscape(record))
        return false;
    // The folder is copied as it came, perhaps without a terminator, so a reader must stop at the
    // end of the array.
    state = record.data;
    return true;
}

bool ReadMemoryUsed(uint32_t& memoryUsed) {
    auto record = MakeRequest<SMemoryUsed>(MemoryUsed);
    if (!SendInstrEscape(record))
        return false;
    memoryUsed = record.data.memoryUsed;
    return true;
}

bool FillCounterSetFrequencyFields(
    uint64_t beginTime, uint64_t endTime, uint32_t& first, uint64_t& second) {
    auto record = MakeRequest<SCounterFrequency>(CounterFrequency);
    record.data.beginTime = beginTime;
    record.data.endTime = endTime;
    if (!SendInstrEscape(record))
        return false;
    // The two answer words lie over beginTime, the first in its low half: 0x0000000500000002 gives
    // 2 and 5.
    first = static_cast<uint32_t>(record.data.beginTime);
    second = record.data.beginTime >> 32;
    return true;
}

bool ReadCounterConfiguration(uint32_t metricsSet, SCounterConfiguration& configuration,
    uint32_t& samplingState, uint32_t& counterShift) {
    auto record = MakeRequest<SCounterConfigurationAnswer>(GetCounterConfiguration);
    // The only input; on success the whole configuration is replaced by the answer.
    record.data.configuration.metricsSet = metricsSet;
    if (!SendInstrEscape(record))
        return false;
    configuration = record.data.configuration;
    samplingState = record.data.samplingState;
    counterShift = record.data.counterShift;
    return true;
}

bool SendCounterConfiguration(const SCounterConfiguration& configuration) {
    auto record = MakeRequest<SCounterConfigurationRequest>(SetCounterConfiguration);
    record.data.configuration = configuration;
    return SendInstrEscape(record);
}

bool ReadCounterArchitecture(HANDLE device, uint32_t& architecture, uint32_t& variant) {
    auto record = MakeRequest<STwoWords>(CounterArchitecture);
    // Widened through an unsigned type, so a 32-bit handle gets zeros in its upper half.
    record.data.argument = reinterpret_cast<uintptr_t>(device);
    if (!SendInstrEscape(record))
        return false;
    architecture = record.data.answer[0];
    variant = record.data.answer[1];
    return true;
}

bool ReadCounterStatus(uint32_t question, std::array<uint32_t, 3>& answer) {
    auto record = MakeRequest<SCounterStatus>(CounterStatus);
    record.data.question = question;
    if (!SendInstrEscape(record))
        return false;
    answer = {record.data.first, record.data.second, record.data.third};
    return true;
}

bool ReadCounterSampling(SCounterSampling& sampling) {
    constexpr uint32_t kUnit = 8;
    auto record = MakeRequest<SCounterSamplingAnswer>(CounterSampling);
    if (!SendInstrEscape(record))
        return false;
    // The answer counts units of 8. The lower bound turns 0 into 8; the upper one, 536870911
    // units, keeps the product at 4294967288, which still fits 32 bits.
    const uint32_t units = std::clamp(record.data.second, 1u, UINT32_MAX / kUnit);
    sampling = {record.subcommand, units * kUnit, record.data.third};
    return true;
}

bool ReadInstrumentationMode(uint32_t& mode) {
    auto record = MakeRequest<SInstrumentationMode>(InstrumentationMode);
    if (!SendInstrEscape(record))
        return false;
    // After a successful call this word holds the mode and no longer the subcommand that was sent.
    mode = record.subcommand;
    return true;
}

bool ReadExecutionLimits(bool limitThreads, bool limitCores, SExecutionLimits& limits) {
    auto record = MakeRequest<SExecutionLimits>(ExecutionLimits);
    record.data.state[0] = limitThreads;
    record.data.state[1] = limitCores;
    // The count is checked before anything is copied out, so callers can walk that many pairs: 64
    // pass, 65 fail.
    if (!SendInstrEscape(record) || record.data.pairCount > SExecutionLimits::kMaxPairs)
        return false;
    limits = record.data;
    return true;
}

bool SendMetricsCommand14(uint64_t argument, SMetricsCommand14Answer& answer) {
    // Made without MakeRequest, which would set the instrumentation's command word. The subcommand
    // goes out as 0 and comes back as the first word of the answer.
    Record<STwoWords> record{};
    record.command = kMetricsCommand14;
    record.data.argument = argument;
    if (!SendInstrEscape(record))
        return false;
    answer = {{record.subcommand, record.data.answer[0], record.data.answer[1]}};
    return true;
}
