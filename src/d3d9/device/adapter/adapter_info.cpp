#include "d3d9/device/adapter/adapter_info.h"

#include "services/bounded_text.h"

std::string_view SAdapterInfo::GetRegistryKey() const {
    constexpr std::string_view kMachine = R"(\REGISTRY\MACHINE\)";
    const std::string_view path = FieldText(registryPath);
    return path.starts_with(kMachine) ? path.substr(kMachine.size()) : path;
}
