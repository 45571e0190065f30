// Loads, stores and atomic operations from generation 7 on: on buffers, on texels and on the memory
// of the thread group.

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

#include "dovr3d/compiler/lir/channel_serial/load_vorn7.h"
#include "dovr3d/compiler/lir/channel_serial/store_vorn7.h"
#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "dovr3d/compiler/translators/serial/serial_operands.h"
#include "dovr3d/shaders/shader_data.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum ERegisterType;
using Operand = const SLirOperand&;

// Each handler describes its memory as an SMemory, builds a list of address operands, appends any
// values and passes it all to Send. Send checks the operation and the resource number and decides
// whether to split the message; SendOne then emits it and returns its answer. The low-level opcode
// is often computed, by stepping from the first of a family with Advance, so the order of those
// enumerators matters. Operands also have an order: address, values, the resource's index, the
// pixel mask.
constexpr uint32_t kComponents = 4;

// Holds only as long as the opcodes of a family are consecutive and in the order that the callers
// count in.
constexpr EAluOpcode Advance(EAluOpcode first, uint32_t distance) {
    return static_cast<EAluOpcode>(static_cast<uint32_t>(first) + distance);
}

// ---- Addresses

struct SMemory {
    ERegisterType type;
    uint32_t number;
    // The index that picks the resource while the shader runs.
    SLirOperand index{};
};

SMemory GetSourceMemory(CSerialEmitter& e, uint32_t source) {
    const SSourceToken token = e.GetInstruction().GetSourceOperand(source);
    // An index found at run time is accepted for read-only resources and refused for other memory.
    e.Require(token.GetType() == Resource || !token.HasRelativeIndex());
    return {token.GetType(), token.number, e.GetSharedValue(source)};
}

// No message can be predicated, or change memory that an index picks.
SMemory GetChangedMemory(CSerialEmitter& e, uint32_t destination) {
    const SDestinationToken token = e.GetInstruction().GetDestinationOperand(destination);
    e.Require((token.GetType() == WritableResource || token.GetType() == GroupMemory) &&
              !token.HasRelativeIndex() && !e.GetInstruction().GetOpcodeToken().IsPredicated());
    // The index stays empty, as the check above has ruled one out.
    return {token.GetType(), token.number};
}

EResourceReturnKind GetElementKind(const CSerialEmitter& e, const SMemory& memory) {
    return e.GetStage().GetResourceElementKind(memory.number, memory.type);
}

// Answers a byte address, or an index and an offset. Group memory is one array of bytes for all its
// blocks.
COperandList GetBufferAddress(
    CSerialEmitter& e, const SMemory& memory, Operand first, Operand offset) {
    if (memory.type != GroupMemory)
        return {first, offset};
    const CVorn4ShaderDecomposer& stage = e.GetStage();
    SLirOperand address = first;
    // Raw memory passes no offset, and its first operand is a byte address already. For a
    // structured block with a stride of 8, index 2 and offset 4 give 20.
    if (!offset.IsNone())
        address =
            e.Alu(UMAD, first, Int(stage.GetStructureStride(memory.number, GroupMemory)), offset);
    const uint32_t start = stage.GetGroupMemoryOffset(memory.number);
    // Adds where the block starts in the shared array, so 20 in a block that starts at 64 becomes
    // 84. A block at 0 needs no addition.
    return {start ? e.Alu(IADD, address, Int(start)) : address};
}

// The texel's coordinates, from source 0. The layer of an array is one more.
COperandList GetTexelAddress(CSerialEmitter& e, const SMemory& memory) {
    const EResourceDimension dimension =
        e.GetStage().GetResourceDimension(memory.number, memory.type);
    COperandList address;
    // Anything but a typed writable resource of a known shape ends with an empty address.
    if (!e.Require(memory.type == WritableResource && IsTyped(GetElementKind(e, memory)) &&
                   dimension >= EResourceDimension::Buffer &&
                   dimension <= EResourceDimension::Texture3D))
        return address;
    address.Add(e.Source(0, kX));
    // These comparisons depend on the order of the dimension enumerators. The number of
    // coordinates, from 1 to 3, also tells the callers which opcode to take.
    if (dimension >= EResourceDimension::Texture1DArray)
        address.Add(e.Source(0, kY));
    if (dimension >= EResourceDimension::Texture2DArray)
        address.Add(e.Source(0, kZ));
    return address;
}

// ---- Messages

COperandList SendOne(CSerialEmitter& e, EAluOpcode opcode, const SMemoryOperation& operation,
    const SMemory& memory, COperandList sources) {
    constexpr SLirOperand kAllPixels = Bits(0xFFFF);
    const bool isLoad = operation.action == EMemoryAction::Load;
    // The options have to be made while the sources are still just address and values, because the
    // count of stored values is what remains after the address. The index and mask added below
    // would spoil it.
    const SMemoryOptions options = {.isPixelShader = e.IsPixelStage(),
        .hasResourceIndex = !memory.index.IsNone(),
        .valueCount =
            operation.action == EMemoryAction::Store ? sources.size() - operation.addressCount : 0};
    const CLirBuilder& b = e.GetBuilder();
    CVorn7CSMemoryInstruction* message;
    // The message is created without operands, since it must exist before it can be asked whether
    // it needs a pixel mask. Fill supplies them afterwards.
    if (operation.hasAnswer)
        message = b.Add<CVorn7CSLdInstruction>({}, {}, opcode, b.GetForm().width, options);
    else
        message = b.Add<CVorn7CSStoreInstruction>({}, {}, opcode, b.GetForm().width, options);
    if (!message)
        return {};

    sources.Add(memory.index);
    // Pixels that are not drawn may read: their neighbours need what they compute.
    if (message->NeedsPixelMaskSource())
        sources.Add(isLoad ? kAllPixels : Reg(e.GetSymbols().rowHeaders.Get(e.GetRow())));
    COperandList answer;
    // A load answers four components, an atomic operation one value, each taking as many registers
    // as the current width needs.
    if (operation.hasAnswer)
        answer.Add(e.NewRegisters((isLoad ? kComponents : 1) * e.GetRegisterCount()));
    b.Fill(*message, answer, sources);
    // Group memory is not in a resource table; its blocks were told apart by their start address.
    if (memory.type != GroupMemory)
        message->SetResourceIndex(memory.number);
    // A load's registers are separated into components, while an atomic operation's answer is a
    // single value already.
    return isLoad ? e.TakeApart(answer[0], true) : answer;
}

// Answers the components that are loaded, or what an atomic operation found.
COperandList Send(
    CSerialEmitter& e, EAluOpcode opcode, const SMemory& memory, const COperandList& sources) {
    const auto operation = GetMemoryOperation(opcode);
    // Read-only and writable resources have tables of different sizes. Group memory is exempt from
    // the check, as its number picks no table entry.
    const uint32_t limit =
        memory.type == Resource ? SShaderData::kResourceCount : SShaderData::kWritableResourceCount;
    if (!e.Require(operation && (memory.type == GroupMemory || memory.number < limit)))
        return {};
    const auto send = [&](const COperandList& values) {
        return SendOne(e, opcode, *operation, memory, values);
    };
    // Typed messages are split into halves on every adapter. Untyped ones are split only if they
    // have an answer and the adapter flag asks for it, so untyped stores without one go out whole.
    const bool isSplit =
        operation->isTyped || (operation->hasAnswer && e.IsSet(EAdapterFlag::SplitMemoryLoads));
    return isSplit ? e.InHalves(sources, send) : send(sources);
}

// Writes the answer of a typed load. Where that may be nonsense for pixels that are not drawn,
// these pixels keep their old value.
void WriteTypedAnswer(CSerialEmitter& e, Operand value) {
    constexpr uint32_t kPixelMaskElement = 7;
    // Without the flag, or outside a pixel shader, the value is written to each channel as it
    // came.
    if (!e.IsPixelStage() || !e.IsSet(EAdapterFlag::KeepUndrawnTypedLoads))
        return e.WriteFloat(value);
    const auto channels = e.NewValue();
    // Gives each channel its own number, by which the mask is shifted next.
    e.GetBuilder().Move(ECommonOpcode::IRAMP_I, {channels}, {});
    const auto mask = Reg(e.GetSymbols().rowHeaders.Get(e.GetRow())).Element(kPixelMaskElement);
    // Leaves 1 for a drawn pixel: with a mask of 0x0020, channel 5 gets 1 and the rest get 0.
    const auto bit = e.Alu(AND, e.Alu(SHR, mask, channels), Int(1));
    // The old value has to be read before the write below replaces it.
    const auto old = ReadDestination(e, 0, e.GetComponent(), e.NewValue());
    // Drawn pixels take the loaded value, the others get back what the destination held.
    e.WriteFloat(e.Select(USEL, e.Compare(UCMP, EComparison::NotEqual, bit, Int(0)), value, old));
}

// ---- Loads

void TranslateLoadRawOrStructured(CSerialEmitter& e) {
    const bool isStructured = e.GetOpcode() == EShaderOpcode::LoadStructured;
    const uint32_t source = isStructured ? 2 : 1;
    const SMemory memory = GetSourceMemory(e, source);
    e.Require(
        memory.type == Resource || memory.type == WritableResource || memory.type == GroupMemory);
    // Group memory has one opcode for both kinds of load, because GetBufferAddress has already
    // merged index and offset into a byte address.
    const EAluOpcode opcode = memory.type == GroupMemory ? LD_RAW_TGSM
                              : memory.type == Resource
                                  ? (isStructured ? LD_STRUCTURED_SRV : LD_RAW_SRV)
                                  : (isStructured ? LD_STRUCTURED_UAV : LD_RAW_UAV);
    // Reading source 0 in a statement of its own puts it before source 1, as C++ leaves the order
    // of a call's arguments open.
    const auto first = e.Source(0, kX);
    const COperandList address =
        GetBufferAddress(e, memory, first, isStructured ? e.Source(1, kX) : kNoOperand);
    // The swizzle to apply is that of the memory operand, hence the source number.
    e.WriteSwizzled(Send(e, opcode, memory, address).ToVector(), source);
}

// The texels that a compute shader reads have one component.
void TranslateLoadTyped(CSerialEmitter& e) {
    constexpr uint32_t kSource = 1;
    // Element kinds from this value on count as integers, which decides how the missing last
    // component is filled.
    constexpr EResourceReturnKind kFirstIntegerKind{3};
    const SMemory memory = GetSourceMemory(e, kSource);
    const COperandList address = GetTexelAddress(e, memory);
    // One coordinate leaves the opcode at the 1D form, and each further one moves it by one.
    CLirVector texel =
        Send(e, Advance(LD_TYPED_UAV_1D, address.size() - 1), memory, address).ToVector();
    if (!e.IsPixelStage()) {
        const bool isInteger = GetElementKind(e, memory) >= kFirstIntegerKind;
        // Fills the texel up to x, 0, 0, 1, with the 1 in the element's own type, before the
        // swizzle below can pick any of it.
        texel = {texel[kX], Int(0), Int(0), isInteger ? Int(1) : Float(1)};
    }
    const SSourceToken token = e.GetInstruction().GetSourceOperand(kSource);
    e.ForEachWritten([&](uint32_t c) { WriteTypedAnswer(e, texel[token.GetSelector(c)]); });
}

// ---- Stores

uint32_t GetStoredMask(const CSerialEmitter& e) {
    return e.GetInstruction().GetDestinationOperand(0).GetWriteMask();
}

// Stores the components from x up to the first that the write mask lacks.
void TranslateStoreRawOrStructured(CSerialEmitter& e) {
    const bool isStructured = e.GetOpcode() == EShaderOpcode::StoreStructured;
    const SMemory memory = GetChangedMemory(e, 0);
    // As with loads, group memory takes the raw form even for structured blocks.
    const EAluOpcode opcode = memory.type == GroupMemory ? STORE_RAW_TGSM
                              : isStructured             ? STORE_STRUCTURED_UAV
                                                         : STORE_RAW_UAV;
    const auto first = e.Source(0, kX);
    COperandList sources =
        GetBufferAddress(e, memory, first, isStructured ? e.Source(1, kX) : kNoOperand);
    // Counts the ones from the lowest bit up: a mask of 1011 stores x and y, and w is left out
    // because z is missing.
    for (int c = 0; c < std::countr_one(GetStoredMask(e)); ++c)
        sources.Add(e.Source(isStructured ? 2 : 1, c));
    Send(e, opcode, memory, sources);
}

void TranslateStoreTyped(CSerialEmitter& e) {
    const SMemory memory = GetChangedMemory(e, 0);
    COperandList sources = GetTexelAddress(e, memory);
    // The opcode must be found here, while the list holds nothing but coordinates. The values
    // added next would change its size.
    const EAluOpcode opcode = Advance(STORE_TYPED_UAV_1D, sources.size() - 1);
    // The message gets four values in any case, with 0 for a component that the mask lacks.
    for (uint32_t c = 0; c < kComponents; ++c)
        sources.Add(GetStoredMask(e) >> c & 1 ? e.Source(1, c) : Int(0));
    Send(e, opcode, memory, sources);
}

// ---- Atomic operations

// The low-level opcodes of an operation follow each other in this order.
enum EAtomicPlace : uint32_t { kRawView, kStructuredView, kGroupMemory, kTexelsOf1D };

// Each entry names the raw view's opcode, the first of its family, and TranslateAtomic adds the
// place to it. The Fetch operations map to opcodes of their own.
constexpr std::pair<EShaderOpcode, EAluOpcode> kAtomics[] = {
    {EShaderOpcode::AtomicAnd, ATOMIC_AND_RAW_UAV},
    {EShaderOpcode::AtomicOr, ATOMIC_OR_RAW_UAV},
    {EShaderOpcode::AtomicExclusiveOr, ATOMIC_XOR_RAW_UAV},
    {EShaderOpcode::AtomicCompareStore, ATOMIC_CMP_STORE_RAW_UAV},
    {EShaderOpcode::AtomicAdd, ATOMIC_IADD_RAW_UAV},
    {EShaderOpcode::AtomicSignedMaximum, ATOMIC_IMAX_RAW_UAV},
    {EShaderOpcode::AtomicSignedMinimum, ATOMIC_IMIN_RAW_UAV},
    {EShaderOpcode::AtomicUnsignedMaximum, ATOMIC_UMAX_RAW_UAV},
    {EShaderOpcode::AtomicUnsignedMinimum, ATOMIC_UMIN_RAW_UAV},
    {EShaderOpcode::FetchAdd, IMM_ATOMIC_IADD_RAW_UAV},
    {EShaderOpcode::FetchAnd, IMM_ATOMIC_AND_RAW_UAV},
    {EShaderOpcode::FetchOr, IMM_ATOMIC_OR_RAW_UAV},
    {EShaderOpcode::FetchExclusiveOr, IMM_ATOMIC_XOR_RAW_UAV},
    {EShaderOpcode::FetchExchange, IMM_ATOMIC_EXCH_RAW_UAV},
    {EShaderOpcode::FetchCompareExchange, IMM_ATOMIC_CMP_EXCH_RAW_UAV},
    {EShaderOpcode::FetchSignedMaximum, IMM_ATOMIC_IMAX_RAW_UAV},
    {EShaderOpcode::FetchSignedMinimum, IMM_ATOMIC_IMIN_RAW_UAV},
    {EShaderOpcode::FetchUnsignedMaximum, IMM_ATOMIC_UMAX_RAW_UAV},
    {EShaderOpcode::FetchUnsignedMinimum, IMM_ATOMIC_UMIN_RAW_UAV},
};

// Answers the end of the table for an opcode that is not in it, so a caller must compare before
// reading the entry.
const std::pair<EShaderOpcode, EAluOpcode>* FindAtomic(EShaderOpcode opcode) {
    return std::ranges::find(kAtomics, opcode, [](const auto& entry) { return entry.first; });
}

// Writes what an atomic operation found to the first component that the destination has.
template <class Write>
void ForFirstWritten(CSerialEmitter& e, Write write) {
    // The expression keeps the lowest set bit: 1100 becomes 0100. An empty mask stays 0.
    const uint32_t mask = e.GetWriteMask(0);
    e.ForEachComponent(mask & (0u - mask), [&](uint32_t) { write(); });
}

// The memory is the last destination; all of the address is in source 0.
void TranslateAtomic(CSerialEmitter& e) {
    const CShaderInstruction& instruction = e.GetInstruction();
    // The memory is destination 0 if the operation has no other, and destination 1 if a result
    // register comes first.
    const SMemory memory = GetChangedMemory(e, instruction.GetDestinationOperandCount() - 1);
    const EResourceReturnKind kind = GetElementKind(e, memory);
    const bool isStructured = kind == EResourceReturnKind::Structured;
    const bool isTyped = !isStructured && kind != EResourceReturnKind::Raw;

    COperandList sources;
    uint32_t place;
    if (isTyped) {
        sources = GetTexelAddress(e, memory);
        // One coordinate gives place 3, two give 4 and three give 5, so the typed forms must
        // follow the group memory one directly.
        place = kTexelsOf1D + sources.size() - 1;
    } else {
        const auto first = e.Source(0, kX);
        // Unlike in loads and stores, index and offset are the x and y of the same source.
        sources = GetBufferAddress(e, memory, first, isStructured ? e.Source(0, kY) : kNoOperand);
        place = memory.type == GroupMemory ? kGroupMemory
                : isStructured             ? kStructuredView
                                           : kRawView;
    }
    // The remaining sources are the operation's values, added in the order in which the
    // instruction lists them.
    for (uint32_t i = 1; i < instruction.GetSourceOperandCount(); ++i) {
        const auto value = e.Source(i, kX);
        // A modifier is worked out by an integer move first, so that the message gets a plain
        // value.
        sources.Add(value.HasModifiers() ? e.Alu(IMOV, value) : value);
    }
    // FetchAdd on a 2D texture has place 4 and so takes the fourth opcode after
    // IMM_ATOMIC_IADD_RAW_UAV. The lookup cannot fail, as this handler is given out only for
    // opcodes in the table.
    const auto found =
        Send(e, Advance(FindAtomic(e.GetOpcode())->second, place), memory, sources)[0];
    // The answer from a typed resource goes through the protection of undrawn pixels, that from a
    // buffer or group memory is written as bare bits.
    ForFirstWritten(e, [&] { isTyped ? WriteTypedAnswer(e, found) : e.WriteBits(found); });
}

void TranslateAtomicCounter(CSerialEmitter& e) {
    const SMemory memory = GetChangedMemory(e, 1);
    // GetChangedMemory lets group memory pass as well, so it has to be refused here.
    e.Require(memory.type == WritableResource);
    // The message takes an address though the instruction has none, so a zero is put into
    // registers for it.
    const auto address = e.InRegisters(Int(0), false);
    // Incrementing sends a 1 besides the address, decrementing the address alone.
    const auto found = e.GetOpcode() == EShaderOpcode::CounterIncrement
                           ? Send(e, IMM_ATOMIC_ALLOC_UAV, memory, {address, Int(1)})[0]
                           : Send(e, IMM_ATOMIC_CONSUME_UAV, memory, {address})[0];
    ForFirstWritten(e, [&] { e.WriteBits(found); });
}

} // namespace

CSerialHandler FindGeneration7MemoryHandler(EShaderOpcode opcode) {
    switch (opcode) {
    case EShaderOpcode::LoadRaw:
    case EShaderOpcode::LoadStructured:
        return EachRow<TranslateLoadRawOrStructured>;
    case EShaderOpcode::LoadTyped:
        return EachRow<TranslateLoadTyped>;
    case EShaderOpcode::StoreRaw:
    case EShaderOpcode::StoreStructured:
        return EachRow<TranslateStoreRawOrStructured>;
    case EShaderOpcode::StoreTyped:
        return EachRow<TranslateStoreTyped>;
    case EShaderOpcode::CounterIncrement:
    case EShaderOpcode::CounterDecrement:
        return EachRow<TranslateAtomicCounter>;
    default:
        // The table of atomic operations doubles as the list of supported ones. An opcode that is
        // neither there nor among the cases above gets no handler.
        return FindAtomic(opcode) != std::end(kAtomics) ? EachRow<TranslateAtomic> : nullptr;
    }
}

} // namespace Dovr3D
