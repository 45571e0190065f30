// The instructions that take a value to scratch memory and back, when registers run out.

#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/translators/parallel/parallel_translator.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

void NameInOrder(std::span<uint32_t> registers, uint32_t first) {
    for (uint32_t& reg : registers)
        reg = first++;
}

uint32_t CreateAccess(const SDecomposerSetup& setup, CMultiPoolAllocator& pool,
    ECommonOpcode opcode, const IShaderDecomposer::SScratchAccess& access,
    CVorn4CommonDataMovementInstruction*& out) {
    const uint32_t result = CVorn4CommonDataMovementInstruction::Create(
        pool, setup.descriptor, opcode, setup.simdWidth, access.registerCount, out);
    if (!Succeeded(result))
        return result;
    NameInOrder(out->SourceRegisters(0), setup.symbols.threadHeader.Get());
    out->SetImmediate(0, access.slot);
    out->SetFlags(access.flags);
    // Generation 6 sends from message registers. Those behind the first are kept free for writing
    // to scratch memory.
    if (!out->HasPayloadDestination())
        out->passState.payloadRegisters[0] = setup.symbols.GetRegistersPerValue();
    out->RenameWrittenRegisters(setup.symbols);
    return kSuccess;
}

} // namespace

uint32_t CVorn4ChannelParallelShaderDecomposer::CreateSpillWrite(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    stage_.AdvanceScratchSerial(EScratchArea::Spills);
    CVorn4CommonDataMovementInstruction* spill = nullptr;
    const uint32_t result = CreateAccess(
        stage_.GetSetup(), block.GetPool(), WRITEBLOCKSCRATCHREG_SPILL_I, access, spill);
    if (!Succeeded(result))
        return result;
    NameInOrder(spill->SourceRegisters(1), access.firstRegister);
    return block.InsertInstruction(position, spill);
}

uint32_t CVorn4ChannelParallelShaderDecomposer::CreateFillRead(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    stage_.AdvanceScratchSerial(EScratchArea::Spills);
    // Reading a whole block would also overwrite what a waiting vertex has in the register. In a
    // kernel of a single vertex nobody ever waits.
    const bool readsBlock = access.ignoresMask || GetSymbols().GetRegistersPerValue() > 1;
    CVorn4CommonDataMovementInstruction* fill = nullptr;
    const uint32_t result = CreateAccess(stage_.GetSetup(), block.GetPool(),
        readsBlock ? READBLOCKSCRATCHREG_FILL_I : READSCATTEREDSCRATCHREG_FILL_I, access, fill);
    if (!Succeeded(result))
        return result;
    NameInOrder(fill->DestinationRegisters(0), access.firstRegister);
    fill->SetSpillWriteCount(stage_.GetScratchSerial(EScratchArea::Spills));
    if (access.ignoresMask)
        fill->SetFlags(access.flags | kNoMask);
    return block.InsertInstruction(position, fill);
}

} // namespace Dovr3D
