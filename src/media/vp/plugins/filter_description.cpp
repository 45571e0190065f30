#include "media/vp/plugins/filter_description.h"

#include <algorithm>

namespace Media {

namespace {

constexpr int32_t kFirstKernelId = 0xAA00;

struct SPackagedRange {
    uint32_t count;
    uint32_t offset;
};

struct SPackagedFilter {
    uint32_t id;
    uint32_t chain;
    uint32_t blockWidth; // like the height below, in the low half of its word
    uint32_t blockHeight;
    uint32_t unread;
    SPackagedRange name;
    SPackagedRange slots; // kind, size, offset and, in 5.0, access
    uint32_t unreadToo;
    uint32_t codeOffset;
    SPackagedRange kernels;
    SPackagedRange extraWords;
};
static_assert(sizeof(SPackagedFilter) == 60);

struct SPackagedKernel {
    uint32_t unread[2];
    uint32_t offset; // counts from the filter's code
    uint32_t size;
    uint32_t inputFormat;
    uint32_t outputFormat;
};
static_assert(sizeof(SPackagedKernel) == 24);

EMediaFormat GetKernelFormat(uint32_t code) {
    using enum EMediaFormat;
    constexpr EMediaFormat kFormats[] = {YUY2, NV12, A8R8G8B8, X8R8G8B8};
    return code < std::size(kFormats) ? kFormats[code] : Invalid;
}

// The parser's functions are false when memory ran out. A package with wrong offsets or sizes
// leaves the reader unsound.
struct SParser {
    // Answers the table's count, or 0 when the table doesn't lie inside the package.
    uint32_t Open(SPackagedRange table, uint32_t entryBytes) {
        if (table.count)
            reader.GetBytes(table.offset, uint64_t{table.count} * entryBytes);
        reader.Seek(table.offset);
        return reader.IsSound() ? table.count : 0;
    }

    bool ParseFilters(SPackagedRange table) {
        if (!description.filters.Allocate(Open(table, sizeof(uint32_t))))
            return false;
        for (uint32_t index = 0; index < description.filters.size() && reader.IsSound(); ++index) {
            reader.Seek(table.offset + uint64_t{index} * sizeof(uint32_t));
            reader.Seek(reader.Read());
            if (!ParseFilter(reader.Read<SPackagedFilter>(), description.filters[index]))
                return false;
        }
        return std::ranges::all_of(description.chains, [&](VpPluginFilterDesc::SChain& chain) {
            return chain.order.Allocate(chain.isPresent ? description.filters.size() : 0);
        });
    }

    bool ParseFilter(const SPackagedFilter& packaged, VpPluginFilter& filter) {
        filter.id = packaged.id;
        filter.blockWidth = packaged.blockWidth & 0xFFFF;
        filter.blockHeight = packaged.blockHeight & 0xFFFF;
        reader.Require(
            packaged.chain < description.kChainCount && packaged.slots.count <= filter.kMostSlots);
        if (reader.IsSound())
            description.chains[packaged.chain].isPresent = true;
        Open(packaged.name, 1);
        Open(packaged.extraWords, sizeof(uint32_t));
        return ParseSlots(packaged.slots, filter) && ParseKernels(packaged, filter);
    }

    bool ParseSlots(SPackagedRange table, VpPluginFilter& filter) {
        if (!filter.slots.Allocate(Open(table, description.isVersion5_0 ? 16 : 12)))
            return false;
        uint64_t bytes = 0;
        for (VpPluginArgSlot& slot : filter.slots) {
            slot.kind = reader.Read<VpPluginArgSlot::EKind>();
            slot.size = reader.Read();
            slot.offset = reader.Read();
            if (description.isVersion5_0)
                slot.access = reader.Read<VpPluginArgSlot::EAccess>();
            bytes += slot.size;
        }
        reader.Require(bytes <= mostThreadBytes);
        for (const VpPluginArgSlot& slot : filter.slots)
            reader.Require(uint64_t{slot.offset} + slot.size <= bytes);
        if (!reader.IsSound())
            return true;
        filter.threadBytes = (bytes + 3) & ~3u;

        // A list of surfaces takes two words for each word of its slot, so each slot gets twice its
        // size.
        if (!filter.storage.Allocate(2 * bytes))
            return false;
        uint8_t* next = filter.storage.data();
        for (VpPluginArgSlot& slot : filter.slots) {
            slot.storage = {next, 2 * slot.size};
            next += slot.storage.size();
        }
        return true;
    }

    bool ParseKernels(const SPackagedFilter& packaged, VpPluginFilter& filter) {
        if (!filter.kernels.Allocate(Open(packaged.kernels, sizeof(SPackagedKernel))))
            return false;
        for (VpPluginKernel& variant : filter.kernels) {
            const auto kernel = reader.Read<SPackagedKernel>();
            variant.kernel.code =
                reader.GetBytes(uint64_t{packaged.codeOffset} + kernel.offset, kernel.size);
            variant.kernel.id = nextKernelId++;
            variant.inputFormat = GetKernelFormat(kernel.inputFormat);
        }
        return true;
    }

    VpPluginFilterDesc& description;
    CPackageReader reader;
    uint32_t mostThreadBytes;
    int32_t nextKernelId = kFirstKernelId;
};

} // namespace

HRESULT VpPluginFilterDesc::Parse(
    std::span<const uint8_t> payload, uint32_t mostThreadBytes, CPluginStatus& status) {
    SParser parser = {*this, CPackageReader(payload), mostThreadBytes};
    CPackageReader& reader = parser.reader;

    reader.Read();
    const uint32_t version = reader.Read();
    const uint32_t major = version >> 8 & 0xFF;
    if (reader.IsSound() && !std::ranges::count(kCfbMajorVersions, major))
        return status.Fail(
            DpiStatusCode::Unsupported, "Driver does not support CFB Major version %d\n", major);
    isVersion5_0 = version == 0x500;
    if (!isVersion5_0)
        reader.Read();
    constexpr DpiFilterId kFeatures[] = {kDpiContrastFilter, kDpiSkinToneFilter, kDpiScalerFilter,
        kDpiDenoiseFilter, kDpiProcAmpFilter};
    for (const DpiFilterId id : std::span(kFeatures).first(isVersion5_0 ? 5 : 3))
        GetFeature(id).isPresent = reader.Read();
    const auto table = reader.Read<SPackagedRange>();
    reader.Take(2 * sizeof(uint32_t));

    if (!parser.ParseFilters(table))
        return E_FAIL;
    return reader.IsSound() ? S_OK : status.Fail(DpiStatusCode::Package, "Unable to verify CFB");
}

} // namespace Media
