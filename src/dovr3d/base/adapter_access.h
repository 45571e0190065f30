// The one way in which the hardware layer and the compiler read what the kernel-mode driver says
// about its adapter: single bits and words of the information block.
#pragma once

#include <cstdint>
#include <cstring>

// The flags are listed in services/adapter_flag.h.
enum class EAdapterFlag : uint32_t;

namespace Dovr3D {

class CAdapterFlags {
public:
    static constexpr uint32_t kBlockSize = 1323;

    // The block belongs to the adapter and lives as long as it.
    explicit CAdapterFlags(const void* informationBlock)
        : block_(static_cast<const uint8_t*>(informationBlock)) {}

    // Words past the end of the block read as 0.
    uint32_t GetWord(uint32_t word) const {
        uint32_t value = 0;
        if (word < kBlockSize / sizeof value)
            std::memcpy(&value, block_ + word * sizeof value, sizeof value);
        return value;
    }

    bool IsSet(EAdapterFlag flag) const {
        const auto position = static_cast<uint32_t>(flag);
        return GetWord(position / 32) >> (position % 32) & 1;
    }

private:
    const uint8_t* block_;
};

} // namespace Dovr3D
