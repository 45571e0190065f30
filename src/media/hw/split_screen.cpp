/*
 * Draws one request as two renders into neighbouring halves of the destination rectangle. The
 * first keeps all features; the second covers the other half after the chosen features were
 * switched off in a copy of the request. The request itself goes through in one plain render when
 * it asks for no valid split. A failure in the first half ends the work before the second.
 */
#include "media/hw/split_screen.h"

#include "media/hw/render_state.h"

namespace Media {

namespace {

using EPosition = SSplitScreen::EPosition;

// Halves the rectangle `plain`: answers the half with all features, and leaves the other in
// `plain`.
RECT Split(RECT& plain, EPosition position, bool keepsBlocksWhole) {
    RECT full = plain;
    // The sum is taken in 64 bits because two large coordinates can overflow a LONG.
    int64_t x = (int64_t{plain.left} + plain.right) >> 1;
    const LONG y = (int64_t{plain.top} + plain.bottom) >> 1;
    // The split moves to a multiple of 16 and then stays inside the rectangle. From 0 to 1000 the
    // middle 500 becomes 496, or 512 when the left side is the plain one.
    if (keepsBlocksWhole)
        x = std::max<int64_t>(
            std::min<int64_t>(x / 16 * 16 + (position == EPosition::Left ? 16 : 0), plain.right),
            plain.left);
    // The position names the side that stays plain, so Left gives the right half to the full
    // features.
    if (position == EPosition::Left)
        full.left = plain.right = x;
    else if (position == EPosition::Right)
        full.right = plain.left = x;
    else if (position == EPosition::Top)
        full.top = plain.bottom = y;
    else
        full.bottom = plain.top = y;
    return full;
}

// Switches off these features of the layer. True when one of them was on.
bool SwitchOff(VpLayer& layer, uint32_t features) {
    bool hasChanged = false;
    const auto clear = [&](uint32_t feature, auto& setting) {
        if ((features & feature) && setting) {
            setting = {};
            hasChanged = true;
        }
    };
    if (layer.enhancement) {
        clear(SSplitScreen::kAdaptiveContrast, layer.enhancement->adaptsContrast);
        clear(SSplitScreen::kSkinTones, layer.enhancement->enhancesSkinTones);
        clear(SSplitScreen::kColourControl, layer.enhancement->controlsColours);
    }
    // Film detection is cleared only along with a deinterlacer that was adaptive on entry; the
    // test comes before the first clear changes it.
    if (layer.deinterlace && layer.deinterlace->isAdaptive) {
        clear(SSplitScreen::kAdaptiveDeinterlace, layer.deinterlace->isAdaptive);
        clear(SSplitScreen::kFilmMode, layer.deinterlace->detectsFilm);
    }
    if (layer.denoise)
        clear(SSplitScreen::kDenoise, layer.denoise->isEnabled);
    clear(SSplitScreen::kSharpness, layer.sharpness);
    clear(SSplitScreen::kProcAmp, layer.procAmp);
    return hasChanged;
}

} // namespace

HRESULT RenderSplitScreen(MediaRenderState& state, const VpRenderParams& request) {
    const SSplitScreen& split = request.splitScreen;
    const auto primary = std::ranges::find_if(request.layers,
        [](const auto& layer) { return layer && layer->kind == ELayerKind::Primary; });
    // Feature bits above the low eight do not by themselves ask for a split.
    if (split.position == EPosition::None || split.position > EPosition::Bottom ||
        !(split.features & 0xFF) || primary == request.layers.end())
        return state.RenderFrame(request);

    VpRenderParams half = request;
    VpLayer& video = *half.layers[primary - request.layers.begin()];
    RECT plain = request.target.destinationRect;
    half.target.destinationRect = Split(plain, split.position, video.reference);
    // Only the last render carries the status id, so it cannot stand for a picture that is half
    // drawn.
    half.statusId.reset();
    if (const HRESULT result = state.RenderFrame(half); result < 0)
        return result;
    half.target.destinationRect = plain;
    half.statusId = request.statusId;
    return state.RenderFrame(half, SwitchOff(video, split.features));
}

} // namespace Media
