/*
 * Opens the adapter for the runtime and keeps what it offers, derived from the answers of the
 * kernel-mode driver and from a set of switches. Open queries that driver, sets up the surface
 * layout and then builds features, caps templates and formats in this order, since the last two
 * are made from the features. RefreshCapsForProcess later reads the registry again and brings the
 * records in line with the flags of the current process.
 */
#include "d3d9/device/adapter/adapter.h"

#include <cstring>

#include "d3d9/device/adapter/registry_settings.h"
#include "platform/d3dddi_callbacks.h"
#include "platform/heap.h"
#include "platform/results.h"
#include "services/build_number.h"
#include "services/debug_log.h"
#include "surface_layout/platform_context.h"

namespace D3d {
namespace {

constexpr uint32_t kSarqClientDirect3D = 2;

// The registry can have flags for a process that limit what the adapter offers it. These are their
// bits.
constexpr uint32_t kProcessWithoutHardwareVertices = 0x1;
constexpr uint32_t kProcessWithoutDepth24Textures = 0x10;

// The value is named after the process, with an underscore in front. If it exists it wins, even as
// 0; otherwise the default for all processes counts, and without either no flag is set.
uint32_t QueryPerProcessFlags(const CProcessFileName& process, const SAdapterInfo& info) {
    CProcessFileName ownValue;
    (ownValue += "_") += process.GetView();
    const CRegistryKey key = OpenAdapterKey(info);
    return ReadWord(key, ownValue.Terminated())
        .value_or(ReadWord(key, "DefaultD3dPerProcessFlags").value_or(0));
}

void AllowHardwareVertices(bool isAllowed, SCapsSwitches& switches) {
    // Disallowing acts as a level of 0, which switches off every vertex shader version; the limit
    // itself is kept, so a later call can allow them again. A limit of 2 gives versions 1.1, 2.0
    // and 2.x but not 3.0.
    const uint32_t level = isAllowed ? switches.vertexShaderLevelLimit : 0;
    switches.enableFixedFunctionTnL = isAllowed;
    switches.enableVertexShader11 = level >= 1;
    switches.enableVertexShader20 = switches.enableVertexShader2x = level >= 2;
    switches.enableVertexShader30 = level >= 3;
    switches.enableHwVertexBuffers = isAllowed && switches.hwBufferSelect & 1;
    switches.enableHwIndexBuffers = isAllowed && switches.hwBufferSelect & 2;
}

// Devices on other threads read what the adapter offers: it is written only when it changes.
template <class Record>
void Update(Record& record, const Record& current) {
    // Padding is compared as well; a difference there costs no more than a needless write.
    if (std::memcmp(&record, &current, sizeof current) != 0)
        record = current;
}

} // namespace

// Being noexcept, this may answer null: the new expression then skips the constructor and yields
// null, which Open checks for. LPTR asks for zeroed memory.
void* LH_D3DADAPTER::operator new(size_t size) noexcept {
    return LocalAlloc(LPTR, size);
}

void LH_D3DADAPTER::operator delete(void* adapter) noexcept {
    LocalFree(adapter);
}

LH_D3DADAPTER::LH_D3DADAPTER(const D3DDDIARG_OPENADAPTER& arguments)
    : runtimeHandle_(arguments.hAdapter), runtimeVersion_(arguments.Version),
      interface_(arguments.Interface) {}

// Not inlined: a debugger stops here to switch on the debug log (docs/first_machine.md).
[[gnu::noinline]] LH_D3DADAPTER* LH_D3DADAPTER::Open(const D3DDDIARG_OPENADAPTER& arguments) {
    auto* adapter = new LH_D3DADAPTER(arguments);
    if (!adapter) {
        DebugPrintUmd(kDebugUrgent, "OpenAdapter: no memory for the adapter\n");
        return nullptr;
    }
    if (!adapter->QueryInfo(*arguments.pAdapterCallbacks) || !adapter->SetUpSurfaceLayout()) {
        delete adapter;
        return nullptr;
    }
    adapter->ReadVertexProcessingOverride();
    adapter->features_ = BuildAdapterFeatures(adapter->info_, adapter->switches_);
    adapter->templates_ = BuildCapsTemplates(adapter->features_, adapter->switches_);
    BuildFormatTables(adapter->features_, adapter->formats_);
    return adapter;
}

bool LH_D3DADAPTER::QueryInfo(const D3DDDI_ADAPTERCALLBACKS& callbacks) {
    // The same struct takes this library's build number along and brings the answer back; the
    // number is compared before any other field is used.
    info_.buildNumber = kDriverBuildNumber;
    const D3DDDICB_QUERYADAPTERINFO query = {&info_, sizeof info_};
    const HRESULT result = callbacks.pfnQueryAdapterInfoCb
                               ? callbacks.pfnQueryAdapterInfoCb(runtimeHandle_, &query)
                               : E_NOTIMPL;
    // Success codes other than S_OK also fail the opening, as does a missing callback, which is
    // taken as E_NOTIMPL.
    if (result != S_OK) {
        DebugPrintUmd(kDebugUrgent, "OpenAdapter: the kernel-mode driver tells nothing: 0x%08X\n",
            static_cast<unsigned>(result));
        return false;
    }
    if (info_.buildNumber != kDriverBuildNumber) {
        DebugPrintUmd(kDebugUrgent,
            "OpenAdapter: the kernel-mode driver is of build %u, this library of %u\n",
            unsigned{info_.buildNumber}, unsigned{kDriverBuildNumber});
        return false;
    }
    return true;
}

bool LH_D3DADAPTER::SetUpSurfaceLayout() const {
    SarqFirstFlagTable firstFlags;
    SarqSecondFlagTable secondFlags;
    static_assert(sizeof firstFlags == sizeof info_.firstFlagTable);
    static_assert(sizeof secondFlags == sizeof info_.secondFlagTable);
    std::memcpy(firstFlags.data(), info_.firstFlagTable, sizeof firstFlags);
    std::memcpy(secondFlags.data(), info_.secondFlagTable, sizeof secondFlags);
    // Zero means that the context was created; after any other answer it is destroyed again and
    // the adapter is not opened.
    if (!SarqCreateGlobalContext(info_.GetPlatform(), firstFlags, secondFlags, kSarqClientDirect3D))
        return true;
    SarqDestroyGlobalContext();
    DebugPrintUmd(kDebugUrgent, "OpenAdapter: surfaces have no layout on generation code %u\n",
        unsigned{info_.GetGeneration()});
    return false;
}

void LH_D3DADAPTER::ReadVertexProcessingOverride() {
    if (!IsCoreGenerationHigh(info_.GetGeneration()))
        return;
    const CRegistryKey key(HKEY_LOCAL_MACHINE, R"(Software\Tavrik\ZUNO\UMD)", KEY_READ);
    // A missing value leaves the override as it is, so deleting it from the registry does not undo
    // one that was read before.
    Update(switches_.hwvpOverride, ReadWord(key, "HWVPOverride").value_or(switches_.hwvpOverride));
}

void LH_D3DADAPTER::RefreshCapsForProcess() {
    ReadVertexProcessingOverride();
    ApplyCapsSwitches(QueryPerProcessFlags(GetProcessFileName(), info_));
}

void LH_D3DADAPTER::ApplyCapsSwitches(uint32_t processFlags) {
    // The work is done on a copy, so that switches_ is written only if the outcome differs.
    SCapsSwitches switches = switches_;
    // An override of kAlwaysHardwareVertices beats the flag of the process, which is why
    // RefreshCapsForProcess reads the override first.
    AllowHardwareVertices(!(processFlags & kProcessWithoutHardwareVertices) ||
                              switches.hwvpOverride == SCapsSwitches::kAlwaysHardwareVertices,
        switches);
    Update(switches_, switches);
    if (features_.depthTextures)
        AllowDepth24Textures(!(processFlags & kProcessWithoutDepth24Textures), formats_);
    // The caps templates change before the features, so that a runtime that has already counted the
    // queries gets as many when it reads them.
    Update(templates_, BuildCapsTemplates(features_, switches_));
    Update(features_, BuildAdapterFeatures(info_, switches_));
}

} // namespace D3d
