// A point of an elliptic curve, and the numbers that curves calculate with.
#pragma once

#include "crypto/montgomery.h"
#include "crypto/scratch_pool.h"

namespace crypto {

// A coordinate or a scalar of the largest curve, with a word more for sums.
inline constexpr int kEcWords = kMostModulusWords + 1;
using EcNumber = BigNumHolder<kEcWords>;
using EcScratch = ScratchPool<kEcWords>;

// Stands for the point (x / z^2, y / z^3), or for the point at infinity when z is 0. The
// coordinates have the form that the operations of the curve keep (see EcCurveOps); only these look
// inside.
struct EcPoint {
    EcNumber x;
    EcNumber y;
    EcNumber z;
    // z is known to be 1.
    bool isAffine = false;
};

inline bool EcPointIsInfinity(const EcPoint& point) {
    return BigNumIsZero(point.z);
}

inline void EcPointSetInfinity(EcPoint& point) {
    BigNumSetZero(point.z);
    point.isAffine = false;
}

} // namespace crypto
