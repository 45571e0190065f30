#include "dovr3d/compiler/lir/common/end_of_thread.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/common/unmasked_sequence.h"

namespace Dovr3D {

uint32_t CVorn7CommonEOTInstruction::SetUpOperands() {
    const uint32_t result =
        AllocateOperandTables({.sources = 1, .destinations = 1, .immediates = 1});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(0, 1);
    SetDestinationRegisterCount(0, 1);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CommonEOTInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    SSequenceOperand header = General(context.GetRegisterNumber(SourceRegisters(0)[0]));
    if (Source(0).isScalar)
        header.region = SEURegion::kScalar;
    CUnmaskedSequence sequence(context);
    sequence.Add(EUOpcode::Mov, 8, General(payload), header);
    if (!Succeeded(sequence.GetResult()))
        return sequence.GetResult();

    CVorn6EUInstructionEncoder_Align1& encoder = context.GetAlign1Encoder();
    encoder.Begin(EUOpcode::Send, 8);
    encoder.SetSharedFunctionId(EUSharedFunction::ThreadSpawner);
    encoder.SetDestination(EURegisterFile::Architecture, EURegister::kNull, 0, EUType::UD);
    encoder.SetMessageSource(payload, EUType::UD);
    encoder.SetImmediateSource(1,
        context.GetMessageDescriptors().BuildThreadSpawnerDescriptor(
            {.messageLength = 1, .endOfThread = true, .bit4 = true}),
        EUType::UD);
    return context.AddInstruction(encoder.GetNativeInstruction());
}

} // namespace Dovr3D
