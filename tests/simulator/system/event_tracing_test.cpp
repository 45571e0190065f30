/*
 * Checks how a tracing session switches a provider on and off and collects its events. Starting a
 * session calls OnControl, which takes the session's handle from the buffer; Send passes events to
 * that handle, and sim::TakeTraceEvents hands out what arrived. The handle and the count of calls
 * are atomic because the callback can come on another thread than the one that sends.
 */
#include "platform/event_tracing.h"

#include <atomic>
#include <cstring>
#include <thread>

#include "platform/errors.h"
#include "support/machine.h"

namespace {

constexpr GUID kProvider{0x127327A4, 0x07D1, 0x408B, {1, 2, 3, 4, 5, 6, 7, 8}};
constexpr GUID kEventClass{0x41C731F3, 0x09FE, 0x49AC, {8, 7, 6, 5, 4, 3, 2, 1}};

struct SProvider {
    std::atomic<TRACEHANDLE> logger = 0;
    std::atomic<uint32_t> calls = 0;
    TRACEHANDLE registration = 0;
    TRACE_GUID_REGISTRATION classes[1] = {{&kEventClass, nullptr}};

    // Keeps callbacks from reaching a provider that is gone when a test leaves early.
    ~SProvider() { UnregisterTraceGuids(registration); }

    // The callback gets this object's address as its context, so the provider must stay where it
    // is until it is unregistered.
    ULONG Register() {
        return RegisterTraceGuidsA(
            OnControl, this, &kProvider, 1, classes, nullptr, nullptr, &registration);
    }

    // The data lies directly behind the 48 bytes of the header, so the size alone decides what is
    // sent: 48 gives no data, 52 all four bytes, and 47 is too short for a header.
    ULONG Send(uint16_t size = sizeof(EVENT_TRACE_HEADER)) {
        struct {
            EVENT_TRACE_HEADER header;
            BYTE data[4];
        } event{{}, {1, 2, 3, 0}};
        event.header.Size = size;
        event.header.Class.Type = 1;
        event.header.Guid = kEventClass;
        event.header.Flags = WNODE_FLAG_TRACED_GUID;
        return TraceEvent(logger, &event.header);
    }

    static ULONG OnControl(ULONG request, void* context, ULONG* size, void* buffer) {
        auto* provider = static_cast<SProvider*>(context);
        provider->logger = request == WMI_ENABLE_EVENTS ? GetTraceLoggerHandle(buffer) : 0;
        ++provider->calls;
        *size = 0;
        return ERROR_SUCCESS;
    }
};

using EventTracingTest = MachineTest;

TEST_F(EventTracingTest, EventsFlowWhileTheProviderIsOn) {
    SProvider provider;
    ASSERT_EQ(provider.Register(), ERROR_SUCCESS);
    EXPECT_EQ(provider.Send(), ERROR_INVALID_HANDLE);

    sim::StartTracing(kProvider, 5, 0x80000001);
    EXPECT_EQ(GetTraceEnableLevel(provider.logger), 5u);
    EXPECT_EQ(GetTraceEnableFlags(provider.logger), 0x80000001);
    EXPECT_EQ(provider.Send(), ERROR_SUCCESS);
    EXPECT_EQ(provider.Send(52), ERROR_SUCCESS);
    EXPECT_EQ(provider.Send(47), ERROR_INVALID_PARAMETER);

    const TRACEHANDLE logger = provider.logger;
    sim::StopTracing(kProvider);
    EXPECT_EQ(provider.logger, 0u);
    // Puts the old handle back, to show that the stopped session itself refuses events and not
    // just that the provider forgot it.
    provider.logger = logger;
    EXPECT_EQ(provider.Send(), ERROR_INVALID_HANDLE);

    const auto events = sim::TakeTraceEvents();
    // Of the five sends, the three that were refused leave no event.
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].header.Guid, kEventClass);
    EXPECT_TRUE(events[0].data.empty());
    EXPECT_EQ(events[1].data, (std::vector<BYTE>{1, 2, 3, 0}));
    EXPECT_TRUE(sim::TakeTraceEvents().empty());

    EXPECT_EQ(UnregisterTraceGuids(provider.registration), ERROR_SUCCESS);
    EXPECT_EQ(UnregisterTraceGuids(provider.registration), ERROR_INVALID_PARAMETER);
}

TEST_F(EventTracingTest, AProviderThatIsOnAlreadyHearsOfItWhenItRegisters) {
    sim::StartTracing(kProvider);
    SProvider provider;
    // The callback comes during the registration, as the next line sends without waiting.
    ASSERT_EQ(provider.Register(), ERROR_SUCCESS);
    EXPECT_EQ(provider.Send(), ERROR_SUCCESS);
}

TEST_F(EventTracingTest, NoCallbackComesAfterTheUnregistration) {
    std::atomic<bool> done = false;
    std::thread controller([&] {
        while (!done) {
            sim::StartTracing(kProvider);
            sim::StopTracing(kProvider);
        }
    });
    uint32_t calls = 0;
    // Goes on beyond 2000 rounds until a callback has come, since without one the test would show
    // nothing.
    for (int round = 0; round < 2000 || calls == 0; ++round) {
        auto provider = std::make_unique<SProvider>();
        provider->Register();
        provider->Send();
        // From here on the count is final. A later callback would write to a provider that the end
        // of this round destroys.
        UnregisterTraceGuids(provider->registration);
        calls += provider->calls; // and then it is gone
    }
    done = true;
    controller.join();
}

} // namespace
