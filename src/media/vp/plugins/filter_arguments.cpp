#include "media/vp/plugins/filter_arguments.h"

#include <algorithm>

namespace Media {

namespace {

using EKind = VpPluginArgSlot::EKind;

constexpr uint32_t kWordBytes = sizeof(uint32_t);
constexpr uint32_t kListedBytes = sizeof(DpiListedSurface);

// One argument of a filter.
class CArgument {
public:
    CArgument(VpPluginFilter& filter, const DpiArg& argument, uint32_t position,
        const VpPluginResources& resources, CPluginStatus& status)
        : filter_(filter), argument_(argument), position_(position), resources_(resources),
          status_(status) {}

    // Buffers are checked before the first set-up takes any argument.
    HRESULT CheckBuffer() const {
        if (argument_.type != DpiType::Buffer || !argument_.buffer)
            return S_OK;
        if (!HasSlot())
            return Refuse("Invalid entry (%d). Valid[1 - %d]", argument_.index, GetSlotCount());
        uint32_t size = argument_.size;
        if (argument_.name == kDpiConstant)
            size = GetSlot().size;
        else if (argument_.name == kDpiSurfaceList)
            size = GetSlot().size / kWordBytes * kListedBytes;
        return size == argument_.size
                   ? S_OK
                   : Refuse("Invalid arg size (%d) expected (%d)", argument_.size, size);
    }

    HRESULT Take() const {
        if (argument_.name == kDpiThreadCounts)
            return TakeThreadCounts();
        if (!HasSlot())
            return status_.Refuse("Filter ID %d: Invalid entry %d. Must be between 1 and %d",
                filter_.id, argument_.index, GetSlotCount());
        if (const HRESULT result = Check(); result < 0)
            return result;
        VpPluginArgSlot& slot = GetSlot();
        slot.argument = argument_;
        if (argument_.type == DpiType::Buffer)
            std::copy_n(static_cast<const uint8_t*>(argument_.buffer), argument_.size,
                slot.storage.begin());
        return S_OK;
    }

private:
    uint32_t GetSlotCount() const { return filter_.slots.size(); }
    bool HasSlot() const { return argument_.index - 1 < GetSlotCount(); }
    VpPluginArgSlot& GetSlot() const { return filter_.slots[argument_.index - 1]; }

    [[gnu::format(printf, 2, 3)]] HRESULT Refuse(const char* format, ...) const {
        char text[sizeof status_.message];
        va_list values;
        va_start(values, format);
        MediaOs_FormatString(text, format, values);
        va_end(values);
        return status_.Refuse("Filter ID: %d, Arg %d: %s", filter_.id, position_, text);
    }
    HRESULT ForLackOfResource(HRESULT refusal) const {
        status_.code = DpiStatusCode::Resource;
        return refusal;
    }

    HRESULT TakeThreadCounts() const {
        const auto [columns, rows] = argument_.pair;
        if (argument_.type != DpiType::Pair)
            return Refuse("Expected UShort Pair");
        if (argument_.size != kWordBytes)
            return Refuse("Expected size %d", kWordBytes);
        if (columns == 0 || rows == 0)
            return Refuse("Invalid value X = %d, Y = %d. Must be > 0", columns, rows);
        filter_.fixedColumns = columns;
        filter_.fixedRows = rows;
        return S_OK;
    }

    HRESULT Check() const {
        switch (argument_.name) {
        case kDpiConstant:
            return CheckConstant();
        case kDpiPluginSurface:
        case kDpiInputSurface:
        case kDpiOutputSurface:
        case kDpiIntermediateSurface:
            return CheckSurface();
        case kDpiSourceWidth:
        case kDpiSourceHeight:
        case kDpiThreadX:
        case kDpiThreadY:
            return CheckDriversValue();
        case kDpiSampler:
            return CheckSampler();
        case kDpiSurfaceList:
            return CheckSurfaceList();
        default:
            return status_.Refuse("Filter ID: %d, Arg %d, Invalid Arg name %d", filter_.id,
                position_, argument_.name);
        }
    }

    HRESULT CheckConstant() const {
        using enum DpiType;
        const DpiType type = argument_.type;
        if (GetSlot().kind != EKind::General)
            return Refuse("Expected to be of Generic type");
        if (argument_.size != GetSlot().size)
            return Refuse("Parameter size must be %d", GetSlot().size);
        if (type == Buffer && !argument_.buffer)
            return ForLackOfResource(Refuse("pBuffer cannot be NULL"));
        if (type != Unsigned && type != Signed && type != Float && type != Buffer)
            return ForLackOfResource(Refuse("Type %d not supported for this argument", int(type)));
        return S_OK;
    }

    HRESULT CheckSurface() const {
        if (GetSlot().kind != EKind::Surface)
            return Refuse("Expected to be of Surface type");
        if (argument_.name == kDpiInputSurface || argument_.name == kDpiOutputSurface)
            return argument_.type == DpiType::Internal ? S_OK : Refuse("Expected Internal type");
        if (argument_.type != DpiType::Unsigned)
            return Refuse("Expected Unsigned int");
        if (argument_.size != kWordBytes)
            return Refuse("Size must be %d", kWordBytes);
        return CheckSurfaceIndex({argument_.name, argument_.value});
    }

    HRESULT CheckSurfaceIndex(DpiListedSurface surface) const {
        const uint32_t surfaces = resources_.surfaces.size();
        const uint32_t intermediates = resources_.intermediates.size();
        if (surface.name < kDpiPluginSurface || surface.name > kDpiIntermediateSurface)
            return Refuse("Invalid filter Name %d", surface.name);
        if (surface.name == kDpiPluginSurface && surface.index >= surfaces)
            return Refuse("Invalid Surface Index %d, must be < %d", surface.index, surfaces);
        if (surface.name == kDpiIntermediateSurface && surface.index >= intermediates)
            return Refuse(
                "Invalid intermediate Surface Index%d, must be < %d", surface.index, intermediates);
        return S_OK;
    }

    HRESULT CheckDriversValue() const {
        if (GetSlot().kind != EKind::General)
            return Refuse("Expected to be of General type");
        if (argument_.type != DpiType::Internal)
            return Refuse("Expected Internal type");
        if (GetSlot().size > kWordBytes)
            return Refuse("Arg size in kernel %d exceeds %d", GetSlot().size, kWordBytes);
        return S_OK;
    }

    HRESULT CheckSampler() const {
        const uint32_t count = resources_.samplers.size();
        if (GetSlot().kind != EKind::Sampler)
            return Refuse("Expected to be of Sampler type");
        if (argument_.type != DpiType::Unsigned)
            return Refuse("Expected UINT type");
        if (argument_.size != kWordBytes)
            return Refuse("Size must be %d", kWordBytes);
        if (argument_.value >= count)
            return Refuse("Invalid Sampler Index %d, must be < %d", argument_.value, count);
        return S_OK;
    }

    HRESULT CheckSurfaceList() const {
        const uint32_t count = argument_.size / kListedBytes;
        if (argument_.type != DpiType::Buffer)
            return Refuse("Expected Buffer Pointer type");
        if (!argument_.buffer)
            return ForLackOfResource(Refuse("pBuffer cannot be NULL"));
        if (count == 0 || argument_.size % kListedBytes)
            return Refuse("Size must be multiple of %d", kListedBytes);
        if (count != GetSlot().size / kWordBytes)
            return Refuse(
                "Invalid number of elements %d. Expected %d", count, GetSlot().size / kWordBytes);
        CPackageReader list({static_cast<const uint8_t*>(argument_.buffer), argument_.size});
        HRESULT result = S_OK;
        for (uint32_t index = 0; result >= 0 && index < count; ++index)
            result = CheckSurfaceIndex(list.Read<DpiListedSurface>());
        return result;
    }

    VpPluginFilter& filter_;
    const DpiArg argument_;
    const uint32_t position_;
    const VpPluginResources& resources_;
    CPluginStatus& status_;
};

HRESULT SetCoefficients(
    SExternalAvsTables& scaler, const DpiArg& argument, uint32_t position, CPluginStatus& status) {
    const bool isLuma = argument.name == kDpiLumaCoefficients;
    const uint32_t size = isLuma ? kLumaCoefficientBytes : kChromaCoefficientBytes;
    if (argument.type != DpiType::Buffer)
        return status.Refuse(
            "AVS Filter: Expected Buffer type for %s Coefficient", isLuma ? "Y" : "UV");
    if (argument.size != size)
        return status.Refuse("AVS Filter: Invalid size %d. Expected %d", argument.size, size);
    if (!argument.buffer)
        return status.Refuse("AVS Filter: Arg %d: Buffer pointer cannot be NULL", position);
    CopyCoefficients(argument, scaler.horizontal, scaler.vertical);
    return S_OK;
}

HRESULT SetSharpness(SExternalAvsTables& scaler, const DpiArg& argument, CPluginStatus& status) {
    if (argument.type != DpiType::Unsigned)
        return status.Refuse("AVS FilterExpected Unsigned int for Sharp Factor");
    if (argument.size != kWordBytes)
        return status.Refuse("AVS Filter: Invalid size %d. Expected %d", argument.size, kWordBytes);
    if (argument.value > UINT8_MAX)
        return status.Refuse(
            "AVS Filter: Invalid sharp factor %d. Must be < %d", argument.value, UINT8_MAX + 1);
    scaler.sharpness = argument.value;
    return S_OK;
}

} // namespace

HRESULT VpPlugin_SetFilterArguments(VpPluginFilter& filter, std::span<const DpiArg> arguments,
    const VpPluginResources& resources, CPluginStatus& status) {
    const auto forEach = [&](HRESULT (CArgument::*step)() const) {
        HRESULT result = S_OK;
        for (uint32_t position = 0; result >= 0 && position < arguments.size(); ++position)
            result = (CArgument(filter, arguments[position], position, resources, status).*step)();
        return result;
    };
    const uint32_t slotCount = filter.slots.size();
    if (!filter.hasHadArguments) {
        if (arguments.size() < slotCount) {
            return status.Fail(DpiStatusCode::Unsupported,
                "Filter ID: %d, Filter arguments (%d) must be > %d", filter.id,
                int(arguments.size()), slotCount);
        }
        if (const HRESULT result = forEach(&CArgument::CheckBuffer); result < 0)
            return result;
        filter.hasHadArguments = true;
    }
    if (const HRESULT result = forEach(&CArgument::Take); result < 0)
        return result;
    if (std::ranges::all_of(
            filter.slots, [](const VpPluginArgSlot& slot) { return slot.argument.has_value(); }))
        return S_OK;
    return status.Fail(DpiStatusCode::Unsupported,
        "Filter ID: %d, Arg %d, Not all arguments are set", filter.id, slotCount);
}

HRESULT VpPlugin_SetAvsArguments(
    SExternalAvsTables& scaler, std::span<const DpiArg> arguments, CPluginStatus& status) {
    scaler.sharpness.reset();
    for (uint32_t position = 0; position < arguments.size(); ++position) {
        const DpiArg& argument = arguments[position];
        HRESULT result = S_OK;
        if (argument.name == kDpiLumaCoefficients || argument.name == kDpiChromaCoefficients)
            result = SetCoefficients(scaler, argument, position, status);
        else if (argument.name == kDpiSharpness)
            result = SetSharpness(scaler, argument, status);
        else if (argument.name != kDpiAdaptiveMode)
            result =
                status.Refuse("AVS Filter Arg %d, Invalid Arg name %d", position, argument.name);
        if (result < 0)
            return result;
    }
    const auto has = [&](uint32_t name) {
        return std::ranges::count(arguments, name, &DpiArg::name) > 0;
    };
    if (has(kDpiAdaptiveMode) && has(kDpiSharpness))
        return status.Refuse(
            "AVS Filter:  adaptive and sharpness cannot be turned ON at the same time ");
    if (has(kDpiLumaCoefficients) != has(kDpiChromaCoefficients))
        return status.Refuse("AVS Filter:  Some coefficients are missing ");
    scaler.hasTaps |= has(kDpiLumaCoefficients);
    return S_OK;
}

} // namespace Media
