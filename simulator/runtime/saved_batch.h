// Lists a command buffer that a debugger has saved on a real machine.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace sim {

struct SSavedBatch {
    std::string listing; // as far as the buffer can be read
    std::string fault;   // why it can't be read to its end, and where; empty if it can
};

// The commands are listed as the driver has written them: the addresses stand in the records before
// them.
SSavedBatch ListSavedBatch(std::span<const uint8_t> file, uint32_t generation);

} // namespace sim
