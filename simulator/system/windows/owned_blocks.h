// Inside the host on Windows: what the driver has allocated and not freed. There are no sanitizers.
#pragma once

#include <cstddef>

namespace sim {

// Remembers a block of memory that the driver has allocated. With a size of 0 it is an object of
// the system that is known by its address.
void RememberBlock(const void* block, size_t size);
template <class Block>
Block* KeepBlock(Block* block, size_t size) {
    if (block)
        RememberBlock(block, size);
    return block;
}
void ForgetBlock(const void* block);

} // namespace sim
