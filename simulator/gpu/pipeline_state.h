// What the state commands so far have left in the GPU, as their words. Two of these objects are
// equal when the same draw would do the same on both, however the state came about:
//
//     sim::CPipelineState stepwise(generation), whole(generation);
//     stepwise.Read(everything);  stepwise.Read(changes);
//     whole.Read(everythingAgain);
//     EXPECT_EQ(stepwise.DifferencesFrom(whole), "");
#pragma once

#include <array>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "simulator/gpu/command_reader.h"

namespace sim {

class CPipelineState {
public:
    using Words = std::vector<uint32_t>;

    explicit CPipelineState(uint32_t generation) : generation_(generation) {}

    uint32_t Generation() const { return generation_; }

    // Takes over a state command. Other commands change nothing.
    void Apply(const SCommand& command);
    void Read(std::span<const uint32_t> words);

    // Answers the command of this kind that was sent last, and null if none was. Where a command
    // holds several things, each stands alone under an index: a vertex buffer's four words under
    // its number, a register under its address, a colour key or an output buffer under its number,
    // and each pointer of generation 6 that has a bit for "changed" under the number of its word.
    const Words* Find(ECommand kind, uint32_t index = 0) const;
    // Answers what Find does, but refuses if no such command was sent.
    const Words& Get(ECommand kind, uint32_t index = 0) const;

    // Answers an empty text when there are no differences.
    std::string DifferencesFrom(const CPipelineState& other) const;
    friend bool operator==(const CPipelineState&, const CPipelineState&) = default;

private:
    void ApplyChangedPointers(const SCommand& command, const std::array<uint32_t, 3>& changedBits);

    uint32_t generation_;
    std::map<std::pair<ECommand, uint32_t>, Words> held_;
};

} // namespace sim
