/*
 * Tells whether a byte begins a two-byte character, which is so for 0x81 to 0x9F and 0xE0 to 0xFC
 * while Japanese is on.
 */
#include <atomic>

#include "platform/text.h"
#include "simulator/system/host.h"

namespace sim {

namespace {

constinit std::atomic<bool> isJapanese = false;

} // namespace

void SetJapanese(bool on) {
    isJapanese = on;
}

} // namespace sim

BOOL IsDBCSLeadByte(BYTE byte) noexcept {
    return sim::isJapanese && ((byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC));
}
