// A performance tool beside the driver, with its files in C:\tool.
#pragma once

#include <optional>
#include <string>

#include "platform/process.h"
#include "services/instrumentation_driver.h"
#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_files.h"
#include "services/process_identity.h"

// One of the tool's files, mapped into the tool.
template <class File>
class CToolFile {
public:
    explicit CToolFile(const std::string& name) : name_("C:\\tool\\" + name) {
        // The file has to be there first, since the mapping opens only what exists; WriteNewFile
        // then fills the view.
        sim::PutFile(name_, "");
        // Widens byte by byte, which is right for ASCII names alone.
        const std::u16string path(name_.begin(), name_.end());
        EXPECT_TRUE(MapFileView(path.c_str(), sizeof(File), FILE_SHARE_READ | FILE_SHARE_WRITE,
            EFileCreation::OpenExisting, record_));
        WriteNewFile(*operator->());
    }
    // Runs after Close() too, so UnmapFileView has to accept a record that it has already
    // unmapped.
    ~CToolFile() { UnmapFileView(record_); }

    File* operator->() { return static_cast<File*>(record_.view); }

    // Closed before the driver may delete it.
    void Close() { UnmapFileView(record_); }
    // Asks for the file by name, so the answer holds after Close() as well.
    bool Exists() const { return sim::FileContent(name_).has_value(); }

private:
    std::string name_;
    SMappedFile record_;
};

class PerformanceToolTest : public InstrumentationTest {
protected:
    PerformanceToolTest() {
        configuration->targetProcess = kProcess;
        configuration->state = ECollectionState::Collecting;
        for (uint32_t& enabled : configuration->enabled)
            enabled = 1;
        AnswerDiscovery(R"(C:\tool)");
    }

    // What the driver tells of the tool.
    void AnswerDiscovery(
        std::string_view folder, uint32_t isAllowed = 1, uint32_t isReferenced = 1) {
        Words words{{6168, 1}, {6172, isAllowed}, {6176, isReferenced}};
        // The folder is stored as 16-bit characters, two to a word, the first in the lower half:
        // character 3 goes to the upper half of the word at 4124.
        for (uint32_t i = 0; i < folder.size(); ++i)
            words[4120 + i / 2 * 4] |= uint32_t{static_cast<uint8_t>(folder[i])} << i % 2 * 16;
        answers[1] = words;
    }

    // The order of these members matters: the name needs the process number, and the statistics
    // file needs the name.
    const uint32_t kProcess = GetCurrentProcessId();
    const std::string kStatisticsName = "GfxDrvMetrics-" + std::to_string(kProcess) + ".stat";

    CToolFile<SMetricsConfigurationFile> configuration{"GfxMetrics.cfg"};
    CToolFile<SMetricsStatisticsFile> statistics{kStatisticsName};
};
