#include "d3d9/device/adapter/registry_settings.h"

#include "d3d9/device/adapter/adapter_info.h"
#include "platform/modules.h"

namespace D3d {

CProcessFileName GetProcessFileName() {
    char buffer[512] = {};
    GetModuleFileNameA(nullptr, buffer, sizeof buffer);
    const std::string_view path = FieldText(buffer);
    CProcessFileName name;
    name += path.substr(path.find_last_of('\\') + 1);
    return name;
}

CRegistryKey OpenAdapterKey(const SAdapterInfo& info) {
    CBoundedText<char, sizeof info.registryPath + 1> path;
    path += info.GetRegistryKey();
    return {HKEY_LOCAL_MACHINE, path.Terminated(), KEY_READ};
}

std::optional<uint32_t> ReadWord(const CRegistryKey& key, const char* name) {
    uint32_t word = 0;
    return key && key.Query(name, word) == ERROR_SUCCESS ? std::optional(word) : std::nullopt;
}

} // namespace D3d
