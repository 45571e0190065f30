/*
 * Formats debug messages behind a common heading in a buffer on the stack and passes them to the
 * debugger if the filter of channel 0 lets their level through.
 */
#include "services/instrumentation_log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/debugger.h"

namespace {

constexpr SInstrFilterChannel kChannels[] = {{1, 2}, {1, 2}, {1, 2}, {1, 2}};

constinit std::atomic<const char*> instrumentationName = "";

} // namespace

bool DebugFilterPass(uint32_t level, uint32_t channel) {
    // The bound is tested first, so a channel of 4 or more passes nothing and doesn't index the
    // table.
    return channel < std::size(kChannels) && kChannels[channel].Passes(level);
}

// Keeps the pointer, not the text: the name must outlive every later InstrPrint.
void SetInstrName(const char* name) {
    instrumentationName = name;
}

void InstrPrint(uint32_t level, const char* format, ...) {
    if (!DebugFilterPass(level, 0))
        return;
    char text[512];
    // The heading is added as text, not as a format: the name of an executable may contain a "%".
    std::snprintf(text, sizeof text, "INSTR::%s: ", instrumentationName.load());
    // The heading is cut to at most 511 characters, so at least the terminator's byte is left for
    // the message, which is cut likewise.
    const size_t headingLength = std::strlen(text);
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text + headingLength, sizeof text - headingLength, format, arguments);
    va_end(arguments);
    OutputDebugStringA(text);
}
