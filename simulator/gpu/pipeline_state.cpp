/*
 * Files the words of state commands in a map under their kind and an index, so that a later
 * command replaces what an earlier one left there. Read splits a stream into commands and hands
 * them to Apply, which picks the index. Comparing two objects is therefore comparing two maps, and
 * the order in which different states were sent leaves no trace.
 */
#include "simulator/gpu/pipeline_state.h"

#include "simulator/gpu/bits.h"

namespace sim {

void CPipelineState::Apply(const SCommand& command) {
    // This bit asks for vertices to be read again, and is no state.
    constexpr uint32_t kRefetch = 1 << 12;
    const Words& w = command.words;
    if (!command.IsState())
        return;
    switch (command.kind) {
    case ECommand::BindVertexBuffers:
        // Each buffer takes four words behind the command's first, with its number in the top six
        // bits. An incomplete group at the end is left out: with nine words i is 1 and 5, with
        // eight only 1.
        for (size_t i = 1; i + 4 <= w.size(); i += 4)
            held_[{command.kind, Bits(w[i], 31, 26)}] = {
                w[i] & ~kRefetch, w[i + 1], w[i + 2], w[i + 3]};
        return;
    case ECommand::SetRegister:
        held_[{command.kind, Above(w[1], 2)}] = w;
        return;
    case ECommand::SetChromaKey:
        held_[{command.kind, Bits(w[1], 31, 30)}] = w;
        return;
    case ECommand::BindStreamOutputBuffer:
        held_[{command.kind, Bits(w[1], 30, 29)}] = w;
        return;
    case ECommand::BindSamplers:
    case ECommand::BindSurfaces:
        return ApplyChangedPointers(command, {8, 9, 12});
    case ECommand::PointToViewports:
        // Only generation 6 marks each of these pointers as changed or not. Elsewhere the command
        // is held whole, under index 0.
        if (generation_ == kGeneration6)
            return ApplyChangedPointers(command, {10, 11, 12});
        [[fallthrough]];
    default:
        held_[{command.kind, 0}] = w;
    }
}

void CPipelineState::ApplyChangedPointers(
    const SCommand& command, const std::array<uint32_t, 3>& changedBits) {
    for (uint32_t word = 1; word <= changedBits.size(); ++word) {
        // The entry is made even if its bit is clear, so after the first such command a pointer
        // that was never given reads as 0 instead of missing. A later command with a clear bit
        // keeps the pointer that is held.
        Words& held = held_.try_emplace({command.kind, word}, Words{0}).first->second;
        if (Bit(command.words[0], changedBits[word - 1]))
            held = {command.words[word]};
    }
}

void CPipelineState::Read(std::span<const uint32_t> words) {
    for (const SCommand& command : ReadCommands(words, generation_).commands)
        Apply(command);
}

const CPipelineState::Words* CPipelineState::Find(ECommand kind, uint32_t index) const {
    const auto found = held_.find({kind, index});
    return found == held_.end() ? nullptr : &found->second;
}

const CPipelineState::Words& CPipelineState::Get(ECommand kind, uint32_t index) const {
    const Words* words = Find(kind, index);
    if (!words)
        Refuse(NameOf(kind), index ? " " + std::to_string(index) : "", " was never sent");
    return *words;
}

std::string CPipelineState::DifferencesFrom(const CPipelineState& other) const {
    std::string text;
    const auto list = [&](const char* side, const CPipelineState& a, const CPipelineState& b) {
        for (const auto& [key, words] : a.held_) {
            // A state that both sides hold with different words is listed twice, once from each
            // side; one that a single side holds is listed once.
            const Words* others = b.Find(key.first, key.second);
            const SCommand command = {key.first, key.second, words};
            if (!others || *others != words)
                text += side + List({&command, 1});
        }
    };
    list("here ", *this, other);
    list("there", other, *this);
    return text;
}

} // namespace sim
