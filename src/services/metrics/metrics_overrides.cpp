/*
 * Decides which pipeline overrides hold in this process and turns them into register writes.
 * IsOverrideActive answers for one override from the tool's request word, and remembers in the
 * metrics state which process it was last applied by. BuildOverrideRegisterLists instead reads the
 * words in targetOverrides, collects a list of registers that sets the active overrides and one
 * that clears them, and adds the limits of the execution units. Both take the metrics mutex
 * themselves, and the helpers that touch the metrics state rely on it being held.
 */
#include "services/metrics/metrics_overrides.h"

#include <algorithm>
#include <span>

#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_state.h"
#include "services/process_identity.h"

namespace {

// Bits of SOverrideRegisters::flags. Each of the other overrides has the bit of its own number.
constexpr uint32_t kThreadsFlag = 1u << 8;
// The two limits are crossed against their enumerators: LimitThreads is number 7 but has bit 8,
// and LimitCores is number 8 but has bit 7. OverrideBit therefore serves to test the target
// overrides for them, not to report them in flags.
constexpr uint32_t kCoresFlag = 1u << 7;

// Which instructions the command streamer skips. The upper half of a value selects the bits of the
// lower half that change.
constexpr uint32_t kPipelineMode = 0x20C0;

struct SOverridePairs {
    std::span<const SRegisterPair> set;
    std::span<const SRegisterPair> clear;
};

// The upper half 0x1C selects bits 2 to 4 and the lower half 0x1C sets them. The clearing value
// 0x1C0000 selects the same bits and writes zeros. The culling overrides use bit 4 alone.
constexpr SRegisterPair kNullHardwareSet[] = {{kPipelineMode, 0x1C001C}};
constexpr SRegisterPair kNullHardwareClear[] = {{kPipelineMode, 0x1C0000}};
constexpr SRegisterPair kVertexFetchSet[] = {{kPipelineMode, 0x100010}, {0x6500, 0x40000000}};
constexpr SRegisterPair kVertexFetchClear[] = {{kPipelineMode, 0x100000}, {0x6500, 0}};
constexpr SRegisterPair kSetupSet[] = {{kPipelineMode, 0x100010}, {0x6B00, 0x40000000}};
constexpr SRegisterPair kSetupClear[] = {{kPipelineMode, 0x100000}, {0x6B00, 0}};
constexpr SRegisterPair kWindower3Set[] = {{kPipelineMode, 0x100010}, {0x6C00, 0x2000000}};
constexpr SRegisterPair kWindower3Clear[] = {{kPipelineMode, 0x100000}, {0x6C00, 0}};
constexpr SRegisterPair kWindowerSet[] = {{kPipelineMode, 0x100010}, {0x7400, 0x2000000}};
constexpr SRegisterPair kWindowerClear[] = {{kPipelineMode, 0x100000}, {0x7400, 0}};

// The registers that set and clear an override. Empty for an override that takes more than
// registers of its own.
SOverridePairs GetPairs(EMetricsOverride override, uint32_t architecture) {
    switch (override) {
    case EMetricsOverride::NullHardware:
        return {kNullHardwareSet, kNullHardwareClear};
    case EMetricsOverride::CullAtVertexFetch:
        return {kVertexFetchSet, kVertexFetchClear};
    case EMetricsOverride::CullAtSetup:
        return {kSetupSet, kSetupClear};
    case EMetricsOverride::CullAtWindower:
        // While the architecture is unknown the right register is unknown too, so the override
        // yields no pairs and the caller leaves its flag off as well.
        if (architecture == kUnknownArchitecture)
            return {};
        return architecture == kCounterArchitecture3
                   ? SOverridePairs{kWindower3Set, kWindower3Clear}
                   : SOverridePairs{kWindowerSet, kWindowerClear};
    default:
        return {};
    }
}

// Pairs beyond the 128th are dropped without notice. The overrides with registers of their own add
// at most 1 + 2 + 2 + 2 = 7, which leaves 121 places for the limits.
void Append(SRegisterList& list, std::span<const SRegisterPair> pairs) {
    for (const SRegisterPair& pair : pairs)
        if (list.count < SRegisterList::kMaxPairs)
            list.pairs[list.count++] = pair;
}

// Which overrides are on in this process, a bit for each.
uint32_t FindTargetOverrides() {
    const SMetricsConfigurationFile* configuration = metricsState.GetConfiguration();
    // Statistics are found only when a configuration is mapped, so this test also covers the
    // configuration pointer that the loop reads through.
    if (!IsInstrAllowed() || !metricsState.FindStatistics())
        return 0;
    uint32_t overrides = 0;
    // Apart from the changed bit the word must be exactly 1: 0x10000001 counts as on, 3 does not.
    for (uint32_t i = 0; i < kMetricsOverrideCount; ++i)
        if ((ReadShared(configuration->targetOverrides[i]) & ~kOverrideChanged) == kOverrideOn)
            overrides |= 1u << i;
    return overrides;
}

constexpr uint32_t OverrideBit(EMetricsOverride override) {
    return 1u << static_cast<uint32_t>(override);
}

void LimitExecutionUnits(bool limitThreads, bool limitCores, SOverrideRegisters& registers) {
    // The flags are set before the limits are read, so they stay set when the read fails; the list
    // then gets no pairs for them and the limits stay zero.
    registers.flags |= (limitThreads ? kThreadsFlag : 0) | (limitCores ? kCoresFlag : 0);
    SExecutionLimits limits;
    if (!ReadExecutionLimits(limitThreads, limitCores, limits))
        return;
    Append(registers.set, {limits.pairs, limits.pairCount});
    std::ranges::copy(limits.state, registers.limits);
}

} // namespace

bool IsOverrideActive(EMetricsOverride override, uint32_t processId) {
    if (!IsHookActive())
        return false;
    std::lock_guard lock(metricsMutex);
    SMetricsConfigurationFile* configuration = metricsState.GetConfiguration();
    if (!configuration)
        return false;

    const auto index = static_cast<uint32_t>(override);
    // A reference into the mapped file, while word below is a private copy. Of all the changes to
    // word, only the removal of the changed bit goes back to the file.
    uint32_t& request = configuration->overrideRequests[index];
    uint32_t& appliedBy = metricsState.overrideProcesses[index];
    uint32_t word = ReadShared(request);
    if (!IsInstrAllowed())
        word &= ~kOverrideOn;

    constexpr uint32_t kNoProcess = 0xFFFFFFFE;
    const bool isOn = word & kOverrideOn;
    const bool isTarget =
        metricsState.FindStatistics() && processId == ReadShared(configuration->targetProcess);
    // Say the request is on and process 40 is the target: its first call records 40 in appliedBy
    // and answers true. If the target then becomes 41, the next call from 40 finds itself in
    // appliedBy, gives that up and answers false, though the request is still on.
    if (isTarget) {
        if (isOn && appliedBy != processId) {
            word |= kOverrideChanged;
            appliedBy = processId;
        }
    } else if (isOn && appliedBy == processId) {
        appliedBy = kNoProcess;
        word = (word & ~kOverrideOn) | kOverrideChanged;
    } else {
        word &= ~(kOverrideOn | kOverrideChanged);
    }
    // An atomic AND, so that a change that the tool makes to the other bits in the meantime isn't
    // overwritten.
    if (word & kOverrideChanged)
        std::atomic_ref(request).fetch_and(~kOverrideChanged);
    return word & kOverrideOn;
}

void BuildOverrideRegisterLists(SOverrideRegisters& registers) {
    registers = {};
    std::lock_guard lock(metricsMutex);
    // Must come before GetPairs, which chooses the windower's registers by the architecture.
    metricsState.LearnArchitecture(nullptr);
    const uint32_t overrides = FindTargetOverrides();
    for (uint32_t i = 0; i < kMetricsOverrideCount; ++i) {
        const auto override = static_cast<EMetricsOverride>(i);
        const SOverridePairs pairs = GetPairs(override, metricsState.counterArchitecture);
        // NullQuery takes no registers, yet is reported by its flag. The vertex processing
        // overrides get neither registers nor a flag here, and the limits follow after the loop.
        const bool hasFlag = !pairs.set.empty() || override == EMetricsOverride::NullQuery;
        if (!(overrides & OverrideBit(override)) || !hasFlag)
            continue;
        registers.flags |= OverrideBit(override);
        Append(registers.set, pairs.set);
        Append(registers.clear, pairs.clear);
    }
    const bool limitThreads = overrides & OverrideBit(EMetricsOverride::LimitThreads);
    const bool limitCores = overrides & OverrideBit(EMetricsOverride::LimitCores);
    if (limitThreads || limitCores)
        LimitExecutionUnits(limitThreads, limitCores, registers);
    registers.set.marker = SRegisterList::kWritten;
    registers.clear.marker = SRegisterList::kWritten;
}
