// What the process shares with a performance tool: the mapped files, and what the tool has set.
//
// The functions of the metrics facility work on it under the mutex: threads that compile shaders
// record beside the one that draws, and either may find that the files have to be closed.
#pragma once

#include <cstdint>

#include "services/bounded_text.h"
#include "services/counter_math.h"
#include "services/file_mapping.h"
#include "services/instrumentation_escapes.h"
#include "services/metrics/metrics_files.h"
#include "services/slim_lock.h"

inline constexpr uint32_t kUnknownArchitecture = ~0u;

enum class ESamplingState : uint32_t {
    Off = 0,
    Armed = 1,
    Running = 2,
};

// A set of counter registers that the tool made itself.
struct SCustomCounters {
    // One less than a configuration holds: its list has an entry of its own before these.
    static constexpr uint32_t kMaxPairs = SCounterConfiguration::kMaxPairs - 1;

    uint32_t generation = 0; // tells the sets apart; 0 once nobody counts on one
    uint32_t pairCount = 0;
    SRegisterPair pairs[kMaxPairs] = {};
};

// Settings that the tool stores in this process and reads back.
struct SMetricsSettings {
    static constexpr uint32_t kRegisterCount = 24;
    static constexpr uint32_t kRegistersAtOnce = 4; // in the second table

    uint32_t counters[3] = {};
    uint32_t registers[2][kRegisterCount];
    uint32_t sampling[4] = {};
    struct {
        uint32_t mode = 1;
        uint32_t size = 0x80000;
        uint32_t others[30] = {};
    } stream;
    uint32_t samplingValue = 0;

    constexpr SMetricsSettings() {
        for (auto& table : registers)
            for (uint32_t& value : table)
                value = ~0u;
    }
};

using MetricsPath = CBoundedText<char16_t, 260>;

struct SMetricsState {
    bool isInitialized = false;

    SMappedFile configurationFile; // the hook is active while it is mapped
    SMappedFile dataFile;
    SMappedFile statisticsFile;
    uint32_t statisticsProcess = 0; // the process whose statistics are mapped
    MetricsPath folder;

    uint32_t overrideProcesses[kMetricsOverrideCount] = {}; // which process applied each one last
    uint32_t referenceCount = 0;

    uint32_t counterArchitecture = kUnknownArchitecture;
    uint32_t counterVariant = 0;
    uint32_t counterUnit = 0;
    uint32_t counterShift = 1;
    ESamplingState samplingState = ESamplingState::Off;
    SCustomCounters customCounters;
    SMetricsSettings settings;

    // Begins anew, with nothing mapped, and opens the kernel adapter.
    void Initialize();
    void InitializeOnce() {
        if (!isInitialized)
            Initialize();
    }

    void SetFolder(std::u16string_view path);
    // The paths of the tool's files. A path that is too long is cut, and not whole.
    MetricsPath GetConfigurationPath() const;
    MetricsPath GetDataPath() const;
    MetricsPath GetStatisticsPath() const;

    bool MapConfiguration(EFileCreation creation);
    bool MapData(EFileCreation creation);
    bool MapStatistics(uint32_t processId, EFileCreation creation);
    void CloseConfiguration();
    void DeleteStatistics();

    // Null while it isn't mapped.
    SMetricsConfigurationFile* GetConfiguration() const {
        return static_cast<SMetricsConfigurationFile*>(configurationFile.view);
    }
    // The statistics while the tool collects for this process, else null. Follows what the tool has
    // changed meanwhile: maps them, or closes and deletes them.
    SMetricsStatisticsFile* FindStatistics();

    // Takes a reference or gives one back. The custom counters go with the last one.
    void CountReference(bool isTaken);

    // Asks the kernel-mode driver unless the architecture is known.
    void LearnArchitecture(HANDLE device);
};

extern CSlimLock metricsMutex;
extern SMetricsState metricsState;

// Puts the state back to what the process starts with. No caller reaches this: the first function
// that needs the state does that by itself, so nothing runs while the library loads.
void MetricsInitialize();
