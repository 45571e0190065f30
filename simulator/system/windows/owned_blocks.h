// Inside the host on Windows: what the driver has allocated and not freed. There are no sanitizers.
#pragma once

#include <cstddef>

namespace sim {

// Memory, or with a size of 0 an object of the system that goes by its address.
void RememberBlock(const void* block, size_t size);
template <class Block>
Block* KeepBlock(Block* block, size_t size) {
    if (block)
        RememberBlock(block, size);
    return block;
}
void ForgetBlock(const void* block);

} // namespace sim
