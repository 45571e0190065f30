#include "platform/thread_pool.h"

#include "simulator/system/allocation_failure.h"
#include "simulator/system/windows/owned_blocks.h"
#include "simulator/system/windows/replacement.h"

using namespace sim;

extern "C" {

TP_POOL* HostCreateThreadpool(void* reserved) noexcept {
    return MustAllocationFail() ? nullptr : KeepBlock(CreateThreadpool(reserved), 0);
}
TESK_REPLACES(CreateThreadpool);

void HostCloseThreadpool(TP_POOL* pool) noexcept {
    ForgetBlock(pool);
    CloseThreadpool(pool);
}
TESK_REPLACES(CloseThreadpool);

TP_WORK* HostCreateThreadpoolWork(
    PTP_WORK_CALLBACK callback, void* context, TP_CALLBACK_ENVIRON* environment) noexcept {
    return MustAllocationFail()
               ? nullptr
               : KeepBlock(CreateThreadpoolWork(callback, context, environment), 0);
}
TESK_REPLACES(CreateThreadpoolWork);

void HostCloseThreadpoolWork(TP_WORK* work) noexcept {
    ForgetBlock(work);
    CloseThreadpoolWork(work);
}
TESK_REPLACES(CloseThreadpoolWork);
}
