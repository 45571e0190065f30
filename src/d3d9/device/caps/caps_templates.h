// The caps that the runtimes of all Direct3D levels ask for, before GetCaps completes them.
#pragma once

#include "d3d9/device/caps/format_tables.h"
#include "platform/d3dddi_caps.h"
#include "platform/d3dddi_state.h"

struct SCapsSwitches;

inline constexpr D3DDEVINFO_VCACHE kVertexCacheInfo = {
    .Pattern = FourCc("CACH"), .OptMethod = 1, .CacheSize = 32, .MagicNumber = 16};

struct SCapsTemplates {
    D3DCAPS9 d3d9;
    D3DHAL_D3DEXTENDEDCAPS extended; // Direct3D 6 and 7
    D3DDEVICEDESC_V1 deviceDescription;
    SFormatList<D3DDDIQUERYTYPE, 6> queries;
};

SCapsTemplates BuildCapsTemplates(const SAdapterFeatures& features, const SCapsSwitches& switches);

// The record points into `templates` and `tables`.
D3DHAL_GLOBALDRIVERDATA BuildD3d3Caps(const SCapsTemplates& templates, const SFormatTables& tables);
