#include "platform/process.h"

#include <unistd.h>

#include <cstring>
#include <list>
#include <mutex>
#include <string>

#include "platform/errors.h"
#include "simulator/system/host.h"
#include "simulator/system/machine.h"
#include "simulator/system/text.h"

namespace sim {

namespace {

struct SVariable {
    std::string name;
    std::string value;
};

struct SEnvironment {
    std::mutex mutex;
    std::list<SVariable> variables{SystemDrive()};

    static SVariable SystemDrive() { return {"SystemDrive", "C:"}; }
};

SEnvironment& Environment() {
    static auto& environment = *new SEnvironment;
    return environment;
}

} // namespace

void ResetEnvironment() {
    SEnvironment& environment = Environment();
    std::lock_guard lock(environment.mutex);
    environment.variables = {SEnvironment::SystemDrive()};
}

void SetEnvironment(std::string_view name, std::optional<std::string> value) {
    SEnvironment& environment = Environment();
    std::lock_guard lock(environment.mutex);
    environment.variables.remove_if(
        [&](const SVariable& variable) { return EqualWithoutCase(variable.name, name); });
    if (value)
        environment.variables.push_back({std::string(name), std::move(*value)});
}

} // namespace sim

DWORD GetCurrentProcessId() noexcept {
    return static_cast<DWORD>(getpid());
}

DWORD GetEnvironmentVariableA(const char* name, char* buffer, DWORD size) noexcept {
    sim::SEnvironment& environment = sim::Environment();
    std::lock_guard lock(environment.mutex);
    for (const sim::SVariable& variable : environment.variables) {
        if (!sim::EqualWithoutCase(variable.name, name ? name : ""))
            continue;
        const auto length = static_cast<DWORD>(variable.value.size());
        if (!buffer || size <= length)
            return length + 1;
        std::memcpy(buffer, variable.value.c_str(), length + 1);
        SetLastError(NO_ERROR);
        return length;
    }
    SetLastError(ERROR_ENVVAR_NOT_FOUND);
    return 0;
}
