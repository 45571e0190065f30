// What a performance tool gets while it collects. The driver is linked into this test, so that each
// one begins with a driver that has not heard of the tool.
#include "driver/open_adapter.h"
#include "platform/process.h"
#include "services/kernel_thunks.h"
#include "services/metrics/metrics_state.h"
#include "simulator/system/host.h"
#include "support/driver/driver_test.h"

namespace {

class ToolQueries : public DeviceTest {
protected:
    // The order matters: the display and its answers come first, then what earlier tests left in
    // the driver is dropped, then the files are laid out, and last the adapter is opened and can
    // find them all.
    void SetUp() override {
        sim::AddDisplay({.answerEscape = Answer});
        KmtCloseAdapter();
        MetricsInitialize();

        SMetricsConfigurationFile file{};
        WriteNewFile(file);
        file.targetProcess = GetCurrentProcessId();
        file.state = ECollectionState::Collecting;
        std::string bytes(reinterpret_cast<const char*>(&file), sizeof file);
        // The sixth word of the table that begins at byte 1176. Its index, 5, is the bit that the
        // test of the overrides expects in its answer.
        bytes[1176 + 4 * 5] = 1; // cull at SF
        sim::PutFile(R"(C:\GfxMetrics.cfg)", bytes);
        sim::PutFile(R"(C:\GfxDrvMetrics-)" + std::to_string(file.targetProcess) + ".stat",
            std::string(sizeof(SMetricsStatisticsFile), 0));

        adapter.emplace(kernel, sim::SRuntimeVersion{}, OpenAdapter);
        device.emplace(*adapter);
        device->SetRenderTarget(0, target = device->CreateRenderTarget(kSide, kSide));
    }
    // The device goes while the metrics and the adapter's handle are still there; after that both
    // are reset for the next test.
    void TearDown() override {
        device.reset();
        MetricsInitialize();
        KmtCloseAdapter();
    }

    template <class Result>
    Result Measure(HANDLE query) {
        device->BeginQuery(query);
        device->EndQuery(query);
        return device->QueryResult<Result>(query);
    }
    HANDLE Create(const char (&type)[5]) {
        return device->CreateQuery(D3DDDIQUERYTYPE(FourCc(type)));
    }

private:
    // Word 5 holds the kind of request, and for kind 10 also takes the answer. The path is copied
    // as 6 bytes, two wide characters and their closing zero.
    static NTSTATUS Answer(const D3DKMT_ESCAPE& escape) {
        auto* words = static_cast<uint32_t*>(escape.pPrivateDriverData);
        words[4] = 0;
        if (words[5] == 1) {
            std::memcpy(words + 4120 / 4, u"C:", 6);
            std::fill_n(words + 6168 / 4, 3, 1);
        }
        if (words[5] == 10)
            words[5] = 0x5; // the vertex and the pixel stage are traced
        return STATUS_SUCCESS;
    }
};
INSTANTIATE_TEST_SUITE_P(
    , ToolQueries, testing::Values(sim::kGeneration7, sim::kGeneration7_5), NameOfGeneration);

// The simulator refuses a kernel that writes a trace.
TEST_P(ToolQueries, DrawsOutsideATraceWriteNone) {
    struct STrace {
        const void* records;
        uint32_t size, count, isValid;
    };
    const HANDLE query = Create("KXKI");
    // The second colour differs, so a picture left from the first round cannot pass for the new
    // one.
    for (const D3DCOLOR colour : {0xFF336699, 0xFF996633}) {
        const auto trace = Measure<STrace>(query);
        EXPECT_NE(trace.records, nullptr);
        EXPECT_EQ(trace.count, 0u);
        EXPECT_EQ(trace.isValid, 1u);
        DrawQuad(colour);
        EXPECT_THAT(Pixel(5, 5), IsColour(colour));
    }
}

TEST_P(ToolQueries, OverridesAreSetAtTheBeginningAndUndoneAtTheEnd) {
    // Must be set before the measurement, whose commands are searched below.
    kernel.keepsSubmissions = true;
    using Result = std::array<uint64_t, 8>;
    EXPECT_EQ(Measure<Result>(Create("QWOC"))[0], 1u << 5);
    const std::vector<uint32_t>& words = kernel.Submissions().back().words;
    std::vector<uint32_t> values;
    // A write is three words: the command, the register and the value. The bound keeps all three
    // within the batch.
    for (size_t at = 0; at + 2 < words.size(); ++at) {
        if (words[at] == 0x11000001 && (words[at + 1] == 0x20C0 || words[at + 1] == 0x6B00))
            values.push_back(words[at + 2]);
    }
    // The first two values are written at the beginning and the last two at the end, in the same
    // order of registers. Bits 4 and 30 are set and then cleared, while bit 20 stands in both
    // values of its register.
    EXPECT_THAT(values, testing::ElementsAre(0x100010, 0x40000000, 0x100000, 0));
}

TEST_P(ToolQueries, TheToolCountsOnWhenAProgramDestroysItsQuery) {
    using Funcs = D3DDDI_DEVICEFUNCS;
    kernel.keepsSubmissions = true;
    constexpr uint32_t kCountVertexFetch = 0x680B0001;
    // Looks for the counting command in the batch of a fresh draw, since the state of the tool
    // shows in nothing else here. It must be there before a program has any query and still after
    // its query is gone.
    const auto isCounting = [&] {
        DrawQuad();
        device->Flush();
        return std::ranges::count(kernel.Submissions().back().words, kCountVertexFetch) > 0;
    };
    EXPECT_TRUE(isCounting());
    D3DDDIARG_CREATEQUERY query = {D3DDDIQUERYTYPE_OCCLUSION, nullptr};
    EXPECT_EQ(device->Call(&Funcs::pfnCreateQuery, &query), S_OK);
    EXPECT_EQ(device->Call(&Funcs::pfnDestroyQuery, query.hQuery), S_OK);
    EXPECT_TRUE(isCounting());
}

} // namespace
