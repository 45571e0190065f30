#include "d3d9/device/adapter/adapter_info.h"

#include "services/bounded_text.h"

std::string_view SAdapterInfo::GetRegistryKey() const {
    constexpr std::string_view kMachine = R"(\REGISTRY\MACHINE\)";
    std::string_view path = FieldText(registryPath);
    if (path.starts_with(kMachine))
        path.remove_prefix(kMachine.size());
    return path;
}
