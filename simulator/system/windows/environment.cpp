#include <map>

#include "platform/errors.h"
#include "platform/process.h"
#include "simulator/system/machine.h"
#include "simulator/system/windows/system_functions.h"

namespace sim {

namespace {

using Value = std::optional<std::string>;

// What the variables were before tests set them.
std::map<std::string, Value>& ChangedVariables() {
    static auto& variables = *new std::map<std::string, Value>;
    return variables;
}

Value Variable(const std::string& name) {
    std::string value(GetEnvironmentVariableA(name.c_str(), nullptr, 0), '\0');
    if (value.empty())
        return std::nullopt;
    value.resize(GetEnvironmentVariableA(name.c_str(), value.data(), value.size()));
    return value;
}

void SetVariable(const std::string& name, const Value& value) {
    SetEnvironmentVariableA(name.c_str(), value ? value->c_str() : nullptr);
}

} // namespace

void SetEnvironment(std::string_view name, Value value) {
    const std::string key(name);
    ChangedVariables().try_emplace(key, Variable(key));
    SetVariable(key, value);
}

void ResetEnvironment() {
    for (const auto& [name, value] : ChangedVariables())
        SetVariable(name, value);
    ChangedVariables().clear();
}

} // namespace sim
