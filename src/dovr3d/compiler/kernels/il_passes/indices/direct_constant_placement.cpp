/*
 * Moves constant-buffer values into free direct constants and makes the instructions read them
 * there. The reads of the functions are collected with weights, a selection is made for the free
 * slots, and the packer assigns each chosen constant to components of a slot and enters it in the
 * shader's constant-buffer map. A last walk looks up each fixed read in that map and replaces
 * those it finds, so placement must be complete before it starts. A value may be stored with an
 * operation already applied, which turns a division into a multiplication or a one-operand
 * instruction into a move.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/direct_constant_placement.h"

#include <algorithm>
#include <array>
#include <bit>

#include "dovr3d/compiler/kernels/il_passes/indices/constant_weights.h"
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"
#include "dovr3d/il/direct_constant_access_list.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;
using CAccessList = CShaderDirectConstantBufferAccessList;
using SAccess = SShaderDirectConstantBufferAccessData;

constexpr uint32_t kSlotCount = SShaderData::kDirectConstantCount;

// Two slots share a register of the payload, so slots are taken in pairs, one pair after the other.
class CSlotPacker {
public:
    CSlotPacker(CShader& shader, uint32_t slotLimit);

    uint32_t GetFreeSlotCount() const { return freeSlotCount_; }
    // Constants that find no room stay in their buffers.
    uint32_t Place(const CAccessList& accesses);

private:
    static constexpr uint32_t kNone = UINT32_MAX;

    // A half is the number of a slot, counted among the candidate pairs.
    uint32_t GetSlot(uint32_t half) const { return 2 * pairs_[half / 2] + half % 2; }
    uint32_t FindHalf(uint32_t size) const;
    uint32_t OpenPair();
    void Reserve(uint32_t half, uint32_t size);
    uint32_t Write(const SAccess& access, uint32_t half);

    CShader& shader_;
    std::array<uint32_t, kSlotCount / 2> pairs_{};
    uint32_t pairCount_ = 0;
    uint32_t openCount_ = 0;
    uint32_t freeSlotCount_ = 0;
    // The components written into each half.
    std::array<uint32_t, kSlotCount> fills_{};
    // For each pair of slots, how many components are still free in this pair and all before it.
    std::array<uint32_t, kSlotCount / 2> free_{};
};

CSlotPacker::CSlotPacker(CShader& shader, uint32_t slotLimit) : shader_(shader) {
    const CShaderFiniteDecl& declared = shader.GetSharedData().directConstants;
    // Half-used pairs come first and are taken whatever the limit, as their register is needed
    // anyway. Wholly free pairs follow only while fewer than slotLimit / 2 pairs are listed: with
    // a limit of 8 and three half-used pairs, one free pair is added.
    for (const uint32_t freeSlots : {1u, 2u}) {
        for (uint32_t pair = 0; pair < pairs_.size(); ++pair) {
            if (2u - declared.IsDeclared(2 * pair) - declared.IsDeclared(2 * pair + 1) ==
                    freeSlots &&
                (freeSlots == 1 || pairCount_ < slotLimit / 2)) {
                pairs_[pairCount_++] = pair;
                freeSlotCount_ += freeSlots;
            }
        }
    }
}

uint32_t CSlotPacker::FindHalf(uint32_t size) const {
    // The last running total covers all open pairs, so this one test tells whether there is room
    // anywhere.
    if (!openCount_ || free_[openCount_ - 1] < size)
        return kNone;
    // Only the pair matters for a single component, because Place picks its real position at the
    // end. The half named here may even be full.
    if (size == 1)
        return 2 * openCount_ - 1;
    uint32_t found = kNone;
    for (uint32_t half = 0; half < 2 * openCount_; ++half) {
        // Both tests are needed: fills_ knows only components already written, while free_ also
        // counts those promised to singles.
        if (free_[half / 2] < size || fills_[half] + size > kComponentCount)
            continue;
        // An exact fit leaves no gap and wins at once; otherwise the lowest half with room is
        // taken. A size of 2 thus prefers a half filled with 2 to an empty one.
        if (fills_[half] + size == kComponentCount)
            return half;
        found = std::min(found, half);
    }
    return found;
}

uint32_t CSlotPacker::OpenPair() {
    if (openCount_ == pairCount_)
        return kNone;
    const uint32_t pair = openCount_++;
    // Totals run on from pair to pair, so the new pair starts with what is free before it.
    free_[pair] = pair ? free_[pair - 1] : 0;
    uint32_t firstFree = kNone;
    // The upper half is visited first, so that the lower one is answered when both are free. A
    // slot that was in use before counts as full and is never written; each free one is declared
    // at once, even if only its neighbour gets filled.
    for (const uint32_t half : {2 * pair + 1, 2 * pair}) {
        if (shader_.GetSharedData().directConstants.IsDeclared(GetSlot(half))) {
            fills_[half] = kComponentCount;
        } else {
            shader_.DeclareDirectConstant(GetSlot(half));
            free_[pair] += kComponentCount;
            firstFree = half;
        }
    }
    return firstFree;
}

void CSlotPacker::Reserve(uint32_t half, uint32_t size) {
    // Totals of this pair and those behind it include the half, so they all shrink.
    for (uint32_t pair = half / 2; pair < openCount_; ++pair)
        free_[pair] -= size;
    // Singles are reserved in the last open pair but may flow back into earlier gaps once it is
    // used up. With totals of 3 and 7, five singles bring the second to 2, and the first must
    // follow to 2, or a larger constant could claim room that is already promised.
    for (uint32_t pair = half / 2; pair; --pair)
        free_[pair - 1] = std::min(free_[pair - 1], free_[pair]);
}

// Packs the components of the mask in ascending order behind what the half already holds. With one
// component filled, x and z go to places 1 and 2.
uint32_t CSlotPacker::Write(const SAccess& access, uint32_t half) {
    uint32_t result = kSuccess;
    for (uint32_t component = 0; Succeeded(result) && component < kComponentCount; ++component) {
        if (HasComponent(access.componentMask, component)) {
            result = shader_.GetSharedData().constantBufferMap.AddEntries(
                {access.buffer, access.element, component, access.operation}, GetSlot(half),
                fills_[half]++, 1);
        }
    }
    return result;
}

uint32_t CSlotPacker::Place(const CAccessList& accesses) {
    // Single components wait for the gaps that the others leave.
    std::array<const SAccess*, kSlotCount * kComponentCount> singles;
    uint32_t singleCount = 0;
    uint32_t result = kSuccess;
    for (const uint32_t position : accesses.GetSelection()) {
        const SAccess& access = accesses.GetRecord(position);
        const auto size = static_cast<uint32_t>(std::popcount(access.componentMask));
        uint32_t half = FindHalf(size);
        if (half == kNone)
            half = OpenPair();
        // A constant without room is skipped rather than ending the loop, since a smaller one may
        // still fit.
        if (half == kNone || !Succeeded(result))
            continue;
        Reserve(half, size);
        if (size == 1)
            singles[singleCount++] = &access;
        else
            result = Write(access, half);
    }
    // Fills gaps from the first half on. Reserve has counted each single against the open slots,
    // so the gaps suffice for all of them.
    for (uint32_t i = 0, half = 0; Succeeded(result) && i < singleCount && half < 2 * openCount_;) {
        if (fills_[half] < kComponentCount)
            result = Write(*singles[i++], half);
        else
            ++half;
    }
    return result;
}

// The direct constant that has all components that the source reads, with that operation done to
// them.
std::optional<SSourceToken> FindDirectConstant(const CShaderConstantBufferMap& map,
    SSourceToken source, uint32_t element, EShaderOpcode operation) {
    for (uint32_t slot = kSlotCount; slot--;) {
        uint32_t swizzle = 0;
        uint32_t found = 0;
        for (uint32_t component = 0; component < kComponentCount; ++component) {
            const SConstantComponent wanted = {
                source.number, element, source.GetSelector(component), operation};
            // `found` equals `component` only while each earlier component had a match, so one
            // miss rules out the slot. The first match ends the search and adds two bits: if x
            // lies at place 1 and z at place 2, the selection x, z, x, z gives 1 + 8 + 16 + 128 =
            // 153.
            for (uint32_t place = 0; place < kComponentCount && found == component; ++place) {
                const CShaderConstantBufferMap::SEntry& entry = map.GetEntry(slot, place);
                if (entry.runLength && entry.value == wanted)
                    swizzle |= place << 2 * found++;
            }
        }
        if (found == kComponentCount) {
            SSourceToken direct(ERegisterType::DirectConstant, slot, swizzle);
            // Modifiers move to the stored value. This also holds for reciprocals, as 1 / -x
            // equals -(1 / x).
            direct.SetNegated(source.IsNegated());
            direct.SetAbsolute(source.IsAbsolute());
            return direct;
        }
    }
    return {};
}

// Has the source read a direct constant, if there is one with its value. Answers whether there was.
bool FoldConstantOperand(
    const CShaderConstantBufferMap& map, CShaderInstruction& instruction, uint32_t slot) {
    const SSourceToken source = instruction.GetSourceOperand(slot);
    const ESourceDataType type = instruction.GetSourceDataType(slot);
    // Direct constants take no modifiers as narrow integers.
    if (!IsFixedBufferConstant(source) || source.HasTexelOffsets() ||
        ((source.IsNegated() || source.IsAbsolute()) &&
            (type == ESourceDataType::SignedShort || type == ESourceDataType::SignedByte)))
        return false;
    const uint32_t element = source.HasIndexOffset() ? instruction.GetSourceIndexOffset(slot) : 0;
    const auto fold = [&](EShaderOpcode operation, EShaderOpcode remaining) {
        const std::optional<SSourceToken> direct =
            FindDirectConstant(map, source, element, operation);
        if (direct) {
            instruction.SetSourceOperand(slot, *direct);
            instruction.GetWritableOpcodeToken().SetOpcode(remaining);
        }
        return direct.has_value();
    };
    const EShaderOpcode opcode = instruction.GetOpcode();
    // The stored results are tried before the plain value because they save the operation: a / c
    // becomes a * (1 / c), and a conversion becomes a move. The first fold that succeeds ends the
    // chain, so the opcode is changed at most once here.
    return (opcode == Divide && slot == 1 && fold(Reciprocal, Multiply)) ||
           (instruction.GetSourceOperandCount() == 1 && fold(opcode, Move)) || fold(None, opcode);
}

bool ReadsConstantBuffer(const CShaderInstruction& instruction, uint32_t slot) {
    const SSourceToken source = instruction.GetSourceOperand(slot);
    const auto isBuffer = [](SSourceToken token) {
        return token.GetType() == ERegisterType::ConstantBuffer;
    };
    return isBuffer(source) ||
           (source.HasRelativeIndex() && isBuffer(instruction.GetSourceRelativeIndex(slot))) ||
           (source.HasSecondRelativeIndex() &&
               isBuffer(instruction.GetSourceSecondRelativeIndex(slot)));
}

uint32_t FoldConstantOperands(CShader& shader) {
    bool readsBuffers = false;
    const uint32_t result = RewriteFunctions(shader, [&](CListRewrite& list) {
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            CShaderInstruction instruction = list.Read(i);
            bool isChanged = false;
            for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
                isChanged |= FoldConstantOperand(
                    shader.GetSharedData().constantBufferMap, instruction, slot);
                // Asked after folding, so a replaced operand no longer counts. Index registers are
                // included, as they can come from a buffer too.
                readsBuffers |= ReadsConstantBuffer(instruction, slot);
            }
            list.Keep(i, instruction, isChanged);
        }
    });
    // After a failure the flag stays set, because the walk may not have reached every read.
    shader.GetData().readsConstantBuffers = readsBuffers || !Succeeded(result);
    return result;
}

} // namespace

uint32_t CollectDirectConstantBufferAccesses(CShader& shader, uint32_t slotLimit) {
    CAccessList accesses(SShaderData::kConstantBufferCount);
    uint32_t result = ForEachFunction(shader, [&](const CShaderFunction& function) {
        // Interface bodies that cannot be reached must not compete for slots.
        const bool isLeftOut = function.GetKind() == EFunctionKind::InterfaceBody &&
                               (!function.GetCallGraph().isReachable || function.IsUnreachable());
        return isLeftOut ? kSuccess : CollectFunctionConstantBufferAccesses(function, accesses);
    });
    CSlotPacker packer(shader, slotLimit);
    const uint32_t slots = packer.GetFreeSlotCount();
    // The selection is bounded by free slots and four components for each, yet Place may still
    // leave some out: two constants of three components cannot share a slot.
    if (Succeeded(result))
        result = accesses.SelectByWeight(0, slots * kComponentCount, slots);
    accesses.SortSelectionByKey();
    if (Succeeded(result))
        result = packer.Place(accesses);
    return Succeeded(result) ? FoldConstantOperands(shader) : result;
}

} // namespace Dovr3D
