/*
 * Finds the host's entry for a UTF-16 file name, even on a host that tells upper from lower case.
 * The name becomes UTF-8; an exact match wins, then the first entry that EqualWithoutCase accepts.
 * Without a match the answer is still a path, the one where a new file of that name would go.
 */
#include <algorithm>

#include "simulator/system/disk.h"
#include "simulator/system/text.h"

namespace sim {

namespace {

// Converts a file name to UTF-8 for the host. A lone surrogate gets three bytes of its own, so that
// different names stay different.
std::string HostName(std::u16string_view name) {
    std::string host;
    for (size_t i = 0; i < name.size(); ++i) {
        char32_t code = name[i];
        const bool pair = code >= 0xD800 && code < 0xDC00 && i + 1 < name.size() &&
                          name[i + 1] >= 0xDC00 && name[i + 1] < 0xE000;
        // Joins the pair and steps over its second half: D83D DE00 gives 0x10000 + 0xF400 + 0x200
        // = 0x1F600, written as F0 9F 98 80.
        if (pair)
            code = 0x10000 + ((code - 0xD800) << 10) + (name[++i] - 0xDC00);
        const auto continuation = [&](int shift) {
            host += static_cast<char>(0x80 | ((code >> shift) & 0x3F));
        };
        if (code < 0x80) {
            host += static_cast<char>(code);
        } else if (code < 0x800) {
            host += static_cast<char>(0xC0 | (code >> 6));
            continuation(0);
        } else if (code < 0x10000) {
            host += static_cast<char>(0xE0 | (code >> 12));
            continuation(6);
            continuation(0);
        } else {
            host += static_cast<char>(0xF0 | (code >> 18));
            continuation(12);
            continuation(6);
            continuation(0);
        }
    }
    return host;
}

} // namespace

std::filesystem::path FindEntry(const std::filesystem::path& folder, std::u16string_view name) {
    const std::string hostName = HostName(name);
    std::error_code error;
    if (std::filesystem::exists(folder / hostName, error))
        return folder / hostName;
    // If the folder can't be opened, the iterator is empty and the loop does nothing.
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (EqualWithoutCase(entry.path().filename().string(), hostName))
            return entry.path();
    return folder / hostName;
}

} // namespace sim
