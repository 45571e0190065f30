#include "platform/thread_pool.h"

#include "simulator/system/allocation_failure.h"
#include "simulator/system/windows/replacement.h"

using sim::MustAllocationFail;

extern "C" {

TP_POOL* HostCreateThreadpool(void* reserved) noexcept {
    return MustAllocationFail() ? nullptr : CreateThreadpool(reserved);
}
TESK_REPLACES(CreateThreadpool);

TP_WORK* HostCreateThreadpoolWork(
    PTP_WORK_CALLBACK callback, void* context, TP_CALLBACK_ENVIRON* environment) noexcept {
    return MustAllocationFail() ? nullptr : CreateThreadpoolWork(callback, context, environment);
}
TESK_REPLACES(CreateThreadpoolWork);
}
