#include "media/os/registry_values.h"

#include <algorithm>
#include <cstring>

#include "platform/results.h"
#include "services/registry_key.h"

namespace Media {

namespace {

constexpr size_t kLongestName = 255;

// The flag with which RegGetValue accepts a value of this type; 0 for a type that is not read.
DWORD GetAcceptingFlag(DWORD type) {
    switch (type) {
    case REG_DWORD:
        return RRF_RT_REG_DWORD;
    case REG_QWORD:
        return RRF_RT_REG_QWORD;
    case REG_BINARY:
        return RRF_RT_REG_BINARY;
    case REG_SZ:
        return RRF_RT_REG_SZ;
    case REG_MULTI_SZ:
        return RRF_RT_REG_MULTI_SZ;
    default:
        return 0;
    }
}

// An empty text ends the list: nothing but terminators may follow.
bool IsWholeList(std::string_view list) {
    const size_t end = list.starts_with('\0') ? 0 : list.find(std::string_view("\0\0", 2));
    return list.find_first_not_of('\0', end) == list.npos;
}

} // namespace

HRESULT RegSplitPath(const char* path, SRegistryPath& split) {
    const std::string_view whole = path ? path : "";
    const size_t backslash = whole.find('\\');
    if (backslash == whole.npos || backslash + 1 == whole.size())
        return E_FAIL;
    const std::string_view root = whole.substr(0, backslash);
    if (root != "HKEY_CURRENT_USER" && root != "HKEY_LOCAL_MACHINE")
        return E_FAIL;
    split = {
        root == "HKEY_CURRENT_USER" ? HKEY_CURRENT_USER : HKEY_LOCAL_MACHINE, path + backslash + 1};
    return S_OK;
}

uint64_t SRegistryValue::GetNumber() const {
    uint64_t number = 0;
    if (!data.empty())
        std::memcpy(&number, data.data(), std::min<size_t>(data.size(), sizeof number));
    return number;
}

HRESULT RegReadValue(const SRegistryPath& path, SRegistryValue& value) {
    value.data = {};
    const DWORD flag = GetAcceptingFlag(value.type);
    if (!flag || std::strlen(value.name) > kLongestName)
        return E_FAIL;
    char bytes[SRegistryValue::kLargestSize];
    DWORD size = sizeof bytes;
    if (RegGetValueA(path.root, path.subkey, value.name, flag, nullptr, bytes, &size) !=
            ERROR_SUCCESS ||
        (value.type == REG_MULTI_SZ && !IsWholeList({bytes, size})) || !value.data.Allocate(size))
        return E_FAIL;
    std::copy_n(bytes, size, value.data.begin());
    return S_OK;
}

HRESULT RegWriteValues(const SRegistryPath& path, std::span<const SRegistryValue> values) {
    const CRegistryKey key(path.root, path.subkey, KEY_WRITE);
    const auto write = [&](const SRegistryValue& value) {
        return GetAcceptingFlag(value.type) && key.Set(value.name, value.type, value.data.data(),
                                                   value.data.size()) == ERROR_SUCCESS;
    };
    return key && std::ranges::all_of(values, write) ? S_OK : E_FAIL;
}

} // namespace Media
