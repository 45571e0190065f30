/*
 * Cuts a kernel binary into instructions of 8 or 16 bytes, decodes them in order and turns the
 * distances of branches into indices. Load is given the extent of the code, while LoadFromStartOf
 * finds the end by following what can be reached. Both go through DecodeOne and then
 * ResolveTargets, which needs all instructions and `length_` to be in place. `current_` keeps pace
 * with the work, so that a refusal can be traced to its instruction.
 */
#include "simulator/eu/kernel.h"

#include <algorithm>
#include <cstring>
#include <iomanip>
#include <sstream>

#include "simulator/eu/compact_form.h"
#include "simulator/eu/decoder.h"
#include "simulator/eu/listing.h"
#include "simulator/eu/refusal.h"

namespace eu {
namespace {

constexpr uint32_t kUnitWords = 2; // the size of a compact instruction, in words
constexpr uint32_t kNativeWords = 4;

} // namespace

void CKernel::Load(SCode code, uint32_t generation) {
    // The generation has to match as well, since the same bytes are expanded and decoded according
    // to it.
    if (generation == generation_ && !words_.empty() &&
        code.bytes.size() == words_.size() * sizeof(uint32_t) &&
        std::memcmp(code.bytes.data(), words_.data(), code.bytes.size()) == 0) {
        return;
    }
    instructions_.clear();
    current_ = 0;
    generation_ = generation;
    if (code.bytes.size() % (kUnitWords * sizeof(uint32_t))) {
        Refuse("a kernel of ", code.bytes.size(), " bytes");
    }
    std::vector<uint32_t> words(code.bytes.size() / sizeof(uint32_t));
    words_.clear(); // `words_` stays empty when the code is refused
    std::memcpy(words.data(), code.bytes.data(), code.bytes.size());
    DecodeAll(words);
    ResolveTargets();
    words_ = std::move(words);
}

void CKernel::DecodeAll(std::span<const uint32_t> words) {
    size_t used = words.size();
    // The last instruction may itself end in zeros, so `used` can fall inside it. DecodeOne
    // therefore gets all words, and `length_` comes from `at`: with the words a, b, 0, 0 of one
    // native instruction, `used` is 2 but the length is 2 units, or 4 words.
    while (used > 0 && words[used - 1] == 0) {
        --used;
    }
    instructions_.reserve(used / kUnitWords);
    size_t at = 0;
    while (at < used) {
        at = DecodeOne(words, at);
    }
    length_ = uint32_t(at / kUnitWords);
}

// Decodes one instruction and answers where the next one begins.
size_t CKernel::DecodeOne(std::span<const uint32_t> words, size_t at) {
    current_ = instructions_.size();
    SWords native;
    // LoadFromStartOf can arrive here with `at` at the very end. That counts as native and is
    // refused below, without a read past the words.
    const bool isCompact = at < words.size() && SWords{{words[at]}}[field::kIsCompact];
    const size_t end = at + (isCompact ? kUnitWords : kNativeWords);
    if (end > words.size()) {
        Refuse("the kernel ends within this instruction");
    }
    if (isCompact) {
        native = Expand(words[at], words[at + 1], generation_);
        // The listing shows "Compacted" by this bit.
        native.Set(field::kIsCompact, 1);
    } else {
        std::copy_n(&words[at], kNativeWords, native.word.begin());
    }
    // The instruction is listed before it is decoded, so that the listing has it when it is
    // refused.
    instructions_.push_back({.words = native, .position = uint32_t(at / kUnitWords)});
    Decode(instructions_.back(), generation_);
    return end;
}

void CKernel::LoadFromStartOf(SCode memory, uint32_t generation) {
    const std::span words(reinterpret_cast<const uint32_t*>(memory.bytes.data()),
        memory.bytes.size() / sizeof(uint32_t));
    instructions_.clear();
    words_.clear();
    generation_ = generation;
    size_t at = 0;
    // `farthest` is the last position known to be reachable. An instruction that does not end the
    // thread makes the next one reachable, and a branch its targets. If a branch at 0 leads to 6,
    // an ending send at 2 does not stop the loop, but one at 6 does, as the next position, 8, lies
    // beyond. Backward jumps change nothing.
    for (int64_t farthest = 0; int64_t(at / kUnitWords) <= farthest;) {
        at = DecodeOne(words, at);
        const SInstruction& in = instructions_.back();
        const bool ends = in.opcode->shape == EShape::Send
                              ? in.words[field::kEndsThread]
                              : in.opcode->code == EOpcode::Ret && !in.predicate;
        if (!ends) {
            farthest = std::max(farthest, int64_t(at / kUnitWords));
        }
        if (in.opcode->shape == EShape::Branch) {
            farthest =
                std::max(farthest, int64_t{in.position} + std::max(in.nearTarget, in.farTarget));
        }
    }
    length_ = uint32_t(at / kUnitWords);
    ResolveTargets();
    words_.assign(words.begin(), words.begin() + at);
}

// Compares bytes alone, not the generation. Without a loaded kernel the answer is false.
bool CKernel::IsAtStartOf(SCode memory) const {
    const size_t size = words_.size() * sizeof(uint32_t);
    return size && size <= memory.bytes.size() &&
           std::memcmp(memory.bytes.data(), words_.data(), size) == 0;
}

void CKernel::ResolveTargets() {
    // The member is the counter, so that a refused jump is reported for its branch. This may run
    // only once per decoding, because indices replace the distances.
    for (current_ = 0; current_ < instructions_.size(); ++current_) {
        SInstruction& in = instructions_[current_];
        if (in.opcode->shape == EShape::Branch) {
            in.nearTarget = int32_t(FindInstruction(int64_t{in.position} + in.nearTarget));
            in.farTarget = int32_t(FindInstruction(int64_t{in.position} + in.farTarget));
        }
    }
}

uint32_t CKernel::GetPosition(size_t index) const {
    return index < instructions_.size() ? instructions_[index].position : length_;
}

size_t CKernel::FindInstruction(int64_t position) const {
    if (position < 0 || position > length_) {
        Refuse("jumps out of the kernel, to ", position * 8, " of ", length_ * 8, " bytes");
    }
    // The search relies on ascending positions. With instructions at 0, 2 and 3 and a length of 5,
    // position 4 finds index 3, whose position is 5, so the jump lands within instruction 2.
    // Position 5 is the kernel's end and gives index 3.
    const auto found = std::lower_bound(instructions_.begin(), instructions_.end(), position,
        [](const SInstruction& in, int64_t wanted) { return in.position < wanted; });
    const size_t index = size_t(found - instructions_.begin());
    if (GetPosition(index) != position) {
        Refuse("jumps into the middle of instruction ", index - 1);
    }
    return index;
}

std::string CKernel::List(size_t index, size_t before, size_t after) const {
    std::ostringstream text;
    // An `index` equal to the size is allowed: ListAll passes it to get all lines, none of them
    // marked.
    const size_t first = index > before ? index - before : 0;
    for (size_t i = first; i < instructions_.size() && i <= index + after; ++i) {
        text << (i == index ? "> " : "  ") << std::setw(4) << i << "  "
             << ListInstruction(instructions_[i].words, generation_) << '\n';
    }
    return text.str();
}

} // namespace eu
