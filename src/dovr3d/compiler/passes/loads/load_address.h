// Where a load of a pixel or compute shader reads, as far as that can be told: loads whose
// addresses only differ in the offset lie at known places to each other.
#pragma once

#include <cstdint>
#include <optional>

namespace Dovr3D {

class CVorn4LIRInstruction;
class CVorn4SSAMappingTable;

// A register times a factor, and what is added to it. The factor of a constant is 0.
struct SLoadAddress {
    uint32_t base = 0;
    uint32_t factor = 0;
    uint32_t offset = 0;

    bool operator==(const SLoadAddress&) const = default;
};

// The address that the given source of the load holds, as a whole or in part. None when it was
// computed otherwise than by adding constants and multiplying with them.
std::optional<SLoadAddress> FindLoadAddress(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& load, uint32_t source);

} // namespace Dovr3D
