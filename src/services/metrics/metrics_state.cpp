/*
 * Holds the one metrics state of the process and manages the mappings of its three files.
 * FindStatistics is the centre: it reads the collection's state from the configuration, then maps,
 * keeps or deletes the statistics file to match. The methods take no lock themselves, so callers
 * hold metricsMutex, as MetricsInitialize does.
 */
#include "services/metrics/metrics_state.h"

#include "services/event_trace.h"
#include "services/process_identity.h"

constinit CSlimLock metricsMutex;
constinit SMetricsState metricsState;

namespace {

// Maps one of the files; one that is made gets its head.
template <class File>
bool MapMetricsFile(const MetricsPath& path, EFileCreation creation, SMappedFile& record) {
    // The tool has the files open for reading and writing at the same time, so both must be
    // shared.
    constexpr uint32_t kShared = FILE_SHARE_READ | FILE_SHARE_WRITE;
    if (!path.IsWhole() || !MapFileView(path.Terminated(), sizeof(File), kShared, creation, record))
        return false;
    // Only a file made here gets its head; one that is opened keeps what it holds.
    if (creation == EFileCreation::CreateAlways)
        WriteNewFile(*static_cast<File*>(record.view));
    return true;
}

MetricsPath StartPath(std::u16string_view folder) {
    MetricsPath path;
    path += u"\\??\\";
    path += folder;
    if (!folder.ends_with(u'\\'))
        path += u"\\";
    return path;
}

} // namespace

void SMetricsState::Initialize() {
    // The views are released before the assignment below resets the members that record them. The
    // reset also empties the folder, so SetFolder has to come after this.
    CloseConfiguration();
    UnmapFileView(dataFile);
    UnmapFileView(statisticsFile);
    *this = {};
    InstrProcessInit();
    InstrRecordProcessId();
    isInitialized = true;
}

void SMetricsState::SetFolder(std::u16string_view path) {
    folder.Clear();
    folder += path;
}

MetricsPath SMetricsState::GetConfigurationPath() const {
    return StartPath(folder.GetView()) += u"GfxMetrics.cfg";
}

MetricsPath SMetricsState::GetDataPath() const {
    return StartPath(folder.GetView()) += u"GfxMetrics.dat";
}

MetricsPath SMetricsState::GetStatisticsPath() const {
    MetricsPath path = StartPath(folder.GetView());
    path += u"GfxDrvMetrics-";
    path += statisticsProcess;
    path += u".stat";
    return path;
}

bool SMetricsState::MapConfiguration(EFileCreation creation) {
    if (!MapMetricsFile<SMetricsConfigurationFile>(
            GetConfigurationPath(), creation, configurationFile))
        return false;
    SetTraceCollection(true);
    return true;
}

bool SMetricsState::MapData(EFileCreation creation) {
    return MapMetricsFile<SMetricsDataFile>(GetDataPath(), creation, dataFile);
}

bool SMetricsState::MapStatistics(uint32_t processId, EFileCreation creation) {
    UnmapFileView(statisticsFile);
    // Must be set before the path is built, since GetStatisticsPath takes the process's number
    // from it.
    statisticsProcess = processId;
    return MapMetricsFile<SMetricsStatisticsFile>(GetStatisticsPath(), creation, statisticsFile);
}

void SMetricsState::CloseConfiguration() {
    SetTraceCollection(false);
    UnmapFileView(configurationFile);
}

void SMetricsState::DeleteStatistics() {
    if (!statisticsFile.view)
        return;
    // Windows doesn't delete a file while a view of it is mapped, so the view goes first.
    UnmapFileView(statisticsFile);
    DeleteFileW(GetStatisticsPath().Terminated());
}

// The pointer holds only under the mutex, as a later call may delete the file. It is null without
// a configuration, for a process that isn't the target, and while the state is Changing, which
// leaves the file alone.
SMetricsStatisticsFile* SMetricsState::FindStatistics() {
    const SMetricsConfigurationFile* configuration = GetConfiguration();
    if (!configuration)
        return nullptr;
    switch (ReadShared(configuration->state)) {
    case ECollectionState::Idle:
    case ECollectionState::Stopping:
        DeleteStatistics();
        return nullptr;
    case ECollectionState::Collecting: {
        const uint32_t processId = GetInstrProcessId();
        if (ReadShared(configuration->targetProcess) != processId)
            return nullptr;
        const bool isMapped = statisticsFile.view && statisticsProcess == processId;
        // Opens but never creates, so a collection whose statistics file doesn't exist yet counts
        // as not running.
        if (!isMapped && !MapStatistics(processId, EFileCreation::OpenExisting))
            return nullptr;
        return static_cast<SMetricsStatisticsFile*>(statisticsFile.view);
    }
    default:
        return nullptr;
    }
}

// A release at zero stays at zero instead of wrapping round. Whenever the count is zero
// afterwards, the generation of the custom counters is reset.
void SMetricsState::CountReference(bool isTaken) {
    if (isTaken)
        ++referenceCount;
    else if (referenceCount > 0)
        --referenceCount;
    if (referenceCount == 0)
        customCounters.generation = 0;
}

// Asks only while the architecture is unknown, so it can be called before each use.
void SMetricsState::LearnArchitecture(HANDLE device) {
    if (counterArchitecture == kUnknownArchitecture)
        ReadCounterArchitecture(device, counterArchitecture, counterVariant);
}

void MetricsInitialize() {
    std::lock_guard lock(metricsMutex);
    metricsState.Initialize();
}
