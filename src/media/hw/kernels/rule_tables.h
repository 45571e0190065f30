// The rules that put a compositing kernel together, and the components that they expect.
//
// The numbering is this driver's own: a kernel file must be made to match it. It keeps clear of the
// link table and of the kernels that the filter stages run.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/kernels/layer_preparation.h"
#include "media/hw/kernels/rules.h"

namespace Media {

// A kernel is SetUp; for each source [Fill] Load Sample [LumaKey] [Convert] Blend; then for the
// target [Fill] [Convert] Store; End.
//
// Fill shows the constants' background where no source is. That comes in the target's colour space,
// so the last Convert must leave it alone.
namespace Component {
// The second word of the link table, kernel 85, in a file whose kernels have these numbers. Other
// drivers leave files of the same names: linked by these rules, their kernels could hang the GPU.
inline constexpr uint32_t kNumbering = 0x6B736574; // "tesk"

inline constexpr int16_t kSetUp = 1;
inline constexpr int16_t kFill = 2;
inline constexpr int16_t kLumaKey = 3;
inline constexpr int16_t kEnd = 4;
// The first of the components that load a source, and of those that store the target. There is one
// each for RGB, packed YUV, two planes, three planes and all other formats, in this order.
inline constexpr int16_t kFirstLoad = 5;
inline constexpr int16_t kFirstStore = 10;
// Sampling and blending components: the layer's EKernelSampling, from 2 to 6, is added to kSample,
// and its EKernelBlend, from 1 to 5, to kBlend.
inline constexpr int16_t kSample = 13;
inline constexpr int16_t kBlend = 19;
// To these two the conversion's slot, from 0 to 9, is added.
inline constexpr int16_t kConvert = 25;
// This component stands before the first conversion of a slot that the constants don't hold, and
// its first 24 bytes are replaced by the coefficients.
inline constexpr int16_t kSetCoefficients = 35;
// Stores RGB, in place of the usual component, where the target keeps its alpha.
inline constexpr int16_t kStoreWithAlpha = 45;
} // namespace Component

std::span<const MediaKernelRule> GetKernelRules(EKernelLibraryMode mode);

} // namespace Media
