/*
 * Looks up what an opcode does to memory, from constant tables and without any state. Loads,
 * stores and counter operations have an entry each. The other atomic operations are worked out
 * from two short lists instead: a family gives the operation and whether there is an answer, and
 * the opcode's distance from the family's first one picks the place. So 19 families and six places
 * stand for 114 opcodes. This holds only as long as the opcodes keep that order, which the
 * assertions check in part.
 */
#include "dovr3d/compiler/lir/channel_serial/memory_operations.h"

#include <algorithm>
#include <iterator>

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EMemoryAction;
using enum EMemoryKind;

struct SPlace {
    EMemoryKind memory;
    bool isTyped;
    uint8_t addressCount;
};
// Every atomic operation has an opcode for each of these places, in this order.
constexpr SPlace kAtomicPlaces[] = {
    {WritableResource, false, 1},
    {WritableResource, false, 2},
    {GroupMemory, false, 1},
    {WritableResource, true, 1},
    {WritableResource, true, 2},
    {WritableResource, true, 3},
};

struct SAtomicFamily {
    // The opcode for the first of kAtomicPlaces; those for the other places must follow it
    // directly, in that order.
    EAluOpcode first;
    EAtomicOperation operation;
    bool hasAnswer = false;
};
constexpr SAtomicFamily kAtomicFamilies[] = {
    {IMM_ATOMIC_IADD_RAW_UAV, EAtomicOperation::Add, true},
    {IMM_ATOMIC_IMAX_RAW_UAV, EAtomicOperation::SignedMaximum, true},
    {IMM_ATOMIC_IMIN_RAW_UAV, EAtomicOperation::SignedMinimum, true},
    {IMM_ATOMIC_UMAX_RAW_UAV, EAtomicOperation::UnsignedMaximum, true},
    {IMM_ATOMIC_UMIN_RAW_UAV, EAtomicOperation::UnsignedMinimum, true},
    {IMM_ATOMIC_EXCH_RAW_UAV, EAtomicOperation::Exchange, true},
    {IMM_ATOMIC_AND_RAW_UAV, EAtomicOperation::And, true},
    {IMM_ATOMIC_OR_RAW_UAV, EAtomicOperation::Or, true},
    {IMM_ATOMIC_XOR_RAW_UAV, EAtomicOperation::Xor, true},
    {IMM_ATOMIC_CMP_EXCH_RAW_UAV, EAtomicOperation::CompareExchange, true},
    {ATOMIC_IADD_RAW_UAV, EAtomicOperation::Add},
    {ATOMIC_IMAX_RAW_UAV, EAtomicOperation::SignedMaximum},
    {ATOMIC_IMIN_RAW_UAV, EAtomicOperation::SignedMinimum},
    {ATOMIC_UMAX_RAW_UAV, EAtomicOperation::UnsignedMaximum},
    {ATOMIC_UMIN_RAW_UAV, EAtomicOperation::UnsignedMinimum},
    {ATOMIC_CMP_STORE_RAW_UAV, EAtomicOperation::CompareExchange},
    {ATOMIC_AND_RAW_UAV, EAtomicOperation::And},
    {ATOMIC_OR_RAW_UAV, EAtomicOperation::Or},
    {ATOMIC_XOR_RAW_UAV, EAtomicOperation::Xor},
};

// The distance between two opcodes. It serves to check that every atomic operation has an opcode
// for each place.
constexpr uint32_t GetDistance(EAluOpcode first, EAluOpcode last) {
    return static_cast<uint32_t>(last) - static_cast<uint32_t>(first);
}
// Ten families with an answer times six places make 60 opcodes, and nine without make 54. A new
// place or an opcode put in between breaks the build here; the order within a family is not
// covered and must be kept by hand.
static_assert(GetDistance(IMM_ATOMIC_IADD_RAW_UAV, STORE_RAW_UAV) == 10 * std::size(kAtomicPlaces));
static_assert(GetDistance(ATOMIC_IADD_RAW_UAV, DMOV) == 9 * std::size(kAtomicPlaces));

struct SOther {
    EAluOpcode opcode;
    SMemoryOperation operation;
};
// Fields left out keep their defaults, so STORE_RAW_UAV has no answer, is untyped and takes one
// address source. Stores also leave valueCount at 0, since their number of components comes with
// SMemoryOptions.
constexpr SOther kOthers[] = {
    {LD_RAW_SRV, {Load, Resource, true}},
    {LD_RAW_UAV, {Load, WritableResource, true}},
    {LD_RAW_TGSM, {Load, GroupMemory, true}},
    {LD_STRUCTURED_SRV, {Load, Resource, true, false, 2}},
    {LD_STRUCTURED_UAV, {Load, WritableResource, true, false, 2}},
    {LD_TYPED_UAV_1D, {Load, WritableResource, true, true, 1}},
    {LD_TYPED_UAV_2D, {Load, WritableResource, true, true, 2}},
    {LD_TYPED_UAV_3D, {Load, WritableResource, true, true, 3}},
    {STORE_RAW_UAV, {Store, WritableResource}},
    {STORE_RAW_TGSM, {Store, GroupMemory}},
    {STORE_STRUCTURED_UAV, {Store, WritableResource, false, false, 2}},
    {STORE_TYPED_UAV_1D, {Store, WritableResource, false, true, 1}},
    {STORE_TYPED_UAV_2D, {Store, WritableResource, false, true, 2}},
    {STORE_TYPED_UAV_3D, {Store, WritableResource, false, true, 3}},
    {IMM_ATOMIC_ALLOC_UAV, {Atomic, Counter, true, false, 1, EAtomicOperation::Increment, 1}},
    {IMM_ATOMIC_CONSUME_UAV, {Atomic, Counter, true, false, 1, EAtomicOperation::Decrement}},
};

} // namespace

std::optional<SMemoryOperation> GetMemoryOperation(EAluOpcode opcode) {
    const auto* other = std::find_if(std::begin(kOthers), std::end(kOthers),
        [&](const SOther& candidate) { return candidate.opcode == opcode; });
    if (other != std::end(kOthers))
        return other->operation;

    for (const SAtomicFamily& family : kAtomicFamilies) {
        // For an opcode that stands before the family's first one the difference wraps around and
        // is too large, too.
        const uint32_t index = static_cast<uint32_t>(opcode) - static_cast<uint32_t>(family.first);
        // The opcode four after IMM_ATOMIC_IADD_RAW_UAV has index 4, the typed place with two
        // coordinates; the one six after it is outside this family.
        if (index >= std::size(kAtomicPlaces))
            continue;
        const SPlace& place = kAtomicPlaces[index];
        // Compare and exchange needs the value to compare with and the new one; the other families
        // have one operand.
        const bool hasTwoValues = family.operation == EAtomicOperation::CompareExchange;
        return SMemoryOperation{.action = Atomic,
            .memory = place.memory,
            .hasAnswer = family.hasAnswer,
            .isTyped = place.isTyped,
            .addressCount = place.addressCount,
            .operation = family.operation,
            .valueCount = static_cast<uint8_t>(hasTwoValues ? 2 : 1)};
    }
    return std::nullopt;
}

} // namespace Dovr3D
