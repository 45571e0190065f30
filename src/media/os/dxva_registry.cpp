/*
 * Registry values are read and written here in two ways. MediaOs_ReadRegistryDword and
 * MediaOs_WriteReportValue go through OpenKey, which knows three fixed keys and skips one that has
 * failed before. The MediaOs_Reg functions open the key that the caller names, anew on each call,
 * and remember no failure.
 */
#include "media/os/dxva_registry.h"

#include <algorithm>
#include <atomic>

#include "services/registry_key.h"

namespace Media {

namespace {

std::atomic<uint32_t> unusableKeys = 0;

CRegistryKey OpenKey(uint32_t which, REGSAM access) {
    if (unusableKeys & which)
        return {};
    CRegistryKey key = which == kMachineKey
                           ? CRegistryKey(HKEY_LOCAL_MACHINE, kMachineKeyPath, access)
                           : CRegistryKey(HKEY_CURRENT_USER,
                                 which == kUserKey ? kUserKeyPath : kReportKeyPath, access);
    // The mark doesn't depend on the access asked for: once kReportKey has refused KEY_WRITE,
    // reads skip it too.
    if (!key)
        unusableKeys |= which;
    return key;
}

template <class Value>
bool ReadValue(HKEY root, const char* subkey, const char* name, Value& value) {
    const CRegistryKey key(root, subkey, KEY_READ);
    if (key)
        key.Query(name, value);
    return bool(key);
}

} // namespace

uint32_t MediaOs_ReadRegistryDword(const char* name, uint32_t fallback, uint32_t keys) {
    uint32_t value = fallback;
    // Each key that has the value overwrites what an earlier one gave, so the order sets the rank:
    // with 5 in the machine key and 7 in the user key, the answer is 7.
    for (uint32_t which : {kReportKey, kMachineKey, kUserKey}) {
        if (const CRegistryKey key = keys & which ? OpenKey(which, KEY_READ) : CRegistryKey())
            key.Query(name, value);
    }
    return value;
}

void MediaOs_WriteReportValue(const char* name, uint32_t value) {
    if (const CRegistryKey key = OpenKey(kReportKey, KEY_WRITE))
        key.Set(name, REG_DWORD, &value, sizeof value);
}

void MediaOs_ForgetUnusableKeys() {
    unusableKeys = 0;
}

bool MediaOs_RegReadDword(HKEY root, const char* subkey, const char* name, uint32_t& value) {
    return ReadValue(root, subkey, name, value);
}

bool MediaOs_RegReadQword(HKEY root, const char* subkey, const char* name, uint64_t& value) {
    return ReadValue(root, subkey, name, value);
}

bool MediaOs_RegWriteDword(HKEY root, const char* subkey, const char* name, uint32_t value) {
    const CRegistryKey key(root, subkey, KEY_WRITE);
    if (key)
        key.Set(name, REG_DWORD, &value, sizeof value);
    return bool(key);
}

bool MediaOs_RegReadShortString(HKEY root, const char* subkey, const char* name, char (&text)[4]) {
    const CRegistryKey key(root, subkey, KEY_READ);
    char value[sizeof text] = {};
    DWORD type = 0;
    // A registry text may be stored without its terminator. Four characters such as "abcd" would
    // fill the buffer and leave value[3] set, so they are refused; "abc" passes.
    if (!key || key.Query(name, value, &type) != ERROR_SUCCESS || type != REG_SZ || value[3])
        return false;
    std::ranges::copy(value, text);
    return true;
}

} // namespace Media
