// The key records of value numbering, one for each kind of instruction that can be numbered, in the
// order of the kinds. Each instruction class fills its own in GetValueNumberingHashKey.
//
// A key is compared byte by byte and hashed over its whole length, so it has no padding, and what
// an instruction does not fill stays zero. An instruction that does not fit is not numbered.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

#include "dovr3d/compiler/lir/value_numbering_key.h"

namespace Dovr3D {

template <class Key, size_t kSize>
inline constexpr bool
    IsValueNumberingKey = std::is_base_of_v<SValueNumberingKeyHeader, Key> &&
                          sizeof(Key) == kSize&& std::has_unique_object_representations_v<Key>;

// Copies a list into a field of a key; answers false when it does not fit.
template <size_t kRoom>
bool FillKeyField(uint32_t (&field)[kRoom], std::span<const uint32_t> values) {
    if (values.size() > kRoom)
        return false;
    std::copy(values.begin(), values.end(), field);
    return true;
}

struct SVorn4CommonDataMovementValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::DataMovement;
    static constexpr uint32_t kSources = 36;

    uint32_t subRegisters[kSources];
    uint8_t isScalar[kSources];
    uint8_t isReplicatedVector[kSources];
    uint8_t swizzles[kSources];
    uint32_t registerCounts[kSources];
    uint32_t readRegisters[117];
    uint32_t immediates[16];
    uint32_t hasDualOffsets;
    uint32_t writeCounts[3];
    uint32_t constantOffset;
    uint32_t constantBuffer;
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn4CommonDataMovementValueNumberingHashKey, 992>);

struct SVorn4CommonJoinValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::Join;

    uint32_t registerCounts[25];
    uint32_t readRegisters[71];
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn4CommonJoinValueNumberingHashKey, 424>);

struct SVorn4CommonSplitValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::Split;

    uint32_t readRegisters[36];
    uint32_t registerCount;
    uint32_t dropsUnusedParts;
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn4CommonSplitValueNumberingHashKey, 192>);

// How an instruction on vectors reads one of its operands.
struct SReadSlotKey {
    uint32_t subRegister;
    uint8_t registerCount;
    uint8_t swizzle;
    uint8_t neededMask;
    uint8_t scalarForms; // bit 0: one element, bit 1: one vector
};

struct SVorn4CPALUValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::ChannelParallelAlu;
    // Room for the sources of the largest instruction, which inserts a bit field, with a predicate
    // and a value that it keeps.
    static constexpr uint32_t kReadSlots = 6;
    static constexpr uint32_t kDestinations = 3;

    uint32_t isPredicated;
    uint32_t isPredicateInverted;
    // The destinations that saturate and the operands with modifiers, a bit for each.
    uint32_t saturatedDestinations;
    uint32_t negatedSources;
    uint32_t absoluteSources;
    uint32_t writeMasks[kDestinations];
    SReadSlotKey readSlots[kReadSlots];
    uint32_t immediates[4];
    uint32_t readRegisters[kReadSlots];
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn4CPALUValueNumberingHashKey, 160>);

struct SVorn4CPComparisonValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::ChannelParallelComparison;
    static constexpr uint32_t kReadSlots = 4;

    uint32_t negatedSources;
    uint32_t absoluteSources;
    uint32_t writeMasks[2]; // of the flag and of the register
    SReadSlotKey readSlots[kReadSlots];
    uint32_t immediates[2];
    uint32_t readRegisters[kReadSlots];
    uint32_t comparison;
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn4CPComparisonValueNumberingHashKey, 116>);

// The key of instructions on vectors that their operands and a few numbers tell apart. See
// FillVectorKey in channel_parallel/vector_key.h.
template <EInstructionKind kKindOfKey, uint32_t kReadSlots, uint32_t kReadRegisters,
    uint32_t kNumbers>
struct SVectorValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = kKindOfKey;

    SReadSlotKey readSlots[kReadSlots];
    uint32_t immediates[kReadSlots];
    uint32_t readRegisters[kReadRegisters];
    uint32_t numbers[kNumbers];
    uint32_t opcode;
};

// The key of a sample on vectors. There is room for four vectors, two indices and the header.
using SVorn4CPSampleValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::ChannelParallelSample, 7, 8, 6>;
static_assert(IsValueNumberingKey<SVorn4CPSampleValueNumberingHashKey, 180>);

using SVorn6CPLdValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::ChannelParallelLoadVorn6, 2, 3, 1>;
static_assert(IsValueNumberingKey<SVorn6CPLdValueNumberingHashKey, 80>);

using SVorn7CPLdValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::ChannelParallelLoadVorn7, 3, 3, 1>;
static_assert(IsValueNumberingKey<SVorn7CPLdValueNumberingHashKey, 92>);

using SVorn7CPURBMessageHeaderValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::UrbMessageHeader, 2, 3, 5>;
static_assert(IsValueNumberingKey<SVorn7CPURBMessageHeaderValueNumberingHashKey, 96>);

// The key of instructions that pick a control point's handle. There is room for eight registers of
// handles.
using SVorn7CPICPHandleValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::ControlPointHandle, 3, 11, 2>;
static_assert(IsValueNumberingKey<SVorn7CPICPHandleValueNumberingHashKey, 128>);

struct SVorn6CSALUValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::ChannelSerialAlu;
    // Room for the sources of the largest instruction, a dot product of four components that keeps
    // channels of its destination.
    static constexpr uint32_t kSources = 9;

    uint32_t isPredicated;
    uint32_t isPredicateInverted;
    uint32_t conditionalModifier;
    // The destinations that saturate and the operands with modifiers, a bit for each.
    uint32_t saturatedDestinations;
    uint32_t negatedSources;
    uint32_t absoluteSources;
    uint32_t scalarSources;
    uint32_t subRegisters[kSources];
    uint32_t registerCounts[kSources];
    uint32_t immediates[8];
    uint32_t readRegisters[19];
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn6CSALUValueNumberingHashKey, 248>);

struct SVorn6CSComparisonValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::ChannelSerialComparison;
    static constexpr uint32_t kSources = 4;

    uint32_t isPredicateInverted;
    uint32_t hasRegisterDestination;
    uint32_t negatedSources;
    uint32_t absoluteSources;
    uint32_t scalarSources;
    uint32_t subRegisters[kSources];
    uint32_t registerCounts[kSources];
    uint32_t immediates[3];
    uint32_t readRegisters[8];
    uint32_t comparison;
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn6CSComparisonValueNumberingHashKey, 140>);

struct SVorn4CSSampleValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::ChannelSerialSample;
    static constexpr uint32_t kSources = 13;

    uint32_t registerCount;
    uint32_t coordinateCount;
    uint32_t componentMask;
    uint32_t gatherChannel;
    int32_t offsets[3];
    uint32_t isWritableResource;
    uint32_t hasResourceIndex;
    uint32_t hasSamplerIndex;
    // A bit for each source.
    uint32_t negatedSources;
    uint32_t absoluteSources;
    uint32_t scalarSources;
    uint32_t subRegisters[kSources];
    uint32_t registerCounts[kSources];
    uint32_t immediates[kSources];
    uint32_t readRegisters[22];
    uint32_t resource;
    uint32_t sampler;
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn4CSSampleValueNumberingHashKey, 344>);

// The key of instructions that put doubles together from their halves, or take them apart.
struct SDoubleHalvesValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr uint32_t kSources = 2;

    uint32_t scalarSources;
    uint32_t subRegisters[kSources];
    uint32_t registerCounts[kSources];
    uint32_t immediates[kSources];
    uint32_t readRegisters[4];
    uint32_t opcode;
};
struct SVorn7CSJoinDPValueNumberingHashKey : SDoubleHalvesValueNumberingHashKey {
    static constexpr auto kKind = EInstructionKind::DoublePrecisionJoin;
};
struct SVorn7CSSplitDPValueNumberingHashKey : SDoubleHalvesValueNumberingHashKey {
    static constexpr auto kKind = EInstructionKind::DoublePrecisionSplit;
};
static_assert(IsValueNumberingKey<SVorn7CSJoinDPValueNumberingHashKey, 84>);
static_assert(IsValueNumberingKey<SVorn7CSSplitDPValueNumberingHashKey, 84>);

struct SVorn6CSLdValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::ChannelSerialLoadVorn6;
    static constexpr uint32_t kSources = 2;

    // A bit for each source.
    uint32_t scalarSources;
    uint32_t subRegisters[kSources];
    uint32_t registerCounts[kSources];
    uint32_t immediates[kSources];
    uint32_t readRegisters[3];
    uint32_t resource;
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn6CSLdValueNumberingHashKey, 84>);

struct SVorn7CSLdValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr auto kKind = EInstructionKind::ChannelSerialLoadVorn7;
    // There is room for an address of two parts and the index of the resource.
    static constexpr uint32_t kSources = 3;

    uint32_t componentMask;
    // A bit for each source.
    uint32_t scalarSources;
    uint32_t subRegisters[kSources];
    uint32_t registerCounts[kSources];
    uint32_t immediates[kSources];
    uint32_t readRegisters[5];
    uint32_t resource;
    uint32_t opcode;
};
static_assert(IsValueNumberingKey<SVorn7CSLdValueNumberingHashKey, 108>);

// There is room for operands of up to two registers, and for what a partial write keeps.
using SVorn4GSALUValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::GeometryAlu, 2, 4, 1>;
static_assert(IsValueNumberingKey<SVorn4GSALUValueNumberingHashKey, 84>);

using SVorn7HSALUValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::HullAlu, 4, 8, 1>;
static_assert(IsValueNumberingKey<SVorn7HSALUValueNumberingHashKey, 124>);

using SVorn7GSIDsValueNumberingHashKey =
    SVectorValueNumberingHashKey<EInstructionKind::GeometryInstanceId, 1, 1, 1>;
static_assert(IsValueNumberingKey<SVorn7GSIDsValueNumberingHashKey, 60>);

// The key of what only pixel shaders, or only compute shaders, compute.
struct SStageAluValueNumberingHashKey : SValueNumberingKeyHeader {
    static constexpr uint32_t kSources = 5;

    // A bit for each source.
    uint32_t scalarSources;
    uint32_t subRegisters[kSources];
    uint32_t registerCounts[kSources];
    uint32_t immediates[kSources];
    uint32_t readRegisters[10];
    uint32_t opcode;
};
struct SVorn4PSALUValueNumberingHashKey : SStageAluValueNumberingHashKey {
    static constexpr auto kKind = EInstructionKind::PixelAlu;
};
struct SVorn6ComputeShaderALUValueNumberingHashKey : SStageAluValueNumberingHashKey {
    static constexpr auto kKind = EInstructionKind::ComputeAlu;
};
static_assert(IsValueNumberingKey<SVorn4PSALUValueNumberingHashKey, 144>);
static_assert(IsValueNumberingKey<SVorn6ComputeShaderALUValueNumberingHashKey, 144>);

template <class... Keys>
struct SValueNumberingKeyTypes {
    static constexpr size_t kLongest = std::max({sizeof(Keys)...});

    // Answers 0 for a kind without a key: its instructions are not numbered.
    static constexpr size_t GetSize(EInstructionKind kind) {
        size_t size = 0;
        ((size = Keys::kKind == kind ? sizeof(Keys) : size), ...);
        return size;
    }
};
using CValueNumberingKeyTypes =
    SValueNumberingKeyTypes<SVorn4CommonDataMovementValueNumberingHashKey,
        SVorn4CommonJoinValueNumberingHashKey, SVorn4CommonSplitValueNumberingHashKey,
        SVorn4CPALUValueNumberingHashKey, SVorn4CPComparisonValueNumberingHashKey,
        SVorn4CPSampleValueNumberingHashKey, SVorn6CPLdValueNumberingHashKey,
        SVorn7CPLdValueNumberingHashKey, SVorn7CPURBMessageHeaderValueNumberingHashKey,
        SVorn7CPICPHandleValueNumberingHashKey, SVorn6CSALUValueNumberingHashKey,
        SVorn6CSComparisonValueNumberingHashKey, SVorn4CSSampleValueNumberingHashKey,
        SVorn7CSJoinDPValueNumberingHashKey, SVorn7CSSplitDPValueNumberingHashKey,
        SVorn6CSLdValueNumberingHashKey, SVorn7CSLdValueNumberingHashKey,
        SVorn4PSALUValueNumberingHashKey, SVorn4GSALUValueNumberingHashKey,
        SVorn6ComputeShaderALUValueNumberingHashKey, SVorn7HSALUValueNumberingHashKey,
        SVorn7GSIDsValueNumberingHashKey>;

} // namespace Dovr3D
