#include "dovr3d/compiler/lir/channel_serial/load_vorn7.h"

#include "dovr3d/compiler/lir/messages/dead_components.h"
#include "dovr3d/compiler/lir/side_effects.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {

uint32_t CVorn7CSLdInstruction::GetComponentMask() const {
    // Compute shaders read texels of one component alone.
    return GetOperation().isTyped && !GetOptions().isPixelShader ? componentMask_ & 1
                                                                 : componentMask_;
}

uint32_t CVorn7CSLdInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    const uint32_t result = CVorn4LIRInstruction::GetValueNumberingHashKey(header);
    if (!Succeeded(result))
        return result;
    auto& key = static_cast<SVorn7CSLdValueNumberingHashKey&>(header);
    if (GetSourceCount() > key.kSources || !FillKeyField(key.readRegisters, ReadRegisters()))
        return kInvalidRequest;
    key.componentMask = componentMask_;
    for (uint32_t i = 0; i < GetSourceCount(); ++i) {
        const SReadSlot& source = Source(i);
        key.scalarSources |= uint32_t{source.isScalar} << i;
        key.subRegisters[i] = source.subRegister;
        key.registerCounts[i] = source.count;
        if (IsImmediate(i))
            key.immediates[i] = GetImmediate(i);
    }
    key.resource = GetResourceIndex();
    key.opcode = GetOpcode();
    return kSuccess;
}

bool CVorn7CSLdInstruction::CanMoveAcrossBarrier(const SBlockContents& contents) const {
    switch (GetOperation().memory) {
    case EMemoryKind::Resource:
        return true;
    case EMemoryKind::GroupMemory:
        return !contents.writesSharedMemory && !contents.hasPointerSideEffects;
    default:
        return !contents.writesUnorderedAccess && !contents.hasPointerSideEffects;
    }
}

uint32_t CVorn7CSLdInstruction::DropUnneededPartialWriteSources(
    const CRegisterSet& live, const CRegisterSet&, CVorn4SSAMappingTable& table) {
    if (IsAtomicOperation())
        return kSuccess;
    const uint32_t mask = FindLiveComponents(*this, componentMask_, GetRegisterCount(), live);
    if (!mask || mask == componentMask_)
        return kSuccess;
    const uint32_t before = componentMask_;
    componentMask_ = mask;
    return RemoveComponents(*this, before, mask, GetRegisterCount(), table);
}

} // namespace Dovr3D
