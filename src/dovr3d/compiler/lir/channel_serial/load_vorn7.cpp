/*
 * Tracks which components a read must return and when it may be moved or merged with an equal one.
 * The component mask starts with all channels and only shrinks, once liveness shows that some are
 * not read; the value numbering key includes it, so reads with different masks stay apart.
 */
#include "dovr3d/compiler/lir/channel_serial/load_vorn7.h"

#include "dovr3d/compiler/lir/messages/dead_components.h"
#include "dovr3d/compiler/lir/side_effects.h"
#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

uint32_t CVorn7CSLdInstruction::GetComponentMask() const {
    // Compute shaders read texels of one component alone.
    return GetOperation().isTyped && !GetOptions().isPixelShader ? componentMask_ & 1
                                                                 : componentMask_;
}

uint32_t CVorn7CSLdInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    auto& key = static_cast<SVorn7CSLdValueNumberingHashKey&>(header);
    key.componentMask = componentMask_;
    key.resource = GetResourceIndex();
    return FillSourceKey(*this, key);
}

// Read-only memory permits the move at any time. For other memory, a write of the matching kind or
// a side effect through pointers in the block forbids it.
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
    // An atomic operation answers with one value, so there are no components to drop.
    if (IsAtomicOperation())
        return kSuccess;
    const uint32_t mask = FindLiveComponents(*this, componentMask_, GetRegisterCount(), live);
    if (!mask || mask == componentMask_)
        return kSuccess;
    // The registers are still laid out by the old mask, so removal needs both. If only the first
    // and third components are live, 1111 becomes 0101 in binary.
    const uint32_t before = componentMask_;
    componentMask_ = mask;
    return RemoveComponents(*this, before, mask, GetRegisterCount(), table);
}

} // namespace Dovr3D
