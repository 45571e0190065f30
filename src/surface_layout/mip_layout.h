// How each generation places mip levels, array elements, cube faces and depth slices. The platform
// context names the 2D and the cube layout of its generation.
#pragma once

#include "surface_layout/resource_info.h"
#include "surface_layout/restrictions.h"
#include "surface_layout/texture_layout.h"

// The 2D layout of the generations before 6.
SarqStatus SarqTexFill2D(SarqTexInfo& tex, const SarqRestrictions& restrictions);
SarqStatus SarqVorn6TexFill2D(SarqTexInfo& tex, const SarqRestrictions& restrictions);
SarqStatus SarqVorn7TexFill2D(SarqTexInfo& tex, const SarqRestrictions& restrictions);

SarqStatus SarqVorn4TexFillCube(SarqTexInfo& tex, const SarqRestrictions& restrictions);
// A cube map as an array of six elements, laid out by the platform's 2D layout.
SarqStatus SarqVorn5_75_TexFillCube(SarqTexInfo& tex, const SarqRestrictions& restrictions);

SarqStatus SarqTexFill3D(SarqTexInfo& tex, const SarqRestrictions& restrictions);
