/*
 * Checks a request for an access through pointers against the generation, the opcode, the SIMD
 * width and the component mask, then lays out the operands. Create looks the opcode up and refuses
 * combinations that the generation lacks before an instruction is made. SetUpOperands refuses an
 * invalid shape first, then works out the number and size of sources, destinations and payload
 * from the operation, so that macros and messages share one layout.
 */
#include "dovr3d/compiler/lir/compute/pointer_instruction.h"

#include "dovr3d/compiler/lir/compute/pointer_instruction_vorn7.h"
#include "dovr3d/compiler/lir/side_effects.h"

namespace Dovr3D {

uint32_t CVorn6ComputeShaderPointerInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EComputeOpcode opcode, uint32_t simdWidth,
    const SPointerOptions& options, CVorn6ComputeShaderPointerInstruction*& out) {
    out = nullptr;
    const uint32_t generation = descriptor.renderCoreGeneration;
    if (!IsCompilerGeneration(generation))
        return kUnsupportedGeneration;
    const auto operation = GetPointerOperation(opcode);
    // Macros have isVorn7 unset, so they pass this check and the next one on each accepted
    // generation.
    if (!operation || (operation->isVorn7 && generation == kGeneration6))
        return kInvalidRequest;
    // The messages of generation 6 need message registers, which the later ones no longer have.
    if (generation != kGeneration6 && !operation->isVorn7 && !operation->IsMacro())
        return kInvalidRequest;
    return CreateInstructionFor<CVorn6ComputeShaderPointerInstruction,
        CVorn7ComputeShaderPointerInstruction>(
        descriptor, out, pool, opcode, *operation, simdWidth, options);
}

bool CVorn6ComputeShaderPointerInstruction::IsValid() const {
    constexpr uint32_t kComponents = 4;
    const uint32_t width = GetSimdWidth();
    const uint32_t count = GetComponentCount();
    // A mask of 0 has nothing to access, and a bit above the lowest four names no component:
    // 0b10000 >> 4 is 1 and is refused.
    if (!count || options_.componentMask >> kComponents)
        return false;
    if (operation_.access == EPointerAccess::BlockRead)
        return width == 4 || width == 8 || width == 16;
    if (width != 8 && width != 16)
        return false;
    if (!IsAtomic())
        return true;
    // Atomic operations of generation 6 answer eight channels.
    const bool isForEight = !operation_.isVorn7 && !operation_.IsMacro();
    return count == 1 && !(operation_.IsMacro() && options_.isPredicated) &&
           !(isForEight && width == 16);
}

uint32_t CVorn6ComputeShaderPointerInstruction::GetValueCount() const {
    return IsStore() ? GetComponentCount() : IsAtomic() ? 1 + operation_.IsComparing() : 0;
}

uint32_t CVorn6ComputeShaderPointerInstruction::SetUpOperands() {
    if (!IsValid())
        return kInvalidRequest;
    const bool isBlockRead = operation_.access == EPointerAccess::BlockRead;
    const bool isJoined = operation_.message == EPointerMessage::Components;
    const uint32_t registerCount = GetRegisterCount();
    const uint32_t sources = GetAddressSource() + 1 + GetValueCount();
    // A load has a destination for each component, but a Components message returns them all in
    // one. With mask 0b0111 at width 16 that is one destination of 3 * 2 = 6 registers.
    const uint32_t results = IsStore() ? 0 : IsLoad() && !isJoined ? GetComponentCount() : 1;
    const uint32_t resultLength =
        IsLoad() && isJoined ? GetComponentCount() * registerCount : registerCount;
    // Macros send nothing and a block read has one register. Other messages have the header, if
    // any, then the address and the values: a generation 6 scattered write of one component at
    // width 16 takes 1 + (1 + 1) * 2 = 5 registers.
    const uint32_t payload = operation_.IsMacro() ? 0
                             : isBlockRead
                                 ? 1
                                 : HasMessageHeader() + (1 + GetValueCount()) * registerCount;
    const bool hasPayloadDestination = payload && operation_.isVorn7;

    const uint32_t result =
        AllocateOperandTables({.fixedSources = options_.isPredicated && !isBlockRead,
            .sources = sources,
            .destinations = results + hasPayloadDestination,
            .immediates = sources});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, i < GetSurfaceSource() ? 1 : registerCount);
    for (uint32_t i = 0; i < results; ++i)
        SetDestinationRegisterCount(i, resultLength);
    // The payload must come behind the results, because GetPayloadDestination of the derived class
    // takes the last destination.
    if (hasPayloadDestination)
        SetDestinationRegisterCount(results, payload);
    passState.payloadLength = payload;
    return AllocateRegisterArrays();
}

// Stores and atomic operations stay in their place anyway, so this says only where loads may go.
bool CVorn6ComputeShaderPointerInstruction::CanMoveAcrossBarrier(
    const SBlockContents& contents) const {
    return HasSideEffects() || !(contents.writesUnorderedAccess || contents.writesSharedMemory ||
                                   contents.hasPointerSideEffects);
}

} // namespace Dovr3D
