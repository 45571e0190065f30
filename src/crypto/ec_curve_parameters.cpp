#include "crypto/ec_curve_parameters.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace crypto {

namespace {

// Takes the digits as the standard prints them. Any other character ends the compilation.
consteval SStandardCurve::Words FromHex(std::string_view digits) {
    SStandardCurve::Words words{};
    int place = 0;
    for (size_t i = digits.size(); i-- > 0;) {
        if (digits[i] == ' ')
            continue;
        constexpr std::string_view kDigits = "0123456789ABCDEF";
        const size_t value = kDigits.find(digits[i]);
        if (value == std::string_view::npos)
            std::abort();
        words[place / 8] |= static_cast<uint32_t>(value) << (place % 8 * 4);
        ++place;
    }
    return words;
}

constexpr SStandardCurve kStandardCurves[] = {
    {
        .id = EcCurveId::Secp112r1,
        .operations = EcGenericOps,
        .p = FromHex("DB7C 2ABF62E3 5E668076 BEAD208B"),
        .a = FromHex("DB7C 2ABF62E3 5E668076 BEAD2088"),
        .b = FromHex("659E F8BA0439 16EEDE89 11702B22"),
        .generatorX = FromHex("0948 7239995A 5EE76B55 F9C2F098"),
        .generatorY = FromHex("A89C E5AF8724 C0A23E0E 0FF77500"),
        .n = FromHex("DB7C 2ABF62E3 5E7628DF AC6561C5"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::Secp112r2,
        .operations = EcGenericOps,
        .p = FromHex("DB7C 2ABF62E3 5E668076 BEAD208B"),
        .a = FromHex("6127 C24C05F3 8A0AAAF6 5C0EF02C"),
        .b = FromHex("51DE F1815DB5 ED74FCC3 4C85D709"),
        .generatorX = FromHex("4BA3 0AB5E892 B4E1649D D0928643"),
        .generatorY = FromHex("ADCD 46F5882E 3747DEF3 6E956E97"),
        .n = FromHex("36DF 0AAFD8B8 D7597CA1 0520D04B"),
        .cofactor = 4,
    },
    {
        .id = EcCurveId::Secp128r1,
        .operations = GetEcCurveOpsSecp128,
        .p = FromHex("FFFFFFFD FFFFFFFF FFFFFFFF FFFFFFFF"),
        .a = FromHex("FFFFFFFD FFFFFFFF FFFFFFFF FFFFFFFC"),
        .b = FromHex("E87579C1 1079F43D D824993C 2CEE5ED3"),
        .generatorX = FromHex("161FF752 8B899B2D 0C28607C A52C5B86"),
        .generatorY = FromHex("CF5AC839 5BAFEB13 C02DA292 DDED7A83"),
        .n = FromHex("FFFFFFFE 00000000 75A30D1B 9038A115"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::Secp128r2,
        .operations = GetEcCurveOpsSecp128,
        .p = FromHex("FFFFFFFD FFFFFFFF FFFFFFFF FFFFFFFF"),
        .a = FromHex("D6031998 D1B3BBFE BF59CC9B BFF9AEE1"),
        .b = FromHex("5EEEFCA3 80D02919 DC2C6558 BB6D8A5D"),
        .generatorX = FromHex("7B6AA5D8 5E572983 E6FB32A7 CDEBC140"),
        .generatorY = FromHex("27B6916A 894D3AEE 7106FE80 5FC34B44"),
        .n = FromHex("3FFFFFFF 7FFFFFFF BE002472 0613B5A3"),
        .cofactor = 4,
    },
    {
        .id = EcCurveId::Secp160r1,
        .operations = EcGenericOps,
        .p = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF 7FFFFFFF"),
        .a = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF 7FFFFFFC"),
        .b = FromHex("1C97BEFC 54BD7A8B 65ACF89F 81D4D4AD C565FA45"),
        .generatorX = FromHex("4A96B568 8EF57328 46646989 68C38BB9 13CBFC82"),
        .generatorY = FromHex("23A62855 3168947D 59DCC912 04235137 7AC5FB32"),
        .n = FromHex("01 00000000 00000000 0001F4C8 F927AED3 CA752257"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::Secp160r2,
        .operations = EcGenericOps,
        .p = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFE FFFFAC73"),
        .a = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFE FFFFAC70"),
        .b = FromHex("B4E134D3 FB59EB8B AB572749 04664D5A F50388BA"),
        .generatorX = FromHex("52DCB034 293A117E 1F4FF11B 30F7199D 3144CE6D"),
        .generatorY = FromHex("FEAFFEF2 E331F296 E071FA0D F9982CFE A7D43F2E"),
        .n = FromHex("01 00000000 00000000 0000351E E786A818 F3A1A16B"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::P192,
        .operations = GetEcCurveOpsP192,
        .p = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFE FFFFFFFF FFFFFFFF"),
        .a = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFE FFFFFFFF FFFFFFFC"),
        .b = FromHex("64210519 E59C80E7 0FA7E9AB 72243049 FEB8DEEC C146B9B1"),
        .generatorX = FromHex("188DA80E B03090F6 7CBF20EB 43A18800 F4FF0AFD 82FF1012"),
        .generatorY = FromHex("07192B95 FFC8DA78 631011ED 6B24CDD5 73F977A1 1E794811"),
        .n = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF 99DEF836 146BC9B1 B4D22831"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::P224,
        .operations = GetEcCurveOpsP224,
        .p = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF 00000000 00000000 00000001"),
        .a = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFE FFFFFFFF FFFFFFFF FFFFFFFE"),
        .b = FromHex("B4050A85 0C04B3AB F5413256 5044B0B7 D7BFD8BA 270B3943 2355FFB4"),
        .generatorX = FromHex("B70E0CBD 6BB4BF7F 321390B9 4A03C1D3 56C21122 343280D6 115C1D21"),
        .generatorY = FromHex("BD376388 B5F723FB 4C22DFE6 CD4375A0 5A074764 44D58199 85007E34"),
        .n = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFF16A2 E0B8F03E 13DD2945 5C5C2A3D"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::P256,
        .operations = GetEcCurveOpsP256,
        .p = FromHex("FFFFFFFF 00000001 00000000 00000000 00000000 FFFFFFFF FFFFFFFF FFFFFFFF"),
        .a = FromHex("FFFFFFFF 00000001 00000000 00000000 00000000 FFFFFFFF FFFFFFFF FFFFFFFC"),
        .b = FromHex("5AC635D8 AA3A93E7 B3EBBD55 769886BC 651D06B0 CC53B0F6 3BCE3C3E 27D2604B"),
        .generatorX =
            FromHex("6B17D1F2 E12C4247 F8BCE6E5 63A440F2 77037D81 2DEB33A0 F4A13945 D898C296"),
        .generatorY =
            FromHex("4FE342E2 FE1A7F9B 8EE7EB4A 7C0F9E16 2BCE3357 6B315ECE CBB64068 37BF51F5"),
        .n = FromHex("FFFFFFFF 00000000 FFFFFFFF FFFFFFFF BCE6FAAD A7179E84 F3B9CAC2 FC632551"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::P384,
        .operations = GetEcCurveOpsP384,
        .p = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFE "
                     "FFFFFFFF 00000000 00000000 FFFFFFFF"),
        .a = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFE "
                     "FFFFFFFF 00000000 00000000 FFFFFFFC"),
        .b = FromHex("B3312FA7 E23EE7E4 988E056B E3F82D19 181D9C6E FE814112 0314088F 5013875A "
                     "C656398D 8A2ED19D 2A85C8ED D3EC2AEF"),
        .generatorX = FromHex("AA87CA22 BE8B0537 8EB1C71E F320AD74 6E1D3B62 8BA79B98 59F741E0 "
                              "82542A38 5502F25D BF55296C 3A545E38 72760AB7"),
        .generatorY = FromHex("3617DE4A 96262C6F 5D9E98BF 9292DC29 F8F41DBD 289A147C E9DA3113 "
                              "B5F0B8C0 0A60B1CE 1D7E819D 7A431D7C 90EA0E5F"),
        .n = FromHex("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF C7634D81 F4372DDF "
                     "581A0DB2 48B0A77A ECEC196A CCC52973"),
        .cofactor = 1,
    },
    {
        .id = EcCurveId::P521,
        .operations = GetEcCurveOpsP521,
        .p = FromHex("01FF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF "
                     "FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF"),
        .a = FromHex("01FF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF "
                     "FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFC"),
        .b = FromHex("0051 953EB961 8E1C9A1F 929A21A0 B68540EE A2DA725B 99B315F3 B8B48991 8EF109E1 "
                     "56193951 EC7E937B 1652C0BD 3BB1BF07 3573DF88 3D2C34F1 EF451FD4 6B503F00"),
        .generatorX =
            FromHex("00C6 858E06B7 0404E9CD 9E3ECB66 2395B442 9C648139 053FB521 F828AF60 6B4D3DBA "
                    "A14B5E77 EFE75928 FE1DC127 A2FFA8DE 3348B3C1 856A429B F97E7E31 C2E5BD66"),
        .generatorY =
            FromHex("0118 39296A78 9A3BC004 5C8A5FB4 2C7D1BD9 98F54449 579B4468 17AFBD17 273E662C "
                    "97EE7299 5EF42640 C550B901 3FAD0761 353C7086 A272C240 88BE9476 9FD16650"),
        .n = FromHex("01FF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFA "
                     "51868783 BF2F966B 7FCC0148 F709A5D0 3BB5C9B8 899C47AE BB6FB71E 91386409"),
        .cofactor = 1,
    },
};

} // namespace

const SStandardCurve* FindStandardCurve(EcCurveId id) {
    const auto* found = std::ranges::find(kStandardCurves, id, &SStandardCurve::id);
    return found == std::end(kStandardCurves) ? nullptr : found;
}

} // namespace crypto
