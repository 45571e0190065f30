// The private requests by which an application gives a video processor kernels of its own and their
// arguments, or taps for the scaler. Each request has a status and a message of its own; the result
// only says whether it could be looked at.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "media/hw/common/scaler_tables.h"
#include "media/vp/plugins/plugin_interface.h"
#include "platform/types.h"

namespace Media {

class CMediaDevice;
class CStandaloneRenderer;

enum class EStandaloneStatus : uint32_t {
    Success,
    InternalError,
    InvalidSize, // or an unknown kind of filter
    Mismatch,    // of a version, a filter's type or its id
    InvalidValue,
    Incomplete,
};

struct SStandaloneAnswer {
    EStandaloneStatus status;
    uint32_t messageSize;
    char* message;
};

struct SSetCfbRequest {
    uint32_t function;
    alignas(8) uint32_t size;
    const void* package;
    SStandaloneAnswer answer;
};
static_assert(sizeof(SSetCfbRequest) == 40 && offsetof(SSetCfbRequest, answer) == 24);

// An argument's index is its offset among the constants, or the number of its surface.
enum EStandaloneArgument : uint32_t {
    kStandaloneConstants = 1,
    kStandaloneThreads,
    kStandaloneSurface
};

struct SFilterRequest {
    enum class EKind : uint32_t { Kernels = 1, Scaler = 512 };

    EKind kind;
    uint32_t id;
    uint8_t enable;
    uint32_t argumentCount;
    const DpiArg* arguments;
    SStandaloneAnswer answer;
};
static_assert(sizeof(SFilterRequest) == 40 && offsetof(SFilterRequest, answer) == 24);

struct SSetFiltersRequest {
    uint32_t function;
    alignas(8) uint32_t count;
    SFilterRequest* filters;
};
static_assert(sizeof(SSetFiltersRequest) == 24);

// What the application has asked of the scaler. The renderer keeps this state and reads it for each
// blt.
struct SClientAvsState {
    SScalerTaps horizontal;
    SScalerTaps vertical;
    bool hasLuma = false;
    bool hasChroma = false;
    bool isAdaptive = false;
    std::optional<uint8_t> sharpness;
};

// What a renderer has for the requests; each pointer is null where it has none. A request for
// missing kernels gives E_FAIL.
struct SStandaloneTarget {
    CMediaDevice& device;
    CStandaloneRenderer* kernels = nullptr;
    SClientAvsState* scaler = nullptr;
};

HRESULT VpStandalone_SetCfb(const SStandaloneTarget& target, std::span<uint8_t> request);
HRESULT VpStandalone_SetFilters(const SStandaloneTarget& target, std::span<uint8_t> request);

} // namespace Media
