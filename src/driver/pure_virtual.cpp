// The function that is called in place of one which its class leaves to derived classes.
#ifdef _WIN32

#include "platform/software_exceptions.h"

extern "C" void __cxa_pure_virtual() {
    RaiseException(STATUS_NOT_IMPLEMENTED, EXCEPTION_NONCONTINUABLE, 0, nullptr);
}

#endif
