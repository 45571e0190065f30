#include "platform/registry.h"

#include <algorithm>
#include <vector>

#include "platform/errors.h"
#include "platform/process.h"
#include "simulator/system/machine.h"
#include "simulator/system/text.h"
#include "simulator/system/windows/open_handles.h"
#include "simulator/system/windows/registry_watches.h"
#include "simulator/system/windows/replacement.h"
#include "simulator/system/windows/system_functions.h"

namespace sim {

namespace {

HKEY CreateKey(HKEY parent, const std::string& name) {
    HKEY key = nullptr;
    RegCreateKeyExW(parent, WideText(name).c_str(), 0, nullptr, REG_OPTION_VOLATILE, KEY_ALL_ACCESS,
        nullptr, &key, nullptr);
    return key;
}

bool HoldsValue(HKEY key, const std::string& name, DWORD type, std::span<const BYTE> data) {
    std::vector<BYTE> held(data.size());
    DWORD heldType = 0, size = DWORD(held.size());
    return RegQueryValueExA(key, name.c_str(), nullptr, &heldType, held.data(), &size) ==
               ERROR_SUCCESS &&
           heldType == type && size == data.size() && std::ranges::equal(held, data);
}

// Two empty keys that this process sees in place of the registry's roots. They are deleted when the
// process ends, or at the latest when the system starts again.
class COwnRoots {
public:
    COwnRoots() {
        const HKEY own = CreateKey(HKEY_CURRENT_USER, name_);
        const HKEY machine = CreateKey(own, "machine");
        const HKEY user = CreateKey(own, "user");
        RegOverridePredefKey(HKEY_LOCAL_MACHINE, machine);
        RegOverridePredefKey(HKEY_CURRENT_USER, user);
        for (const HKEY key : {own, machine, user})
            RegCloseKey(key);
    }
    ~COwnRoots() {
        RegOverridePredefKey(HKEY_LOCAL_MACHINE, nullptr);
        RegOverridePredefKey(HKEY_CURRENT_USER, nullptr);
        RegDeleteTreeA(HKEY_CURRENT_USER, name_.c_str());
    }

private:
    const std::string name_ = "Software\\tesk64-" + std::to_string(GetCurrentProcessId());
} const ownRoots;

} // namespace

void ClearRegistry() {
    RegDeleteTreeA(HKEY_LOCAL_MACHINE, nullptr);
    RegDeleteTreeA(HKEY_CURRENT_USER, nullptr);
}

void CreateRegistryKey(HKEY root, std::string_view key) {
    RegCloseKey(CreateKey(root, std::string(key)));
}

void SetRegistryValue(HKEY root, std::string_view key, std::string_view name, DWORD type,
    std::span<const BYTE> data) {
    const HKEY opened = CreateKey(root, std::string(key));
    // Who watches a key doesn't hear of a value that is set to what it was before.
    if (const std::string value(name); !HoldsValue(opened, value, type, data)) {
        const CWatchedChange change(opened);
        RegSetValueExA(opened, value.c_str(), 0, type, data.data(), data.size());
    }
    RegCloseKey(opened);
}

void SetRegistryValue(HKEY root, std::string_view key, std::string_view name, DWORD value) {
    SetRegistryValue(root, key, name, REG_DWORD, {reinterpret_cast<const BYTE*>(&value), 4});
}

void SetRegistryText(HKEY root, std::string_view key, std::string_view name, std::string text) {
    SetRegistryValue(
        root, key, name, REG_SZ, {reinterpret_cast<const BYTE*>(text.c_str()), text.size() + 1});
}

} // namespace sim

extern "C" {

LSTATUS HostRegOpenKeyExA(
    HKEY key, const char* subkey, DWORD options, REGSAM access, HKEY* result) noexcept {
    // Wine opens no narrow path of more than 260 characters.
    const std::u16string wide = sim::WideText(subkey ? subkey : "");
    const LSTATUS status = RegOpenKeyExW(key, wide.c_str(), options, access, result);
    if (status == ERROR_SUCCESS)
        sim::KeepHandle(*result);
    return status;
}
TESK_REPLACES(RegOpenKeyExA);

LSTATUS HostRegCloseKey(HKEY key) noexcept {
    return sim::ForgetHandle(key) ? RegCloseKey(key) : ERROR_INVALID_HANDLE;
}
TESK_REPLACES(RegCloseKey);
}
