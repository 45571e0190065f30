// What the kernel of VC-1's second output is told of the picture.
#pragma once

#include "commands/field.h"
#include "media/decode/picture_parameters.h"

namespace Media {

struct SSecondOutputConstants : V6HDL::Record<8> {
    // The block's size from generation 6 on: the width, and above it the height.
    static constexpr V6HDL::Word<> kBlockSize{1};
    static constexpr V6HDL::Flag kAdvancedProfile{2, 0};
    static constexpr V6HDL::Flag kMapsRange{2, 1};
    static constexpr V6HDL::Field<> kUpsampling{2, 3, 2};
    static constexpr V6HDL::Flag kIsField{2, 5};
    static constexpr V6HDL::Field<> kRangeMapping{2, 15, 8};
    // The block's size before generation 6.
    static constexpr V6HDL::Word<> kBlockWidth{4};
    static constexpr V6HDL::Word<> kBlockHeight{6};

    explicit SSecondOutputConstants(const SMpegPicture& picture) {
        Set(kAdvancedProfile, picture.IsAdvancedProfile());
        Set(kMapsRange, picture.rangeMapping != 0);
        Set(kUpsampling, picture.GetUpsampling());
        Set(kIsField, picture.IsField());
        Set(kRangeMapping, picture.IsAdvancedProfile() ? picture.rangeMapping : 0);
    }
};

} // namespace Media
