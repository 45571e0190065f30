/*
 * Answers the runtime's questions about an adapter, choosing by the type of the request. Finished
 * records come from the adapter's templates and format tables or are built on the spot, and Answer
 * copies them out. Where the runtime has filled a part of the record, AnswerInPlace reads it, lets
 * a function complete it and writes it back. Both check the size and pointer of the output through
 * CheckRoom before they touch it. Counts and data are separate questions, so their answers have to
 * agree.
 */
#include "d3d9/device/caps/get_caps.h"

#include <cstring>

#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/caps/d3d9_caps.h"
#include "platform/results.h"
#include "services/adapter_flag.h"
#include "services/block_copy.h"

namespace D3d {
namespace {

constexpr uint8_t kHasGammaRamp = 0x1;
// How much an overlay can be stretched, in thousandths.
constexpr UINT kLeastStretch = 32;
// In plain factors the range runs from 0.032 to 2048 times.
constexpr UINT kGreatestStretch = 2048000;

// The size is tested first, so a short output gets E_OUTOFMEMORY even when its pointer is null. A
// null pointer passes only if there is nothing to write.
HRESULT CheckRoom(const D3DDDIARG_GETCAPS& request, size_t size) {
    if (request.DataSize < size)
        return E_OUTOFMEMORY;
    return request.pData || size == 0 ? S_OK : E_INVALIDARG;
}

// `size` may differ from the size of the record. It is smaller when an older runtime knows only
// the first members, and larger when `record` is the first entry of an array that is copied whole.
template <class Record>
HRESULT Answer(const D3DDDIARG_GETCAPS& request, const Record& record, size_t size) {
    const HRESULT room = CheckRoom(request, size);
    if (room == S_OK)
        FastMemCopy(request.pData, &record, size);
    return room;
}

template <class Record>
HRESULT Answer(const D3DDDIARG_GETCAPS& request, const Record& record) {
    return Answer(request, record, sizeof record);
}

// Completes a record of which the runtime has filled a part.
template <class Record, class Complete>
HRESULT AnswerInPlace(const D3DDDIARG_GETCAPS& request, Complete complete) {
    if (const HRESULT room = CheckRoom(request, sizeof(Record)); room != S_OK)
        return room;
    Record record;
    std::memcpy(&record, request.pData, sizeof record);
    const HRESULT result = complete(record);
    // The record goes back even when `complete` has failed. CheckOverlaySupport relies on this to
    // report the largest overlay size together with an error.
    std::memcpy(request.pData, &record, sizeof record);
    return result;
}

// Every runtime has counted the formats of Direct3D 9. An older one gets fewer, and empty entries
// for the rest.
HRESULT AnswerFormats(const LH_D3DADAPTER& adapter, const D3DDDIARG_GETCAPS& request) {
    const SFormatTables& tables = adapter.GetFormats();
    // The size follows the Direct3D 9 table for all runtimes, to match the answer to
    // D3DDDICAPS_GETFORMATCOUNT. If that table has 60 entries and the older one 35, the last 25
    // stay zero.
    const size_t size = tables.d3d9.Get().size_bytes();
    if (const HRESULT room = CheckRoom(request, size); room != S_OK)
        return room;
    std::memset(request.pData, 0, size);
    const auto formats = adapter.GetInterface() < 9 ? tables.pre9.Get() : tables.d3d9.Get();
    // The first entry always exists, since both tables offer some formats unconditionally. The
    // entries lie next to each other, so one copy takes them all.
    return Answer(request, formats[0], formats.size_bytes());
}

// Each branch replaces everything but Head, which is carried over from the runtime's record.
// Without an overlay the stretch limits are 0.
void FillOverlayModeCaps(const SAdapterInfo& info, DDRAW_MODE_SPECIFIC_CAPS& caps) {
    const uint32_t generation = info.GetGeneration();
    if (!info.IsSet(EAdapterFlag::Overlay))
        caps = {caps.Head, 0x20, 0, 0, 0, 0, 0};
    else if (info.GetProductCode() == 8 || (generation >= 5 && IsCoreGenerationHigh(generation)))
        caps = {caps.Head, 0x3F, 0x3F, 0x4F, 1, kLeastStretch, kGreatestStretch};
    else
        caps = {caps.Head, 0x7F, 0x3F, 0x7F, 1, kLeastStretch, kGreatestStretch};
}

// Tests the format before anything else; if that fails, `caps` stays as the runtime sent it.
HRESULT CheckOverlaySupport(const LH_D3DADAPTER& adapter, const void* info, D3DOVERLAYCAPS& caps) {
    if (!info)
        return E_INVALIDARG;
    const auto& asked = *static_cast<const DDICHECKOVERLAYSUPPORTINPUT*>(info);
    const FORMATOP* format = adapter.GetFormats().Find(asked.OverlayFormat);
    if (!format || !(format->Operations & FORMATOP_OVERLAY))
        return D3DERR_UNSUPPORTEDOVERLAYFORMAT;

    // Filled in before the size is judged, so a runtime that asked for too large an overlay still
    // learns the limit.
    caps.MaxOverlayDisplayWidth = asked.DisplayWidth;
    caps.MaxOverlayDisplayHeight = asked.DisplayHeight;
    // On a display of 1920x1080 an overlay of just that size fits, while a width of 1921 or 0
    // doesn't.
    const bool fits = asked.OverlayWidth != 0 && asked.OverlayWidth <= asked.DisplayWidth &&
                      asked.OverlayHeight != 0 && asked.OverlayHeight <= asked.DisplayHeight;
    const bool isRotationBarred = asked.DisplayRotation != D3DDDI_ROTATION_IDENTITY &&
                                  adapter.GetInfo().IsSet(EAdapterFlag::OverlayWithoutRotation);
    if (!fits || isRotationBarred)
        return D3DERR_UNSUPPORTEDOVERLAY;
    caps.Caps = adapter.GetInfo().overlayCaps;
    return S_OK;
}

} // namespace

HRESULT GetCaps(LH_D3DADAPTER& adapter, const D3DDDIARG_GETCAPS& request) {
    const SAdapterInfo& info = adapter.GetInfo();
    const SCapsTemplates& templates = adapter.GetCapsTemplates();
    switch (request.Type) {
    case D3DDDICAPS_DDRAW:
        return Answer(request, DDRAW_CAPS{7, info.GetGeneration() == 2 ? 24u : 16u, 3, 3, 0});
    case D3DDDICAPS_DDRAW_MODE_SPECIFIC:
        return AnswerInPlace<DDRAW_MODE_SPECIFIC_CAPS>(request, [&](auto& caps) {
            FillOverlayModeCaps(info, caps);
            return S_OK;
        });
    case D3DDDICAPS_GETFORMATCOUNT:
        // Older runtimes get this count too, although their own table is shorter; AnswerFormats
        // pads the difference.
        return Answer(request, adapter.GetFormats().d3d9.count);
    case D3DDDICAPS_GETFORMATDATA:
        return AnswerFormats(adapter, request);
    case D3DDDICAPS_GETMULTISAMPLEQUALITYLEVELS:
        return AnswerInPlace<DDIMULTISAMPLEQUALITYLEVELSDATA>(request, [](auto& data) {
            data.QualityLevels = 1;
            return S_OK;
        });
    case D3DDDICAPS_GETD3DQUERYCOUNT:
        return Answer(request, templates.queries.count);
    case D3DDDICAPS_GETD3DQUERYDATA:
        // Copies only the entries in use, as many as the count above reports.
        return Answer(request, templates.queries.entries, templates.queries.Get().size_bytes());
    case D3DDDICAPS_GETD3D3CAPS:
        // The record is copied out, but its pointers still lead into the adapter's templates and
        // tables, which therefore have to stay in place afterwards.
        return Answer(request, BuildD3d3Caps(templates, adapter.GetFormats()));
    case D3DDDICAPS_GETD3D6CAPS:
        // Direct3D 6 knows a shorter record, which ends before dwMaxActiveLights. Direct3D 7 gets
        // the whole of it.
        return Answer(
            request, templates.extended, offsetof(D3DHAL_D3DEXTENDEDCAPS, dwMaxActiveLights));
    case D3DDDICAPS_GETD3D7CAPS:
        return Answer(request, templates.extended);
    case D3DDDICAPS_GETD3D8CAPS:
        // Has to come before BuildD3d8Caps, which reads the adapter's templates and switches. The
        // same order holds for Direct3D 9 below.
        adapter.RefreshCapsForProcess();
        return Answer(request, BuildD3d8Caps(adapter), offsetof(D3DCAPS9, DevCaps2));
    case D3DDDICAPS_GETD3D9CAPS:
        adapter.RefreshCapsForProcess();
        return Answer(request, BuildD3d9Caps(adapter));
    case D3DDDICAPS_GETEXTENSIONGUIDS:
    case D3DDDICAPS_GETEXTENSIONCAPS:
        return E_INVALIDARG;
    case D3DDDICAPS_GETCONTENTPROTECTIONCAPS:
    case D3DDDICAPS_GETCERTIFICATESIZE:
    case D3DDDICAPS_GETCERTIFICATE:
        return D3DERR_NOTAVAILABLE;
    case D3DDDICAPS_GETGAMMARAMPCAPS:
        return Answer(request, UINT{info.gammaFlags & kHasGammaRamp ? 1u : 0u});
    case D3DDDICAPS_CHECKOVERLAYSUPPORT:
        return AnswerInPlace<D3DOVERLAYCAPS>(
            request, [&](auto& caps) { return CheckOverlaySupport(adapter, request.pInfo, caps); });
    default:
        return S_OK;
    }
}

} // namespace D3d
