#include "media/hw/common/enhancement_state.h"

#include <algorithm>

#include "services/platform_descriptor.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

constexpr uint32_t kTemplate[] = {0x9A6E39F0, 0x400C9E65, 0x000C9180, 0xFE2F2E00, 0x0003FFFF,
    0x06660CE4, 0xD82E0640, 0x8285ECEC, 0x07FB8282, 0x00000000, 0x02117000, 0xA38FEC96, 0x01008CC8,
    0x003A6871, 0x01478000, 0x7F07C37A, 0x1291F008, 0x00094855, 0x1C1BD100, 0x038023F8, 0x0002A980,
    0x00080180, 0x0007CFF5, 0x18D1F07C, 0x000800BD, 0x1C080100, 0x03800000, 0x00000100, 0x0008012B,
    0x00000068, 0x4C382410, 0x9C887460, 0xEBD8C4B0, 0x604C3824, 0xB09C8874, 0x0000D8C4, 0x04000400,
    0x04000400, 0x04000400, 0x04000400, 0x04000400, 0x00000400, 0xA0A0A000, 0xA0A0A000, 0x1E34CC91,
    0x3E3CCE91, 0x02E80195, 0x0197046B, 0x01790174, 0x00096000, 0x00000000, 0x03030000, 0x009201C0,
    0x01000000, 0x01000000, 0x00002000, 0x00000000, 0x00000400, 0x00000000, 0x00000400, 0x00000000,
    0x00000000, 0x00000000, 0x00000000, 0x0CD2911F, 0x30000334, 0x00000000};
static_assert(sizeof kTemplate == 268);
constexpr uint32_t kSizeOfVorn6 = 256;

constexpr Flag kDetectsSkin{0, 0};
constexpr Flag kEnhancesSkin{0, 1};
constexpr Flag kSkinByBrightness{3, 7};
constexpr Field<> kContrast{29, 1, 0};
constexpr Flag kColourControl{42, 7};

// The curve of the skin's saturation, in words 15 to 21: which bits stay, and which are set.
struct SSkinCurve {
    uint32_t kept[7];
    uint32_t set[7];
};
constexpr uint32_t kFirstSkinWord = 15;
constexpr SSkinCurve kWeakSkinCurve = {
    {0xFF07C300, 0x8001F008, 0xFFC94800, 0, 0xC38023F8, 0xFFC2A980, 0xFFC80180},
    {0x7F07C300, 0x0001F008, 0x00094800, 0x1C1BD100, 0x038023F8, 0x0002A980, 0x00080180}};
constexpr SSkinCurve kStrongSkinCurve = {
    {0x8007CF80, 0x8001F07C, 0xFFC80000, 0, 0xC380E038, 0xFFC80100, 0xFFC80100},
    {0x0007CF80, 0x0001F07C, 0x00080000, 0x1C387100, 0x0380E038, 0x00080100, 0x00080100}};
constexpr Field<> kSkinPoint{15, 6, 0};
constexpr Field<> kFirstSkinSlope{16, 30, 20};
constexpr Field<> kSecondSkinSlope{17, 10, 0};

constexpr Field<> Byte(uint32_t offset) {
    return {offset / 4, offset % 4 * 8 + 7, offset % 4 * 8};
}

int32_t ToSlope(float rise, float run) {
    return rise / run * 256 + 0.5f;
}

} // namespace

EnhancementState::EnhancementState() {
    std::ranges::copy(kTemplate, words);
    SetSkinDetection(true);
}

std::span<const std::byte> EnhancementState::GetBytes(uint32_t generation) const {
    const std::span bytes = std::as_bytes(std::span(words));
    if (generation >= Dovr3D::kGeneration7_5)
        return bytes;
    return bytes.first(generation == Dovr3D::kGeneration7 ? sizeof kTemplate : kSizeOfVorn6);
}

void EnhancementState::SetSkinDetection(bool isOn) {
    Set(kDetectsSkin, isOn);
    Set(kSkinByBrightness, isOn);
}

void EnhancementState::EnableSkinTones() {
    Set(kEnhancesSkin, true);
}

void EnhancementState::SetSkinToneLevel(uint32_t level) {
    if (level == 0)
        return;
    EnableSkinTones();
    const bool isStrong = level > 3;
    const SSkinCurve& curve = isStrong ? kStrongSkinCurve : kWeakSkinCurve;
    for (uint32_t index = 0; index < std::size(curve.kept); ++index) {
        uint32_t& word = words[kFirstSkinWord + index];
        word = (word & curve.kept[index]) | curve.set[index];
    }
    const int32_t steps = std::min(level, 9u);
    const int32_t point = isStrong ? (9 - steps) * 2 - 20 : (3 - steps) * 2 - 6;
    Set(kSkinPoint, point);
    Set(kFirstSkinSlope, ToSlope(isStrong ? 31 : 29, point + 31));
    Set(kSecondSkinSlope, isStrong ? ToSlope(31, 31 - point) : ToSlope(4, 6 - point));
}

void EnhancementState::EnableContrast() {
    Set(kContrast, 3);
}

// The state has room for eleven pieces; those beyond the curve's four have no width.
void EnhancementState::SetToneCurve(const SToneCurve& curve) {
    constexpr uint32_t kFirstPoint = 120;
    constexpr uint32_t kFirstLevel = 132;
    constexpr uint32_t kFirstSlopeWord = 36;
    for (uint32_t index = 0; index < kFirstLevel - kFirstPoint; ++index)
        Set(Byte(kFirstPoint + index), curve.points[std::min(index, 4u)] / 4);
    for (uint32_t index = 1; index < 4; ++index) // both ends stay where they are
        Set(Byte(kFirstLevel + index - 1), curve.levels[index] / 4);
    for (uint32_t index = 0; index < curve.slopes.size(); ++index) {
        const uint32_t low = index % 2 * 16;
        Set(Field<>{kFirstSlopeWord + index / 2, low + 10, low}, curve.slopes[index]);
    }
}

void EnhancementState::SetSaturations(const std::array<uint8_t, 6>& factors) {
    constexpr uint32_t kBytes[] = {169, 170, 171, 173, 174, 175};
    Set(kColourControl, true);
    for (uint32_t index = 0; index < factors.size(); ++index)
        Set(Byte(kBytes[index]), factors[index]);
}

} // namespace Media
