#include "media/hw/common/tone_curve.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace Media {

namespace {

// Points of the curve, in 8-bit luma.
using Points = std::array<int32_t, 5>;

constexpr int32_t kBlack = 16;
constexpr int32_t kWhite = 235;
constexpr Points kBrightLevels = {kBlack, 35, 60, 174, kWhite};
constexpr Points kDarkLevels = {kBlack, 30, 44, 174, kWhite};
// The next three are in 1/256.
constexpr int32_t kPercentiles[] = {38, 102, 205};
constexpr int32_t kSpanGain = 175;
constexpr int32_t kOutputWeight = 128;
constexpr int32_t kSmoothingWeight = 4;
constexpr int32_t kFullStrength = 255;

constexpr int32_t Weigh(int32_t value, int32_t weight) {
    return (value * weight + 128) >> 8;
}

class CHistogram {
public:
    template <class Bin, size_t Count>
    explicit CHistogram(std::span<const Bin, Count> bins) : count_(Count) {
        constexpr uint64_t kFullestBin = 25000;
        for (uint32_t bin = 0; bin < Count; ++bin)
            total_ += bins_[bin] = std::min(4 * uint64_t{bins[bin]}, kFullestBin);
    }

    bool IsEmpty() const { return total_ == 0; }
    bool IsCoarse() const { return count_ < 256; }

    // How bright the scene is: from 0 for a dark one up to kFullStrength.
    int32_t GetBrightness() const {
        constexpr int32_t kDarkMean = 100;
        int64_t sum = total_ / 2 * 2;
        for (int32_t bin = 0; bin < count_; ++bin)
            sum += int64_t{bins_[bin]} * bin * (256 / count_);
        return std::clamp<int32_t>((sum / total_ - kDarkMean) * 410 >> 6, 0, kFullStrength);
    }

    Points FindKnots() const {
        Points knots = {kBlack, 0, 0, 0, kWhite};
        int32_t bin = 0;
        for (uint32_t knot = 1; knot < 4; ++knot) {
            bin = FindBin(Weigh(total_, kPercentiles[knot - 1]), bin);
            knots[knot] = std::clamp(IsCoarse() ? 2 * bin + 1 : bin, knots[knot - 1], kWhite);
        }
        return knots;
    }

private:
    // The bin near whose middle the running sum reaches the threshold.
    int32_t FindBin(int32_t threshold, int32_t fallback) const {
        int32_t bin = 0;
        int32_t before = 0;
        while (bin < count_ && before + bins_[bin] <= threshold)
            before += bins_[bin++];
        if (bin == count_)
            return fallback;
        const int32_t toLower = threshold - (bin ? before - bins_[bin - 1] / 2 : bins_[0] / 2);
        const int32_t toUpper =
            (bin + 1 < count_ ? before + bins_[bin] + bins_[bin + 1] / 2 : 0) - threshold;
        if (toLower < 0 || toUpper < 0 || toLower >= std::abs(threshold - before - bins_[bin] / 2))
            return bin;
        return toUpper < toLower ? bin + 1 : bin - 1;
    }

    std::array<int32_t, 256> bins_{};
    int32_t count_;
    int32_t total_ = 0;
};

Points BlendLevels(int32_t brightness) {
    Points levels = kBrightLevels;
    for (uint32_t knot = 1; knot < 4 && brightness != kFullStrength; ++knot)
        levels[knot] = kDarkLevels[knot] + Weigh(levels[knot] - kDarkLevels[knot], brightness);
    return levels;
}

// Segments that would be too steep are widened at the cost of the others.
void RedistributeSegments(Points& knots, const Points& levels) {
    int32_t spans[4];
    int32_t lacks[4];
    int32_t growth = 0;
    int32_t spare = 0;
    for (uint32_t segment = 0; segment < 4; ++segment) {
        spans[segment] = knots[segment + 1] - knots[segment];
        lacks[segment] = Weigh(levels[segment + 1] - levels[segment], kSpanGain) - spans[segment];
        (lacks[segment] > 0 ? growth : spare) += std::abs(lacks[segment]);
    }
    const int32_t share = std::min(AceDivide(growth, spare, 10), 1023);
    for (uint32_t segment = 0; segment < 3; ++segment) {
        const int32_t change =
            lacks[segment] > 0 ? lacks[segment] : (lacks[segment] * share + 512) >> 10;
        knots[segment + 1] = std::min(knots[segment] + spans[segment] + change, 255);
    }
}

SAceCurve BuildCurve(const Points& x, const Points& levels) {
    constexpr int32_t kSteepest = 2047;
    SAceCurve curve;
    Points y;
    for (uint32_t knot = 0; knot < y.size(); ++knot) {
        y[knot] = x[knot] + Weigh(levels[knot] - x[knot], kOutputWeight);
        curve.points[knot] = 4 * x[knot];
        curve.levels[knot] = 4 * y[knot];
    }
    for (uint32_t segment = 0; segment < curve.slopes.size(); ++segment) {
        const int32_t run = std::max(x[segment + 1] - x[segment], 0);
        curve.slopes[segment] =
            std::min(AceDivide(y[segment + 1] - y[segment], run, 10), kSteepest);
    }
    return curve;
}

bool IsWorthKeeping(const SAceCurve& curve) {
    const auto isEven = [](const std::array<uint16_t, 5>& values) {
        return std::equal(values.begin(), values.end() - 1, SAceCurve::kEvenPoints.begin());
    };
    return !isEven(curve.points) && !isEven(curve.levels) && curve.slopes != curve.kEvenSlopes;
}

void SmoothWithPreviousCurve(SAceCurve& curve, const SAceCurve& previous) {
    const auto approach = [](uint16_t from, uint16_t& to) {
        to = from + Weigh(to - from, kSmoothingWeight);
    };
    for (uint32_t knot = 1; knot < 4; ++knot) {
        approach(previous.points[knot], curve.points[knot]);
        approach(previous.levels[knot], curve.levels[knot]);
    }
    for (uint32_t segment = 0; segment < curve.slopes.size(); ++segment) {
        curve.slopes[segment] = AceDivide(curve.levels[segment + 1] - curve.levels[segment],
            curve.points[segment + 1] - curve.points[segment], 10);
    }
}

void ComputeToneCurve(SAceCurve& curve, const CHistogram& histogram) {
    const SAceCurve previous = curve;
    curve = {};
    if (histogram.IsEmpty())
        return;
    const Points levels = BlendLevels(histogram.GetBrightness());
    Points knots = histogram.FindKnots();
    RedistributeSegments(knots, levels);
    curve = BuildCurve(knots, levels);
    if (IsWorthKeeping(previous))
        SmoothWithPreviousCurve(curve, previous);
}

} // namespace

void AceComputeToneCurve(SAceCurve& curve, std::span<const uint16_t, 128> histogram) {
    ComputeToneCurve(curve, CHistogram(histogram));
}

void AceComputeToneCurve256(SAceCurve& curve, std::span<const uint32_t, 256> histogram) {
    ComputeToneCurve(curve, CHistogram(histogram));
}

int32_t AceDivide(int32_t a, int32_t b, int32_t shift) {
    if (b == 0)
        return 0;
    const uint64_t divisor = std::llabs(b);
    const int32_t bits = std::bit_width(divisor);
    const uint64_t leadingBits = divisor << 10 >> bits;
    const int64_t reciprocal =
        std::min<uint64_t>(((1 << 23) + leadingBits / 2) / leadingBits, 16383);
    const int32_t places = bits - shift + 13;
    const int64_t quotient = (reciprocal * std::llabs(a) + (int64_t{1} << (places - 1))) >> places;
    return (a < 0) != (b < 0) ? -quotient : quotient;
}

} // namespace Media
