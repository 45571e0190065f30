// Setters of the values that say what a pixel shader reads: its inputs, fog, and what all samplers
// share.
#include <algorithm>

#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/state_record.h"

namespace Dovr3D {
namespace {

// Packs the four channels into one 32-bit word, the first at bit 16, then 8, 0 and 24. The word is
// built completely before the image is touched, so one channel out of range leaves the whole field
// as it was.
void SetChromaColor(SStateRecord& record, uint32_t key, V6HDL::Word<> field, const SFloat4& color) {
    constexpr uint32_t kShifts[] = {16, 8, 0, 24};
    uint32_t argb = 0;
    for (uint32_t channel = 0; channel < color.size(); ++channel) {
        if (!SRange<float>{0, 1}.Contains(color[channel]))
            return;
        // The cast cuts off the fraction instead of rounding: 0.5 gives 127.5 and so 0x7F. The
        // colour (0.5, 0, 1, 1) becomes 0xFF7F00FF.
        argb |= static_cast<uint32_t>(color[channel] * 255.0f) << kShifts[channel];
    }
    record.Update(Nth(EBlock::ChromaKey, key), record.image.chromaKeys[key], field, argb);
}

} // namespace

// The three interpolation setters share one mark, so the validation learns that some mode changed,
// but not which. Setting the mode that is already stored leaves no mark.
void CPublicStateProcessor::SetShadeMode(EInterpolationMode mode) {
    record_->Change(EChange::Interpolation, record_->attributes.colorInterpolation, mode);
}

void CPublicStateProcessor::SetOtherInterpolation(EInterpolationMode mode) {
    record_->Change(EChange::Interpolation, record_->attributes.fogInterpolation, mode);
}

void CPublicStateProcessor::SetTexCoordInterpolation(EInterpolationMode mode) {
    record_->Change(EChange::Interpolation, record_->attributes.textureInterpolation, mode);
}

// The value lands in colour input 0, and that of SetColorBias in colour input 1. Both begin as (1,
// 1, 1, 1).
void CPublicStateProcessor::SetColorScale(const SFloat4& firstColor) {
    record_->Change(EChange::AttributeSources, record_->attributes.colors[0].value, firstColor);
}

void CPublicStateProcessor::SetColorBias(const SFloat4& secondColor) {
    record_->Change(EChange::AttributeSources, record_->attributes.colors[1].value, secondColor);
}

// There are only two colour inputs; a higher index is ignored.
void CPublicStateProcessor::SetColorInputForce(uint32_t color, bool on) {
    if (color < record_->attributes.colors.size())
        record_->Change(EChange::AttributeSources, record_->attributes.colors[color].isForced, on);
}

void CPublicStateProcessor::SetShaderLinkSwitchA(bool on) {
    record_->Change(EChange::AttributeSources, record_->attributes.remapsCoordinates, on);
}

void CPublicStateProcessor::SetTextureCoordinateIndex(uint32_t coordinate, uint32_t source) {
    // Both numbers are checked before the source is narrowed to a byte. Without that a source of
    // 256 would be stored as 0 and look valid.
    if (coordinate < kTextureCoordinateCount && source < kTextureCoordinateCount)
        record_->Change(EChange::AttributeSources,
            record_->attributes.coordinateSources[coordinate], static_cast<uint8_t>(source));
}

void CPublicStateProcessor::SetTextureCoordinateWrap(uint32_t coordinate, bool u, bool v, bool w) {
    // The shifts bind tighter than the ors, so wrapping u and w but not v gives 1 | 0 | 4 = 5.
    if (coordinate < kTextureCoordinateCount)
        record_->Change(EChange::AttributeSources, record_->attributes.coordinateWraps[coordinate],
            static_cast<uint8_t>(u | v << 1 | w << 2));
}

void CPublicStateProcessor::SetPointSpriteTexCoord(uint32_t coordinate, bool on) {
    if (coordinate >= kTextureCoordinateCount)
        return;
    // The new mask is the old one with a single bit cleared and then set as asked, so the other
    // coordinates keep theirs. With 0b0101 stored, turning on coordinate 1 gives 0b0111.
    uint32_t& coordinates = record_->attributes.spriteCoordinates;
    record_->Change(EChange::AttributeSources, coordinates,
        (coordinates & ~(1u << coordinate)) | uint32_t{on} << coordinate);
}

void CPublicStateProcessor::SetPointSpriteOrigin(bool isLowerLeft) {
    // This goes straight into the command in the image and needs no mark for the validation. The
    // block is dirtied only if the field changes.
    record_->Update(EBlock::PixelInputs, record_->image.pixelInputs,
        V6HDL::MapPixelInputs::kSpriteOrigin, isLowerLeft);
}

void CPublicStateProcessor::SetSemanticBindingEnable(bool on) {
    record_->Change(EChange::AttributeSources, record_->attributes.remapsInputs, on);
}

void CPublicStateProcessor::SetAttributeSource(uint32_t input, uint32_t output) {
    // The two limits differ: inputs are counted by the pixel shader, outputs by vertex elements. A
    // pair with either number out of range is dropped whole.
    if (input < kPixelInputCount && output < kVertexElementCount)
        record_->Change(EChange::AttributeSources, record_->attributes.inputSources[input],
            static_cast<uint8_t>(output));
}

void CPublicStateProcessor::SetFogEnable(bool on) {
    record_->Change(EChange::FogMode, record_->fog.isEnabled, on);
}

void CPublicStateProcessor::SetFogTableMode(EFogTableMode mode) {
    record_->Change(EChange::FogMode, record_->fog.tableMode, mode);
}

void CPublicStateProcessor::SetFogVertexMode(EFogSource source) {
    record_->Change(EChange::FogMode, record_->fog.source, source);
}

void CPublicStateProcessor::SetFogColor(const SFloat4& color) {
    record_->Change(EChange::FogConstants, record_->fog.color, color);
}

void CPublicStateProcessor::SetFogRange(float scaledEnd, float inverseRange) {
    // Each value is compared on its own, and a change in either sets the same mark. A NaN is
    // unequal even to itself, so it is noted again on each call.
    record_->Change(EChange::FogConstants, record_->fog.scaledEnd, scaledEnd);
    record_->Change(EChange::FogConstants, record_->fog.inverseRange, inverseRange);
}

void CPublicStateProcessor::SetFogDensity(float density) {
    record_->Change(EChange::FogConstants, record_->fog.density, density);
}

// Colour keys and palettes are sent only from when they are first set.
void CPublicStateProcessor::SetChromaKey(uint32_t key, const SFloat4& low, const SFloat4& high) {
    constexpr CBlockSet kKeys = CBlockSet::Range(EBlock::ChromaKey, kChromaKeyCount);
    if (key >= kChromaKeyCount)
        return;
    // The first key set activates the blocks of all keys. Its own block must be dirtied by hand,
    // because Update does so only for a changed field, and a first key equal to what the image
    // already holds would otherwise not be marked for sending.
    if (!record_->activeBlocks.HasAny(kKeys)) {
        record_->activeBlocks.Add(kKeys);
        record_->dirty.Add(Nth(EBlock::ChromaKey, key));
    }
    // The two ends are checked separately: if the low colour is rejected, the high one can still
    // be stored.
    SetChromaColor(*record_, key, V6HDL::SetChromaKey::kLow, low);
    SetChromaColor(*record_, key, V6HDL::SetChromaKey::kHigh, high);
}

void CPublicStateProcessor::LoadPalette0(std::span<const uint32_t, 256> colors) {
    record_->activeBlocks.Add(EBlock::Palette0);
    // Edit dirties the block without comparing the colours. The copy begins at the word of entry
    // 0, which leaves the words before it untouched.
    V6HDL::LoadPalette0& palette = record_->Edit(EBlock::Palette0, record_->image.palette0);
    std::ranges::copy(colors, palette.words + V6HDL::LoadPalette0::Entry(0).word);
}

void CPublicStateProcessor::SetMonochromeFilterSize(uint32_t width, uint32_t height) {
    using V6HDL::SetMonochromeFilter;
    constexpr SRange<uint32_t> kSizes{1, 7};
    // Both sizes are checked before either is stored, so 5 by 9 changes nothing.
    if (!kSizes.Contains(width) || !kSizes.Contains(height))
        return;
    SetMonochromeFilter& filter = record_->image.monochromeFilter;
    // Full emissions leave this block out once it has been sent; a changed size dirties it, and
    // that sends it again.
    record_->Update(EBlock::MonochromeFilter, filter, SetMonochromeFilter::kWidth, width);
    record_->Update(EBlock::MonochromeFilter, filter, SetMonochromeFilter::kHeight, height);
}

} // namespace Dovr3D
