// Whether a description is one that the platform can hold.
#pragma once

#include "surface_layout/resource_info.h"

bool SarqResValidateParams(const SarqResInfo* info);
// Like SarqResValidateParams, but doesn't ask whether the platform can present the format: clients
// also mark surfaces as presentable whose format only they know.
bool SarqResIsPossible(const SarqResInfo* info);

// True too for a surface that is never presented.
bool SarqPlatformIsPresentableformat(const SarqResInfo* info);
