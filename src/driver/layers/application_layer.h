// A few applications get a layer between the runtime and the device functions. Which one is decided
// when the adapter is opened, by the name of the executable and a switch in the registry.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "platform/d3dddi.h"

struct SAdapterInfo;

namespace D3d {

enum class EApplication : uint32_t {
    None = 0,
    AutoCad = 1,
    Fifa11 = 2,
    MondayNightCombat = 3,
    MicroStation = 4,
    // A layer that no executable's name leads to.
    Forwarding = 6,
};

EApplication SelectApplicationLayer(const SAdapterInfo& adapter);

// Stands in front of the adapter's functions, and puts the application's layer on every device.
class AIL9Adapter final : public Ktl::CObject<CAllocator> {
public:
    // `arguments` are those of an adapter that is open. When memory runs out, the application gets
    // no layer.
    static void Install(D3DDDIARG_OPENADAPTER& arguments, EApplication application);

private:
    AIL9Adapter(EApplication application, const D3DDDI_ADAPTERFUNCS& saved)
        : application_(application), saved_(saved) {}

    static HRESULT GetCaps(HANDLE adapter, const D3DDDIARG_GETCAPS* request);
    static HRESULT CreateDevice(HANDLE adapter, D3DDDIARG_CREATEDEVICE* arguments);
    static HRESULT CloseAdapter(HANDLE adapter);

    const EApplication application_;
    const D3DDDI_ADAPTERFUNCS saved_;
};

void InstallApplicationLayer(D3DDDIARG_OPENADAPTER& arguments);

} // namespace D3d
