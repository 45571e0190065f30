// Inside the host: the folder that holds the machine's drives.
#pragma once

#include <filesystem>
#include <string_view>

#include "platform/types.h"

namespace sim {

inline constexpr std::string_view kWindowsFolder = R"(C:\Windows)";

// Turns a path of the machine into one of the host. Each drive is a folder below the root, and ".."
// ends at the drive: no path leaves the root. A path without a drive begins at C:, which is the
// current folder too. Answers an error code; nothing needs to exist.
DWORD FindHostPath(std::u16string_view path, std::filesystem::path& hostPath);

// Finds the entry with that name, in whatever case it is spelled on the host; nothing needs to
// exist.
std::filesystem::path FindEntry(const std::filesystem::path& folder, std::u16string_view name);

} // namespace sim
