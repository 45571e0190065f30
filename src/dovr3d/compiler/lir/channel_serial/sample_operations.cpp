/*
 * Maps a sample opcode to the sampler message that carries it out, with the coordinates, extra
 * values and limits that belong to it. Where these differ between generation 6 and the later ones,
 * the opcode has two rows with different marks, and the lookup picks by generation. The result
 * points into a constant table, so it stays valid and nobody has to free it.
 */
#include "dovr3d/compiler/lir/channel_serial/sample_operations.h"

#include <algorithm>
#include <iterator>

#include "services/platform_descriptor.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum ESampleParameter;
using enum SSampleOperation::EExists;
using Message = ESamplerMessage;

// The search takes the first row that fits, so two rows for one opcode must not both be open to
// the same generation. The values stand in the order of the instruction's sources, which need not
// be that of the message.
constexpr SSampleOperation kOperations[] = {
    {LOAD_BUFFER, Message::Load, {1, 3}},
    {LOAD, Message::Load, {1, 3}, {Level}},
    {LOAD2DMS, Message::Load, {1, 3}, {Level, SampleIndex}, OnGeneration6},
    {LOAD2DMS, Message::LoadSample, {1, 3}, {SampleIndex, Control}, FromGeneration7},
    {.opcode = LD_MCS,
        .message = Message::LoadControl,
        .coordinates = {1, 3},
        .exists = FromGeneration7,
        .leastRoom = 3},

    {SAMPLE, Message::Sample, {1, 4}},
    {SAMPLE_B, Message::SampleWithBias, {1, 4}, {Level}},
    {SAMPLE_L, Message::SampleLevel, {1, 4}, {Level}},
    {.opcode = SAMPLE_G,
        .message = Message::SampleWithGradients,
        .coordinates = {1, 4},
        .hasGradients = true,
        .isForEightChannels = true},
    {.opcode = SAMPLE_KILLPIX,
        .message = Message::SampleAndKill,
        .coordinates = {1, 4},
        .isForEightChannels = true,
        .answerLength = 5},

    {.opcode = SAMPLE_C,
        .message = Message::Compare,
        .coordinates = {1, 4},
        .values = {Reference},
        .leastRoom = 6},
    {.opcode = SAMPLE_BC,
        .message = Message::CompareWithBias,
        .coordinates = {1, 4},
        .values = {Reference, Level},
        .exists = OnGeneration6,
        .isForEightChannels = true},
    {SAMPLE_BC, Message::CompareWithBias, {1, 4}, {Reference, Level}, FromGeneration7},
    {.opcode = SAMPLE_LC,
        .message = Message::CompareLevel,
        .coordinates = {1, 4},
        .values = {Reference, Level},
        .exists = OnGeneration6,
        .isForEightChannels = true},
    {SAMPLE_LC, Message::CompareLevel, {1, 4}, {Reference, Level}, FromGeneration7},
    {.opcode = SAMPLE_G_C,
        .message = Message::CompareWithGradients,
        .coordinates = {1, 4},
        .values = {Reference},
        .exists = FromGeneration7,
        .hasGradients = true},

    {GATHER4, Message::Gather, {2, 4}},
    {GATHER4_C, Message::GatherCompare, {2, 4}, {Reference}, FromGeneration7},
    {GATHER4_PO, Message::GatherWithOffsets, {2, 3}, {OffsetU, OffsetV}, FromGeneration7},
    {GATHER4_PO_C, Message::GatherCompareWithOffsets, {2, 3}, {OffsetU, OffsetV, Reference},
        FromGeneration7},

    {LOD, Message::LevelOfDetail, {1, 4}},
    {RESINFO_UINT32, Message::ResourceInfo, {}, {Level}},
    {.opcode = SCALAR_RESINFO_UINT,
        .message = Message::ResourceInfo,
        .answerLength = 1,
        .leastRoom = 1},
    {SAMPLEINFO_UINT, Message::SampleInfo},
    {SAMPLEINFO_RAST_UINT, Message::SampleInfo},
};

} // namespace

const SSampleOperation* FindSampleOperation(EAluOpcode opcode, uint32_t generation) {
    // This is the mark to reject, so rows marked Always pass for each generation. Any generation
    // but 6 counts as 7 or later.
    const auto other = generation == kGeneration6 ? FromGeneration7 : OnGeneration6;
    const auto* operation =
        std::find_if(std::begin(kOperations), std::end(kOperations), [&](const auto& candidate) {
            // SAMPLE_BC on generation 6 stops at the row for eight channels; from generation 7 on
            // that row is passed over and the next one fits. LD_MCS has no row for generation 6,
            // which gives null.
            return candidate.opcode == opcode && candidate.exists != other;
        });
    return operation == std::end(kOperations) ? nullptr : operation;
}

} // namespace Dovr3D
