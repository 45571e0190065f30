// What a client of the kernel device sends, by function, and the limits that it is told of. Each
// record is the input block of its call, and is answered in place.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "platform/d3dddi_types.h"

namespace Media {

enum class EKernelFunction : uint32_t {
    GetCaps = 7,
    CreateSurface3D = 256,
    DestroySurface3D,
    ReadSurface3D,
    WriteSurface3D,
    LockSurface3D,
    UnlockSurface3D,
    CreateBuffer = 512,
    DestroyBuffer,
    ReadBuffer,
    WriteBuffer,
    LockBuffer,
    UnlockBuffer,
    CreateSampler = 768,
    DestroySampler,
    CreateAvsSampler = 773,
    DestroyAvsSampler,
    CreateSampler8x8State = 1024,
    DestroySampler8x8State,
    CreateUserSurface2D = 1280,
    DestroyUserSurface2D,
    GetUserSurface2DInfo,
    EnqueueTask = 2048,
    QueryTaskStatus,
    EnqueueGroupTask,
};

struct SKernelDeviceParams {
    uint32_t unread[3];
    uint32_t scratchBytes; // for each thread
    uint32_t unreadToo[4];
};
static_assert(sizeof(SKernelDeviceParams) == 32);

struct SKernelDeviceCaps {
    uint32_t tasks = 4;
    uint32_t kernelsPerTask = 4;
    uint32_t codeBytes = 0x40000;
    uint32_t scratchBytes = 4096;
    uint32_t samplers = 64;
    uint32_t buffers = 64;
    uint32_t surfaces2D = 256;
    uint32_t surfaces3D = 64;
    uint32_t userSurfaces2D = 256;
    // The next four members are the hardware's own limits.
    uint32_t threadBytes = 0;
    uint32_t bindingTableEntries = 0;
    uint32_t samplersPerKernel = 0;
    uint32_t hardwareThreads = 0;
    uint32_t threadsPerTask = 40000;
};
static_assert(sizeof(SKernelDeviceCaps) == 56);

inline constexpr SKernelDeviceCaps kKernelLimits;
inline constexpr uint32_t kKernelConstantBytes = 8192; // of a whole task

enum class EKernelLockMode : uint32_t { Read = 1, Write };

struct SBufferRequest {
    uint32_t size;
    void* memory;
    uint32_t index;
    EKernelLockMode mode;
};
static_assert(sizeof(SBufferRequest) == 24 && offsetof(SBufferRequest, index) == 16);

struct SUserSurfaceRequest {
    uint32_t width;
    uint32_t height;
    D3DDDIFORMAT format;
    void* memory;
    uint32_t pitch;
    uint32_t size;
    uint32_t index;
};
static_assert(sizeof(SUserSurfaceRequest) == 40 && offsetof(SUserSurfaceRequest, index) == 32);

// Memory of a 3D surface that is locked may have unused rows between one slice and the next. A
// client is told only the rows' pitch and can't know where slices begin; what it reads and writes
// has no such gaps.
struct SSurface3DRequest {
    uint32_t height;
    uint32_t width;
    uint32_t depth;
    D3DDDIFORMAT format;
    void* memory;
    uint32_t index;
    EKernelLockMode mode;
    uint32_t pitch;
};
static_assert(sizeof(SSurface3DRequest) == 40 && offsetof(SSurface3DRequest, index) == 24);

// The filters are nearest, linear and anisotropic; the modes of addressing wrap, mirror and clamp.
// Both count from 1.
struct SSamplerRequest {
    uint32_t magFilter;
    uint32_t minFilter;
    uint32_t addressing[3];
    uint32_t index;
};
static_assert(sizeof(SSamplerRequest) == 24);

using Sampler8x8State = std::array<std::byte, 128>;

struct SSampler8x8Request {
    Sampler8x8State state;
    uint32_t index;
};
static_assert(sizeof(SSampler8x8Request) == 132);

struct SAvsSamplerRequest {
    using Taps = int8_t[17][8];

    uint8_t unread[8];
    uint16_t bypassesScaler; // only bit 0 counts, here and in the next member
    uint16_t bypassesDetail;
    uint8_t unread12[2];
    uint8_t noiseEstimate;
    uint8_t strongEdgeThreshold;
    uint8_t weakEdgeThreshold;
    uint8_t strongEdgeWeight;
    uint8_t regularWeight;
    uint8_t nonEdgeWeight;
    uint8_t unread20[12];

    uint8_t adaptiveX; // the four values behind `adaptiveValue` only count when both of these are 0
    uint8_t adaptiveY;
    uint8_t adaptiveValue;
    uint8_t largestDerivativeOfFour;
    uint8_t largestDerivativeOfEight;
    uint8_t transitionAreaOfFour;
    uint8_t transitionAreaOfEight;
    Taps horizontalLuma;
    Taps verticalLuma;
    Taps horizontalChroma;
    Taps verticalChroma;
    // Creation answers the sampler in the high half and its table in the low; destruction takes the
    // sampler alone.
    uint32_t index;
};
static_assert(sizeof(SAvsSamplerRequest) == 588 && offsetof(SAvsSamplerRequest, adaptiveX) == 32);

// The neighbours that a thread waits for.
enum class EDependencyPattern : uint32_t { None, LeftAndAbove, LeftAndAboveRight, Left, Above };

struct SThreadPosition {
    uint32_t x;
    uint32_t y;
};

struct STaskKernels {
    const void* const* binaries; // see kernel_binary.h
    const uint32_t* sizes;
    uint32_t count;
    uint32_t taskId;
};

struct STaskRequest {
    STaskKernels kernels;
    const SThreadPosition* const* positions; // by kernel and thread; each may be null
    EDependencyPattern pattern;
    uint32_t width;
    uint32_t height;
};
static_assert(sizeof(STaskRequest) == 48 && offsetof(STaskRequest, pattern) == 32);

struct SGroupTaskRequest {
    STaskKernels kernels;
    uint32_t across; // in groups
    uint32_t down;
    uint32_t groupWidth; // in threads
    uint32_t groupHeight;
    uint32_t sharedMemory;
};
static_assert(sizeof(SGroupTaskRequest) == 48 && offsetof(SGroupTaskRequest, across) == 24);

struct STaskStatusRequest {
    enum class EStatus : uint32_t { Queued, Running, Done };

    uint32_t taskId;
    EStatus status;
    int64_t nanoseconds; // -1 until it is done
};
static_assert(sizeof(STaskStatusRequest) == 16);

} // namespace Media
