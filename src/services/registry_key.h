// An open key of the registry, closed when it goes.
#pragma once

#include <cstring>
#include <utility>

#include "platform/errors.h"
#include "platform/registry.h"

class CRegistryKey {
public:
    CRegistryKey() = default;
    // Without a key when it can't be opened.
    CRegistryKey(HKEY root, const char* subkey, REGSAM access) {
        RegOpenKeyExA(root, subkey, 0, access, &key_);
    }
    CRegistryKey(CRegistryKey&& other) noexcept : key_(std::exchange(other.key_, nullptr)) {}
    CRegistryKey& operator=(CRegistryKey other) noexcept {
        std::swap(key_, other.key_);
        return *this;
    }
    ~CRegistryKey() {
        if (key_)
            RegCloseKey(key_);
    }

    explicit operator bool() const { return key_; }
    HKEY Get() const { return key_; }

    // Reads a value of any type. One that is shorter than the variable leaves its other bytes as
    // they are; a failure leaves all of them.
    template <class Value>
    LSTATUS Query(const char* name, Value& value, DWORD* type = nullptr) const {
        // RegQueryValueExA may write anything here when the registry's value is too long.
        BYTE bytes[sizeof value];
        DWORD size = sizeof bytes;
        const LSTATUS status = RegQueryValueExA(key_, name, nullptr, type, bytes, &size);
        if (status == ERROR_SUCCESS)
            std::memcpy(&value, bytes, size);
        return status;
    }
    LSTATUS Set(const char* name, DWORD type, const void* data, DWORD size) const {
        return RegSetValueExA(key_, name, 0, type, static_cast<const BYTE*>(data), size);
    }

private:
    HKEY key_ = nullptr;
};
