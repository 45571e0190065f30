// The keys are settings of the build, TESK_ROOT_KEY and TESK_REVOKED_KEY, each as 128 hexadecimal
// digits. They have no default: a key that anyone can read here with its private half, or that was
// made up, would accept what nobody meant to sign.
#include "crypto/trusted_keys.h"

#include <cstdlib>
#include <string_view>

namespace crypto {

namespace {

[[maybe_unused]] consteval uint8_t DigitValue(char digit) {
    if (digit >= '0' && digit <= '9')
        return digit - '0';
    if (digit >= 'a' && digit <= 'f')
        return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F')
        return digit - 'A' + 10;
    // This call is not allowed at compile time, so a character that is no hexadecimal digit ends
    // the build here.
    std::abort();
}

[[maybe_unused]] consteval SEcPublicKey KeyFromHex(std::string_view digits) {
    SEcPublicKey key{};
    if (digits.size() != 2 * sizeof(key))
        std::abort();
    for (EcNumberBytes* number : {&key.x, &key.y}) {
        for (uint8_t& byte : *number) {
            byte = DigitValue(digits[0]) << 4 | DigitValue(digits[1]);
            digits.remove_prefix(2);
        }
    }
    return key;
}

[[maybe_unused]] consteval std::optional<SEcPublicKey> KeyIfGiven(std::string_view digits) {
    if (digits.empty())
        return std::nullopt;
    return KeyFromHex(digits);
}

} // namespace

#ifdef TESK_ROOT_KEY

const STrustedKeys* GetTrustedKeys() {
    static constexpr STrustedKeys kKeys = {
        .root = KeyFromHex(TESK_ROOT_KEY),
        .revoked = KeyIfGiven(TESK_REVOKED_KEY),
    };
    return &kKeys;
}

#else

const STrustedKeys* GetTrustedKeys() {
    return nullptr;
}

#endif

} // namespace crypto
