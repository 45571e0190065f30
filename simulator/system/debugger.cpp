#include "platform/debugger.h"

#include <mutex>
#include <utility>

#include "simulator/system/host.h"

namespace sim {

namespace {

struct SDebugger {
    std::mutex mutex;
    std::vector<std::string> output;
};

SDebugger& Debugger() {
    static auto& debugger = *new SDebugger;
    return debugger;
}

} // namespace

std::vector<std::string> TakeDebuggerOutput() {
    SDebugger& debugger = Debugger();
    std::lock_guard lock(debugger.mutex);
    return std::exchange(debugger.output, {});
}

} // namespace sim

void OutputDebugStringA(const char* text) noexcept {
    sim::SDebugger& debugger = sim::Debugger();
    std::lock_guard lock(debugger.mutex);
    debugger.output.emplace_back(text ? text : "");
}
