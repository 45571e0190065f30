// What a shader learns from its instructions. They may come straight from an application: nothing
// here relies on a rule that the validation tests later.

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

namespace {

// Samples that take a reference value, but for those with gradients.
constexpr bool ComparesSamples(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // The range test relies on the order of the enumeration: an opcode inserted between these two
    // counts as comparing.
    return (opcode >= SampleCompare && opcode <= SampleCompareProjected) ||
           opcode == SampleCompareBiasProjected || opcode == SampleCompareLodProjected ||
           opcode == GatherCompare || opcode == GatherOffsetCompare;
}

void NoteFlowControl(SShaderData& data, EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // A shader whose only flow control is a plain Return doesn't get the flag, while ReturnIf sets
    // it.
    data.hasFlowControl |= opcode != Return;
    // Conditions and switches share one counter, loops have another. An If with a Loop inside
    // takes both to 1, and the matching ends bring them back to 0. Nothing is tested here, so
    // badly paired instructions simply leave a counter off zero.
    switch (opcode) {
    case IfCompare:
    case IfSignedCompare:
    case IfUnsignedCompare:
    case If:
    case Switch:
        ++data.ifNesting;
        break;
    case EndIf:
    case EndSwitch:
        --data.ifNesting;
        break;
    case Loop:
    case While:
    case Do:
    case Repeat:
        ++data.loopNesting;
        break;
    case EndLoop:
    case EndWhile:
    case EndDoIf:
    case EndRepeat:
        --data.loopNesting;
        break;
    case Call:
    case CallIf:
        data.callsFunctions = true;
        break;
    case Label:
        data.isInsideLabel = true;
        break;
    case Return:
    case ReturnIf:
        data.isInsideLabel = false;
        break;
    default:
        break;
    }
}

// Notes what an index register tells; `indexedFile` is the register file that it reaches into.
void NoteIndexRegister(SShaderData& data, ERegisterType indexedFile, SSourceToken index) {
    // The first flag depends on the file that is reached into, the second on where the index
    // itself is kept: an index read from an element of a temporary array sets the second, whatever
    // it points into.
    data.indexesTemporaries |= indexedFile == ERegisterType::Temporary;
    data.usesTemporaryArrays |=
        index.GetType() == ERegisterType::Temporary && index.HasIndexOffset();
}

} // namespace

// With a relative index the register isn't known before the kernel runs, so the instruction has to
// name the dimension. Otherwise the declaration tells it and must therefore have been made before
// the sample is analysed.
EResourceDimension CShader::GetSampledDimension(const CShaderInstruction& instruction) const {
    const SSourceToken resource =
        instruction.GetSourceOperand(GetResourceSlot(instruction.GetOpcode()));
    return resource.HasRelativeIndex()
               ? instruction.GetResourceDimension()
               : GetSharedData().resources.GetRecord(resource.number).dimension;
}

void CShader::NoteSample(const CShaderInstruction& instruction) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = instruction.GetOpcode();
    const uint32_t sampler = instruction.GetSourceOperand(GetSamplerSlot(opcode)).number;
    // The number hasn't been validated yet, and the shift below must stay within the 16-bit masks.
    if (sampler >= SShaderData::kSamplerCount)
        return;
    const auto bit = static_cast<uint16_t>(1 << sampler);
    // A sampler that reads both kinds of texture ends up in both masks; for other dimensions it
    // enters neither.
    switch (GetSampledDimension(instruction)) {
    case EResourceDimension::TextureCube:
    case EResourceDimension::TextureCubeArray:
        data_->cubeSamplers |= bit;
        break;
    case EResourceDimension::Texture1D:
    case EResourceDimension::Texture1DArray:
    case EResourceDimension::Texture2D:
    case EResourceDimension::Texture2DArray:
    case EResourceDimension::Texture3D:
        data_->flatSamplers |= bit;
        break;
    default:
        break;
    }
    // The comparing and projected variants don't count here.
    if (opcode == SampleBias || opcode == SampleLod)
        data_->lodSamplers |= bit;
    (ComparesSamples(opcode) ? data_->comparingSamplers : data_->plainSamplers) |= bit;
}

// Apart from the nesting counters and isInsideLabel, what is noted here is only ever added, so for
// the rest the order of the instructions doesn't matter. The notes go into this shader's own
// record, but samplers are declared in the shared one.
void CShader::AnalyzeInstruction(const CShaderInstruction& instruction) {
    SShaderData& data = *data_;
    const EShaderOpcode opcode = instruction.GetOpcode();
    data.loadsRawMemory |=
        opcode == EShaderOpcode::LoadRaw || opcode == EShaderOpcode::LoadStructured;
    data.hasPredicatedInstructions |= instruction.GetOpcodeToken().IsPredicated();
    if (IsFlowControlOpcode(opcode))
        NoteFlowControl(data, opcode);
    else if (IsSampleOpcode(opcode))
        NoteSample(instruction);

    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        const SSourceToken token = instruction.GetSourceOperand(slot);
        // An operand without index or offsets can't set any of the flags below.
        if (!token.HasIndexOrOffsets()) [[likely]]
            continue;
        const ERegisterType file = token.GetType();
        // For constant buffers it is this second index that sets the flag; resources and samplers
        // are judged by the first one below.
        if (token.HasSecondRelativeIndex()) {
            NoteIndexRegister(data, file, instruction.GetSourceSecondRelativeIndex(slot));
            data.indexesConstantBuffers |= file == ERegisterType::ConstantBuffer;
        }
        if (token.HasRelativeIndex()) {
            NoteIndexRegister(data, file, instruction.GetSourceRelativeIndex(slot));
            data.indexesResources |= file == ERegisterType::Resource;
            if (file == ERegisterType::Sampler) {
                data.indexesSamplers = true;
                // An index may pick any of the samplers.
                for (uint32_t sampler = 0; sampler < SShaderData::kSamplerCount; ++sampler)
                    GetSharedData().samplers.Declare(sampler);
            }
        }
        data.usesTemporaryArrays |= file == ERegisterType::Temporary && token.HasIndexOffset();
    }

    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        const SDestinationToken token = instruction.GetDestinationOperand(slot);
        if (token.HasRelativeIndex())
            NoteIndexRegister(data, token.GetType(), instruction.GetDestinationRelativeIndex(slot));
        // Needs no relative index: a fixed element of a temporary array counts too.
        data.usesTemporaryArrays |=
            token.GetType() == ERegisterType::Temporary && token.HasIndexOffset();
    }
}

} // namespace Dovr3D
