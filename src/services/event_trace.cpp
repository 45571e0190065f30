/*
 * Registers the process as an event provider and sends the events of traced entries to the logger
 * of the controller that enabled it. The registry switches, the system's control callback and
 * SetTraceCollection each keep their own obstacle bit in the shared eventTraceState, so that
 * IsTraceActive can test them all as one byte. An event that passes reaches SendTraceEvent, which
 * still checks its category before it builds a record. Registrations are counted under a mutex;
 * the state is atomic and is read without it.
 */
#include "services/event_trace.h"

#include <iterator>

#include "platform/errors.h"
#include "platform/registry.h"
#include "services/slim_lock.h"

constinit SEventTraceState eventTraceState;

namespace {

constexpr GUID kProvider{
    0x127327A4, 0x07D1, 0x408B, {0xBA, 0xBC, 0x7A, 0xE8, 0x9E, 0xA9, 0xB3, 0x78}};

constexpr char kSwitchesKey[] = "SOFTWARE\\Tavrik\\EventTrace";
constexpr char kMasterSwitch[] = "UmdEnableAll";
constexpr struct {
    ETraceCategory category;
    const char* name;
} kSwitches[] = {
    {ETraceCategory::Adapter, "UmdEnableApiAdapter"},
    {ETraceCategory::Render, "UmdEnableApiRender"},
    {ETraceCategory::Resource, "UmdEnableApiResource"},
    {ETraceCategory::State, "UmdEnableApiState"},
    {ETraceCategory::Query, "UmdEnableApiQuery"},
    {ETraceCategory::FrontEnd, "UmdEnableD3d"},
    {ETraceCategory::HardwareLayer, "UmdEnableDovr3d"},
    {ETraceCategory::Video, "UmdEnableDxva"},
    {ETraceCategory::OpenGl, "UmdEnableOGL"},
};

constexpr uint32_t kAllCategories = ~0u;

// The record of an event that the logger is handed.
struct SEventRecord {
    EVENT_TRACE_HEADER header;
    uint8_t arguments[kMaxTraceArgumentSize];
};
// 48 bytes of header and 64 of arguments, with no gap between them: the header's Size counts both
// as one run.
static_assert(sizeof(SEventRecord) == 112);

// `users` counts registrations not yet undone. It can be above 0 while `handle` is 0, when the
// system refused the registration.
struct SRegistration {
    CSlimLock mutex;
    uint32_t users = 0;
    TRACEHANDLE handle = 0;
    TRACE_GUID_REGISTRATION classes[kTraceEventCount] = {};
};
constinit SRegistration registration;

constexpr uint32_t CategoryBit(ETraceCategory category) {
    return 1u << static_cast<uint32_t>(category);
}

// Each branch is one atomic read-modify-write, so threads that change different bits at the same
// time don't undo each other's change.
void SetObstacle(SEventTraceState::EObstacle obstacle, bool isPresent) {
    if (isPresent)
        eventTraceState.obstacles |= obstacle;
    else
        eventTraceState.obstacles &= static_cast<uint8_t>(~obstacle);
}

// Answers `missing` when there is no such value.
DWORD ReadSwitch(HKEY key, const char* name, DWORD missing) {
    DWORD value = 0;
    DWORD size = sizeof value;
    // A value longer than four bytes makes the call fail and so counts as missing.
    return RegQueryValueExA(key, name, nullptr, nullptr, reinterpret_cast<BYTE*>(&value), &size) ==
                   ERROR_SUCCESS
               ? value
               : missing;
}

// Reads which categories of events are on: all without the registry key or with a master switch of
// 1, else those whose own switch is 1.
void ReadSwitches() {
    uint32_t categories = kAllCategories;
    bool isOff = false;
    HKEY key;
    if (RegOpenKeyExA(HKEY_LOCAL_MACHINE, kSwitchesKey, 0, KEY_QUERY_VALUE, &key) ==
        ERROR_SUCCESS) {
        // Stands in for a missing master switch. Any value but 0 and 1 has the same effect: if
        // only UmdEnableApiRender is 1, categories becomes 1 << 2 = 4.
        constexpr DWORD kEachByItself = 2;
        const DWORD all = ReadSwitch(key, kMasterSwitch, kEachByItself);
        isOff = all == 0;
        if (all != 1) {
            categories = 0;
            for (const auto& [category, name] : kSwitches)
                if (ReadSwitch(key, name, 0) == 1)
                    categories |= CategoryBit(category);
        }
        RegCloseKey(key);
    }
    eventTraceState.categories = categories;
    SetObstacle(SEventTraceState::SwitchedOff, isOff);
}

void ForgetController() {
    SetObstacle(SEventTraceState::NoController, true);
    eventTraceState.logger = 0;
}

// Runs on a thread of the system, also while the mutex of the registration is held.
ULONG EventTraceControlCallback(ULONG request, void*, ULONG* bufferSize, void* buffer) {
    *bufferSize = 0;
    // Nothing here may take the registration's mutex: EventTraceRegister holds it during
    // RegisterTraceGuidsA, which can wait for this callback.
    switch (request) {
    case WMI_ENABLE_EVENTS: {
        const TRACEHANDLE logger = GetTraceLoggerHandle(buffer);
        eventTraceState.logger = logger;
        eventTraceState.enableLevel = GetTraceEnableLevel(logger);
        eventTraceState.enableFlags = GetTraceEnableFlags(logger);
        // Comes last, so that events don't start before the logger is stored.
        SetObstacle(SEventTraceState::NoController, false);
        return ERROR_SUCCESS;
    }
    case WMI_DISABLE_EVENTS:
        ForgetController();
        return ERROR_SUCCESS;
    default:
        return ERROR_INVALID_PARAMETER;
    }
}

} // namespace

void EventTraceRegister() {
    std::lock_guard lock(registration.mutex);
    ReadSwitches();
    ++registration.users;
    // Tests the handle and not the count, so that the next user tries again after a failed
    // registration.
    if (registration.handle)
        return;
    // A controller that stopped tracing while nobody was registered could not say so.
    ForgetController();
    for (uint32_t i = 0; i < kTraceEventCount; ++i)
        registration.classes[i] = {&kTraceEventClasses[i].id, nullptr};
    // The controller is forgotten before this call, not after it: one that is already waiting can
    // enable the provider during the call, and a later reset would undo that.
    if (RegisterTraceGuidsA(EventTraceControlCallback, nullptr, &kProvider, kTraceEventCount,
            registration.classes, nullptr, nullptr, &registration.handle) != ERROR_SUCCESS)
        registration.handle = 0;
}

// When the last user goes, nobody sends events any more. The logger stays known until somebody
// registers again.
void EventTraceUnregister() {
    std::lock_guard lock(registration.mutex);
    // The test for 0 comes before the decrement, so a surplus call can't wrap the count. With two
    // users the first call leaves 1 and returns; the second goes on to unregister.
    if (registration.users == 0 || --registration.users > 0 || !registration.handle)
        return;
    UnregisterTraceGuids(registration.handle);
    registration.handle = 0;
}

void SetTraceCollection(bool isActive) {
    SetObstacle(SEventTraceState::NoCollection, !isActive);
}

void SendTraceEvent(
    ETraceEvent event, ETracePhase phase, std::span<const uint8_t> arguments) noexcept {
    const auto number = static_cast<uint32_t>(event);
    // Keeps the index inside the table and the copy inside the record; 64 bytes of arguments still
    // fit.
    if (number >= kTraceEventCount || arguments.size() > kMaxTraceArgumentSize)
        return;
    const STraceEventClass& eventClass = kTraceEventClasses[number];
    if (!(eventTraceState.categories & CategoryBit(eventClass.category)))
        return;

    constexpr size_t kArgumentUnit = 4;
    SEventRecord record{};
    // Rounds the arguments up to whole units: 5 bytes count as 8, which gives a Size of 56. The
    // added bytes are zero because the record starts zeroed.
    record.header.Size =
        static_cast<USHORT>(sizeof record.header +
                            (arguments.size() + kArgumentUnit - 1) / kArgumentUnit * kArgumentUnit);
    record.header.Class.Type = static_cast<UCHAR>(phase);
    record.header.Guid = eventClass.id;
    // Tells TraceEvent that the header holds the class GUID itself.
    record.header.Flags = WNODE_FLAG_TRACED_GUID;
    std::copy(arguments.begin(), arguments.end(), record.arguments);
    TraceEvent(eventTraceState.logger, &record.header);
}
