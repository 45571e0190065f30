// Pools of threads that run work items.
#pragma once

#include "platform/types.h"

struct TP_POOL;
struct TP_WORK;
struct TP_CALLBACK_INSTANCE;

using PTP_WORK_CALLBACK = void (*)(TP_CALLBACK_INSTANCE* instance, void* context, TP_WORK* work);

inline constexpr DWORD TP_CALLBACK_LONG_FUNCTION = 1;

struct TP_CALLBACK_ENVIRON {
    DWORD Version = 1;
    TP_POOL* Pool = nullptr;
    void* CleanupGroup = nullptr;
    void* CleanupGroupCancelCallback = nullptr;
    void* RaceDll = nullptr;
    void* ActivationContext = nullptr;
    void* FinalizationCallback = nullptr;
    DWORD Flags = 0;
};

// Answers null when memory ran out.
TESK_PLATFORM TP_POOL* CreateThreadpool(void* reserved) noexcept;
TESK_PLATFORM void SetThreadpoolThreadMaximum(TP_POOL* pool, DWORD count) noexcept;
// Starts the threads; false when the system has none to give.
TESK_PLATFORM BOOL SetThreadpoolThreadMinimum(TP_POOL* pool, DWORD count) noexcept;
// Waits for nothing: the pool goes after its last work item.
TESK_PLATFORM void CloseThreadpool(TP_POOL* pool) noexcept;

// The environment names the pool. Answers null when memory ran out.
TESK_PLATFORM TP_WORK* CreateThreadpoolWork(
    PTP_WORK_CALLBACK callback, void* context, TP_CALLBACK_ENVIRON* environment) noexcept;
TESK_PLATFORM void SubmitThreadpoolWork(TP_WORK* work) noexcept;
TESK_PLATFORM void WaitForThreadpoolWorkCallbacks(TP_WORK* work, BOOL cancelPending) noexcept;
// Waits for nothing either: the item goes after its last callback.
TESK_PLATFORM void CloseThreadpoolWork(TP_WORK* work) noexcept;

struct SYSTEM_INFO {
    WORD wProcessorArchitecture;
    WORD wReserved;
    DWORD dwPageSize;
    void* lpMinimumApplicationAddress;
    void* lpMaximumApplicationAddress;
    SIZE_T dwActiveProcessorMask;
    DWORD dwNumberOfProcessors;
    DWORD dwProcessorType;
    DWORD dwAllocationGranularity;
    WORD wProcessorLevel;
    WORD wProcessorRevision;
};

// Fills in the number of processors and leaves the rest 0.
TESK_PLATFORM void GetSystemInfo(SYSTEM_INFO* info) noexcept;
