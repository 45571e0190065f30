// The instructions of a shader or of one of its functions, kept encoded back to back.
//
// Writers append record after record, the list is then indexed once, and readers decode any
// instruction into a record of their own as often as they like. Instructions appended later show
// after the next BuildIndex. Passes that rewrite a shader read one list and fill another.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "containers/stream.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

class CShaderInstructionList : public Ktl::CObject<CAllocator> {
public:
    static uint32_t Create(CShaderInstructionList*& out) { return CreateObject(out); }
    uint32_t Initialize() { return kSuccess; }

    // Checks the instruction first. What fails the check, or finds no memory, isn't appended.
    uint32_t Append(CShaderInstruction& instruction);
    // Serves callers that hold encoded instructions, which nothing checks before BuildIndex.
    uint32_t AppendEncoded(std::span<const uint8_t> encoded);

    // Finds where each instruction begins. Stops at the first that doesn't decode; those before it
    // can be read.
    uint32_t BuildIndex();
    uint32_t GetInstructionCount() const { return offsets_.GetSize(); }
    // A number past the last instruction succeeds and leaves the record as it is: callers count.
    uint32_t GetInstruction(uint32_t number, CShaderInstruction& out) const;
    // Finds the opcode without decoding the rest. None past the last instruction.
    EShaderOpcode GetOpcode(uint32_t number) const;
    // The bytes of so many instructions in a row, or of fewer where the list ends.
    std::span<const uint8_t> GetEncoded(uint32_t first, uint32_t count) const;

    bool IsEmpty() const { return stream_.GetSize() == 0; }
    // All that was appended, in one piece, which stays valid until more is appended. Empty also
    // when memory ran out.
    std::span<const uint8_t> GetEncoded();

private:
    Ktl::CStream<CAllocator> stream_;
    // The part of the stream that lies in one piece; what was appended later is not in it.
    std::span<const uint8_t> joined_;
    // Where in the joined part each instruction begins. Offsets, as the part moves whenever more is
    // joined to it.
    Ktl::CDynamicArray<uint32_t, CAllocator> offsets_;
};

} // namespace Dovr3D
