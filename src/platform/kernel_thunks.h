// The way to the kernel-mode driver past the runtime: functions of "gdi32.dll", found by name.
#pragma once

#include "platform/d3dddi_types.h"
#include "platform/displays.h"
#include "platform/errors.h"
#include "platform/types.h"

struct LUID {
    DWORD LowPart;
    LONG HighPart;
};

struct D3DKMT_OPENADAPTERFROMHDC {
    HDC hDc;
    D3DKMT_HANDLE hAdapter; // Windows fills in this field and those below
    LUID AdapterLuid;
    UINT VidPnSourceId;
};

enum D3DKMT_ESCAPETYPE : UINT { D3DKMT_ESCAPE_DRIVERPRIVATE = 0 };

struct D3DKMT_ESCAPE {
    D3DKMT_HANDLE hAdapter;
    D3DKMT_HANDLE hDevice;
    D3DKMT_ESCAPETYPE Type;
    D3DDDI_ESCAPEFLAGS Flags;
    void* pPrivateDriverData; // the driver answers in the same bytes
    UINT PrivateDriverDataSize;
    D3DKMT_HANDLE hContext;
};

struct D3DKMT_CLOSEADAPTER {
    D3DKMT_HANDLE hAdapter;
};

using PFND3DKMT_OPENADAPTERFROMHDC = NTSTATUS (*)(D3DKMT_OPENADAPTERFROMHDC*);
using PFND3DKMT_ESCAPE = NTSTATUS (*)(const D3DKMT_ESCAPE*);
using PFND3DKMT_CLOSEADAPTER = NTSTATUS (*)(const D3DKMT_CLOSEADAPTER*);
