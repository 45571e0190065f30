/*
 * Finds, fetches and stores operands where an index can pick among registers. FindRegister answers
 * first; when it has none, Fetch or Store takes over and chooses between registers, the payload,
 * what the stage reads from the URB, and the base class with its scratch memory. An access among
 * registers joins them, indexes them and splits them again. Reads that the stage emits pass
 * through the staging registers: an index goes in by the slot of its source, and an answer comes
 * back in a slot the stage is told or knows. Fixed parts of an address go either into the index or
 * into a separate offset, never into both.
 */
#include "dovr3d/compiler/translators/parallel/parallel_translator_vorn7.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/lir/channel_parallel/register_index.h"
#include "dovr3d/compiler/lir/common/cycle_counter.h"
#include "dovr3d/compiler/lir/common/join_instruction.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/geometry/instance_id.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "dovr3d/shaders/patch_declarations.h"

namespace Dovr3D {

using enum EParallelOpcode;
using EIndexing = EVorn7ParallelOpcode;

namespace {

// Two vectors share a register in the packed layouts, so an even count lets each vertex begin at a
// whole register: 5 becomes 6, and 4 stays 4.
constexpr uint32_t RoundUpToEven(uint32_t count) {
    return count + count % 2;
}

} // namespace

// ---- Registers among which an index picks. They need to lie side by side only while it does.

struct CVorn7_0ChannelParallelShaderDecomposer::SIndexedElement {
    // This limit includes the extra register that holds 0, so at most 63 outputs fit.
    static constexpr uint32_t kMostOutputs = 64;

    // The registers to pick from: those of an array are numbered in a row from `first` on, those of
    // outputs are listed.
    uint32_t first = 0;
    std::array<uint32_t, kMostOutputs> listed{};
    uint32_t count = 0;
    SLirOperand index{};

    // A `first` of 0 means that the registers are listed, so an array can't be described as
    // starting at register 0. With `first` 20 and a count of 3 the names are 20, 21 and 22.
    void Name(std::span<uint32_t> registers) const {
        for (uint32_t i = 0; i < count; ++i)
            registers[i] = first ? first + i : listed[i];
    }
    template <class Instruction>
    void Regroup(CVectorTranslation& t, ECommonOpcode opcode) const {
        // A single register lies in a row by itself and needs neither join nor split.
        if (count < 2)
            return;
        // The instruction reads and writes the same registers, so each keeps its value and its
        // number for the code around it.
        if (auto* made =
                t.Add<Instruction>({}, {}, opcode, t.GetForm().width, SRegisterGroup{1, count})) {
            Name(made->ReadRegisters());
            Name(made->WrittenRegisters());
        }
    }
    // The order is join, access, split. The join comes first on a write too, since the elements
    // that the index does not pick must keep their values.
    void Access(CVectorTranslation& t, EIndexing opcode, const SLirOperand& value) const {
        const bool writes = opcode == EIndexing::SET_INDEXED_REG;
        Regroup<CVorn4CommonJoinInstruction>(t, ECommonOpcode::MULTIJOINREG);
        // For listed outputs `first` is 0, and Reg(first) only keeps the operand's place until
        // Name puts the real registers there. The array is the destination of a write and the
        // first source of a read.
        if (auto* made = t.Add<CVorn7CPIndexInstruction>({writes ? Reg(first) : value},
                {writes ? value : Reg(first), index}, opcode, t.GetForm().width, count, 0u))
            Name(writes ? made->DestinationRegisters(0) : made->SourceRegisters(0));
        Regroup<CVorn4CommonSplitInstruction>(t, ECommonOpcode::CHANNELSPLITREG);
    }
};

bool CVorn7_0ChannelParallelShaderDecomposer::IsAmongRegisters(
    CVectorTranslation& t, const SRegisterAddress& address) const {
    if (address.type == ERegisterType::Output)
        return !address.second.IsGiven();
    // The address is tested before FindArray is called, because a plain temporary's number means
    // nothing among the arrays and could raise a failure there.
    return address.type == ERegisterType::Temporary && address.first.IsGiven() &&
           FindArray(t, address).isInRegisters;
}

CVorn7_0ChannelParallelShaderDecomposer::SIndexedElement
CVorn7_0ChannelParallelShaderDecomposer::FindElement(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = GetSymbols();
    if (address.type == ERegisterType::Temporary) {
        const uint32_t size = FindArray(t, address).size;
        return {.first = t.Declared(symbols.indexedArrays.Get(address.number)).GetRegister(),
            .count = size,
            .index = t.ReadElement(address.first, address.first.offset, size)};
    }
    // Outputs may be numbered with gaps but are listed without them, so the index passes through a
    // table first. If outputs 2 and 5 are listed, the table has to turn 2 into 0 and 5 into 1.
    const uint32_t lookups = symbols.CountOutputLookups(stage_.GetHighestOutputIndex());
    SIndexedElement element = {.index = t.LookUp(symbols.outputLookup,
                                   t.ReadElement(address.first, address.GetFlatNumber(), lookups))};
    const auto list = [&](uint32_t reg) {
        // A list that is full fails the translation instead of writing past its end.
        if (t.Require(element.count < element.listed.size()))
            element.listed[element.count++] = reg;
    };
    // Rising order matters, as the positions must agree with those in the lookup table. The
    // register for 0 is a fresh one at each access, so a store that ends there changes no output.
    for (uint32_t reg = 0; reg < symbols.outputs.GetCount(); ++reg) {
        if (stage_.IsOutputDeclared(reg) && stage_.IsOutputIndexed(reg))
            list(t.Declared(symbols.outputs.Get(reg)).GetRegister());
    }
    // The last register in the list holds 0: the lookup table leads here for an index that no
    // output has.
    list(t.Value(MOV_I, Int(0)).GetRegister());
    return element;
}

// ---- Any operand

SLirOperand CVorn7_0ChannelParallelShaderDecomposer::FindRegister(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = GetSymbols();
    if (address.IsRelative())
        return kNoOperand;
    // Unlike in the base class, an output that is indexed elsewhere still has its register. Only a
    // second index, which names a control point, makes it a value to fetch.
    if (address.type == ERegisterType::Output) {
        return address.second.IsGiven() ? kNoOperand
                                        : t.Declared(symbols.outputs.Get(address.GetFlatNumber()));
    }
    if (address.type == ERegisterType::Input &&
        (stage_.HasInputAccessOverride() || HasPackedInputs()))
        return kNoOperand;
    if (!IsAmongRegisters(t, address))
        return Base::FindRegister(t, address);
    // The relative case is gone by now, and IsAmongRegisters has checked the offset against the
    // size, so the element can be named directly.
    const SLirOperand array = t.Declared(symbols.indexedArrays.Get(address.number));
    return Reg(array.GetRegister(address.first.offset));
}

SLirOperand CVorn7_0ChannelParallelShaderDecomposer::Fetch(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = GetSymbols();
    const uint32_t width = stage_.GetSimdWidth();
    if (IsAmongRegisters(t, address)) {
        const SLirOperand value = t.Temporary();
        FindElement(t, address).Access(t, EIndexing::GET_INDEXED_REG, value);
        return value;
    }
    switch (address.type) {
    case ERegisterType::Input:
        return FetchInput(t, address);
    case ERegisterType::Resource:
        return FetchUniformIndex(t, address.first);
    case ERegisterType::Sampler: {
        // The message's descriptor has the sampler's index at this bit.
        constexpr uint32_t kSamplerShift = 8;
        const SLirOperand index = FetchUniformIndex(t, address.first), shifted = t.Temporary();
        // Index 3 becomes 768. The single channel runs without the mask, or the write could be
        // lost while that channel is off.
        t.Width(1).NoMask().Alu(SHL_I, shifted, index, Int(kSamplerShift));
        return shifted.Element(0);
    }
    case ERegisterType::ConstantBuffer:
        return LoadConstant(t, address,
            address.second.isRelative ? FetchUniformIndex(t, address.second) : kNoOperand);
    case ERegisterType::PatchConstant:
        if (!HasPackedInputs())
            return FetchFromPatch(t, address);
        if (address.first.isRelative)
            return FetchThroughStage(t, address);
        // Two patch constants share a register: number 7 lies in the second half of register 3.
        return t.ReplicateHalf(t.Declared(symbols.patchConstants.Get(address.GetFlatNumber() / 2)),
            address.GetFlatNumber() % 2);
    // An output comes here only with a second index, since IsAmongRegisters has taken the others.
    case ERegisterType::Output:
    case ERegisterType::OutputControlPoint:
    case ERegisterType::PatchFactor:
        return FetchFromPatch(t, address);
    case ERegisterType::ControlPointId:
        return t.Declared(symbols.controlPointId.Get()).Component(kX);
    case ERegisterType::ForkInstance:
    case ERegisterType::JoinInstance:
        return t.Declared(symbols.phaseInstance.Get()).Component(kX);
    case ERegisterType::SystemValue:
        return t.Declared(symbols.systemValue.Get());
    case ERegisterType::GeometryInstance: {
        const SLirOperand instance = t.Temporary();
        // The cast carries the access kind's number over unchanged, so the two enumerations have
        // to agree in their values.
        t.Add<CVorn7GSIDsInstruction>({instance}, {t.Header()}, width,
            static_cast<EGeometryDispatch>(stage_.GetInputAccessKind()));
        return instance;
    }
    case ERegisterType::DebugValue: {
        const SLirOperand clock = t.Temporary();
        t.Add<CVorn7CommonDebugInstruction>({clock}, {}, width, 1u);
        return clock;
    }
    default:
        return Base::Fetch(t, address);
    }
}

void CVorn7_0ChannelParallelShaderDecomposer::Store(
    CVectorTranslation& t, const SRegisterAddress& address, SLirOperand value) {
    // Base::Store advances a scratch serial. A write among registers names each register it may
    // change as a destination instead.
    if (IsAmongRegisters(t, address))
        FindElement(t, address).Access(t, EIndexing::SET_INDEXED_REG, value);
    else
        Base::Store(t, address, value);
}

// ---- Inputs

SLirOperand CVorn7_0ChannelParallelShaderDecomposer::FetchInput(
    CVectorTranslation& t, const SRegisterAddress& address) {
    if (stage_.HasInputAccessOverride())
        return FetchThroughStage(t, address);
    if (address.IsRelative())
        return FetchIndexedInput(t, address);
    // If inputs 0, 2 and 5 are declared, each vertex takes 4 vectors. Input 5 of vertex 1 is then
    // vector 2 + 4 = 6, the first half of register 3.
    const uint32_t vector =
        stage_.GetShaderData().inputs.CountDeclaredBelow(address.GetFlatNumber()) +
        address.second.offset * RoundUpToEven(stage_.GetInputCount());
    return t.ReplicateHalf(t.Declared(GetSymbols().inputs.Get(vector / 2)), vector % 2);
}

// The payload has the declared inputs without gaps, an even number of them for each vertex.
SLirOperand CVorn7_0ChannelParallelShaderDecomposer::FetchIndexedInput(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = GetSymbols();
    const uint32_t perVertex = RoundUpToEven(stage_.GetInputCount());
    const uint32_t reg = address.GetFlatNumber();
    const CShaderInputDecl& inputs = stage_.GetShaderData().inputs;
    SLirOperand index = address.first.isRelative
                            ? t.ReadElement(address.first, reg, stage_.GetHighestInputIndex() + 1)
                            : t.Value(MOV_I, Int(inputs.CountDeclaredBelow(reg)));
    // The table is needed only when the declared inputs have gaps: with 0, 1 and 3, input 3 is the
    // third vector. A fixed register has already been counted without gaps above and must not be
    // looked up again.
    if (address.first.isRelative && stage_.GetHighestInputIndex() + 1 != stage_.GetInputCount())
        index = t.LookUp(symbols.inputLookup, index);
    index = t.AddVertices(index,
        t.ReadElement(address.second, address.second.offset, stage_.GetInputVertexCount()),
        perVertex);
    // A fixed vertex goes into the instruction as an offset, so vertex 2 with 4 vectors each gives
    // 8. A relative one is already in the index, together with its own fixed part.
    const uint32_t vertexOffset = address.second.isRelative ? 0 : address.second.offset * perVertex;

    // Packed inputs lie two to a register: 3 vertices of 4 vectors take 6 registers.
    const uint32_t registerCount = HasPackedInputs() ? stage_.GetInputVertexCount() * perVertex / 2
                                                     : symbols.inputs.GetCount();
    uint32_t first = UINT32_MAX, last = 0;
    // An entry of 0 has no register and is skipped. If no entry has one, `first` stays above
    // `last` and the check below fails the translation.
    for (uint32_t i = 0; i < registerCount; ++i) {
        if (const uint32_t place = symbols.inputs.Get(i)) {
            first = std::min(first, place);
            last = std::max(last, place);
        }
    }
    const SLirOperand value = t.Temporary();
    t.Require(first <= last);
    // The span includes both ends, so registers 2 to 7 count as 6.
    t.Add<CVorn7CPIndexInstruction>({value}, {Reg(first), index},
        HasPackedInputs() ? EIndexing::GET_INDEXED_REG_INPUT_DUALINSTANCE
                          : EIndexing::GET_INDEXED_REG,
        stage_.GetSimdWidth(), last - first + 1, vertexOffset);
    return value;
}

// ---- What the stage reads from the URB

SLirOperand CVorn7_0ChannelParallelShaderDecomposer::FetchThroughStage(
    CVectorTranslation& t, const SRegisterAddress& address) {
    // The stage is not asked to emit anything after a failure. Its answer stays in the staging
    // register of this source, which other sources do not share, so no copy is made.
    if (t.HasSucceeded())
        t.Report(stage_.EmitInputAttributeFetch(t.GetInstruction(), address.source, t.GetList()));
    return t.Declared(GetSymbols().sources.Get(address.source, 0));
}

SLirOperand CVorn7_0ChannelParallelShaderDecomposer::FetchFromPatch(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const auto& staging = GetSymbols().sources;
    const uint32_t perPoint = RoundUpToEven(stage_.GetHighestOutputControlPointIndex() + 1);
    const uint32_t reg = address.GetFlatNumber();
    const SLirOperand inPoint = t.ReadElement(address.first, reg, kPatchRegisterCount);
    const SLirOperand index = t.AddVertices(inPoint,
        t.ReadElement(address.second, address.second.offset, kMostControlPoints), perPoint);
    // The stage finds the index in the staging register of this source, so this move has to come
    // before the read is emitted.
    if (!index.IsNone())
        t.Alu(IMOV, t.Declared(staging.Get(address.source, 0)), index);

    // Only fixed parts are summed here: register 3 of point 2, with 6 registers for each point,
    // gives 15. The answer's slot follows those of the sources, so with 3 sources it is slot 3 and
    // overwrites no index.
    const CVorn4ShaderDecomposer::SPatchRead read = {
        .reg = (address.first.isRelative ? 0 : reg) +
               (address.second.isRelative ? 0 : address.second.offset * perPoint),
        .isRelative = !index.IsNone(),
        .source = address.source,
        .result = t.GetInstruction().GetSourceOperandCount()};
    if (!t.HasSucceeded())
        return t.Refuse();
    if (address.type == ERegisterType::Output)
        t.Report(stage_.EmitControlPointRecordRead(read, t.GetList()));
    else if (address.type == ERegisterType::OutputControlPoint)
        t.Report(stage_.EmitOutputControlPointRead(read, t.GetList()));
    else
        t.Report(stage_.EmitPatchConstantRead(read, t.GetList()));

    // Moves the value out of the staging registers, which also take the answer for the next source.
    const SLirOperand value = t.Temporary();
    t.Copy(value, t.VectorOf(Regs({staging.Get(read.result, 0), staging.Get(read.result, 1)})));
    return value;
}

// ---- Resources, samplers and constant buffers that an index picks. A message has one of each.

uint32_t CVorn7_0ChannelParallelShaderDecomposer::EmitActiveChannelSetup(
    CVorn4LIRInstructionList& list) {
    const CLirBuilder b(list, stage_.GetPlatformDescriptor(), {.width = stage_.GetSimdWidth()});
    if (stage_.UsesIndexedBindings())
        b.Move(ECommonOpcode::GET_ACTIVE_CHANNEL, {Reg(GetSymbols().activeChannel.Get())}, {});
    return b.GetResult();
}

SLirOperand CVorn7_0ChannelParallelShaderDecomposer::FetchUniformIndex(
    CVectorTranslation& t, const SRegisterIndex& index) {
    const SLirOperand ofEach = t.ReadIndex(index);
    // Without indexed bindings the first vertex's value stands for all. The swizzle is resolved by
    // hand, since a single element is read: if its x selects z, that is element 2.
    SLirOperand one = ofEach.Plain().Element(GetSelector(ofEach.swizzle, kX));
    if (stage_.UsesIndexedBindings()) {
        const SLirOperand channel = t.Temporary();
        one = t.Temporary();
        // The first channel may be off and hold no valid index, so the value is taken from one
        // that is running.
        t.Move(ECommonOpcode::GET_ACTIVE_CHANNEL, {channel}, {});
        t.Move(ECommonOpcode::GET_VALUE_FROM_ACTIVE_CHANNEL, {one}, {ofEach, channel.Element(0)});
        one = one.Element(0);
    }
    const SLirOperand sum = t.Temporary();
    // The fixed offset is added to the one chosen value, so index 2 with offset 3 gives 5. NoMask
    // makes the sum arrive even if the first channel is off.
    t.Width(1).NoMask().Alu(IADD_I, sum, one, Int(index.offset));
    return sum.Element(0);
}

} // namespace Dovr3D
