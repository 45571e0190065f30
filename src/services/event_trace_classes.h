// The class by which a trace consumer knows each event. Driver and consumer must have the same
// table: an event carries nothing but its class and whether something begins or ends.
#pragma once

#include <cstdint>

#include "platform/types.h"

// Events are switched on and off by category.
enum class ETraceCategory : uint32_t {
    Adapter = 1,
    Render = 2,
    Resource = 3,
    State = 4,
    Query = 5,
    FrontEnd = 6,
    HardwareLayer = 7,
    Video = 8,
    OpenGl = 9,
};

struct STraceEventClass {
    ETraceCategory category;
    GUID id;
};
static_assert(sizeof(STraceEventClass) == 20);

inline constexpr uint32_t kTraceEventCount = 197;

// The classes by event number (ETraceEvent). Two pairs of events share a class: 50 and 51, 93 and
// 94.
extern const STraceEventClass kTraceEventClasses[kTraceEventCount];
