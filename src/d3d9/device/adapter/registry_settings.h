// Reading settings from the registry, some of which are named after the executable.
#pragma once

#include <optional>

#include "services/bounded_text.h"
#include "services/registry_key.h"

struct SAdapterInfo;

namespace D3d {

using CProcessFileName = CBoundedText<char, 512>;

// The executable's name with its extension and without its folder; empty when the system doesn't
// tell.
CProcessFileName GetProcessFileName();

// The adapter's key, open for reading.
CRegistryKey OpenAdapterKey(const SAdapterInfo& info);
// Reads a value of a registry key as a number, whatever type it has there.
std::optional<uint32_t> ReadWord(const CRegistryKey& key, const char* name);

} // namespace D3d
