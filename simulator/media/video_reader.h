// Cuts a batch of the video engine into its commands, and puts the addresses into them as the
// kernel-mode driver would: from the blocks before the commands, or from the patch list.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "platform/d3dddi_callbacks.h"
#include "simulator/gpu/command_reader.h"

namespace sim {

struct SVideoCommand {
    uint32_t operator[](size_t word) const { return words.at(word); }

    std::string_view name;
    std::vector<uint32_t> words;
    // The bytes that the command addresses, if it is a slice or a macroblock that has run.
    std::vector<uint8_t> data;
};

// Both functions leave idle words out. They throw eu::CRefusal for what is no command, has a length
// that the command can't have, or names memory that isn't there.
std::vector<SVideoCommand> ReadVideoBatch(
    const SBatch& batch, std::span<const D3DDDI_PATCHLOCATIONLIST> patches);
SNamedWords NameVideoCommand(std::span<const uint32_t> words);
// Reads a batch up to the command that ends it, which it must have.
std::vector<SVideoCommand> ReadSecondLevelVideoBatch(std::span<const uint8_t> bytes);

} // namespace sim
