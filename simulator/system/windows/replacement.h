// Inside the host on Windows: how a function takes the place of one of the system's.
//
// This library exports functions under the system's own names. Test programs link it before the
// system's libraries, and a driver that links those is led here when it is loaded. A function that
// does without the system's simply has its name; one that calls it is written like this:
//
//   extern "C" void HostSleep(DWORD milliseconds) noexcept { ... Sleep(milliseconds); ... }
//   TESK_REPLACES(Sleep);
#pragma once

#include <type_traits>

#define TESK_REPLACES(name)                                              \
    static_assert(std::is_same_v<decltype(name), decltype(Host##name)>); \
    asm(".section .drectve,\"yn\"\n"                                     \
        ".ascii \" -export:" #name "=Host" #name "\"\n"                  \
        ".text")
