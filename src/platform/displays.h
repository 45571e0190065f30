// Display devices and the device contexts made on them.
#pragma once

#include "platform/types.h"

struct DeviceContext;
using HDC = DeviceContext*;

inline constexpr DWORD DISPLAY_DEVICE_ATTACHED_TO_DESKTOP = 0x1;
inline constexpr DWORD DISPLAY_DEVICE_PRIMARY_DEVICE = 0x4;

struct DISPLAY_DEVICEA {
    DWORD cb; // size of this record, set by the caller
    char DeviceName[32];
    char DeviceString[128];
    DWORD StateFlags;
    char DeviceID[128];
    char DeviceKey[128];
};

// Without a device this describes the display device of that index, counted from 0, and fails
// behind the last one. The monitors of a device can't be asked for.
TESK_PLATFORM BOOL EnumDisplayDevicesA(
    const char* device, DWORD index, DISPLAY_DEVICEA* display, DWORD flags) noexcept;

struct DEVMODEA;

// Answers null when no display device has the name, which may stand in either of the first two
// arguments. The driver "DISPLAY" alone means the primary one.
TESK_PLATFORM HDC CreateDCA(
    const char* driver, const char* device, const char* port, const DEVMODEA* mode) noexcept;
TESK_PLATFORM BOOL DeleteDC(HDC context) noexcept;
