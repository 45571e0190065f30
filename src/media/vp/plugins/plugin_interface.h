// All that a filter plug-in needs to know: the functions that its library exports, and the records
// that they are called with. It includes nothing of the driver.
//
// The driver loads the first usable library of those that the registry lists, takes from it a
// signed package of kernels (a CFB; see filter_description.h), and asks for the order and the
// arguments of its filters whenever the frame's sizes or a watched registry key change.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr uint32_t kDpiInterfaceVersion = 3;

enum class DpiStage : uint32_t { Loading, Setup };
enum class DpiStatusCode : uint32_t { Success, Resource, InvalidValue, Unsupported, Package };

struct DpiStatus {
    DpiStage stage;
    DpiStatusCode code;
    char message[256];
};
static_assert(sizeof(DpiStatus) == 264);

struct DpiCfbRequest {
    static constexpr uint32_t kListSize = 1024;

    uint32_t versionCount;
    const uint32_t* majorVersions;
    const char* pluginList; // each name terminated; empty when they don't all fit
};
static_assert(sizeof(DpiCfbRequest) == 24);

// The driver zeroes this record and never reads it.
struct DpiUnusedRecord {
    uint8_t bytes[16];
};

enum class DpiType : uint32_t { Unsigned = 1, Signed, Pair, Float, Buffer, Internal };

enum DpiArgName : uint32_t {
    kDpiConstant = 1,
    kDpiPluginSurface,
    kDpiInputSurface,
    kDpiOutputSurface,
    kDpiIntermediateSurface,
    kDpiSourceWidth,
    kDpiSourceHeight,
    kDpiThreadX = 10,
    kDpiThreadY,
    kDpiSampler,
    kDpiThreadCounts,
    kDpiSurfaceList, // of DpiListedSurface

    // For the scaler's filter. Taps are 32-bit, the horizontal ones first.
    kDpiLumaCoefficients = 256,
    kDpiChromaCoefficients,
    kDpiAdaptiveMode,
    kDpiSharpness,
};

// The names that dpiSetParameters gets.
enum DpiParameter : uint32_t {
    kDpiProduct = 1,
    kDpiConfiguration,
    kDpiSourceFormat, // points to a format (1 NV12, 2 YUY2, 3 and 4 RGB) and a field code
};

// The ids that stand for the driver's own features.
enum DpiFilterId : uint32_t {
    kDpiScalerFilter = 1,
    kDpiContrastFilter,
    kDpiSkinToneFilter,
    kDpiDenoiseFilter,
    kDpiProcAmpFilter,
};

struct DpiArg {
    uint32_t name;
    DpiType type;
    uint32_t size;
    uint32_t index; // which argument of the kernel, counted from 1
    union {
        const void* buffer;
        uint32_t value;
        uint16_t pair[2];
    };
};
static_assert(sizeof(DpiArg) == 24 && offsetof(DpiArg, value) == 16);

struct DpiListedSurface {
    uint32_t name; // one of the four names of surfaces
    uint32_t index;
};

enum class DpiSurfaceFormat : uint32_t { A8R8G8B8 = 1, X8R8G8B8 };

struct DpiSurfaceDesc {
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    DpiSurfaceFormat format;
    uint32_t initialSize;
    uint8_t isInitializedOnce; // otherwise the data is written before every kernel that has the
                               // surface
    const void* initialData;
};
static_assert(sizeof(DpiSurfaceDesc) == 32 && offsetof(DpiSurfaceDesc, initialData) == 24);

struct DpiSamplerDesc {
    // The filters are nearest, linear, anisotropic and monochrome, from 1.
    uint32_t minFilter;
    uint32_t magFilter;
    // The modes are wrap, mirror and clamp, from 1.
    uint32_t addressing[3];
};
static_assert(sizeof(DpiSamplerDesc) == 20);

struct DpiResourceNeeds {
    uint32_t intermediateCount;
    uint32_t surfaceCount;
    const DpiSurfaceDesc* surfaces;
    uint32_t samplerCount;
    const DpiSamplerDesc* samplers;
};
static_assert(sizeof(DpiResourceNeeds) == 32 && offsetof(DpiResourceNeeds, samplers) == 24);

struct DpiFrameInfo {
    bool operator==(const DpiFrameInfo&) const = default;

    uint32_t surfaceWidth;
    uint32_t surfaceHeight;
    uint32_t sourceWidth;
    uint32_t sourceHeight;
    uint32_t targetWidth;
    uint32_t targetHeight;
};
static_assert(sizeof(DpiFrameInfo) == 24);

struct DpiFilterOrder {
    uint32_t stage; // the number of the chain, counted from 1
    uint32_t filterCount;
    const uint32_t* ids;
    uint32_t* positions; // each filter's place in the order, from 1; 0 when it doesn't run
};
static_assert(sizeof(DpiFilterOrder) == 24);

struct DpiFilterSetup {
    uint32_t id;
    char settingsKey[256]; // a whole registry path, or empty
    uint8_t isEnabled;
    uint32_t argumentCount;
    const DpiArg* arguments;
    uint64_t unread;
};
static_assert(sizeof(DpiFilterSetup) == 288 && offsetof(DpiFilterSetup, arguments) == 272);

// All functions but the first answer 0 for success. What a Get hands out stays until its Free.
extern "C" {
uint32_t dpiSetInterfaceVersion(uint32_t driverVersion);
int32_t dpiSetStatus(DpiStatus* status);
int32_t dpiGetCFB(DpiCfbRequest* request, DpiUnusedRecord* unused, uint32_t* size, void** package);
int32_t dpiFreeCfb(uint32_t size, void* package);
int32_t dpiGetFilterOrder(DpiFilterOrder* order, DpiFrameInfo* frame);
int32_t dpiGetResourceNeeds(DpiResourceNeeds* needs);
int32_t dpiFreeResourceData(DpiResourceNeeds* needs);
int32_t dpiGetFilterSetup(DpiFilterSetup* setup, DpiFrameInfo* frame, DpiUnusedRecord* unused);
int32_t dpiFreeFilterSetup(DpiFilterSetup* setup);
// Exported from version 3 on.
int32_t dpiSetParameters(DpiArg* parameters, uint32_t count);
}
