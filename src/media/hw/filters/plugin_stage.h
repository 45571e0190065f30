// The filter plug-ins, as the render state sees them. Video processing loads and runs them.
#pragma once

#include <optional>

#include "media/hw/common/scaler_tables.h"
#include "media/hw/layer.h"
#include "media/os/media_heap.h"

namespace Media {

// Which of the driver's own features the plug-ins switch off.
struct SFeatureOverrides {
    bool adaptiveContrast = false;
    bool skinTones = false;
    bool denoise = false;
    bool procAmp = false;
};

class IPluginStage : public CMediaObject {
public:
    virtual ~IPluginStage() = default;

    // Which features the plug-ins switch off for this layer. Asked for each layer that has one of
    // SFeatureOverrides.
    virtual SFeatureOverrides QueryFeatureOverrides(
        const VpLayer& layer, const VpLayer& target) = 0;
    // Runs the filters on the primary video. `output` stays empty when no filter has run.
    virtual HRESULT Execute(
        const VpLayer& source, const VpLayer& target, std::optional<VpLayer>& output) = 0;
    // The scaler's tables that the filters want, to be asked for after Execute; null where the
    // compositor's own tables hold. The answer lasts until the next Execute.
    virtual const SExternalAvsTables* GetAvsState() = 0;
};

} // namespace Media
