// The kernel-mode driver as the instrumentation meets it: behind the primary display, with answers
// that a test gives, and every record kept as it came.
#pragma once

#include <cstring>
#include <functional>
#include <map>
#include <vector>

#include "services/kernel_thunks.h"
#include "services/metrics/metrics_state.h"
#include "support/machine.h"

// 32-bit words of a record by their offsets.
using Words = std::map<uint32_t, uint32_t>;

// A record as the driver got it.
class CRecordBytes {
public:
    explicit CRecordBytes(const D3DKMT_ESCAPE& escape)
        : bytes_(static_cast<const uint8_t*>(escape.pPrivateDriverData),
              static_cast<const uint8_t*>(escape.pPrivateDriverData) +
                  escape.PrivateDriverDataSize) {}

    size_t GetSize() const { return bytes_.size(); }

    uint32_t GetWord(uint32_t offset) const {
        uint32_t word = 0;
        if (offset + sizeof word <= bytes_.size())
            std::memcpy(&word, bytes_.data() + offset, sizeof word);
        return word;
    }

    // All that aren't 0.
    Words GetWords() const {
        Words words;
        for (uint32_t offset = 0; offset < bytes_.size(); offset += sizeof(uint32_t))
            if (const uint32_t word = GetWord(offset))
                words[offset] = word;
        return words;
    }

private:
    std::vector<uint8_t> bytes_;
};

class InstrumentationTest : public MachineTest {
protected:
    static constexpr uint32_t kFamily = 0x10000;

    InstrumentationTest() {
        sim::AddDisplay({.answerEscape = [this](const D3DKMT_ESCAPE& e) { return Answer(e); }});
        KmtCloseAdapter();
        MetricsInitialize();
    }
    ~InstrumentationTest() override {
        MetricsInitialize();
        KmtCloseAdapter();
        EXPECT_EQ(sim::CountOpenHandles(), 0u);
    }

    // What the driver puts into the record of a subcommand, or of a command without one. The others
    // are refused with a status.
    std::map<uint32_t, Words> answers;
    std::vector<CRecordBytes> records;
    NTSTATUS status = STATUS_SUCCESS;

private:
    NTSTATUS Answer(const D3DKMT_ESCAPE& escape) {
        records.emplace_back(escape);
        const CRecordBytes& record = records.back();
        const uint32_t command = record.GetWord(16);
        const auto answer = answers.find(command == kFamily ? record.GetWord(20) : command);
        const auto put = [&](uint32_t offset, uint32_t word) {
            std::memcpy(
                static_cast<uint8_t*>(escape.pPrivateDriverData) + offset, &word, sizeof word);
        };
        put(16, answer == answers.end());
        if (answer != answers.end())
            for (const auto& [offset, word] : answer->second)
                put(offset, word);
        return status;
    }
};
