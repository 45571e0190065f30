/*
 * Keeps the providers that the driver registered, the trace sessions that a test starts for them,
 * and the events logged in those sessions. StartTracing and StopTracing tell the provider's
 * callbacks of the change; from the header that a callback gets, the driver reads the logger's
 * handle, level and flags and passes the handle on to TraceEvent. Two locks share the work:
 * control is held around callbacks and registrations, and mutex for short accesses to sessions and
 * events. Where both are needed, control is taken first, and mutex is never held while a callback
 * runs, so a callback can log events itself.
 */
#include "platform/event_tracing.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "platform/errors.h"
#include "simulator/system/host.h"
#include "simulator/system/machine.h"

namespace sim {

namespace {

// What the control callback is given.
struct SWNodeHeader {
    ULONG bufferSize;
    ULONG providerId;
    uint64_t historicalContext; // the logger's handle
    LARGE_INTEGER timeStamp;
    GUID guid;
    ULONG clientContext;
    ULONG flags;
};
// The members fill 4 + 4 + 8 + 8 + 16 + 4 + 4 bytes without padding. Callbacks read the header
// through a bare pointer, so no member may move or change its size.
static_assert(sizeof(SWNodeHeader) == 48);

// A logger's handle carries its number and what the trace controller asked for.
constexpr int kLevelShift = 16;
// Number 1 with level 5 and flags 0x10 makes the handle 0x0000001000050001: the number is in bits
// 0 to 15, the level in 16 to 23, the flags from 32 on.
constexpr int kFlagsShift = 32;
constexpr uint64_t kLastLogger = 0xFFFF;

struct SRegistration {
    TRACEHANDLE handle;
    GUID provider;
    WMIDPREQUEST callback;
    void* context;
};

struct SSession {
    GUID provider;
    TRACEHANDLE logger;
};

struct STracing {
    // Held while callbacks run, so that none runs any more when an unregistration returns. A
    // callback may call back into here.
    std::recursive_mutex control;
    std::vector<SRegistration> registrations;
    TRACEHANDLE lastRegistration = 0;
    uint64_t lastLogger = 0;

    std::mutex mutex; // guards the other members, which writing an event needs
    std::vector<SSession> sessions;
    std::vector<STraceEvent> events;
};

// Never destroyed, so that calls from destructors of static objects still find it when the process
// ends.
STracing& Tracing() {
    static auto& tracing = *new STracing;
    return tracing;
}

// The header and its size lie on this function's stack, so the callback may use them only until it
// returns. The caller holds control but not mutex.
void Notify(const SRegistration& registration, ULONG request, TRACEHANDLE logger) {
    SWNodeHeader header{};
    header.bufferSize = sizeof header;
    header.historicalContext = logger;
    header.guid = registration.provider;
    ULONG size = sizeof header;
    registration.callback(request, registration.context, &size, &header);
}

void NotifyAll(STracing& tracing, const GUID& provider, ULONG request, TRACEHANDLE logger) {
    // The loop runs over a copy of the registrations, because a callback may add or remove some.
    for (const SRegistration& registration : std::vector(tracing.registrations))
        if (registration.provider == provider)
            Notify(registration, request, logger);
}

// Answers the handle of the provider's logger, or 0 when the provider is off.
TRACEHANDLE FindLogger(STracing& tracing, const GUID& provider) {
    std::lock_guard lock(tracing.mutex);
    const auto session = std::ranges::find(tracing.sessions, provider, &SSession::provider);
    return session == tracing.sessions.end() ? 0 : session->logger;
}

} // namespace

void StartTracing(const GUID& provider, BYTE level, uint32_t flags) {
    STracing& tracing = Tracing();
    std::lock_guard controlLock(tracing.control);
    // Ends a session that the provider may still have, so its callbacks see a disable before the
    // new enable. This takes control a second time, which a recursive mutex allows.
    StopTracing(provider);
    // Loggers are numbered from 1 on, because a handle of 0 means that the provider is off.
    tracing.lastLogger = tracing.lastLogger % kLastLogger + 1;
    const TRACEHANDLE logger =
        tracing.lastLogger | uint64_t{level} << kLevelShift | uint64_t{flags} << kFlagsShift;
    {
        // The session is entered before the callbacks run, because TraceEvent refuses a logger
        // without one and a callback may log at once. The inner block releases mutex before
        // NotifyAll.
        std::lock_guard lock(tracing.mutex);
        tracing.sessions.push_back({provider, logger});
    }
    NotifyAll(tracing, provider, WMI_ENABLE_EVENTS, logger);
}

void StopTracing(const GUID& provider) {
    STracing& tracing = Tracing();
    std::lock_guard controlLock(tracing.control);
    const TRACEHANDLE logger = FindLogger(tracing, provider);
    if (!logger)
        return;
    // The session is still listed during these calls, so a provider can log its last events while
    // it is being switched off.
    NotifyAll(tracing, provider, WMI_DISABLE_EVENTS, logger);
    std::lock_guard lock(tracing.mutex);
    std::erase_if(tracing.sessions, [&](const SSession& s) { return s.logger == logger; });
}

std::vector<STraceEvent> TakeTraceEvents() {
    STracing& tracing = Tracing();
    std::lock_guard lock(tracing.mutex);
    return std::exchange(tracing.events, {});
}

// The registrations stay: the driver made them and doesn't know that the machine is a new one.
void ResetTracing() {
    STracing& tracing = Tracing();
    std::unique_lock lock(tracing.mutex);
    // StopTracing locks control and then mutex, and it removes entries from the list. So the loop
    // needs a copy, and mutex must be free by then.
    const std::vector<SSession> sessions = tracing.sessions;
    lock.unlock();
    for (const SSession& session : sessions)
        StopTracing(session.provider);
    // Comes last, to drop also what the callbacks logged while they were being switched off.
    TakeTraceEvents();
}

} // namespace sim

ULONG RegisterTraceGuidsA(WMIDPREQUEST callback, void* context, const GUID* provider,
    ULONG classCount, TRACE_GUID_REGISTRATION* classes, const char*, const char*,
    TRACEHANDLE* registration) noexcept {
    if (!callback || !provider || !registration || classCount == 0 || !classes)
        return ERROR_INVALID_PARAMETER;
    sim::STracing& tracing = sim::Tracing();
    std::lock_guard lock(tracing.control);
    // A copy of its own, because the callback below may change the vector. Handles count up from 1
    // and are not reused after an unregistration.
    const sim::SRegistration added{++tracing.lastRegistration, *provider, callback, context};
    tracing.registrations.push_back(added);
    *registration = added.handle;
    // The classes get the handles 1, 2, 3 and so on, none of them null.
    for (ULONG i = 0; i < classCount; ++i)
        classes[i].RegHandle = reinterpret_cast<HANDLE>(uintptr_t{i} + 1);
    // A provider that registers while its session runs hears of it here, before the registration
    // returns. Since control is held from the insertion on, no StartTracing on another thread can
    // come in between and notify it twice.
    if (const TRACEHANDLE logger = sim::FindLogger(tracing, *provider))
        sim::Notify(added, WMI_ENABLE_EVENTS, logger);
    return ERROR_SUCCESS;
}

ULONG UnregisterTraceGuids(TRACEHANDLE registration) noexcept {
    sim::STracing& tracing = sim::Tracing();
    // Waits until callbacks on other threads are over. On the callback's own thread the lock is
    // granted at once, so a callback can unregister itself.
    std::lock_guard lock(tracing.control);
    return std::erase_if(tracing.registrations,
               [&](const sim::SRegistration& r) { return r.handle == registration; })
               ? ERROR_SUCCESS
               : ERROR_INVALID_PARAMETER;
}

ULONG TraceEvent(TRACEHANDLE logger, EVENT_TRACE_HEADER* event) noexcept {
    if (!event || event->Size < sizeof *event)
        return ERROR_INVALID_PARAMETER;
    if (!(event->Flags & WNODE_FLAG_TRACED_GUID))
        return ERROR_INVALID_FLAG_NUMBER;

    sim::STracing& tracing = sim::Tracing();
    std::lock_guard lock(tracing.mutex);
    const auto isLogger = [&](const sim::SSession& session) {
        // Only the 16 bits of the number are compared; level and flags play no part in finding the
        // session.
        return ((session.logger ^ logger) & sim::kLastLogger) == 0;
    };
    if (std::ranges::none_of(tracing.sessions, isLogger))
        return ERROR_INVALID_HANDLE;

    // The stamp goes into the copy, and the caller's header stays as it was. Size counts the
    // header too: one of sizeof *event + 8 leaves 8 bytes of data, which must follow the header
    // directly.
    sim::STraceEvent logged{*event, {}};
    logged.header.TimeStamp.QuadPart = sim::ClockCount();
    const auto* data = reinterpret_cast<const BYTE*>(event + 1);
    logged.data.assign(data, data + (event->Size - sizeof *event));
    tracing.events.push_back(std::move(logged));
    return ERROR_SUCCESS;
}

TRACEHANDLE GetTraceLoggerHandle(const void* buffer) noexcept {
    if (!buffer) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return ~TRACEHANDLE{0};
    }
    sim::SWNodeHeader header;
    // The buffer must hold a whole header. Copying it asks nothing of the buffer's alignment.
    std::memcpy(&header, buffer, sizeof header);
    return header.historicalContext;
}

UCHAR GetTraceEnableLevel(TRACEHANDLE logger) noexcept {
    return static_cast<UCHAR>(logger >> sim::kLevelShift);
}

ULONG GetTraceEnableFlags(TRACEHANDLE logger) noexcept {
    return static_cast<ULONG>(logger >> sim::kFlagsShift);
}
