#include "media/encode/avc/kernels/motion_constants.h"

#include "media/encode/avc/kernels/cost_tables.h"
#include "media/encode/kernels/scaling.h"
#include "media/encode/kernels/untuned_tables.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

constexpr Field<> kBiWeight{1, 21, 16};
constexpr Field<> kRowsMinusOne = ByteAt(17);
constexpr Field<> kColumns = ByteAt(18);

// Which step of the search this is. It tells what the search begins from, and whether it measures
// the distortion.
enum class EStep : uint32_t { FirstOfTwo = 0, Only = 2, SecondOfTwo = 3 };

void FillForVorn6(SMotionConstants& constants, const SAvcKernelPicture& picture, EStep step) {
    constexpr uint32_t kDefaults[] = {0, 0x00200010, 0x3939, 0xAF00, 0, 0x77A01000, 0x28300000, 0};
    constexpr Flag kIsGeneric{1, 29};
    constexpr Field<> kSubpixelMode{5, 13, 12};
    constexpr Field<> kQp = ByteAt(25);
    constexpr Field<EStep> kStep{7, 4, 3};
    constants.SetWords(0, kDefaults);
    constants.Set(kIsGeneric, picture.hasGenericKernels);
    constants.Set(kSubpixelMode, picture.mode == ESearchMode::Thorough ? 3 : 1);
    constants.Set(kQp, picture.qp);
    constants.Set(kStep, step);
}

void FillForVorn7_5(SMotionConstants& constants, const SAvcKernelPicture& picture, EStep step) {
    constexpr uint32_t kDefaults[] = {0, 0x00200010, 0x3939, 0x77A41000, 0, 0x28300000};
    constexpr Field<> kSubpixelMode{3, 13, 12};
    constexpr Field<> kQp = ByteAt(21);
    constexpr Field<EStep> kStep{6, 4, 3};
    constexpr Field<> kVerticalRange = HalfAt(26);
    constexpr uint32_t kModeCostsWord = 8;
    constexpr uint32_t kPathWord = 16;
    const bool isThorough = picture.mode == ESearchMode::Thorough;
    constants.SetWords(0, kDefaults);
    constants.Set(kSubpixelMode, isThorough ? 3 : 1);
    constants.Set(kQp, picture.qp);
    constants.Set(kStep, step);
    constants.Set(kVerticalRange, picture.GetVerticalRange());
    constants.SetWords(kModeCostsWord, GetModeCosts(picture.type));
    constants.SetWords(kPathWord, std::span(GetSearchPath(isThorough)).first(14));
}

} // namespace

SMotionConstants FillMeCurbe(const SAvcKernelPicture& picture, uint32_t factor) {
    EStep step = EStep::Only;
    if (picture.usesSuperHme)
        step = factor == CScaler::kSecondFactor ? EStep::FirstOfTwo : EStep::SecondOfTwo;

    SMotionConstants constants;
    (picture.caps.IsVorn7_5() ? FillForVorn7_5 : FillForVorn6)(constants, picture, step);
    const SBlockGrid grid = picture.grid.Reduce(factor);
    constants.Set(kRowsMinusOne, grid.rows - 1);
    constants.Set(kColumns, grid.columns);
    if (picture.IsB())
        constants.Set(kBiWeight, picture.GetBiWeight());
    return constants;
}

} // namespace Media
