// What can be asked of the GPU, and the answers.
#pragma once

#include <array>
#include <cstdint>

namespace Dovr3D {

enum class EQueryType : uint32_t {
    Event = 1,
    Occlusion = 2,
    OcclusionPredicate = 3,
    Timestamp = 4,
    TimestampDisjoint = 5,
    PipelineStatistics = 6,
    StreamStatistics = 7, // of stream 0
    AnyStreamOverflow = 8,
    // The statistics and the overflow of each single stream, from 0 to 3. Not all of these numbers
    // have a name.
    Stream0Statistics = 9,
    Stream0Overflow = 10,
    Stream3Overflow = 16,
    // The counters of hardware older than generation 6.
    LegacyCounters = 17,
    // The performance counters of each generation, in counter set 0. The sets 1 to 3 have the next
    // three numbers.
    Vorn6Counters = 18,
    Vorn7Counters = 22,
    KernelTrace = 26,
    KernelCapture = 27,
    Vorn6Overrides = 28,
    Vorn7Overrides = 29,
    ToolValues = 30,
};

inline constexpr uint32_t kCounterSetCount = 4;

constexpr EQueryType operator+(EQueryType first, uint32_t steps) {
    return EQueryType{static_cast<uint32_t>(first) + steps};
}
constexpr uint32_t operator-(EQueryType type, EQueryType first) {
    return static_cast<uint32_t>(type) - static_cast<uint32_t>(first);
}

struct STimestampRate {
    uint64_t frequency;
    uint64_t isDisjoint;
};

struct SPipelineStatistics {
    uint64_t inputVertices;
    uint64_t inputPrimitives;
    uint64_t vertexInvocations;
    uint64_t geometryInvocations;
    uint64_t geometryPrimitives;
    uint64_t clipperInvocations;
    uint64_t clipperPrimitives;
    uint64_t pixelInvocations;
    uint64_t hullInvocations;
    uint64_t domainInvocations;
    uint64_t computeInvocations;
};

struct SStreamStatistics {
    uint64_t primitivesWritten;
    uint64_t storageNeeded;
};

// The elapsed time comes first; what the other values count depends on the counter set.
using CCounterValues = std::array<uint64_t, 67>;

struct SKernelTraceResult {
    const void* records; // until the query is begun again
    uint32_t size;
    uint32_t recordCount;
    uint32_t isValid;
};

struct SOverrideResult {
    uint64_t flags;
    uint32_t limits[14];
};

// A query's result. Its type decides which member is valid.
union UQueryResult {
    CCounterValues counters;
    bool isComplete;
    uint64_t samples;
    uint64_t timestamp;
    STimestampRate rate;
    SPipelineStatistics statistics;
    SStreamStatistics stream;
    SKernelTraceResult trace;
    SOverrideResult overrides;
    uint32_t toolValues[2];
};

} // namespace Dovr3D
