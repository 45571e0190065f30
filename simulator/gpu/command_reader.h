// Cuts a command buffer into commands and does the kernel-mode driver's part: it puts addresses
// where the records ask for them, and staged tables and surfaces into the batch's own memory.
// Whatever is malformed is refused with eu::CRefusal.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "simulator/gpu/batch.h"

namespace sim {

enum class ECommand {
#define COMMAND(name, ...) name,
#define AGAIN(...)
#include "simulator/gpu/command_list.inc"
#undef COMMAND
#undef AGAIN
};

const char* NameOf(ECommand kind);

struct SCommand {
    ECommand kind;
    uint32_t offset; // where the command begins in the buffer, in bytes
    std::vector<uint32_t> words;

    bool IsRecord() const { return kind <= ECommand::AddressRecord; }
    bool IsState() const { return kind >= ECommand::SetRegister; }
};

// The address at which the GPU sees the tables and surface states of the running batch.
inline constexpr uint32_t kLocalAreaAddress = 0x00100000;

struct SProgram {
    std::vector<SCommand> commands; // the commands, without the idle words between them
    std::vector<uint8_t> localArea;
};

SProgram ReadBatch(const SBatch& batch, uint32_t generation);

// Reads commands without a batch around them. Entry n of the allocation list lies at n << 20.
SProgram ReadCommands(std::span<const uint32_t> words, uint32_t generation);

// What a buffer's next words are: a command or a record.
struct SNamedWords {
    std::string_view name;
    size_t count; // may reach beyond the buffer
};
SNamedWords NameCommand(std::span<const uint32_t> words, uint32_t generation);

// Writes the commands as text, one a line.
std::string List(std::span<const SCommand> commands);
std::string List(uint32_t offset, std::string_view name, std::span<const uint32_t> words);

} // namespace sim
