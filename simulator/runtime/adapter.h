// An open adapter, as the runtime holds it. All that it knows of the driver is `OpenAdapter` and
// the function tables that this answers.
#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "platform/d3dddi.h"
#include "platform/d3dddi_caps.h"
#include "simulator/runtime/kernel_mode.h"

namespace sim {

// The application's side throws this when the driver answers with a failure.
struct CCallFailed : std::runtime_error {
    CCallFailed(const std::string& call, HRESULT result);

    HRESULT result;
};

void Check(HRESULT result, const char* call);

using OpenAdapterFunction = HRESULT (*)(D3DDDIARG_OPENADAPTER*);

// Loads the driver that was built, and answers the one function that it exports. The library stays
// loaded until the process ends.
OpenAdapterFunction LoadDriver();

struct SRuntimeVersion {
    UINT interface = 9;
    UINT version = 16;
};

class CAdapter {
public:
    explicit CAdapter(
        CKernelMode& kernel, SRuntimeVersion runtime = {}, OpenAdapterFunction open = LoadDriver());
    CAdapter(const CAdapter&) = delete;
    ~CAdapter();

    CKernelMode& Kernel() const { return kernel_; }
    SRuntimeVersion Runtime() const { return runtime_; }
    HANDLE Handle() const { return handle_; }
    const D3DDDI_ADAPTERFUNCS& Functions() const { return functions_; }
    UINT DriverVersion() const { return driverVersion_; }

    HRESULT GetCaps(D3DDDICAPS_TYPE type, void* data, UINT size, const void* info = nullptr) const;
    D3DCAPS9 Caps() const;
    std::vector<FORMATOP> Formats() const;

private:
    CKernelMode& kernel_;
    SRuntimeVersion runtime_;
    HANDLE handle_ = nullptr;
    D3DDDI_ADAPTERFUNCS functions_ = {};
    UINT driverVersion_ = 0;
};

} // namespace sim
