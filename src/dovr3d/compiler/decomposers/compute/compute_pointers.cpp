// Pointers: for each channel an entry of the binding table and a byte in that surface. In memory
// the offset comes first.

#include "dovr3d/compiler/decomposers/compute/compute_decomposer.h"
#include "dovr3d/compiler/lir/compute/pointer_instruction.h"
#include "dovr3d/compiler/translators/serial/serial_translator.h"
#include "dovr3d/shaders/compute_shader.h"

namespace Dovr3D {

namespace {

using CDecomposer = CVorn7_0ComputeShaderDecomposer;
using enum EAluOpcode;
using enum EComputeOpcode;

constexpr uint32_t kPartSize = 4;
constexpr uint32_t kPredicateFlag = 0;
constexpr uint32_t kTestFlag = 1;
// The staging value that accesses work in.
constexpr uint32_t kWork = 7;

constexpr uint32_t GetDistance(EShaderOpcode from, EShaderOpcode to) {
    return static_cast<uint32_t>(to) - static_cast<uint32_t>(from);
}

SLirOperand WithModifiers(const SLirOperand& value, SSourceToken token) {
    return value.AbsoluteIf(token.IsAbsolute()).NegatedIf(token.IsNegated());
}

} // namespace

CDecomposer::SPointer CDecomposer::GetPointer(
    Builder b, const SOperandToken& token, uint32_t row) const {
    if (token.GetType() != ERegisterType::Pointer || !info_.pointers.IsDeclared(token.number))
        b.Report(kInvalidRequest);
    return {Value(symbols_.pointerSurfaces, token.number, row),
        Value(symbols_.pointerOffsets, token.number, row)};
}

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

void CDecomposer::DecomposeMakePointer(Builder b, Instruction instruction) {
    const SSourceToken source = instruction.GetSourceOperand(0);
    const ERegisterType type = source.GetType();
    const uint32_t surface = CPointerTargets::GetSurface(bindings_, type, source.number);
    bool isValid = surface < CPointerTargets::kSurfaceCount &&
                   (type == ERegisterType::ConstantBuffer ||
                       GetResourceDimension(source.number, type) == EResourceDimension::Buffer);
    uint32_t offset = 0;
    if (type == ERegisterType::GroupMemory) {
        const SShaderResourceDeclType& block = info_.groupMemory.GetRecord(source.number);
        offset = block.isPlacedAtDispatch ? info_.groupMemorySize : block.offset;
        // No dispatch tells where any but the first of such blocks lies.
        isValid &= !block.isPlacedAtDispatch || source.number == info_.groupMemory.GetLowestIndex();
    }
    if (!isValid)
        b.Report(kInvalidRequest);
    WritePointer(b, instruction, [&](Builder, uint32_t) {
        return SPointer{Int(surface), Int(offset)};
    });
}

void CDecomposer::DecomposePointerAdd(Builder builder, Instruction instruction) {
    Stage(builder, instruction, 1, 0);
    WritePointer(builder, instruction, [&](Builder b, uint32_t row) {
        const SPointer pointer = GetPointer(b, instruction.GetSourceOperand(0), row);
        b.Alu(IADD, Result(0, 0, row), pointer.offset,
            WithModifiers(Staged(1, 0, row), instruction.GetSourceOperand(1)));
        return SPointer{pointer.surface, Result(0, 0, row)};
    });
}

void CDecomposer::DecomposePointerDifference(Builder builder, Instruction instruction) {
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
        b.Compare(UCMP, test == ETestSelector::Zero ? EComparison::Equal : EComparison::NotEqual,
            flag, Staged(0, 0, row), Int(0));
        b.Select(USEL, chosen.surface, flag, first.surface, second.surface);
        b.Select(USEL, chosen.offset, flag, first.offset, second.offset);
        return chosen;
    });
}

// The offsets decide where the surfaces are the same.
void CDecomposer::DecomposePointerCompare(Builder builder, Instruction instruction) {
    const EComparison comparison = instruction.GetOpcodeToken().GetComparison();
    if (comparison == EComparison::None || comparison > EComparison::LessEqual)
        builder.Report(kInvalidRequest);
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        const SLirOperand flag = Flag(kTestFlag, row);
        const SPointer first = GetPointer(b, instruction.GetSourceOperand(0), row);
        const SPointer second = GetPointer(b, instruction.GetSourceOperand(1), row);
        b.Compare(ICMP, comparison, flag, first.surface, second.surface, Result(1, 0, row));
        b.Compare(ICMP, comparison, flag, first.offset, second.offset, Result(2, 0, row));
        b.Compare(ICMP, EComparison::Equal, flag, first.surface, second.surface);
        b.Select(USEL, Result(0, 0, row), flag, Result(2, 0, row), Result(1, 0, row));
    });
    StoreScalar(builder, instruction);
}

// ---- Memory. Elements are moved one by one, which is right at any address.

void CDecomposer::EmitAccess(Builder b, uint32_t row, const SAccess& access) const {
    const SPointer pointer =
        GetPointer(b, SSourceToken(ERegisterType::Pointer, access.pointer), row);
    SLirOperand address = pointer.offset;
    if (access.distance) {
        address = Result(kWork, 0, row);
        b.Alu(IADD, address, pointer.offset, Int(access.distance));
    }
    const CPointerTargets::CSurfaces targets = targets_.Get(access.pointer);
    const bool hasOneTarget = targets.count() == 1;
    const bool hasResult = !access.result.IsNone();
    if (hasResult && !hasOneTarget)
        b.Alu(MOV_I, access.result, Int(0));

    const SLirOperand flag = Flag(kTestFlag, row);
    const SLirOperand answer = hasOneTarget ? access.result : Result(kWork, 1, row);
    for (uint32_t surface = 0; surface < targets.size(); ++surface) {
        if (!targets[surface])
            continue;
        if (!hasOneTarget)
            b.Compare(UCMP, EComparison::Equal, flag, pointer.surface, Int(surface));
        const SLirOperand all[] = {flag, Int(surface), address, access.first, access.second};
        std::span<const SLirOperand> sources = std::span(all).subspan(hasOneTarget);
        while (sources.back().IsNone())
            sources = sources.first(sources.size() - 1);
        auto* message = b.Add<CVorn6ComputeShaderPointerInstruction>(std::span(&answer, hasResult),
            sources, access.opcode, GetSimdWidth(), SPointerOptions{.isPredicated = !hasOneTarget});
        if (message)
            message->SetElementSize(access.size);
        if (hasResult && !hasOneTarget)
            b.Select(USEL, access.result, flag, answer, access.result);
    }
}

void CDecomposer::DecomposePointerStore(Builder builder, Instruction instruction) {
    const SDestinationToken pointer = instruction.GetDestinationOperand(0);
    const SSourceToken source = instruction.GetSourceOperand(0);
    const bool storesPointer = source.GetType() == ERegisterType::Pointer;
    const uint32_t size =
        1u << GetDistance(EShaderOpcode::PointerStoreByte, instruction.GetOpcode());
    ForEachComponent(pointer.GetWriteMask(), [&](uint32_t c) {
        if (!storesPointer)
            Stage(builder, instruction, 0, c);
        ForEachRow(builder, [&](Builder b, uint32_t row) {
            const auto store = [&](uint32_t distance, Operand value) {
                EmitAccess(b, row,
                    {POINTER_SCATTERED_WRITE_VORN7, pointer.number, distance, size, {}, value});
            };
            if (!storesPointer)
                return store(c * size, Staged(0, c, row));
            const SPointer value = GetPointer(b, source, row);
            store(2 * c * size, value.offset);
            store(2 * c * size + kPartSize, value.surface);
        });
    });
}

void CDecomposer::DecomposePointerLoad(Builder builder, Instruction instruction) {
    const SDestinationToken destination = instruction.GetDestinationOperand(0);
    const SSourceToken pointer = instruction.GetSourceOperand(0);
    const uint32_t size =
        1u << GetDistance(EShaderOpcode::PointerLoadByte, instruction.GetOpcode());
    const auto load = [&](Builder b, uint32_t row, uint32_t distance, Operand value) {
        EmitAccess(b, row, {POINTER_SCATTERED_READ_VORN7, pointer.number, distance, size, value});
        return value;
    };
    if (destination.GetType() == ERegisterType::Pointer) {
        return WritePointer(builder, instruction, [&](Builder b, uint32_t row) {
            const uint32_t distance = pointer.GetSelector(0) * size;
            return SPointer{load(b, row, distance + kPartSize, Result(1, 0, row)),
                load(b, row, distance, Result(0, 0, row))};
        });
    }
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        ForEachComponent(destination.GetWriteMask(),
            [&](uint32_t c) { load(b, row, pointer.GetSelector(c) * size, Result(0, c, row)); });
    });
    StoreComponents(builder, instruction);
}

void CDecomposer::DecomposePointerAtomic(Builder builder, Instruction instruction) {
    // In the order of the shader's opcodes.
    static constexpr EComputeOpcode kMessages[] = {POINTER_ATOMIC_IADD_VORN7,
        POINTER_ATOMIC_XCHG_VORN7, POINTER_ATOMIC_CMPXCHG_VORN7, POINTER_ATOMIC_IMIN_VORN7,
        POINTER_ATOMIC_UMIN_VORN7, POINTER_ATOMIC_IMAX_VORN7, POINTER_ATOMIC_UMAX_VORN7,
        POINTER_ATOMIC_AND_VORN7, POINTER_ATOMIC_OR_VORN7, POINTER_ATOMIC_XOR_VORN7};
    EComputeOpcode opcode =
        kMessages[GetDistance(EShaderOpcode::PointerFetchAdd, instruction.GetOpcode())];
    if (opcode == POINTER_ATOMIC_IADD_VORN7 && instruction.GetSourceOperand(0).IsNegated())
        opcode = POINTER_ATOMIC_ISUB_VORN7;
    const bool compares = opcode == POINTER_ATOMIC_CMPXCHG_VORN7;
    Stage(builder, instruction, 0, 0);
    if (compares)
        Stage(builder, instruction, 1, 0);
    ForEachRow(builder, [&](Builder b, uint32_t row) {
        // The message wants the value that is compared with before the new one.
        EmitAccess(b, row,
            {.opcode = opcode,
                .pointer = instruction.GetDestinationOperand(1).number,
                .result = Result(0, 0, row),
                .first = Staged(compares, 0, row),
                .second = compares ? Staged(0, 0, row) : kNoOperand});
    });
    StoreScalar(builder, instruction);
}

} // namespace Dovr3D
