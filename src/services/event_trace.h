// Event tracing. Every traced entry tells when it begins and when it ends, for as long as a trace
// controller has switched the driver's provider on, the registry allows it and a performance tool
// collects. Otherwise an event costs the test of one byte.
//
//     CTraceScope trace(ETraceEvent::SetStreamSource);
//     if (!device)
//         return trace.WithoutEnd(E_FAIL);
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <span>

#include "platform/event_tracing.h"
#include "services/event_trace_classes.h"

// The events that the driver sends, numbered as in kTraceEventClasses.
enum class ETraceEvent : uint32_t {
    EndOfFrame = 0,
    OpenAdapter = 1,
    CloseAdapter = 2,
    CreateDevice = 3,
    DestroyDevice = 4,
    Flush = 5,
    Present = 6,
    Blt = 7,
    BufBlt = 8,
    ColorFill = 9,
    DepthFill = 10,
    BltSystemToVideo = 11,
    BltVideoToSystem = 12,
    UploadSurface = 13,
    DownloadSurface = 14,
    GetCaps = 15,
    GetInfo = 16,
    SetDisplayMode = 17,
    Lock = 18,
    Unlock = 19,
    CreateResourceInternal = 20,
    CreateResource = 21,
    DestroyResource = 22,
    OpenResource = 23,
    QueryResourceResidency = 24,
    Clear = 27,
    SetScissorRect = 28,
    SetViewport = 29,
    ComposeRects = 30,
    SetConvolutionKernelMono = 31,
    GenerateMipSubLevels = 32,
    SetLight = 33,
    CreateLight = 34,
    DestroyLight = 35,
    SetMaterial = 36,
    UpdatePalette = 37,
    SetPalette = 38,
    CreatePixelShader = 39,
    DeletePixelShader = 40,
    SetPixelShader = 41,
    SetPixelShaderConst = 42,
    SetPixelShaderConstI = 43,
    SetPixelShaderConstB = 44,
    DrawPrimitive = 45,
    DrawPrimitive2 = 46,
    DrawIndexedPrimitive = 47,
    DrawIndexedPrimitive2 = 48,
    DrawRectPatch = 49,
    DrawTriPatch = 50,
    SetRenderState = 54,
    UpdateWInfo = 55,
    StateSet = 56,
    SetStreamSource = 57,
    SetStreamSourceUm = 58,
    SetStreamSourceFreq = 59,
    SetIndices = 60,
    SetIndicesUm = 61,
    SetRenderTarget = 62,
    SetDepthStencil = 63,
    TexBlt = 64,
    VolBlt = 65,
    SetTextureStageState = 66,
    SetTexture = 67,
    ValidateDevice = 68,
    SetPriority = 69,
    MultiplyTransform = 70,
    SetTransform = 71,
    SetZRange = 72,
    SetClipPlane = 73,
    CreateVertexShaderDecl = 74,
    SetVertexShaderDecl = 75,
    DeleteVertexShaderDecl = 76,
    CreateVertexShaderFunc = 77,
    SetVertexShaderFunc = 78,
    DeleteVertexShaderFunc = 79,
    SetVertexShaderConst = 80,
    SetVertexShaderConstI = 81,
    SetVertexShaderConstB = 82,
    LockAsync = 83,
    Rename = 84,
    UnlockAsync = 85,
    CompilePixelShader = 191,
    CompileVertexShader = 192,
    CompileGeometryShader = 193,
    CompileHullShader = 194,
    CompileDomainShader = 195,
    CompileComputeShader = 196,
};

enum class ETracePhase : uint8_t {
    Marker = 0,
    Begin = 1,
    End = 2,
};

// Whether and where events go, for the whole process. The control callback changes it from a thread
// of the system while others send; an event that meets the change may be lost.
struct SEventTraceState {
    // Reasons why no event goes out; one is enough.
    enum EObstacle : uint8_t {
        NoCollection = 0x1, // no performance tool has mapped its configuration
        NoController = 0x2,
        SwitchedOff = 0x4, // by the registry
    };

    std::atomic<uint8_t> obstacles = NoCollection | NoController;
    std::atomic<uint32_t> categories = 0; // bit c: events of category c are sent
    std::atomic<TRACEHANDLE> logger = 0;
    std::atomic<uint32_t> enableLevel = 0; // what the trace controller asked for; no event has one
    std::atomic<uint32_t> enableFlags = 0;
};
extern SEventTraceState eventTraceState;

// Every OpenAdapter registers; every CloseAdapter, and every OpenAdapter that fails after it,
// unregisters. The process is one provider: it stays registered while any adapter is open. Each
// registration reads the switches in the registry anew.
void EventTraceRegister();
void EventTraceUnregister();

// Events flow only while a performance tool collects.
void SetTraceCollection(bool isActive);

inline constexpr uint32_t kMaxTraceArgumentSize = 64;

// Sends the event if its category is switched on.
void SendTraceEvent(
    ETraceEvent event, ETracePhase phase, std::span<const uint8_t> arguments) noexcept;

inline bool IsTraceActive() {
    return eventTraceState.obstacles.load(std::memory_order_relaxed) == 0;
}

// An event may carry numbers, which follow its header without gaps. None of the driver's has any.
template <std::integral... Arguments>
inline void TraceApiEvent(ETraceEvent event, ETracePhase phase, Arguments... arguments) {
    if (!IsTraceActive()) [[likely]]
        return;
    if constexpr (sizeof...(arguments) == 0) {
        SendTraceEvent(event, phase, {});
    } else {
        constexpr size_t kSize = (sizeof(arguments) + ...);
        static_assert(kSize <= kMaxTraceArgumentSize);
        uint8_t packed[kSize];
        uint8_t* end = packed;
        ((std::memcpy(end, &arguments, sizeof arguments), end += sizeof arguments), ...);
        SendTraceEvent(event, phase, packed);
    }
}

// Stands at the head of a traced entry: sends the begin event, and the end event on the way out.
class CTraceScope {
public:
    explicit CTraceScope(ETraceEvent event) : event_(event) {
        TraceApiEvent(event, ETracePhase::Begin);
    }
    ~CTraceScope() {
        if (hasEnd_)
            TraceApiEvent(event_, ETracePhase::End);
    }

    CTraceScope(const CTraceScope&) = delete;
    CTraceScope& operator=(const CTraceScope&) = delete;

    // Leaves out the end event, for the exits that trace consumers know to have none. Hands the
    // result through.
    template <class Result>
    Result WithoutEnd(Result result) {
        hasEnd_ = false;
        return result;
    }

private:
    const ETraceEvent event_;
    bool hasEnd_ = true;
};
