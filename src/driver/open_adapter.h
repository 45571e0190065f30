// The library's one export. All other functions are reached through the tables that this one fills.
#pragma once

#include "platform/d3dddi.h"

// Every failure is E_OUTOFMEMORY, and leaves a null handle and the table as it was.
extern "C" __attribute__((visibility("default"))) HRESULT OpenAdapter(
    D3DDDIARG_OPENADAPTER* arguments);
