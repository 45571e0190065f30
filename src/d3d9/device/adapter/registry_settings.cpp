#include "d3d9/device/adapter/registry_settings.h"

#include "d3d9/device/adapter/adapter_info.h"
#include "platform/modules.h"
#include "services/narrow_path.h"

namespace D3d {

CProcessFileName GetProcessFileName() {
    char path[512] = {};
    GetModuleFileNameA(nullptr, path, sizeof path);
    CProcessFileName name;
    name += GetFileName(path);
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
