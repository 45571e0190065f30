#include <cstring>
#include <string_view>

#include "simulator/system/host.h"
#include "simulator/system/text.h"
#include "simulator/system/windows/system_functions.h"

namespace sim {

namespace {

void* FindExport(HMODULE library, const char* name) {
    const auto length = static_cast<USHORT>(std::strlen(name));
    const SAnsiString text{length, length, name};
    void* address = nullptr;
    LdrGetProcedureAddress(library, &text, 0, &address);
    return address;
}

// Lets a library's calls of the system lead here, where there is a function of that name.
void ReplaceImports(HMODULE library) {
    // Where a loaded library keeps the offset of its header, and where in the header its list of
    // imports is.
    constexpr size_t kHeaderOffset = 0x3C, kImportDirectory = 0x90;
    struct SImportedLibrary {
        DWORD names, timeStamp, forwarder, library, addresses;
    };
    constexpr uint64_t kByNumber = uint64_t{1} << 63;
    constexpr size_t kHint = 2;

    const HMODULE host = GetModuleHandleW(u"" TESK_HOST_NAME);
    auto* image = reinterpret_cast<BYTE*>(library);
    const auto at = [&]<class Value>(
                        size_t offset, Value) { return reinterpret_cast<Value*>(image + offset); };
    const DWORD header = *at(kHeaderOffset, DWORD{});
    const DWORD imports = *at(header + kImportDirectory, DWORD{});
    if (!imports)
        return;
    for (auto* from = at(imports, SImportedLibrary{}); from->library; ++from) {
        const uint64_t* name = at(from->names, uint64_t{});
        void** address = at(from->addresses, static_cast<void*>(nullptr));
        for (; *name; ++name, ++address) {
            void* own = *name & kByNumber ? nullptr : FindExport(host, at(*name + kHint, char{}));
            if (!own)
                continue;
            DWORD protection;
            VirtualProtect(address, sizeof *address, PAGE_READWRITE, &protection);
            *address = own;
            VirtualProtect(address, sizeof *address, protection, &protection);
        }
    }
}

} // namespace

HMODULE LoadHostLibrary(const char* path) {
    const HMODULE library = LoadLibraryW(WideText(path).c_str());
    if (library)
        ReplaceImports(library);
    return library;
}

FARPROC FindHostFunction(HMODULE library, const char* name) {
    return reinterpret_cast<FARPROC>(FindExport(library, name));
}

} // namespace sim
