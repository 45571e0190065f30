#include "simulator/runtime/adapter.h"

#include <cstdio>

#include "simulator/system/host.h"

namespace sim {
namespace {

std::string Describe(const std::string& call, HRESULT result) {
    char code[16];
    std::snprintf(code, sizeof code, "0x%08X", static_cast<unsigned>(result));
    return call + " answered " + code;
}

} // namespace

CCallFailed::CCallFailed(const std::string& call, HRESULT result)
    : std::runtime_error(Describe(call, result)), result(result) {}

void Check(HRESULT result, const char* call) {
    if (result < 0)
        throw CCallFailed(call, result);
}

OpenAdapterFunction LoadDriver() {
    const HMODULE library = LoadHostLibrary(TESK_DRIVER_PATH);
    const FARPROC function = library ? FindHostFunction(library, "OpenAdapter") : nullptr;
    if (!function)
        throw std::runtime_error("no driver: " TESK_DRIVER_PATH);
    return reinterpret_cast<OpenAdapterFunction>(function);
}

CAdapter::CAdapter(CKernelMode& kernel, SRuntimeVersion runtime, OpenAdapterFunction open)
    : kernel_(kernel), runtime_(runtime) {
    D3DDDIARG_OPENADAPTER arguments = {kernel.AdapterHandle(), runtime.interface, runtime.version,
        &CKernelMode::AdapterCallbacks(), &functions_, 0};
    CKernelMode::BeginEntry();
    Check(open(&arguments), "OpenAdapter");
    handle_ = arguments.hAdapter;
    driverVersion_ = arguments.DriverVersion;
}

CAdapter::~CAdapter() {
    CKernelMode::BeginEntry();
    functions_.pfnCloseAdapter(handle_);
}

HRESULT CAdapter::GetCaps(D3DDDICAPS_TYPE type, void* data, UINT size, const void* info) const {
    const D3DDDIARG_GETCAPS request = {type, info, data, size};
    CKernelMode::BeginEntry();
    return functions_.pfnGetCaps(handle_, &request);
}

D3DCAPS9 CAdapter::Caps() const {
    D3DCAPS9 caps = {};
    Check(GetCaps(D3DDDICAPS_GETD3D9CAPS, &caps, sizeof caps), "GetCaps");
    return caps;
}

std::vector<FORMATOP> CAdapter::Formats() const {
    UINT count = 0;
    Check(GetCaps(D3DDDICAPS_GETFORMATCOUNT, &count, sizeof count), "GetCaps");
    std::vector<FORMATOP> formats(count);
    Check(GetCaps(D3DDDICAPS_GETFORMATDATA, formats.data(), count * sizeof(FORMATOP)), "GetCaps");
    return formats;
}

} // namespace sim
