#include "media/vp/processor_state.h"

#include <utility>

#include "services/adapter_flag.h"

namespace Media {

void VpProcessorState::TakePendingMode() {
    if (device.IsSet(EAdapterFlag::ProcessingModeRequests))
        pendingMode = std::exchange(device.pendingProcessingMode, 0);
}

} // namespace Media
