// The standard curves (SEC 2).
#pragma once

#include <array>
#include <cstdint>

#include "crypto/ec_curve.h"

namespace crypto {

struct SStandardCurve {
    using Words = std::array<uint32_t, kMostModulusWords>;

    EcCurveId id;
    const EcCurveOps& (*operations)();
    Words p;
    Words a;
    Words b;
    Words generatorX;
    Words generatorY;
    Words n;
    uint32_t cofactor;
};

// Answers null for an identifier without a curve.
const SStandardCurve* FindStandardCurve(EcCurveId id);

} // namespace crypto
