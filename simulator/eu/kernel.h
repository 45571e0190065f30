// The instructions of a kernel binary, decoded once.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include "simulator/eu/instruction.h"

namespace eu {

// The code of a kernel, from any array of bytes, words or whole instructions.
struct SCode {
    std::span<const std::byte> bytes;

    template <class Range>
    requires requires(const Range& range) { std::span(range); }
    SCode(const Range& range) : bytes(std::as_bytes(std::span(range))) {}
    SCode(std::initializer_list<uint32_t> words)
        : bytes(std::as_bytes(std::span(words.begin(), words.size()))) {}
};

class CKernel {
public:
    // Decodes the code, unless it is the code that was loaded last. Refuses an instruction that
    // could not run, and a jump to a place where no instruction begins. Zeros behind the last
    // instruction are no part of the kernel.
    void Load(SCode code, uint32_t generation);

    // Loads the kernel with which this memory begins. It ends with the last instruction that can be
    // reached.
    void LoadFromStartOf(SCode memory, uint32_t generation);
    bool IsAtStartOf(SCode memory) const;

    size_t GetSize() const { return instructions_.size(); }
    const SInstruction& operator[](size_t index) const { return instructions_[index]; }

    // The position of an instruction is counted in 8-byte units, as jumps are. The kernel's end has
    // a position, too.
    uint32_t GetPosition(size_t index) const;
    size_t FindInstruction(int64_t position) const;

    // The instruction for which Load has refused the code.
    size_t GetFaultyInstruction() const { return current_; }
    // Lists the instruction at `index`, with a mark, and a few before and after it.
    std::string List(size_t index, size_t before = 4, size_t after = 2) const;
    std::string ListAll() const { return List(GetSize(), GetSize(), 0); }

private:
    void DecodeAll(std::span<const uint32_t> words);
    size_t DecodeOne(std::span<const uint32_t> words, size_t at);
    void ResolveTargets();

    std::vector<uint32_t> words_;
    uint32_t generation_ = 0;
    std::vector<SInstruction> instructions_;
    uint32_t length_ = 0;
    size_t current_ = 0;
};

} // namespace eu
