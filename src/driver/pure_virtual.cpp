// What a call ends in that reaches a function which its class leaves to derived ones.
#ifdef _WIN32

#include "platform/software_exceptions.h"

extern "C" void __cxa_pure_virtual() {
    RaiseException(STATUS_NOT_IMPLEMENTED, EXCEPTION_NONCONTINUABLE, 0, nullptr);
}

#endif
