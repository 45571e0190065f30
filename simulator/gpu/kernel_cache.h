// The kernels that a context has run, decoded once, each on a machine of its own.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "simulator/eu/machine.h"
#include "simulator/gpu/memory.h"
#include "simulator/gpu/statistics.h"

namespace sim {

struct SKernel {
    explicit SKernel(uint32_t generation) : machine(generation, 8) {}

    eu::CMachine machine;
    // How many registers the kernel expects to be filled, and the instruction that reads the last
    // of them.
    uint32_t payloadRegisters = 0;
    size_t farthestReader = 0;
};

class CKernelCache {
public:
    using Listener = std::function<void(const std::string&)>;

    CKernelCache(uint32_t generation, SStatistics& statistics, const Listener& onListing)
        : generation_(generation), statistics_(statistics), onListing_(onListing) {}

    SKernel& Find(const CMemory& memory, uint32_t address, const char* stage);

private:
    const uint32_t generation_;
    SStatistics& statistics_;
    const Listener& onListing_;
    std::map<uint32_t, std::unique_ptr<SKernel>> kernels_;
};

} // namespace sim
