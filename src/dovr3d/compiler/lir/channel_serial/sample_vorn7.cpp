/*
 * Decides from the live components whether a sample's optional header pays, and removes it if not.
 * RecordLiveWrittenRegisters has to run first, since it sets the flag that the other two methods
 * read.
 */
#include "dovr3d/compiler/lir/channel_serial/sample_vorn7.h"

#include <bit>

#include "dovr3d/compiler/lir/messages/dead_components.h"

namespace Dovr3D {

bool CVorn7CSSampleInstruction::IsAddedDestinationSourceUnused(uint32_t source, uint32_t) const {
    return HasMessageHeader() && source + 1 == GetSourceCount() && isHeaderUnneeded_;
}

void CVorn7CSSampleInstruction::RecordLiveWrittenRegisters(const CRegisterSet& live) {
    if (!HasMessageHeader() || NeedsMessageHeader())
        return;
    constexpr int kHalfOfAnswer = 2;
    const uint32_t registerCount = GetOptions().registerCount;
    // With two registers for each value, three live components give 3 > 2 and the header goes; two
    // give 2 > 2, which is false, and it stays.
    isHeaderUnneeded_ =
        registerCount == 1 || std::popcount(FindLiveComponents(
                                  *this, GetChannelMask(), registerCount, live)) > kHalfOfAnswer;
}

uint32_t CVorn7CSSampleInstruction::DropUnneededPartialWriteSources(
    const CRegisterSet& live, const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) {
    if (HasMessageHeader() && !NeedsMessageHeader() && isHeaderUnneeded_)
        return DropHeader(table);
    // Leaving components out does not shorten an answer in which each has one register.
    if (GetOptions().registerCount == 1)
        return kSuccess;
    return CVorn6CSSampleInstruction::DropUnneededPartialWriteSources(live, liveFlags, table);
}

} // namespace Dovr3D
