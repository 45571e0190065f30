// The 34 kernels of the AVC binary: which is which, its binding table and its constants.
#pragma once

#include "media/encode/kernels/kernel_stage.h"

namespace Media {

namespace AvcKernel {
inline constexpr uint32_t kCount = 34;

// Each kernel mode has eight macroblock kernels: I, P and two of B for frames, then for fields.
inline constexpr uint32_t kOfEachMode = 8;
inline constexpr uint32_t kOfEachStructure = 4;
inline constexpr uint32_t kWithoutSearch = 24;
inline constexpr uint32_t kMotionOfP = 25;
inline constexpr uint32_t kMotionOfB = 26;
inline constexpr uint32_t kScaleFrame = 27;
inline constexpr uint32_t kScaleFields = 28;
inline constexpr uint32_t kRateStart = 29;
inline constexpr uint32_t kRateUpdate = 30;
// Generation 6 has the two rate kernels once more, for fields.
inline constexpr uint32_t kVorn6FieldRateStart = 31;
inline constexpr uint32_t kVorn6FieldRateUpdate = 32;
// Later generations have these kernels in the place of those for fields.
inline constexpr uint32_t kRateReset = 31;
inline constexpr uint32_t kIntraPass = 32;
inline constexpr uint32_t kCopyHeap = 33;
} // namespace AvcKernel

namespace AvcTable {
inline constexpr SBindingTablePlace kMacroblocks{0, 0, 19};
inline constexpr SBindingTablePlace kRateStart{96, 19, 2};
inline constexpr SBindingTablePlace kRateUpdate{128, 21, 8};
inline constexpr SBindingTablePlace kScaling{160, 29, 28};
inline constexpr SBindingTablePlace kMotion{288, 57, 12};
inline constexpr SBindingTablePlace kCopyHeap{352, 69, 2};
} // namespace AvcTable

// Where each kind of kernel has its constants, in whole registers.
struct SAvcConstantRanges {
    explicit SAvcConstantRanges(const MediaHwCaps& caps);

    SHeapRange macroblocks;
    SHeapRange intraPass;
    SHeapRange motion;
    SHeapRange rateStart;
    SHeapRange rateUpdate;
};

// Writes descriptors, search tables and samplers into all heaps.
bool InitAvcKernelStates(const CKernelStage& stage);

// The front end's state for all but the scaling kernels.
V6HDL::ConfigureMediaFrontEnd MakeAvcFrontEnd(const CKernelStage& stage);

} // namespace Media
