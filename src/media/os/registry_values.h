// Registry values of any key and of a stated type, such as the list of filter plug-ins.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "media/os/media_heap.h"
#include "platform/registry.h"

namespace Media {

struct SRegistryPath {
    HKEY root = nullptr;
    const char* subkey = nullptr;
};

// `path` is "HKEY_CURRENT_USER\..." or "HKEY_LOCAL_MACHINE\..."; the subkey points into it.
HRESULT RegSplitPath(const char* path, SRegistryPath& split);

struct SRegistryValue {
    static constexpr uint32_t kLargestSize = 2048;

    const char* name = nullptr;
    DWORD type = REG_DWORD; // or REG_QWORD, REG_BINARY, REG_SZ, REG_MULTI_SZ
    CHeapBlock data{};      // as the registry has it, texts with their terminators

    uint64_t GetNumber() const; // No caller reaches this.
    // Visits the one text of a REG_SZ value, or each text of a REG_MULTI_SZ. All are terminated.
    template <class Visit>
    void ForEachText(Visit visit) const {
        std::string_view rest(reinterpret_cast<const char*>(data.data()), data.size());
        for (size_t length; (length = rest.find('\0')) != rest.npos && length > 0;) {
            visit(rest.substr(0, length));
            rest.remove_prefix(length + 1);
        }
    }
};

// Fills the value's `data`, given its name and type. E_FAIL for a value that is missing, of another
// type or too long, and for a list with an empty text in it.
HRESULT RegReadValue(const SRegistryPath& path, SRegistryValue& value);
// Writes the values in order, until one fails. No caller reaches this.
HRESULT RegWriteValues(const SRegistryPath& path, std::span<const SRegistryValue> values);

} // namespace Media
