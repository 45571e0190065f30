/*
 * Holds a table of the parameters that each sampler message carries, in both orders, and answers
 * questions about it. A caller first gets the list for a message and an order, then looks up a
 * parameter's place in that list. The type of a parameter does not depend on the order and is
 * worked out from the message and the parameter alone.
 */
#include "dovr3d/compiler/lir/messages/sampler_message.h"

#include <algorithm>
#include <iterator>

namespace Dovr3D {

namespace {

using enum ESampleParameter;

struct SLayout {
    ESamplerMessage message;
    CSampleParameters coordinatesFirst;
    CSampleParameters valuesFirst;
};

constexpr CSampleParameters kCoordinates = {U, V, R, Fourth};

// Lists shorter than the array are filled up with None, which is 0. The longest has eleven entries
// of twelve, so at least one None ends each list. The two orders of a message can differ in
// content as well: Load has SampleIndex only with the coordinates first.
constexpr SLayout kLayouts[] = {
    {ESamplerMessage::Sample, kCoordinates, kCoordinates},
    {ESamplerMessage::SampleWithBias, {U, V, R, Fourth, Level}, {Level, U, V, R, Fourth}},
    {ESamplerMessage::SampleLevel, {U, V, R, Fourth, Level}, {Level, U, V, R, Fourth}},
    {ESamplerMessage::Compare, {U, V, R, Fourth, Reference}, {Reference, U, V, R, Fourth}},
    {ESamplerMessage::SampleWithGradients,
        {U, V, R, Fourth, UAlongX, UAlongY, VAlongX, VAlongY, RAlongX, RAlongY},
        {U, UAlongX, UAlongY, V, VAlongX, VAlongY, R, RAlongX, RAlongY, Fourth}},
    {ESamplerMessage::CompareWithBias, {U, V, R, Fourth, Reference, Level},
        {Reference, Level, U, V, R, Fourth}},
    {ESamplerMessage::CompareLevel, {U, V, R, Fourth, Reference, Level},
        {Reference, Level, U, V, R, Fourth}},
    {ESamplerMessage::Load, {U, V, R, Level, SampleIndex}, {U, Level, V, R}},
    {ESamplerMessage::Gather, kCoordinates, kCoordinates},
    {ESamplerMessage::LevelOfDetail, kCoordinates, kCoordinates},
    {ESamplerMessage::ResourceInfo, {Level}, {Level}},
    {ESamplerMessage::SampleInfo, {}, {}},
    {ESamplerMessage::SampleAndKill, kCoordinates, kCoordinates},
    {ESamplerMessage::GatherCompare, {U, V, R, Fourth, Reference}, {Reference, U, V, R, Fourth}},
    {ESamplerMessage::GatherWithOffsets, {U, V, R, Fourth, OffsetU, OffsetV},
        {U, V, OffsetU, OffsetV, R}},
    {ESamplerMessage::GatherCompareWithOffsets, {U, V, R, Reference, OffsetU, OffsetV},
        {Reference, U, V, OffsetU, OffsetV, R}},
    {ESamplerMessage::CompareWithGradients,
        {U, V, R, Fourth, UAlongX, UAlongY, VAlongX, VAlongY, RAlongX, RAlongY, Reference},
        {Reference, U, UAlongX, UAlongY, V, VAlongX, VAlongY, R, RAlongX, RAlongY, Fourth}},
    {ESamplerMessage::LoadControl, {U, V, R}, {U, V, R}},
    {ESamplerMessage::LoadSample, {U, V, R, Level, SampleIndex, Control},
        {SampleIndex, Control, U, V, R}},
};

constexpr CSampleParameters kNoParameters = {};

} // namespace

const CSampleParameters& GetSampleParameters(ESamplerMessage message, ESampleOrder order) {
    const auto* layout = std::find_if(std::begin(kLayouts), std::end(kLayouts),
        [&](const SLayout& candidate) { return candidate.message == message; });
    // A message without a row gets the empty list, in which any search answers 0. Both results
    // refer to constants of static lifetime, so callers may keep the reference.
    if (layout == std::end(kLayouts))
        return kNoParameters;
    return order == ESampleOrder::ValuesFirst ? layout->valuesFirst : layout->coordinatesFirst;
}

uint32_t FindSampleParameter(const CSampleParameters& parameters, ESampleParameter parameter) {
    // The search stops at the first None, so that a missing parameter gives the number of real
    // ones. In the values-first order, V is at 2 for Compare, while SampleIndex gives 4 for Load.
    const auto end = std::find(parameters.begin(), parameters.end(), None);
    return static_cast<uint32_t>(
        std::find(parameters.begin(), end, parameter) - parameters.begin());
}

EUType GetSampleParameterType(ESamplerMessage message, ESampleParameter parameter) {
    // Offsets are integers in every message, even where the coordinates beside them are floats, as
    // in GatherWithOffsets.
    const bool isInteger =
        message == ESamplerMessage::Load || message == ESamplerMessage::LoadControl ||
        message == ESamplerMessage::LoadSample || message == ESamplerMessage::ResourceInfo ||
        parameter == OffsetU || parameter == OffsetV;
    return isInteger ? EUType::D : EUType::F;
}

} // namespace Dovr3D
