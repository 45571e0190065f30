// The media side's switches in the registry, and the key to which it reports what it did. The keys
// are never created, and one that could not be opened is not tried again in the life of the
// process.
#pragma once

#include <cstdint>

#include "platform/registry.h"

namespace Media {

// The keys that a read may ask, as bits. Where several keys have the value, the lowest bit wins.
inline constexpr uint32_t kUserKey = 1;
inline constexpr uint32_t kMachineKey = 2;
inline constexpr uint32_t kReportKey = 4;

inline constexpr char kUserKeyPath[] = "Software\\Tavrik\\Display\\DXVA";
inline constexpr char kMachineKeyPath[] = "Software\\Tavrik\\ZUNO\\UMD\\DXVA";
inline constexpr char kReportKeyPath[] = "Software\\Tavrik\\Display\\DXVA\\Report";

uint32_t MediaOs_ReadRegistryDword(const char* name, uint32_t fallback, uint32_t keys);
void MediaOs_WriteReportValue(const char* name, uint32_t value);
// Tries every key again, as in a new process.
void MediaOs_ForgetUnusableKeys(); // No caller reaches this.

// Reads a value of any key. True when the key is there, also when the value isn't; `value` then
// stays.
bool MediaOs_RegReadDword(HKEY root, const char* subkey, const char* name, uint32_t& value);
// No caller reaches this.
bool MediaOs_RegReadQword(HKEY root, const char* subkey, const char* name, uint64_t& value);
// No caller reaches this.
bool MediaOs_RegWriteDword(HKEY root, const char* subkey, const char* name, uint32_t value);
// True only for a text that fits into `text` with its terminator. No caller reaches this.
bool MediaOs_RegReadShortString(HKEY root, const char* subkey, const char* name, char (&text)[4]);

} // namespace Media
