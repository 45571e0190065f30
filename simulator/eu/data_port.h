// The memory behind the data port, and behind the sampler where that reads constants: a send
// handler that answers scattered, block and dual messages, and loads from a buffer.
//
//     eu::CDataPort memory(generation);
//     memory.surfaces[3] = constants;
//     machine.SetSendHandler(std::ref(memory));
//
// Doublewords of channels that don't take part are neither read nor written.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "simulator/eu/machine.h"

namespace eu {

class CDataPort {
public:
    // The surface that stands for the thread's own scratch memory.
    static constexpr uint32_t kScratch = 255;

    explicit CDataPort(uint32_t generation) : generation_(generation) {}

    // The doublewords of each surface, by its entry in the binding table. What lies beyond the end
    // reads as 0; writing there is refused.
    std::map<uint32_t, std::vector<uint32_t>> surfaces;

    void operator()(const SMessage& message);

private:
    struct SRequest;

    SRequest Decode(const SMessage& message) const;
    void Sample(const SMessage& message);
    // Moves one doubleword between memory and the message, if its channel takes part.
    void Move(const SMessage& message, const SRequest& request, uint32_t dataRegister,
        uint32_t element, uint64_t offset);

    const uint32_t generation_;
};

} // namespace eu
