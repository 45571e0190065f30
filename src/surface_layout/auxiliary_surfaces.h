// Surfaces that the GPU keeps beside another one: hierarchical depth, multisample control and
// separate stencil. A client describes the surface that they belong to.
#pragma once

#include "surface_layout/resource_info.h"

// Turns the description into that of the plain surface that holds the data; other descriptions stay
// as they are. False when there can be no such surface, and the description is then useless.
bool SarqTexSpecialCasePreProcessing(SarqTexInfo& tex);
