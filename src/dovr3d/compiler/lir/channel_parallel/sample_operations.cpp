/*
 * Maps sample opcodes to the sampler messages that answer them and to the source components that
 * bring the parameters of those messages. The rows lie in a constant table that the lookup
 * searches from the top, so the first row that fits both opcode and generation wins. Callers get a
 * pointer into that table and own nothing.
 */
#include "dovr3d/compiler/lir/channel_parallel/sample_operations.h"

#include <algorithm>
#include <iterator>

#include "services/platform_descriptor.h"

namespace Dovr3D {

namespace {

using enum EParallelOpcode;
using enum ESampleParameter;
using Message = ESamplerMessage;

// Component numbers for the rows below. A level in W shares source 0 with the coordinates.
constexpr uint8_t X = 0, Y = 1, W = 3;

// Where later generations ask for an opcode's answer in another way, their row comes first.
constexpr SParallelSampleOperation kOperations[] = {
    {LOAD_L, Message::Load, 1, {{{Level, 0, W}}}},
    {LOAD2DMS, Message::LoadSample, 3, {{{Level, 0, W}, {SampleIndex, 1, X}, {Control, 2, X}}},
        true},
    {LOAD2DMS, Message::Load, 2, {{{Level, 0, W}, {SampleIndex, 1, X}}}},
    {LD_MCS, Message::LoadControl, 1, {}, true},

    {SAMPLE_L, Message::SampleLevel, 1, {{{Level, 0, W}}}},
    {SAMPLE_PL, Message::SampleLevel, 2, {{{Level, 1, X}}}},
    {SAMPLE_C_LZ, Message::CompareLevel, 2, {{{Reference, 1, X}}}},
    {SAMPLE_LC, Message::CompareLevel, 2, {{{Reference, 1, X}, {Level, 0, W}}}},
    {SAMPLE_PLC, Message::CompareLevel, 3, {{{Reference, 1, X}, {Level, 2, X}}}},
    {.opcode = SAMPLE_G,
        .message = Message::SampleWithGradients,
        .sourceCount = 3,
        .hasGradients = true},
    {SAMPLE_G_C, Message::CompareWithGradients, 4, {{{Reference, 3, X}}}, true, true},

    {GATHER4, Message::Gather},
    {GATHER4_C, Message::GatherCompare, 2, {{{Reference, 1, X}}}, true},
    {GATHER4_PO, Message::GatherWithOffsets, 2, {{{OffsetU, 1, X}, {OffsetV, 1, Y}}}, true},
    {GATHER4_PO_C, Message::GatherCompareWithOffsets, 3,
        {{{OffsetU, 1, X}, {OffsetV, 1, Y}, {Reference, 2, X}}}, true},

    {RESINFO_UINT, Message::ResourceInfo},
    {SAMPLEINFO_UINT, Message::SampleInfo, 0},
};

} // namespace

const SParallelSampleOperation* FindParallelSampleOperation(
    EParallelOpcode opcode, uint32_t generation) {
    const auto* operation =
        std::find_if(std::begin(kOperations), std::end(kOperations), [&](const auto& candidate) {
            // Only generation 6 passes over the marked rows. For LOAD2DMS it gets the Load row
            // with two sources, while generation 7 stops at the LoadSample row with three. LD_MCS
            // has no unmarked row, so generation 6 gets null.
            return candidate.opcode == opcode &&
                   (generation != kGeneration6 || !candidate.isFromGeneration7);
        });
    return operation == std::end(kOperations) ? nullptr : operation;
}

} // namespace Dovr3D
