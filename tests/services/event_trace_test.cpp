#include "services/event_trace.h"

#include <thread>

#include "support/machine.h"

namespace {

constexpr GUID kProvider{
    0x127327A4, 0x07D1, 0x408B, {0xBA, 0xBC, 0x7A, 0xE8, 0x9E, 0xA9, 0xB3, 0x78}};
constexpr char kSwitches[] = R"(SOFTWARE\Tavrik\EventTrace)";

class EventTraceTest : public MachineTest {
protected:
    EventTraceTest() { SetTraceCollection(true); }
    ~EventTraceTest() override {
        while (opened_ > 0)
            Close();
        SetTraceCollection(false);
    }

    void Open() {
        EventTraceRegister();
        ++opened_;
    }
    void Close() {
        EventTraceUnregister();
        --opened_;
    }

    static void Switch(const char* name, DWORD value) {
        sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kSwitches, name, value);
    }

    // The numbers of all events that go out.
    static std::vector<uint32_t> SendAll() {
        sim::TakeTraceEvents();
        std::vector<uint32_t> sent;
        for (uint32_t i = 0; i < kTraceEventCount; ++i) {
            TraceApiEvent(static_cast<ETraceEvent>(i), ETracePhase::Marker);
            if (!sim::TakeTraceEvents().empty())
                sent.push_back(i);
        }
        return sent;
    }

private:
    int opened_ = 0;
};

std::vector<uint32_t> Numbers(std::initializer_list<std::pair<uint32_t, uint32_t>> ranges) {
    std::vector<uint32_t> numbers;
    for (const auto& [first, last] : ranges)
        for (uint32_t i = first; i <= last; ++i)
            numbers.push_back(i);
    return numbers;
}

TEST_F(EventTraceTest, AnEventTellsItsClassAndPhase) {
    Open();
    sim::StartTracing(kProvider, 5, 0x80000001);
    EXPECT_EQ(eventTraceState.enableLevel, 5u);
    EXPECT_EQ(eventTraceState.enableFlags, 0x80000001);
    const auto entry = [](bool hasDevice) {
        CTraceScope trace(ETraceEvent::OpenAdapter);
        return hasDevice ? 1 : trace.WithoutEnd(2);
    };
    EXPECT_EQ(entry(true), 1);
    EXPECT_EQ(entry(false), 2);
    TraceApiEvent(ETraceEvent::EndOfFrame, ETracePhase::Marker);

    const auto events = sim::TakeTraceEvents();
    ASSERT_EQ(events.size(), 4u);
    constexpr GUID kOpenAdapter{
        0x41C731F3, 0x09FE, 0x49AC, {0x9B, 0x79, 0x9D, 0x24, 0x3D, 0x6A, 0xB8, 0xC6}};
    constexpr GUID kEndOfFrame{
        0x9C965DB7, 0xB6E5, 0x4B0B, {0x93, 0x83, 0xF8, 0xA0, 0x73, 0x13, 0x9E, 0x7F}};
    constexpr int kTypes[] = {1, 2, 1, 0};
    for (size_t i = 0; i < events.size(); ++i) {
        const EVENT_TRACE_HEADER& header = events[i].header;
        EXPECT_EQ(header.Size, 48u);
        EXPECT_EQ(header.Class.Type, kTypes[i]);
        EXPECT_EQ(header.Guid, i < 3 ? kOpenAdapter : kEndOfFrame);
        EXPECT_EQ(header.Flags, 0x20000u);
    }
}

TEST_F(EventTraceTest, ArgumentsArePackedAndFilledUpToWords) {
    Open();
    sim::StartTracing(kProvider);
    TraceApiEvent(ETraceEvent::Flush, ETracePhase::Begin, uint16_t{0x0201}, uint8_t{3});
    TraceApiEvent(ETraceEvent::Flush, ETracePhase::Begin, ~0ull, ~0ull, ~0ull, ~0ull, ~0ull, ~0ull,
        ~0ull, ~0ull);
    TraceApiEvent(static_cast<ETraceEvent>(kTraceEventCount), ETracePhase::Begin);
    const auto events = sim::TakeTraceEvents();
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].header.Size, 52u);
    EXPECT_EQ(events[0].data, (std::vector<BYTE>{1, 2, 3, 0}));
    EXPECT_EQ(events[1].data, std::vector<BYTE>(64, 0xFF));
}

TEST_F(EventTraceTest, EachCategoryHasItsSwitchAndEvents) {
    struct {
        const char* name;
        std::vector<uint32_t> events;
    } const cases[] = {
        {"UmdEnableApiAdapter", Numbers({{1, 4}, {15, 16}})},
        {"UmdEnableApiRender", Numbers({{5, 14}, {27, 27}, {30, 30}, {45, 50}, {57, 65}})},
        {"UmdEnableApiResource", Numbers({{18, 24}, {83, 85}})},
        {"UmdEnableApiState", Numbers({{17, 17}, {28, 29}, {31, 44}, {54, 56}, {66, 82}})},
        {"UmdEnableApiQuery", Numbers({{25, 26}, {51, 53}})},
        {"UmdEnableD3d", Numbers({{0, 0}})},
        {"UmdEnableDovr3d", Numbers({{191, 196}})},
        {"UmdEnableDxva", Numbers({{86, 190}})},
        {"UmdEnableOGL", {}},
    };
    sim::StartTracing(kProvider);
    Switch("UmdEnableAll", 2);
    for (const auto& c : cases) {
        Switch(c.name, 1);
        Open();
        EXPECT_EQ(SendAll(), c.events) << c.name;
        Switch(c.name, 5);
    }
    Open();
    EXPECT_TRUE(SendAll().empty());
}

TEST_F(EventTraceTest, TheMasterSwitchIsReadAnewByEveryOpen) {
    const std::vector<uint32_t> all = Numbers({{0, kTraceEventCount - 1}});
    Open();
    sim::StartTracing(kProvider);
    EXPECT_EQ(SendAll(), all); // without a key

    Switch("UmdEnableAll", 0);
    Switch("UmdEnableApiRender", 1);
    EXPECT_EQ(SendAll(), all);
    Open();
    EXPECT_FALSE(IsTraceActive());
    sim::StartTracing(kProvider);
    EXPECT_TRUE(SendAll().empty());

    Switch("UmdEnableAll", 1);
    Open();
    EXPECT_EQ(SendAll(), all);
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

TEST_F(EventTraceTest, EventsNeedAControllerAndACollection) {
    Open();
    EXPECT_FALSE(IsTraceActive());
    sim::StartTracing(kProvider);
    EXPECT_TRUE(IsTraceActive());
    SetTraceCollection(false);
    EXPECT_FALSE(IsTraceActive());
    SetTraceCollection(true);
    EXPECT_TRUE(IsTraceActive());
    sim::StopTracing(kProvider);
    EXPECT_FALSE(IsTraceActive());
    EXPECT_EQ(eventTraceState.logger, 0u);
}

// What a controller does now reaches the driver only while it is registered.
TEST_F(EventTraceTest, TheProcessIsOneProviderWhileAnyAdapterIsOpen) {
    Open();
    Open();
    Close();
    sim::StartTracing(kProvider);
    EXPECT_TRUE(IsTraceActive());

    Close();
    TraceApiEvent(ETraceEvent::CloseAdapter, ETracePhase::End);
    EXPECT_EQ(sim::TakeTraceEvents().size(), 1u);
    sim::StopTracing(kProvider);
    EXPECT_TRUE(IsTraceActive()); // nobody could say that it stopped

    EventTraceUnregister(); // one too many
    Open();
    EXPECT_FALSE(IsTraceActive());
    sim::StartTracing(kProvider);
    EXPECT_TRUE(IsTraceActive());
}

TEST_F(EventTraceTest, ControllersComeAndGoWhileThreadsSend) {
    Open();
    std::atomic<bool> done = false;
    std::thread sender([&] {
        while (!done)
            CTraceScope trace(ETraceEvent::DrawPrimitive);
    });
    size_t received = 0;
    for (int round = 0; round < 200 || received == 0; ++round) {
        sim::StartTracing(kProvider);
        Open();
        Close();
        sim::StopTracing(kProvider);
        received += sim::TakeTraceEvents().size();
    }
    done = true;
    sender.join();
}

TEST(EventTraceClasses, AreDistinctButForTwoPairs) {
    std::vector<std::pair<uint32_t, uint32_t>> alike;
    for (uint32_t i = 0; i < kTraceEventCount; ++i)
        for (uint32_t j = i + 1; j < kTraceEventCount; ++j)
            if (kTraceEventClasses[i].id == kTraceEventClasses[j].id)
                alike.push_back({i, j});
    EXPECT_EQ(alike, (std::vector<std::pair<uint32_t, uint32_t>>{{50, 51}, {93, 94}}));
}

} // namespace
