// Reads instructions from tokens, and writes instructions as tokens.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "d3d9/shaders/tokens/instruction.h"

namespace D3d {

// How many parameters follow the instruction token: the destination and the sources, without the
// predicate and the address registers.
uint32_t GetParameterCount(EOpcode opcode, uint32_t version);

// Walks a stream that begins with its version and may come from anybody. It never reads past the
// end. A copy reads ahead without moving the original.
class CTokenReader {
public:
    explicit CTokenReader(std::span<const uint32_t> tokens) : rest_(tokens), version_(Take()) {}

    uint32_t GetVersion() const { return version_; }
    // Reads the next instruction that does something. False at the end token and at a fault.
    bool Read(SInstruction& instruction);
    // Answers the next instruction without moving on; D3DSIO_END where Read would answer false.
    SInstruction Peek() const;
    // Whether tokens ran out before the end token, or a token that had to be a parameter was none.
    bool IsMalformed() const { return isMalformed_; }

private:
    uint32_t Take();
    SParameter TakeRegister(uint32_t token);
    SParameter TakeDestination();
    SParameter TakeSource();
    void TakeParameters(SInstruction& instruction);

    std::span<const uint32_t> rest_;
    bool isMalformed_ = false;
    bool hasEnded_ = false;
    uint32_t version_;
};

// Writes the streams that the driver makes itself: no predicates, no relative addressing.
class CTokenWriter {
public:
    explicit CTokenWriter(uint32_t version) : version_(version) { Put(version); }

    void Write(const SInstruction& instruction);
    // Adds the end token and answers the stream, which is empty when memory ran out at any time.
    std::span<const uint32_t> Finish();

private:
    void Put(uint32_t token) { isComplete_ &= tokens_.Append(token); }

    Ktl::CDynamicArray<uint32_t, CAllocator> tokens_;
    uint32_t version_;
    bool isComplete_ = true;
};

} // namespace D3d
