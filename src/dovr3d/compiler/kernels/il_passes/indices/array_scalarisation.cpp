/*
 * Gives the elements of indexed temporary arrays temporaries of their own, provided no index
 * register picks from the array. One walk over the shader marks the arrays that are picked from, a
 * second rewrites the operands of the others, and only then are those arrays undeclared. Both
 * walks share one visitor, so they agree on what counts as an array operand. The marks must be
 * complete before the first rewrite, because a pick may come after fixed reads of the same array.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/array_scalarisation.h"

#include <bitset>
#include <optional>

#include "containers/hash_table.h"
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kMostArrays = SShaderData::kIndexedTemporaryArrayCount;
constexpr uint32_t kMostElements = 4096;

// Calls visit(token, element) for every operand and index register that names an array. The element
// is none when an index register picks it.
template <class Visit>
void ForEachArrayOperand(CShaderInstruction& instruction, Visit visit) {
    // A temporary belongs to an array when it carries an index register or an index offset; a
    // plain one has neither and is passed over.
    const auto look = [&](auto& token, bool isPicked, uint32_t element) {
        if (token.GetType() == ERegisterType::Temporary && (isPicked || token.HasIndexOffset()))
            visit(token, isPicked ? std::nullopt : std::optional(element));
    };
    const auto lookAtSource = [&](SSourceToken& token, uint32_t element) {
        look(token, token.HasRelativeIndex() || token.HasSecondRelativeIndex(), element);
    };
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        SSourceToken& token = instruction.GetWritableSourceOperand(slot);
        lookAtSource(token, instruction.GetSourceIndexOffset(slot));
        // An index register can itself be an array element, so it is looked at like a source.
        if (token.HasRelativeIndex()) {
            lookAtSource(instruction.GetWritableSourceRelativeIndex(slot),
                instruction.GetSourceRelativeIndexOffset(slot));
        }
        if (token.HasSecondRelativeIndex()) {
            lookAtSource(instruction.GetWritableSourceSecondRelativeIndex(slot),
                instruction.GetSourceSecondRelativeIndexOffset(slot));
        }
    }
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        SDestinationToken& token = instruction.GetWritableDestinationOperand(slot);
        look(token, token.HasRelativeIndex(), instruction.GetDestinationIndexOffset(slot));
        if (token.HasRelativeIndex()) {
            lookAtSource(instruction.GetWritableDestinationRelativeIndex(slot),
                instruction.GetDestinationRelativeIndexOffset(slot));
        }
    }
}

class CArrayScalarisation {
public:
    explicit CArrayScalarisation(CShader& shader) : shader_(shader), temporaries_(kBuckets) {}
    uint32_t Run();

private:
    static constexpr uint32_t kBuckets = 53;

    uint32_t NotePickedArrays(CShaderInstruction& instruction);
    uint32_t FindTemporary(uint32_t array, uint32_t element, uint32_t& reg);
    void Rewrite(CListRewrite& list);

    CShader& shader_;
    std::bitset<kMostArrays> isPicked_;
    Ktl::CHashTable<uint32_t, uint32_t, CAllocator> temporaries_;
};

uint32_t CArrayScalarisation::Run() {
    uint32_t result = ForEachInstruction(
        shader_, [&](CShaderInstruction& instruction) { return NotePickedArrays(instruction); });
    if (Succeeded(result))
        result = RewriteFunctions(shader_, [&](CListRewrite& list) { Rewrite(list); });
    // Counts down to array 0 from a bound that is read once, before anything is undeclared. After
    // a failure the declarations are left alone, since operands may still name the arrays.
    for (uint32_t array = shader_.GetData().indexedTemporaries.GetHighestIndex() + 1;
         Succeeded(result) && array--;) {
        if (!isPicked_[array])
            shader_.UndeclareIndexedTemporaryArray(array);
    }
    return result;
}

uint32_t CArrayScalarisation::NotePickedArrays(CShaderInstruction& instruction) {
    uint32_t result = kSuccess;
    ForEachArrayOperand(instruction, [&](const auto& token, std::optional<uint32_t> element) {
        // This check also keeps Rewrite within the bit set, which it reads for the same operands
        // without testing the number again.
        if (token.number >= kMostArrays)
            result = kInvalidRequest;
        else if (!element)
            isPicked_[token.number] = true;
    });
    return result;
}

// The table lasts for the whole pass, so an element gets the same temporary in whichever function
// it is met.
uint32_t CArrayScalarisation::FindTemporary(uint32_t array, uint32_t element, uint32_t& reg) {
    if (element >= kMostElements)
        return kInvalidRequest;
    // Elements below 4096 keep the keys apart: array 2, element 5 gives 8197, which no other pair
    // yields.
    const uint32_t key = array * kMostElements + element;
    if (temporaries_.Get(key, reg))
        return kSuccess;
    reg = DeclareFreshTemporary(shader_);
    return temporaries_.Add(key, reg) ? kSuccess : kOutOfMemory;
}

void CArrayScalarisation::Rewrite(CListRewrite& list) {
    for (uint32_t i = 0; i < list.GetCount(); ++i) {
        CShaderInstruction instruction = list.Read(i);
        bool isChanged = false;
        ForEachArrayOperand(instruction, [&](auto& token, std::optional<uint32_t> element) {
            // A single pick keeps the whole array, fixed accesses included, because the register
            // may reach the same elements.
            if (isPicked_[token.number])
                return;
            // The array number goes in by value and the new register comes back into the same
            // field, so the number is read before it is replaced.
            list.Report(FindTemporary(token.number, *element, token.number));
            token.SetHasIndexOffset(false);
            isChanged = true;
        });
        list.Keep(i, instruction, isChanged);
    }
}

} // namespace

uint32_t ScalarizeIndexedTemporaries(CShader& shader) {
    const SShaderData& data = shader.GetData();
    return data.indexesTemporaries || data.usesTemporaryArrays ? CArrayScalarisation(shader).Run()
                                                               : kSuccess;
}

} // namespace Dovr3D
