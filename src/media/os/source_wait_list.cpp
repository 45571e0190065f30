#include "media/os/source_wait_list.h"

#include "media/os/media_device.h"
#include "media/os/os_resource.h"
#include "services/adapter_flag.h"

namespace Media {

void CSourceWaitList::Add(const MediaOsResource& source) {
    if (!source.resource)
        return;
    for (uint32_t index = 0; index < list_.count; ++index) {
        if (list_.resources[index] == source.resource &&
            list_.subresources[index] == source.subresource)
            return;
    }
    if (list_.count == list_.kCapacity)
        Wait();
    list_.resources[list_.count] = source.resource;
    list_.subresources[list_.count++] = source.subresource;
}

void CSourceWaitList::Wait() {
    if (list_.count > 0 && device_.IsSet(EAdapterFlag::BlitsWaitForOtherContexts))
        device_.WaitForResources(D3d::kMainSlot, list_);
    Clear();
}

} // namespace Media
