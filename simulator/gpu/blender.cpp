/*
 * Checks a target and its blend state once, then brings colours into it sample by sample.
 * CoverageOf needs the state words alone; Write applies the masks, resolves a fast clear and
 * blends before it stores. FastClear and Resolve take a path of their own, which scales pixel
 * coordinates to blocks of the surface. The surface is held by reference and must outlive the
 * blender; the state words are copies.
 */
#include "simulator/gpu/blender.h"

#include <cmath>

namespace sim {
namespace {

enum EOperation : uint32_t { kAdd, kSubtract, kReverseSubtract, kLeast, kGreatest };
// Codes above kOneMinus mean one minus the factor that lies 16 below: 18 is 1 − source colour.
// Zero is therefore 17, one minus kOne; the codes 0 and 16 themselves are refused.
enum EFactor : uint32_t {
    kOne = 1,
    kSourceColour,
    kSourceAlpha,
    kTargetAlpha,
    kTargetColour,
    kSaturatedAlpha,
    kConstantColour,
    kConstantAlpha,
    kOneMinus = 16,
};

} // namespace

CBlender::CBlender(const SDrawContext& context, uint32_t number, const SSurface& target)
    : target_(target), state_(context.BlendState(number)), colourState_(context.ColourState()) {
    if (Bit(state_[1], 22))
        Refuse("a logic operation");
    // This comes before constant_ is clamped, which reads the target's format. The state words are
    // already copied, so CoverageOf works without a target.
    if (target.type == ESurfaceType::None)
        return;
    if (target.type >= ESurfaceType::Buffer)
        Refuse("a buffer as target");
    if (target.samples != context.Samples())
        Refuse("a target of ", target.samples, " samples is drawn with ", context.Samples());
    std::transform(&colourState_[2], &colourState_[2] + 4, constant_.begin(), AsFloat);
    constant_ = Clamped(constant_);
}

uint32_t CBlender::CoverageOf(float alpha, uint32_t samples) const {
    const float saturated = Clamp(alpha, 0.0f, 1.0f);
    if (Bit(state_[1], 16)) {
        const uint32_t function = Bits(state_[1], 15, 13);
        // The reference is a float or a byte. For the byte, alpha 0.5 becomes 127.5 + 0.5 = 128.
        // The clamped alpha is used there, so that the conversion stays in range even when alpha
        // is no number.
        const bool passes =
            Bit(colourState_[0], 0)
                ? Holds(function, alpha, AsFloat(colourState_[1]))
                : Holds(function, uint32_t(saturated * 255 + 0.5f), Bits(colourState_[1], 7, 0));
        if (!passes)
            return 0;
    }
    // Alpha 0.5 with 4 samples gives 2, so the mask is 3, the first two samples. When coverage
    // does not come from alpha, all 32 bits are set, whatever the number of samples.
    return Bit(state_[1], 31) ? (1u << std::lround(saturated * samples)) - 1 : ~0u;
}

Vector4 CBlender::Clamped(Vector4 colour) const {
    const ENumber number = target_.format->number;
    if (number == ENumber::Unorm || number == ENumber::Srgb || number == ENumber::Snorm) {
        for (float& value : colour)
            value = Clamp(value, number == ENumber::Snorm ? -1.0f : 0.0f, 1.0f);
    }
    return colour;
}

float CBlender::Factor(
    uint32_t code, uint32_t channel, const Vector4& source, const Vector4& destination) const {
    if (code > kOneMinus)
        return 1 - Factor(code - kOneMinus, channel, source, destination);
    switch (code) {
    case kOne:
        return 1;
    case kSourceColour:
        return source[channel];
    case kSourceAlpha:
        return source[3];
    case kTargetAlpha:
        return destination[3];
    case kTargetColour:
        return destination[channel];
    case kSaturatedAlpha:
        return channel == 3 ? 1 : std::min(source[3], 1 - destination[3]);
    case kConstantColour:
        return constant_[channel];
    case kConstantAlpha:
        return constant_[3];
    default:
        Refuse("blend factor ", code);
    }
}

Vector4 CBlender::Blend(const Vector4& source, const Vector4& destination) const {
    Vector4 result;
    for (uint32_t i = 0; i < 4; ++i) {
        // Alpha's own rule has the same layout 15 bits higher, so after the shift the same fields
        // can be read.
        const uint32_t rule = i == 3 && Bit(state_[0], 30) ? state_[0] >> 15 : state_[0];
        // Multiplies a colour by its blend factor. A factor of 0 gives 0, not even from a value
        // that is no number.
        const auto weighed = [&](uint32_t code, float value) {
            const float factor = Factor(code, i, source, destination);
            return factor == 0 ? 0 : factor * value;
        };
        const float a = weighed(Bits(rule, 9, 5), source[i]),
                    b = weighed(Bits(rule, 4, 0), destination[i]);
        switch (Bits(rule, 13, 11)) {
        case kAdd:
            result[i] = a + b;
            break;
        case kSubtract:
            result[i] = a - b;
            break;
        case kReverseSubtract:
            result[i] = b - a;
            break;
        case kLeast:
            result[i] = std::min(a, b);
            break;
        case kGreatest:
            result[i] = std::max(a, b);
            break;
        default:
            Refuse("blend operation ", Bits(rule, 13, 11));
        }
    }
    return result;
}

void CBlender::Write(STexel sample, Vector4 colour) const {
    sample.level = target_.firstLevel;
    if (target_.type == ESurfaceType::None || sample.x >= target_.Width(sample.level) ||
        sample.y >= target_.Height(sample.level) || sample.slice >= target_.Slices(sample.level))
        return;
    const uint32_t blocked = Bit(state_[1], 26) | Bit(state_[1], 25) << 1 |
                             Bit(state_[1], 24) << 2 | Bit(state_[1], 27) << 3;
    // Returning here leaves a fast clear as it is when nothing would be written.
    if (blocked == 0xF)
        return;
    // Load and a masked Store both depend on what the memory holds, so the fast clear is resolved
    // first.
    target_.ResolveFastClear(sample.x, sample.y);
    // Alpha is replaced before blending, so factors made from the source alpha see 1.
    if (Bit(state_[1], 30))
        colour[3] = 1;
    if (Bit(state_[0], 31) && !target_.format->IsInteger())
        colour = Blend(Clamped(colour), target_.Load(sample));
    target_.Store(sample, colour, ~blocked);
}

// In a fast clear or resolve, a pixel stands for `bytesInRow` bytes of a row. The last ones may lie
// beyond the surface, for a fast clear has pixels in pairs.
void CBlender::CheckAuxiliary(uint32_t bytesInRow) const {
    if (!target_.HasAuxiliary() || target_.tiling == ETiling::Linear)
        Refuse("a fast clear or resolve of a target without an auxiliary surface");
    // With 128 bytes for a pixel and a pitch of 512, a width of 5 passes (640 < 768) and one of 6
    // is refused.
    if (uint64_t{target_.width} * bytesInRow >= target_.pitch + 2 * bytesInRow)
        Refuse("a fast clear or resolve of a target that is ", target_.width, " pixels wide");
}

// A fast clear of a target with several samples draws into the control data themselves, of which a
// pixel stands for two rows of eight bytes.
void CBlender::FastClear(uint32_t x, uint32_t y) const {
    const SPoint block = target_.ClearBlock();
    const SPoint blocks =
        target_.samples == 1 ? SPoint{8, 16} : SPoint{8 / target_.ControlBytes(), 2};
    CheckAuxiliary(blocks.x * block.x * target_.format->bytes);
    if (target_.samples > 1 &&
        (target_.memory.address != target_.auxiliary.address || target_.tiling != ETiling::Y ||
            target_.pitch != target_.auxiliaryPitch ||
            target_.format->bytes != target_.ControlBytes()))
        Refuse("a fast clear of several samples that does not draw into their control data");
    // Goes through the blocks row by row. With one sample, pixel (1, 0) marks block columns 8 to
    // 15 in block rows 0 to 15.
    for (uint32_t i = 0; i < blocks.x * blocks.y; ++i)
        target_.MarkFastCleared(
            (x * blocks.x + i % blocks.x) * block.x, (y * blocks.y + i / blocks.x) * block.y);
}

void CBlender::Resolve(uint32_t x, uint32_t y) const {
    const SPoint block = target_.ClearBlock();
    // Here a pixel stands for half a block in each direction, so four pixels lie in one block.
    CheckAuxiliary(block.x / 2 * target_.format->bytes);
    // The pixels of a fast clear may reach beyond the surface, where nothing is to be resolved.
    if (x * block.x / 2 * target_.format->bytes < target_.pitch)
        target_.ResolveFastClear(x * block.x / 2, y * block.y / 2);
}

} // namespace sim
