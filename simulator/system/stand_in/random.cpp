#include <sys/random.h>

#include "platform/system.h"

BYTE RtlGenRandom(void* bytes, ULONG size) noexcept {
    return getrandom(bytes, size, 0) == size;
}
