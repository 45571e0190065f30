// Lays a description out: one tiling, the pitches and sizes, and where each part begins.
#pragma once

#include <cstdint>

#include "surface_layout/resource_info.h"
#include "surface_layout/restrictions.h"

enum class SarqStatus : uint32_t {
    Success = 0,
    TooLarge = 1,    // more than 2 GiB, a pitch above the maximum, or more levels than there can be
    NotPossible = 2, // no layout for this type
};

using SarqTexFill = SarqStatus (*)(SarqTexInfo& tex, const SarqRestrictions& restrictions);

// A description that fails may be left half laid out.
SarqStatus SarqTexAlloc(SarqTexInfo& tex);

// The steps that the layouts share.

// Chooses the mip alignments, unless the description has them already.
void SarqTexSetAlignment(SarqTexInfo& tex);
// Keeps one of the tilings asked for.
void SarqSetTilingInfo(SarqTexInfo& tex);
// Computes all pitches and sizes from the bytes of a row and the number of rows.
SarqStatus SarqTexFillPitchAndSize(
    SarqTexInfo& tex, uint64_t rowBytes, uint64_t rows, const SarqRestrictions& restrictions);
bool SarqTexValidateTexInfo(const SarqTexInfo& tex, const SarqRestrictions& restrictions);
