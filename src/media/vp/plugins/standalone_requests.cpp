/*
 * Serves two requests: one hands over a package of kernels, the other switches filters on or off
 * and sets their arguments. VpStandalone_SetCfb reads its record, has AddCfb parse the package and
 * give it to the renderer, then writes the record back. VpStandalone_SetFilters walks an array of
 * filters and sends each to SetKernelFilter or SetScalerFilter, which share the argument loop in
 * SetArguments. Kernel arguments are checked here before CStandaloneCfb takes them; scaler
 * arguments are checked and stored in SClientAvsState in one go. Kernel filters can be set once
 * the renderer has a package.
 */
#include "media/vp/plugins/standalone_requests.h"

#include <algorithm>

#include "media/os/decode_device.h"
#include "media/os/media_device.h"
#include "media/vp/plugins/standalone_cfb.h"
#include "services/adapter_flag.h"

namespace Media {

using enum EStandaloneStatus;

namespace {

// These are int because they fill %d in the messages, and a scoped enumerator does not convert by
// itself.
constexpr int kUnsigned = int(DpiType::Unsigned);
constexpr int kPair = int(DpiType::Pair);
constexpr int kBuffer = int(DpiType::Buffer);
constexpr int kWordBytes = 4;

EStandaloneStatus AddCfb(const SStandaloneTarget& target, const SSetCfbRequest& request) {
    const CStandaloneMessage message(request.answer);
    // A second package is refused unread.
    std::unique_ptr<CStandaloneCfb> cfb;
    // The empty buffer leaves no room for a message: this call just asks whether the renderer has
    // a package.
    if (!target.kernels->GetCfbForFilters({})) {
        const EStandaloneStatus status = CStandaloneCfb::Parse(target.device,
            {static_cast<const uint8_t*>(request.package), request.size}, message, cfb);
        if (status != Success)
            return status;
    }
    // Where the renderer already had a package, cfb is still null, and the renderer's AddCfb gives
    // the status for that case too.
    return EStandaloneStatus(target.kernels->AddCfb(std::move(cfb), message.GetBuffer()));
}

// The first word of the constants belongs to the renderer.
EStandaloneStatus CheckConstants(const DpiArg& argument, CStandaloneMessage message) {
    if (argument.type != DpiType::Buffer)
        return message.Refuse(
            "Invalid CURBE Argument Type '%d'. Expected '%d'", int(argument.type), kBuffer);
    if (argument.size == 0)
        return message.Refuse("Invalid CURBE Argument Size '0'");
    // Offsets 0 to 3 fall into that first word; 4 is the lowest that passes.
    if (argument.index < kWordBytes)
        return message.Refuse("Invalid Offset '%d' for CURBE data. Must be greater than '%d'",
            argument.index, kWordBytes);
    return Success;
}

EStandaloneStatus CheckThreadCounts(const DpiArg& argument, CStandaloneMessage message) {
    if (argument.type != DpiType::Pair)
        return message.Refuse(
            "Invalid NumThreads Argument Type '%d'. Expected '%d'", int(argument.type), kPair);
    if (argument.size != kWordBytes)
        return message.Refuse(
            "Invalid NumThreads Argument Size '%d'. Expected '%d'", argument.size, kWordBytes);
    // Each count has to be at least 1, so a pair of 4 and 0 is refused just as 0 and 0 is.
    if (argument.pair[0] == 0 || argument.pair[1] == 0)
        return message.Refuse("Invalid NumThreads Argument Value. Must be greater than 0.");
    return Success;
}

EStandaloneStatus CheckSurface(const DpiArg& argument, CStandaloneMessage message) {
    DpiSurfaceDesc surface;
    if (argument.type != DpiType::Buffer)
        return message.Refuse(
            "Invalid Surface Argument Type '%d'. Expected '%d'", int(argument.type), kBuffer);
    if (argument.size != sizeof surface)
        return message.Refuse("Invalid Surface Argument Size '%d'. Expected '%d'", argument.size,
            int(sizeof surface));
    if (!argument.buffer)
        return message.Refuse("Invalid Surface Argument Value NULL");
    // Reading a copy means the application's pointer needs no particular alignment. The size check
    // above has to come first, as it fixes how many bytes are read.
    std::memcpy(&surface, argument.buffer, sizeof surface);
    const uint64_t size = GetPackedSize(surface);
    if (size == 0)
        return message.Refuse("Invalid Surface Dimensions. Must be greater than 0");
    if (GetMediaFormat(surface.format) == EMediaFormat::Invalid)
        return message.Refuse("Surface format '%d' not supported", int(surface.format));
    // An initialSize of 0 stands for a surface without initial contents; initialData is then not
    // looked at here.
    if (surface.initialSize && !surface.initialData)
        return message.Refuse(
            "Surface InitValues cannot be NULL for Size = '%d'", surface.initialSize);
    // Surplus data is accepted, too little is not: with a packed size of 4096, 4095 is refused and
    // 5000 passes.
    if (surface.initialSize && surface.initialSize < size)
        return message.Refuse(
            "Invalid iInitSize '%d'. Expected '%d'", surface.initialSize, int(size));
    return Success;
}

// Establishes what CStandaloneCfb::SetArgument expects, namely a type and size that suit the name.
// A new argument name needs a case here as well, or it is refused before it gets there.
EStandaloneStatus CheckKernelArgument(const DpiArg& argument, CStandaloneMessage message) {
    switch (argument.name) {
    case kStandaloneConstants:
        return CheckConstants(argument, message);
    case kStandaloneThreads:
        return CheckThreadCounts(argument, message);
    case kStandaloneSurface:
        return CheckSurface(argument, message);
    default:
        return message.Refuse("Invalid Argument Name '%d'", argument.name);
    }
}

// Serves both planes, which differ in the size they expect and in the flag they set. All checks
// come before the copy, so a refused argument leaves the scaler's taps and flags as they were.
EStandaloneStatus SetCoefficients(
    SClientAvsState& scaler, const DpiArg& argument, CStandaloneMessage message) {
    const bool isLuma = argument.name == kDpiLumaCoefficients;
    const char* plane = isLuma ? "Y" : "UV";
    const uint32_t size = isLuma ? kLumaCoefficientBytes : kChromaCoefficientBytes;
    if (argument.type != DpiType::Buffer) {
        return message.Refuse(isLuma ? "Invalid AVS Y Coeff Argument Type '%d'. Expected '%d'"
                                     : "Invalid Argument AVS UV Coeff Type '%d'. Expected '%d'",
            int(argument.type), kBuffer);
    }
    if (!argument.buffer)
        return message.Refuse("Invalid AVS %s Coeff Argument Value NULL", plane);
    if (argument.size != size)
        return message.Refuse(
            "Invalid AVS %s Coeff Argument Size '%d'. Expected '%d'", plane, argument.size, size);
    CopyCoefficients(argument, scaler.horizontal, scaler.vertical);
    (isLuma ? scaler.hasLuma : scaler.hasChroma) = true;
    return Success;
}

EStandaloneStatus SetSharpness(
    SClientAvsState& scaler, const DpiArg& argument, CStandaloneMessage message) {
    if (argument.type != DpiType::Unsigned)
        return message.Refuse("Invalid AVS SharpFactor Argument Type '%d'. Expected '%d'",
            int(argument.type), kUnsigned);
    if (argument.size != kWordBytes)
        return message.Refuse(
            "Invalid AVS SharpFactor Argument Size '%d'. Expected '%d'", argument.size, kWordBytes);
    // The state holds the sharpness in a uint8_t: 255 fits, while 256 would wrap to 0 if it got
    // past this check.
    if (argument.value > UINT8_MAX)
        return message.Refuse(
            "Invalid AVS SharpFactor Sharpness value '%d'. Expected Range [0-'%d']", argument.value,
            UINT8_MAX);
    scaler.sharpness = argument.value;
    // A fixed sharpness and the adaptive mode exclude each other. Each setter clears the other's
    // setting, so the later argument wins.
    scaler.isAdaptive = false;
    return Success;
}

EStandaloneStatus SetScalerArgument(
    SClientAvsState& scaler, const DpiArg& argument, CStandaloneMessage message) {
    switch (argument.name) {
    case kDpiLumaCoefficients:
    case kDpiChromaCoefficients:
        return SetCoefficients(scaler, argument, message);
    case kDpiAdaptiveMode:
        scaler.isAdaptive = true;
        scaler.sharpness.reset();
        return Success;
    case kDpiSharpness:
        return SetSharpness(scaler, argument, message);
    default:
        return message.Refuse("Invalid Argument Name '%d'", argument.name);
    }
}

// What a renderer that takes no scaler settings from clients answers to each argument.
EStandaloneStatus RefuseScalerArgument(const DpiArg& argument, CStandaloneMessage message) {
    constexpr const char* kNames[] = {
        "Y Coefficient", "UV Coefficient", "Adaptive Blend Parameter", "Sharpness Parameter"};
    // The argument is tried on a scratch state, so a malformed one gets the same status and
    // message as from a renderer that has a scaler. A well-formed one is then refused by name.
    SClientAvsState unused;
    const EStandaloneStatus status = SetScalerArgument(unused, argument, message);
    // Success means the name was one of the four that SetScalerArgument knows. The index relies on
    // their values being consecutive and in the order of kNames.
    return status == Success
               ? message.Refuse("Unable to set %s", kNames[argument.name - kDpiLumaCoefficients])
               : status;
}

// Stops at the first failure; arguments set before it stay set. Incomplete does not stop the loop,
// since later arguments may supply what is missing. The status is that of the last argument
// handled, or Success if there are none.
template <class Set>
EStandaloneStatus SetArguments(const SFilterRequest& request, CStandaloneMessage message, Set set) {
    if (request.argumentCount && !request.arguments)
        return message.Refuse("Argument is NULL");
    EStandaloneStatus status = Success;
    for (const DpiArg& argument : std::span(request.arguments, request.argumentCount)) {
        // Clearing the buffer each time keeps the text of an earlier Incomplete from standing
        // beside a later Success.
        std::ranges::fill(message.GetBuffer(), 0);
        status = set(argument);
        if (status != Success && status != Incomplete)
            break;
    }
    return status;
}

EStandaloneStatus SetKernelFilter(CStandaloneRenderer& renderer, const SFilterRequest& request) {
    const CStandaloneMessage message(request.answer);
    // The cast relies on AddCfb above, which gives the renderer a CStandaloneCfb.
    auto* cfb = static_cast<CStandaloneCfb*>(renderer.GetCfbForFilters(message.GetBuffer()));
    if (!cfb)
        return InternalError;
    // The filter is switched before its arguments are looked at, so an id that EnableFilter
    // rejects ends the request here.
    const EStandaloneStatus status = cfb->EnableFilter(request.id, request.enable, message);
    if (status != Success || request.enable != 1)
        return status;
    return SetArguments(request, message, [&](const DpiArg& argument) {
        const EStandaloneStatus checked = CheckKernelArgument(argument, message);
        return checked == Success ? cfb->SetArgument(request.id, argument, message) : checked;
    });
}

// A null scaler belongs to a renderer without client settings: each argument is then refused, and
// so is switching off.
EStandaloneStatus SetScalerFilter(SClientAvsState* scaler, const SFilterRequest& request) {
    const CStandaloneMessage message(request.answer);
    if (request.id != 0)
        return Mismatch;
    if (request.enable == 1) {
        return SetArguments(request, message, [&](const DpiArg& argument) {
            return scaler ? SetScalerArgument(*scaler, argument, message)
                          : RefuseScalerArgument(argument, message);
        });
    }
    // Switching off puts the whole state back to its defaults, taps and flags included. Values of
    // enable other than 0 and 1 are refused.
    if (request.enable != 0 || !scaler)
        return InvalidValue;
    *scaler = {};
    return Success;
}

} // namespace

HRESULT VpStandalone_SetCfb(const SStandaloneTarget& target, std::span<uint8_t> bytes) {
    SSetCfbRequest request;
    if (!target.device.IsSet(EAdapterFlag::StandaloneKernels) || !ReadRecord(bytes, request))
        return E_FAIL;
    // The message goes straight into the application's buffer, whereas the status is set in the
    // local copy and needs WriteRecord to reach the caller.
    const CStandaloneMessage message(request.answer);
    if (request.size == 0)
        request.answer.status = message.Tell(InvalidSize, "Invalid CFB Size '0'");
    else if (!request.package)
        request.answer.status = message.Refuse("CFB Pointer is NULL");
    else if (target.kernels)
        request.answer.status = AddCfb(target, request);
    else
        return E_FAIL;
    WriteRecord(bytes, request);
    return S_OK;
}

// A filter that fails does not keep the next ones from being handled, and the result is still
// S_OK. E_FAIL for missing kernels ends the loop midway; filters before that one keep their
// effects and statuses.
HRESULT VpStandalone_SetFilters(const SStandaloneTarget& target, std::span<uint8_t> bytes) {
    SSetFiltersRequest request;
    if (!target.device.IsSet(EAdapterFlag::StandaloneKernels) || !ReadRecord(bytes, request))
        return E_FAIL;
    if (request.count == 0 || !request.filters)
        return E_INVALIDARG;
    // The loop works on the array that the request points to, so statuses land in place and the
    // record needs no writing back.
    for (SFilterRequest& filter : std::span(request.filters, request.count)) {
        EStandaloneStatus& status = filter.answer.status;
        if (filter.kind == SFilterRequest::EKind::Scaler)
            status = SetScalerFilter(target.scaler, filter);
        else if (filter.kind != SFilterRequest::EKind::Kernels)
            status = InvalidSize;
        else if (filter.id == 0)
            status = CStandaloneMessage(filter.answer)
                         .Tell(Mismatch, "Invalid Unique Filter ID '0'. Must be greater than 0");
        else if (target.kernels)
            status = SetKernelFilter(*target.kernels, filter);
        else
            return E_FAIL;
    }
    return S_OK;
}

} // namespace Media
