#include "simulator/media/codecs/start_codes.h"

namespace sim {
namespace {

constexpr uint8_t kEscape = 3;

} // namespace

void PutStartCode(CBitWriter& bits, uint8_t code) {
    bits.Align();
    bits.Put(0x100 | code, 32);
}

std::vector<uint8_t> Escape(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> escaped;
    for (uint32_t zeros = 0; const uint8_t byte : bytes) {
        if (zeros >= 2 && byte <= kEscape) {
            escaped.push_back(kEscape);
            zeros = 0;
        }
        escaped.push_back(byte);
        zeros = byte ? 0 : zeros + 1;
    }
    return escaped;
}

std::vector<uint8_t> Unescape(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> plain;
    for (uint32_t zeros = 0; const uint8_t byte : bytes) {
        if (zeros >= 2 && byte == kEscape) {
            zeros = 0;
            continue;
        }
        plain.push_back(byte);
        zeros = byte ? 0 : zeros + 1;
    }
    return plain;
}

} // namespace sim
