/*
 * Ends a compute thread by copying its payload header into the destination register and sending
 * that one register to the thread spawner with the end-of-thread bit set.
 */
#include "dovr3d/compiler/lir/common/end_of_thread.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

uint32_t CVorn7CommonEOTInstruction::SetUpOperands() {
    const uint32_t result =
        AllocateOperandTables({.sources = 1, .destinations = 1, .immediates = 1});
    if (!Succeeded(result))
        return result;
    // The sizes go between the two allocations: the tables must exist to hold them, and the
    // register arrays are allocated from them.
    SetSourceRegisterCount(0, 1);
    SetDestinationRegisterCount(0, 1);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CommonEOTInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CNativeEmitter emitter(context, *this);
    const SNativeOperand payload = emitter.GetDestination(0);
    // The header is not data per channel, so it is copied whole even where channels are disabled.
    emitter.Move({.mask = CNativeEmitter::EMask::All}, payload, emitter.GetSource(0));
    emitter.Send({.mask = CNativeEmitter::EMask::Active}, EUSharedFunction::ThreadSpawner,
        {.payload = payload.number,
            .descriptor = Immediate(context.GetMessageDescriptors().BuildThreadSpawnerDescriptor(
                {.messageLength = 1, .endOfThread = true, .bit4 = true}))});
    return emitter.GetResult();
}

} // namespace Dovr3D
