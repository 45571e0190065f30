// Which exits of the device functions send their end event.
#include "d3d9/device/entries/device_entries.h"
#include "platform/d3dddi_state.h"
#include "services/event_trace.h"
#include "support/driver/driver_test.h"

namespace {

using testing::ElementsAre;

constexpr GUID kProvider{
    0x127327A4, 0x07D1, 0x408B, {0xBA, 0xBC, 0x7A, 0xE8, 0x9E, 0xA9, 0xB3, 0x78}};
// The values that Windows event tracing uses for the start and end types.
constexpr int kBegin = 1, kEnd = 2;

using EntryTrace = MachineTest;

TEST_F(EntryTrace, EndsOnlyWhereConsumersExpectIt) {
    D3DDDI_DEVICEFUNCS functions = {};
    D3d::FillStateEntries(functions);
    D3d::FillDrawEntries(functions);
    D3d::FillTraceOnlyEntries(functions);
    // The argument is not used. It makes the entry run before the body, so the events taken here
    // are those of that one call.
    const auto phases = [](HRESULT) {
        std::vector<int> sent;
        for (const sim::STraceEvent& event : sim::TakeTraceEvents())
            sent.push_back(event.header.Class.Type);
        return sent;
    };
    // The value has to be there before the registration that follows.
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, R"(SOFTWARE\Tavrik\EventTrace)", "UmdEnableAll", 1);
    EventTraceRegister();
    sim::StartTracing(kProvider);
    // A running session alone is not enough: collection is still off, and nothing is sent.
    EXPECT_THAT(phases(functions.pfnSetRenderState(nullptr, nullptr)), ElementsAre());

    SetTraceCollection(true);
    EXPECT_THAT(phases(functions.pfnSetRenderState(nullptr, nullptr)), ElementsAre(kBegin, kEnd));
    EXPECT_THAT(phases(functions.pfnValidateDevice(nullptr, nullptr)), ElementsAre(kBegin, kEnd));
    EXPECT_THAT(
        phases(functions.pfnClear(nullptr, nullptr, 0, nullptr)), ElementsAre(kBegin, kEnd));
    EXPECT_THAT(phases(functions.pfnSetTransform(nullptr, nullptr)), ElementsAre(kBegin, kEnd));
    // For these two the begin event stays alone, even though the call returns like the others.
    EXPECT_THAT(phases(functions.pfnSetTexture(nullptr, 0, nullptr)), ElementsAre(kBegin));
    EXPECT_THAT(phases(functions.pfnSetIndices(nullptr, nullptr)), ElementsAre(kBegin));
    // The switch is not part of the fixture, so it is turned off again for later tests.
    SetTraceCollection(false);
    EventTraceUnregister();
}

} // namespace
