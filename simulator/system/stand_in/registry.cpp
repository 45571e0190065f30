#include "platform/registry.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "platform/errors.h"
#include "simulator/system/handle_table.h"
#include "simulator/system/host.h"
#include "simulator/system/machine.h"
#include "simulator/system/stand_in/event_signals.h"
#include "simulator/system/text.h"

namespace sim {

namespace {

struct SNameOrder {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const {
        return std::ranges::lexicographical_compare(a, b, {}, LowerCase<char>, LowerCase<char>);
    }
};

struct SValue {
    DWORD type;
    std::vector<BYTE> data;
};

using KeyPath = std::string; // the path of a key from the root, with a backslash before every name
using Values = std::map<std::string, SValue, SNameOrder>;

struct SRegistry {
    std::mutex mutex;
    std::map<KeyPath, Values, SNameOrder> keys;
    std::multimap<KeyPath, HANDLE, SNameOrder> notifications;
};

SRegistry& Registry() {
    static auto& registry = *new SRegistry;
    return registry;
}

struct SOpenKey : CHandleObject {
    SOpenKey(KeyPath path, REGSAM access) : path(std::move(path)), access(access) {}

    const KeyPath path;
    const REGSAM access;
};

// Answers the open key behind a handle, or null when the handle is no key.
std::shared_ptr<SOpenKey> FindKey(HKEY key) {
    constexpr REGSAM kAllAccess = KEY_READ | KEY_WRITE;
    if (key == HKEY_CURRENT_USER)
        return std::make_shared<SOpenKey>("\\HKEY_CURRENT_USER", kAllAccess);
    if (key == HKEY_LOCAL_MACHINE)
        return std::make_shared<SOpenKey>("\\HKEY_LOCAL_MACHINE", kAllAccess);
    return Handles().Find<SOpenKey>(key);
}

KeyPath Join(const KeyPath& parent, std::string_view subkey) {
    while (subkey.ends_with('\\'))
        subkey.remove_suffix(1);
    return subkey.empty() ? parent : parent + '\\' + std::string(subkey);
}

bool IsRoot(const KeyPath& path) {
    return path.rfind('\\') == 0;
}

// Whether the path has a name that is longer than that of any key can be.
bool HasLongName(std::string_view path) {
    constexpr size_t kLongestName = 255;
    while (!path.empty()) {
        path.remove_prefix(1);
        const size_t length = std::min(path.find('\\'), path.size());
        if (length > kLongestName)
            return true;
        path.remove_prefix(length);
    }
    return false;
}

// How many zero bytes a text value lacks at its end.
size_t MissingTerminators(const SValue& value) {
    size_t wanted = 0;
    if (value.type == REG_SZ || value.type == REG_EXPAND_SZ)
        wanted = 1;
    else if (value.type == REG_MULTI_SZ)
        wanted = 2;
    size_t present = 0;
    while (present < wanted && present < value.data.size() &&
           value.data[value.data.size() - 1 - present] == 0)
        ++present;
    return wanted - present;
}

// Answers the flag with which a caller of RegGetValueA accepts values of this type.
DWORD AcceptingFlag(DWORD type) {
    switch (type) {
    case REG_SZ:
        return RRF_RT_REG_SZ;
    case REG_EXPAND_SZ:
        return RRF_RT_REG_EXPAND_SZ;
    case REG_BINARY:
        return RRF_RT_REG_BINARY;
    case REG_DWORD:
        return RRF_RT_REG_DWORD;
    case REG_MULTI_SZ:
        return RRF_RT_REG_MULTI_SZ;
    case REG_QWORD:
        return RRF_RT_REG_QWORD;
    default:
        return RRF_RT_ANY;
    }
}

LSTATUS CopyValue(const SValue& value, size_t terminators, DWORD* type, void* data, DWORD* size) {
    const size_t needed = value.data.size() + terminators;
    const DWORD capacity = size ? *size : 0;
    if (type)
        *type = value.type;
    if (size)
        *size = static_cast<DWORD>(needed);
    if (!data)
        return ERROR_SUCCESS;
    if (needed > capacity) {
        // When a value is too long, the buffer's content is undefined. The beginning of the value
        // is what most easily misleads a driver that relies on it.
        std::copy_n(value.data.begin(), std::min<size_t>(capacity, value.data.size()),
            static_cast<BYTE*>(data));
        return ERROR_MORE_DATA;
    }
    if (!value.data.empty())
        std::memcpy(data, value.data.data(), value.data.size());
    std::memset(static_cast<BYTE*>(data) + value.data.size(), 0, terminators);
    return ERROR_SUCCESS;
}

// Finds a value and calls `read` with it, while nobody else can change the registry.
template <class Read>
LSTATUS ReadValue(const SOpenKey& key, const char* name, Read read) {
    if (!(key.access & KEY_QUERY_VALUE))
        return ERROR_ACCESS_DENIED;
    SRegistry& registry = Registry();
    std::lock_guard lock(registry.mutex);
    const auto values = registry.keys.find(key.path);
    if (values == registry.keys.end())
        return ERROR_FILE_NOT_FOUND;
    const auto value = values->second.find(name ? name : "");
    return value == values->second.end() ? ERROR_FILE_NOT_FOUND : read(value->second);
}

void StoreValue(const KeyPath& key, std::string_view name, DWORD type, std::vector<BYTE> data) {
    SRegistry& registry = Registry();
    std::lock_guard lock(registry.mutex);
    registry.keys[key].insert_or_assign(std::string(name), SValue{type, std::move(data)});
    const auto [first, last] = registry.notifications.equal_range(key);
    for (auto notification = first; notification != last; ++notification)
        SignalEvent(notification->second);
    registry.notifications.erase(first, last);
}

} // namespace

void ClearRegistry() {
    SRegistry& registry = Registry();
    std::lock_guard lock(registry.mutex);
    registry.keys.clear();
    registry.notifications.clear();
}

void CreateRegistryKey(HKEY root, std::string_view key) {
    const auto parent = FindKey(root);
    if (!parent)
        return;
    const KeyPath whole = Join(parent->path, key);
    if (HasLongName(whole))
        return;
    SRegistry& registry = Registry();
    std::lock_guard lock(registry.mutex);
    for (KeyPath path = whole; !IsRoot(path); path.resize(path.rfind('\\')))
        registry.keys.try_emplace(path);
}

void SetRegistryValue(HKEY root, std::string_view key, std::string_view name, DWORD type,
    std::span<const BYTE> data) {
    const auto parent = FindKey(root);
    if (!parent)
        return;
    CreateRegistryKey(root, key);
    if (const KeyPath path = Join(parent->path, key); !HasLongName(path))
        StoreValue(path, name, type, {data.begin(), data.end()});
}

void SetRegistryValue(HKEY root, std::string_view key, std::string_view name, DWORD value) {
    BYTE data[sizeof value];
    std::memcpy(data, &value, sizeof value);
    SetRegistryValue(root, key, name, REG_DWORD, data);
}

void SetRegistryText(HKEY root, std::string_view key, std::string_view name, std::string text) {
    text += '\0';
    SetRegistryValue(
        root, key, name, REG_SZ, {reinterpret_cast<const BYTE*>(text.data()), text.size()});
}

} // namespace sim

LSTATUS RegOpenKeyExA(HKEY key, const char* subkey, DWORD, REGSAM access, HKEY* result) noexcept {
    if (!result)
        return ERROR_INVALID_PARAMETER;
    *result = nullptr;
    const auto parent = sim::FindKey(key);
    if (!parent)
        return ERROR_INVALID_HANDLE;
    const std::string_view name = subkey ? subkey : "";
    if (name.starts_with('\\'))
        return ERROR_BAD_PATHNAME;
    auto opened = std::make_shared<sim::SOpenKey>(sim::Join(parent->path, name), access);

    sim::SRegistry& registry = sim::Registry();
    std::lock_guard lock(registry.mutex);
    if (!sim::IsRoot(opened->path) && !registry.keys.contains(opened->path))
        return ERROR_FILE_NOT_FOUND;
    *result = static_cast<HKEY>(sim::Handles().Add(std::move(opened)));
    return ERROR_SUCCESS;
}

LSTATUS RegCloseKey(HKEY key) noexcept {
    const bool isRoot = key == HKEY_CURRENT_USER || key == HKEY_LOCAL_MACHINE;
    return isRoot || sim::Handles().Close<sim::SOpenKey>(key) ? ERROR_SUCCESS
                                                              : ERROR_INVALID_HANDLE;
}

LSTATUS RegQueryValueExA(
    HKEY key, const char* name, DWORD* reserved, DWORD* type, BYTE* data, DWORD* size) noexcept {
    if (reserved || (data && !size))
        return ERROR_INVALID_PARAMETER;
    const auto openKey = sim::FindKey(key);
    if (!openKey)
        return ERROR_INVALID_HANDLE;
    return sim::ReadValue(*openKey, name,
        [&](const sim::SValue& value) { return sim::CopyValue(value, 0, type, data, size); });
}

LSTATUS RegGetValueA(HKEY key, const char* subkey, const char* name, DWORD flags, DWORD* type,
    void* data, DWORD* size) noexcept {
    if (data && !size)
        return ERROR_INVALID_PARAMETER;
    HKEY opened;
    const LSTATUS status = RegOpenKeyExA(key, subkey, 0, KEY_QUERY_VALUE, &opened);
    if (status != ERROR_SUCCESS)
        return status;
    const auto openKey = sim::FindKey(opened);
    RegCloseKey(opened);
    return sim::ReadValue(*openKey, name, [&](const sim::SValue& value) {
        if (!(flags & sim::AcceptingFlag(value.type)))
            return ERROR_UNSUPPORTED_TYPE;
        return sim::CopyValue(value, sim::MissingTerminators(value), type, data, size);
    });
}

LSTATUS RegSetValueExA(
    HKEY key, const char* name, DWORD reserved, DWORD type, const BYTE* data, DWORD size) noexcept {
    if (reserved)
        return ERROR_INVALID_PARAMETER;
    if (!data && size)
        return ERROR_NOACCESS;
    const auto openKey = sim::FindKey(key);
    if (!openKey)
        return ERROR_INVALID_HANDLE;
    if (!(openKey->access & KEY_SET_VALUE))
        return ERROR_ACCESS_DENIED;
    sim::StoreValue(openKey->path, name ? name : "", type, {data, data + size});
    return ERROR_SUCCESS;
}

LSTATUS RegNotifyChangeKeyValue(
    HKEY key, BOOL watchesSubtree, DWORD filter, HANDLE event, BOOL isAsynchronous) noexcept {
    if (watchesSubtree || filter != REG_NOTIFY_CHANGE_LAST_SET || !isAsynchronous)
        return ERROR_INVALID_PARAMETER;
    const auto openKey = sim::FindKey(key);
    if (!openKey || !sim::IsEvent(event))
        return ERROR_INVALID_HANDLE;
    sim::SRegistry& registry = sim::Registry();
    std::lock_guard lock(registry.mutex);
    registry.notifications.emplace(openKey->path, event);
    return ERROR_SUCCESS;
}
