/*
 * Works out what the payload of a pixel thread must bring for one shader key. AnalyzeInputs begins
 * with a fresh record, walks the declared inputs component by component, adds what fog needs, and
 * then picks where in the pixel the position is taken. Require turns an interpolation mode into a
 * set of barycentric coordinates. A refused mode does not stop the walk; it only turns the final
 * answer into kInvalidRequest.
 */
#include "dovr3d/compiler/kernels/programs/pixel/pixel_inputs.h"

#include <algorithm>

#include "dovr3d/compiler/decomposers/pixel/interpolation_mode.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using enum EInterpolationMode;

// Has the payload bring the coordinates of the mode, if it needs any. Answers false for a mode that
// is none.
bool Require(SPixelInputs& inputs, EInterpolationMode mode) {
    const auto* found = std::ranges::find(kBarycentricModes, mode);
    if (found == kBarycentricModes.end())
        return mode == Default || mode == Constant;
    // The place in the list is the place in the record: LinearSample stands third, so it sets flag
    // 2.
    inputs.barycentricModes[found - kBarycentricModes.begin()] = true;
    inputs.isPerSample |= mode == LinearSample || mode == LinearNoPerspectiveSample;
    return true;
}

} // namespace

uint32_t AnalyzeInputs(const SVorn6PixelShaderKernelProgramCacheKey& key,
    const CAdapterFlags& adapter, SPixelInputs& out) {
    enum { kX, kY, kZ, kW };
    const CShaderInputDecl& declared = key.shader->GetData().inputs;
    const SPixelShaderInfo& info = key.shader->GetInfo();
    // Replaces the whole record, because the steps below only add to it and would keep what an
    // earlier analysis left.
    out = {.computesDepth = info.writesDepth};
    bool isValid = true;
    bool usesPositionXY = false;
    EInterpolationMode positionMode = None;
    for (const uint32_t reg : declared.GetDeclaredIndices()) {
        const SShaderInputDeclType& input = declared.GetRecord(reg);
        for (uint32_t component = kX; component <= kW; ++component) {
            if (!(input.componentMask >> component & 1))
                continue;
            const EInterpolationMode mode = GetInterpolation(key, input, component);
            isValid &= Require(out, mode);
            out.isPerSample |= input.usages[component] == EShaderUsage::SampleIndex;
            if (input.usages[component] != EShaderUsage::Position)
                continue;
            positionMode = mode;
            usesPositionXY |= component <= kY;
            out.usesSourceDepth |= component == kZ;
            out.usesSourceW |= component == kW;
        }
    }

    if (key.hasFog)
        isValid &= Require(out, GetFogInterpolation(key, declared));
    if (key.hasFog && key.fogTableMode != EFogTableMode::None) {
        out.usesSourceW |= key.fogSource == EFogSource::W;
        // A shader that computes its depth needs no source depth for fog, though a read of
        // position z may have asked for it above.
        out.usesSourceDepth |= key.fogSource == EFogSource::Depth && !out.computesDepth;
    }

    // Must come after the walk and the fog, since both can turn isPerSample on. Sample wins over
    // centroid.
    const EPixelLocation location = out.isPerSample ? EPixelLocation::Sample
                                    : positionMode == LinearNoPerspectiveCentroid
                                        ? EPixelLocation::Centroid
                                        : EPixelLocation::Center;
    if (usesPositionXY)
        out.positionXY = location;
    // Without x or y, one of source depth and source W alone leaves this at Center.
    if (usesPositionXY || (out.usesSourceDepth && out.usesSourceW))
        out.positionZW = location;

    if (adapter.IsSet(EAdapterFlag::PatchUnlitCentroids)) {
        // Adds the plain set next to the centroid one. Constant adds nothing, so the answer needs
        // no check.
        Require(out, info.hasCentroidInputs ? Linear : Constant);
        Require(out, info.hasNoPerspectiveCentroidInputs ? LinearNoPerspective : Constant);
    }
    return isValid ? kSuccess : kInvalidRequest;
}

} // namespace Dovr3D
