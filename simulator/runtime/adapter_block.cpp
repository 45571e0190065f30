#include "simulator/runtime/adapter_block.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace sim {
namespace {

constexpr uint32_t kBuildNumberAt = 6;
constexpr uint32_t kProductAt = 8;
constexpr uint32_t kDisplayGenerationAt = 16;
constexpr uint32_t kGenerationAt = 20;
constexpr uint32_t kModelAt = 32;
constexpr uint32_t kLargerModel = 1 << 21;
constexpr uint32_t kAbilitiesAt = 64;
constexpr uint32_t kRegistryPathAt = 263;

enum : uint32_t {
    kShaderModel3 = 1 << 3,
    kFloatFormats = 1 << 4,
    kSeveralTargets = 1 << 5,
    kVertexProcessing = 1 << 6,
    kOcclusionQueries = 1 << 7,
};

} // namespace

CAdapterBlock::CAdapterBlock(uint32_t generation) {
    SetBuildNumber(2795);
    // The driver knows generations by these numbers: 11, 12 and 13.
    SetValueAt(kProductAt, generation + 3);
    SetValueAt(kDisplayGenerationAt, generation);
    SetValueAt(kGenerationAt, generation);
    SetValueAt(kModelAt, kLargerModel);
    SetValueAt(kAbilitiesAt,
        kShaderModel3 | kFloatFormats | kSeveralTargets | kVertexProcessing | kOcclusionQueries);
    auto end = bytes_.begin() + kRegistryPathAt;
    for (const std::string_view part : {R"(\REGISTRY\MACHINE\)", kRegistryKey})
        end = std::ranges::copy(part, end).out;
}

uint32_t CAdapterBlock::Generation() const {
    return ValueAt(kGenerationAt);
}

void CAdapterBlock::SetBuildNumber(uint16_t number) {
    std::memcpy(&bytes_[kBuildNumberAt], &number, sizeof number);
}

bool CAdapterBlock::IsSet(uint32_t word, uint32_t bit) const {
    return ValueAt(4 * word) >> bit & 1;
}

void CAdapterBlock::SetBit(uint32_t word, uint32_t bit, bool isSet) {
    SetValueAt(4 * word, (ValueAt(4 * word) & ~(1u << bit)) | uint32_t{isSet} << bit);
}

uint32_t CAdapterBlock::ValueAt(uint32_t byteOffset) const {
    uint32_t value = 0;
    for (uint32_t i = 0; i < 4; ++i)
        value |= uint32_t{bytes_.at(byteOffset + i)} << 8 * i;
    return value;
}

void CAdapterBlock::SetValueAt(uint32_t byteOffset, uint32_t value) {
    for (uint32_t i = 0; i < 4; ++i)
        bytes_.at(byteOffset + i) = static_cast<uint8_t>(value >> 8 * i);
}

} // namespace sim
