// What the kernel-mode driver tells about its adapter. The block is read in place for as long as
// the adapter is open; its single bits are named in services/adapter_flag.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "dovr3d/base/adapter_access.h"
#include "services/platform_descriptor.h"

// The record is packed: copy a field out, take no reference to it.
#pragma pack(push, 1)
struct SAdapterInfo {
    uint8_t reserved0[6];
    // The driver asks with its own number here; a kernel-mode driver of another build changes it.
    uint16_t buildNumber;
    uint32_t platform[6];
    uint32_t firstFlagTable[18];
    uint32_t secondFlagTable[26];
    uint32_t mediaWords[2];
    uint8_t reserved216[47];
    char registryPath[1028]; // need not be terminated
    uint8_t gammaFlags;
    uint8_t reserved1292[3];
    uint32_t overlayCaps;
    uint8_t reserved1299[8];
    // The overlay stretches a surface by itself if its pitch is at least this large.
    uint8_t scalesWideOverlays;
    uint8_t reserved1308[3];
    uint32_t wideOverlayPitch;
    uint8_t reserved1315[8];

    Dovr3D::SPlatformDescriptor GetPlatform() const {
        return {platform[0], platform[1], platform[2], platform[3], platform[4], platform[5]};
    }
    uint32_t GetProductCode() const { return platform[0]; }
    uint32_t GetGeneration() const { return platform[3]; }

    Dovr3D::CAdapterFlags GetFlags() const { return Dovr3D::CAdapterFlags(this); }
    bool IsSet(EAdapterFlag flag) const { return GetFlags().IsSet(flag); }

    // The adapter's key as a path below HKEY_LOCAL_MACHINE. Not terminated.
    std::string_view GetRegistryKey() const;
};
#pragma pack(pop)
static_assert(sizeof(SAdapterInfo) == Dovr3D::CAdapterFlags::kBlockSize);
static_assert(offsetof(SAdapterInfo, buildNumber) == 6);
static_assert(offsetof(SAdapterInfo, firstFlagTable) == 32);
static_assert(offsetof(SAdapterInfo, secondFlagTable) == 104);
static_assert(offsetof(SAdapterInfo, mediaWords) == 208);
static_assert(offsetof(SAdapterInfo, registryPath) == 263);
static_assert(offsetof(SAdapterInfo, gammaFlags) == 1291);
static_assert(offsetof(SAdapterInfo, overlayCaps) == 1295);
static_assert(offsetof(SAdapterInfo, scalesWideOverlays) == 1307);
static_assert(offsetof(SAdapterInfo, wideOverlayPitch) == 1311);
