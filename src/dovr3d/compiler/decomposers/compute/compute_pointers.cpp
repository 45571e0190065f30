// A pointer is, for each channel, an entry of the binding table and a byte in that surface. In
// memory the offset comes first.

#include "dovr3d/compiler/backend/codegen/binding_table.h"
#include "dovr3d/compiler/decomposers/compute/compute_decomposer.h"
#include "dovr3d/compiler/lir/compute/pointer_macro.h"
#include "dovr3d/shaders/compute_shader.h"

namespace Dovr3D {

namespace {

using CDecomposer = CComputeDecomposer;
using enum EAluOpcode;
using enum EComputeOpcode;

// Bytes of each half of a pointer in memory: the offset lies at byte 0, the surface at byte 4, and
// the whole takes 8.
constexpr uint32_t kPartSize = 4;
// The two flags must differ. WritePointer loads the predicate before it calls getValue, and
// DecomposePointerSelect writes the test flag in there; a shared flag would lose the predicate
// before the pointer is written.
constexpr uint32_t kPredicateFlag = 0;
constexpr uint32_t kTestFlag = 1;
// The staging value in which memory accesses compute.
constexpr uint32_t kWork = 7;

constexpr uint32_t GetDistance(EShaderOpcode from, EShaderOpcode to) {
    return static_cast<uint32_t>(to) - static_cast<uint32_t>(from);
}

SLirOperand WithModifiers(const SLirOperand& value, SSourceToken token) {
    return value.AbsoluteIf(token.IsAbsolute()).NegatedIf(token.IsNegated());
}

// Answers none for a register that no pointer can be made of.
std::optional<uint32_t> FindSurface(const SBindingTable& bindings, SSourceToken token) {
    switch (token.GetType()) {
    case ERegisterType::Resource:
        return bindings.GetEntry(bindings.resources, token.number);
    case ERegisterType::ConstantBuffer:
        return bindings.GetEntry(bindings.constantBuffers, token.number);
    case ERegisterType::WritableResource:
        // This list is indexed in steps of two, so writable resource 3 is looked up at 6.
        return bindings.GetEntry(bindings.writableResources, 2 * token.number);
    case ERegisterType::GroupMemory:
        return bindings.groupMemory;
    case ERegisterType::ThreadMemory:
        return bindings.threadMemory;
    default:
        return std::nullopt;
    }
}

} // namespace

CDecomposer::SPointer CDecomposer::GetPointer(
    Builder b, const SOperandToken& token, uint32_t row) const {
    // The type is tested first, so the number of another kind of register is not looked up among
    // the declared pointers. After the report the method still answers operands, and the callers
    // go on without a test.
    if (token.GetType() != ERegisterType::Pointer || !info_.pointers.IsDeclared(token.number))
        b.Report(kInvalidRequest);
    return {Value(symbols_.pointerSurfaces, token.number, row),
        Value(symbols_.pointerOffsets, token.number, row)};
}

// Calls getValue once for each row and copies its surface and offset into the destination. What
// getValue emits runs without the predicate; only the two final writes carry it, so a getValue
// that computes must do so in results and not in the pointer itself.
template <class GetValue>
void CDecomposer::WritePointer(Builder builder, Instruction instruction, GetValue getValue) {
    const bool isPredicated = instruction.GetOpcodeToken().IsPredicated();
    if (isPredicated) {
        builder.Report(
            translator_->LoadPredicateFlag(instruction, kPredicateFlag, 0, builder.GetList()));
    }
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        const SPointer value = getValue(b, row);
        const SPointer pointer = GetPointer(b, instruction.GetDestinationOperand(0), row);
        const auto write = [&](Operand to, Operand from) {
            if (isPredicated) {
                const bool isInverted = instruction.GetPredicateOperand().IsNegated();
                b.If(Flag(kPredicateFlag, row).NegatedIf(isInverted))
                    .Alu(from.IsImmediate() ? MOV_I : IMOV, to, from);
            } else if (from.IsImmediate()) {
                b.Alu(MOV_I, to, from);
            } else {
                b.Copy(to, from);
            }
        };
        write(pointer.surface, value.surface);
        write(pointer.offset, value.offset);
    });
}

// ---- Arithmetic

SLirOperand CDecomposer::GetDispatchOffset(uint32_t block) const {
    // A register holds the offsets of eight blocks. With ten dispatch-placed blocks before this
    // one, its offset is element 10 % 8 = 2 of the register that the symbol table answers for it.
    constexpr uint32_t kOffsetsOfRegister = 8;
    const uint32_t before = info_.CountBlocksPlacedAtDispatch(block);
    return Reg(symbols_.groupMemoryOffsets.Get(block)).Element(before % kOffsetsOfRegister);
}

// The surface holds the memory of one thread after the other, in it one block after the other, and
// in a block one channel after the other.
SLirOperand CDecomposer::FindThreadMemory(Builder b, uint32_t row, uint32_t block) const {
    // Adds up thread * channels * threadMemorySize + channels * declared.offset + channel *
    // declared.size. With two rows of 8 channels, a threadMemorySize of 64, thread 3 and a block
    // of 32 bytes at 16, channel 2 of the second row gets 3 * 16 * 64 = 3072, plus 16 * 16 = 256,
    // plus (8 + 2) * 32 = 320, so 3648. Results 0 and 1 and the work value are overwritten on the
    // way.
    const SShaderResourceDeclType& declared = info_.threadMemory.GetRecord(block);
    const uint32_t channels = GetSimdWidth() * symbols_.rows.GetCount();
    // The factor goes into a register first. Of the two results of IMUL only the second, written
    // back over the value, is used.
    const auto multiply = [&](Operand value, uint32_t factor) {
        b.Alu(MOV_I, Result(kWork, 0, row), Int(factor));
        b.Compute(IMUL, {Result(kWork, 1, row), value}, {value, Result(kWork, 0, row)});
    };
    const SLirOperand offset = Result(0, 0, row);
    const SLirOperand channel = Result(1, 0, row);
    FindThreadNumber(b, offset);
    multiply(offset, channels * info_.threadMemorySize);
    b.Move(ECommonOpcode::IRAMP_I, {channel}, {});
    multiply(channel, declared.size);
    b.Alu(IADD, offset, offset, channel);
    b.Alu(IADD, offset, offset,
        Int(channels * declared.offset + row * GetSimdWidth() * declared.size));
    return offset;
}

void CDecomposer::DecomposeMakePointer(Builder builder, Instruction instruction) {
    constexpr uint32_t kSurfaceCount = 256;
    const SSourceToken source = instruction.GetSourceOperand(0);
    const ERegisterType type = source.GetType();
    // A register without a surface takes 256, the first number that is refused, so one test below
    // covers both cases.
    const uint32_t surface = FindSurface(bindings_, source).value_or(kSurfaceCount);
    const bool isBuffer = type == ERegisterType::ConstantBuffer ||
                          GetResourceDimension(source.number, type) == EResourceDimension::Buffer;
    if (!builder.Report(surface < kSurfaceCount && isBuffer ? kSuccess : kInvalidRequest))
        return;
    // Only group and thread memory need code to find where the block begins; a pointer to another
    // buffer starts at byte 0.
    WritePointer(builder, instruction, [&](Builder b, uint32_t row) {
        return SPointer{Int(surface),
            type == ERegisterType::GroupMemory    ? FindGroupMemory(b, row, source.number)
            : type == ERegisterType::ThreadMemory ? FindThreadMemory(b, row, source.number)
                                                  : Int(0)};
    });
}

void CDecomposer::DecomposePointerAdd(Builder builder, Instruction instruction) {
    Stage(builder, instruction, 1, 0);
    WritePointer(builder, instruction, [&](Builder b, uint32_t row) {
        const SPointer pointer = GetPointer(b, instruction.GetSourceOperand(0), row);
        // The sum goes into a result because the write that follows may be predicated; the surface
        // stays that of the source pointer.
        b.Alu(IADD, Result(0, 0, row), pointer.offset,
            WithModifiers(Staged(1, 0, row), instruction.GetSourceOperand(1)));
        return SPointer{pointer.surface, Result(0, 0, row)};
    });
}

void CDecomposer::DecomposePointerDifference(Builder builder, Instruction instruction) {
    // Only the offsets count: 48 less 16 gives 32 bytes, whichever surfaces the two pointers name.
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        b.Alu(IADD, Result(0, 0, row), GetPointer(b, instruction.GetSourceOperand(0), row).offset,
            -GetPointer(b, instruction.GetSourceOperand(1), row).offset);
    });
    StoreScalar(builder, instruction);
}

void CDecomposer::DecomposePointerMove(Builder builder, Instruction instruction) {
    WritePointer(builder, instruction, [&](Builder b, uint32_t row) {
        return GetPointer(b, instruction.GetSourceOperand(0), row);
    });
}

void CDecomposer::DecomposePointerSelect(Builder builder, Instruction instruction) {
    const ETestSelector test = instruction.GetOpcodeToken().GetTestSelector();
    if (test != ETestSelector::Zero && test != ETestSelector::NonZero)
        builder.Report(kInvalidRequest);
    Stage(builder, instruction, 0, 0);
    WritePointer(builder, instruction, [&](Builder b, uint32_t row) {
        const SLirOperand flag = Flag(kTestFlag, row);
        const SPointer first = GetPointer(b, instruction.GetSourceOperand(1), row);
        const SPointer second = GetPointer(b, instruction.GetSourceOperand(2), row);
        const SPointer chosen = {Result(0, 0, row), Result(1, 0, row)};
        // Source 1 is chosen where the test holds: for Zero where the staged value equals 0, for
        // NonZero where it does not. One flag drives both selects, so the surface and the offset
        // come from the same pointer.
        b.Compare(UCMP, test == ETestSelector::Zero ? EComparison::Equal : EComparison::NotEqual,
            flag, Staged(0, 0, row), Int(0));
        b.Select(USEL, chosen.surface, flag, first.surface, second.surface);
        b.Select(USEL, chosen.offset, flag, first.offset, second.offset);
        return chosen;
    });
}

// Compares the surfaces, and the offsets where the surfaces are the same.
void CDecomposer::DecomposePointerCompare(Builder builder, Instruction instruction) {
    const EComparison comparison = instruction.GetOpcodeToken().GetComparison();
    // Relies on the order of EComparison: what lies behind LessEqual is refused, as is None.
    if (comparison == EComparison::None || comparison > EComparison::LessEqual)
        builder.Report(kInvalidRequest);
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        const SLirOperand flag = Flag(kTestFlag, row);
        const SPointer first = GetPointer(b, instruction.GetSourceOperand(0), row);
        const SPointer second = GetPointer(b, instruction.GetSourceOperand(1), row);
        // Each compare overwrites the flag, so the test for equal surfaces has to come last, right
        // before the select. For less-than, surface 1 with offset 8 against surface 2 with offset
        // 4 is true: the surfaces differ, so their result counts and that of the offsets does not.
        b.Compare(ICMP, comparison, flag, first.surface, second.surface, Result(1, 0, row));
        b.Compare(ICMP, comparison, flag, first.offset, second.offset, Result(2, 0, row));
        b.Compare(ICMP, EComparison::Equal, flag, first.surface, second.surface);
        b.Select(USEL, Result(0, 0, row), flag, Result(2, 0, row), Result(1, 0, row));
    });
    StoreScalar(builder, instruction);
}

// ---- Memory

SPointerMacro CDecomposer::BeginMacro(Builder b, uint32_t row, EComputeOpcode opcode,
    const SOperandToken& token, uint32_t distance) const {
    const SPointer pointer = GetPointer(b, token, row);
    SPointerMacro macro = {opcode, ThreadHeader(), pointer.surface, pointer.offset};
    // Without a distance the pointer's own offset is used and no code is added. The sum lies in
    // the one work value of the row, so a macro has to be appended before the next is begun.
    if (distance) {
        macro.offset = Result(kWork, 0, row);
        b.Alu(IADD, macro.offset, pointer.offset, Int(distance));
    }
    return macro;
}

void CDecomposer::DecomposePointerStore(Builder builder, Instruction instruction) {
    const SDestinationToken pointer = instruction.GetDestinationOperand(0);
    const SSourceToken source = instruction.GetSourceOperand(0);
    const bool storesPointer = source.GetType() == ERegisterType::Pointer;
    const uint32_t size = GetElementSize(instruction.GetOpcode());
    const uint32_t mask = pointer.GetWriteMask();
    // An empty mask ends the store without an error, but an access that the generation lacks is
    // reported first.
    if (!builder.Report(size ? kSuccess : kInvalidRequest) || !mask)
        return;
    if (!storesPointer)
        ForEachComponent(mask, [&](uint32_t c) { Stage(builder, instruction, 0, c); });

    ForEachRow(builder, [&](Builder b, uint32_t row) {
        // Doublewords can go in one macro if the generation takes vectors. The values are indexed
        // by component, so a mask of x and z fills entries 0 and 2.
        if (!storesPointer && size == kPartSize && MovesVectors()) {
            SPointerMacro macro = BeginMacro(b, row, STORE_RAW_POINTER_MACRO, pointer);
            macro.componentMask = mask;
            ForEachComponent(mask, [&](uint32_t c) { macro.values[c] = Staged(0, c, row); });
            return macro.AppendTo(b);
        }
        const auto store = [&](uint32_t distance, Operand value) {
            SPointerMacro macro = BeginMacro(b, row, STORE_RAW_POINTER_MACRO, pointer, distance);
            macro.elementSize = size;
            macro.values[0] = value;
            macro.AppendTo(b);
        };
        ForEachComponent(mask, [&](uint32_t c) {
            if (!storesPointer)
                return store(c * size, Staged(0, c, row));
            // A pointer takes two elements, so with a size of 4 component y puts its offset at
            // byte 8 and its surface at byte 12.
            const SPointer value = GetPointer(b, source, row);
            store(2 * c * size, value.offset);
            store(2 * c * size + kPartSize, value.surface);
        });
    });
}

void CDecomposer::DecomposePointerLoad(Builder builder, Instruction instruction) {
    const SDestinationToken destination = instruction.GetDestinationOperand(0);
    const SSourceToken pointer = instruction.GetSourceOperand(0);
    const uint32_t size = GetElementSize(instruction.GetOpcode());
    const auto load = [&](Builder b, uint32_t row, uint32_t distance, Operand value) {
        SPointerMacro macro = BeginMacro(b, row, LOAD_RAW_POINTER_MACRO, pointer, distance);
        macro.elementSize = size;
        macro.results[0] = value;
        macro.AppendTo(b);
        return value;
    };
    if (destination.GetType() == ERegisterType::Pointer) {
        return WritePointer(builder, instruction, [&](Builder b, uint32_t row) {
            // Selector y with a size of 4 gives a distance of 8, so the offset is read at byte 8
            // and the surface at 12. Both land in results first, as the destination may be the
            // pointer being read through, and the second load still needs its address.
            const uint32_t distance = 2 * pointer.GetSelector(0) * size;
            return SPointer{load(b, row, distance + kPartSize, Result(1, 0, row)),
                load(b, row, distance, Result(0, 0, row))};
        });
    }

    // Each element is loaded once, however many components take it.
    uint32_t elements = 0;
    // Selectors x, x, z under a mask of xyz give 0b101, two elements for three components.
    ForEachComponent(
        destination.GetWriteMask(), [&](uint32_t c) { elements |= 1u << pointer.GetSelector(c); });
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        // With no elements this branch emits nothing, which keeps an empty macro from being begun.
        if (!elements || size != kPartSize || !MovesVectors()) {
            return ForEachComponent(
                elements, [&](uint32_t e) { load(b, row, e * size, Result(0, e, row)); });
        }
        SPointerMacro macro = BeginMacro(b, row, LOAD_RAW_POINTER_MACRO, pointer);
        macro.componentMask = elements;
        ForEachComponent(elements, [&](uint32_t e) { macro.results[e] = Result(0, e, row); });
        macro.AppendTo(b);
    });
    ForEachComponent(destination.GetWriteMask(), [&](uint32_t c) {
        builder.Report(translator_->StoreDestination(
            instruction, 0, pointer.GetSelector(c), c, builder.GetList()));
    });
}

void CDecomposer::DecomposePointerAtomic(Builder builder, Instruction instruction) {
    // The macros are in the order of the shader's opcodes.
    static constexpr EComputeOpcode kMacros[] = {ATOMIC_POINTER_MACRO_IADD,
        ATOMIC_POINTER_MACRO_XCHG, ATOMIC_POINTER_MACRO_CMPXCHG, ATOMIC_POINTER_MACRO_IMIN,
        ATOMIC_POINTER_MACRO_UMIN, ATOMIC_POINTER_MACRO_IMAX, ATOMIC_POINTER_MACRO_UMAX,
        ATOMIC_POINTER_MACRO_AND, ATOMIC_POINTER_MACRO_OR, ATOMIC_POINTER_MACRO_XOR};
    // The distance from PointerFetchAdd is the index, so the table and the enumerators must be
    // changed together.
    EComputeOpcode opcode =
        kMacros[GetDistance(EShaderOpcode::PointerFetchAdd, instruction.GetOpcode())];
    // A negated addend turns the add into a subtraction, so the staged value can be passed on as
    // it is.
    if (opcode == ATOMIC_POINTER_MACRO_IADD && instruction.GetSourceOperand(0).IsNegated())
        opcode = ATOMIC_POINTER_MACRO_ISUB;
    // Only the compare-exchange has two: value 0 is the new one and value 1 the one to compare
    // with, an order that CVorn7PointerMessages::WriteMessages builds on.
    const uint32_t operands = opcode == ATOMIC_POINTER_MACRO_CMPXCHG ? 2 : 1;
    for (uint32_t i = 0; i < operands; ++i)
        Stage(builder, instruction, i, 0);
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        // Destination 1 is the pointer; destination 0 takes what the macro answers.
        SPointerMacro macro = BeginMacro(b, row, opcode, instruction.GetDestinationOperand(1));
        for (uint32_t i = 0; i < operands; ++i)
            macro.values[i] = Staged(i, 0, row);
        macro.results[0] = Result(0, 0, row);
        macro.AppendTo(b);
    });
    StoreScalar(builder, instruction);
}

} // namespace Dovr3D
