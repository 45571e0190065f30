#include "media/vp/plugins/standalone_cfb.h"

#include <algorithm>

#include "media/hw/kernels/kernel_cache.h"
#include "media/vp/plugins/known_packages.h"

namespace Media {

using enum EStandaloneStatus;

namespace {

constexpr uint32_t kVersion = 1;

// Reads an entry of a table of offsets, and has `parse` read what it points to.
template <class Parse>
auto Follow(CPackageReader& reader, Parse parse) {
    const uint32_t offset = reader.Read();
    const uint64_t next = reader.GetPosition();
    reader.Seek(next + offset);
    const auto result = parse();
    reader.Seek(next);
    return result;
}

} // namespace

EStandaloneStatus CStandaloneMessage::Tell(
    EStandaloneStatus status, const char* format, ...) const {
    va_list arguments;
    va_start(arguments, format);
    MediaOs_FormatString(buffer_, format, arguments);
    va_end(arguments);
    return status;
}

EStandaloneStatus CStandaloneMessage::Refuse(const char* format, ...) const {
    va_list arguments;
    va_start(arguments, format);
    MediaOs_FormatString(buffer_, format, arguments);
    va_end(arguments);
    return InvalidValue;
}

EStandaloneStatus CStandaloneCfb::Parse(CMediaDevice& device, std::span<const uint8_t> package,
    CStandaloneMessage message, std::unique_ptr<CStandaloneCfb>& parsed) {
    std::unique_ptr<CStandaloneCfb> cfb(new CStandaloneCfb(device));
    if (!cfb || !cfb->bytes_.Allocate(package.size()))
        return message.Tell(InternalError, "Internal Error");
    // What is checked must be what runs, and the application could still change its package: so it
    // is copied first.
    std::ranges::copy(package, cfb->bytes_.begin());
    const std::span bytes(cfb->bytes_.data(), cfb->bytes_.size());
    if (!std::ranges::count(GetKnownStandalonePackages(), MediaHw_Fnv1aHash(std::as_bytes(bytes))))
        return message.Refuse("Kernel Binary is not supported");
    const EStandaloneStatus status = cfb->ParseFilters(message);
    if (status == Success)
        parsed = std::move(cfb);
    return status;
}

EStandaloneStatus CStandaloneCfb::ParseFilters(CStandaloneMessage message) {
    const uint32_t size = bytes_.size();
    CPackageReader reader({bytes_.data(), size});
    if (const uint32_t claimed = reader.Read(); reader.IsSound() && claimed != size)
        return message.Tell(InvalidSize, "Invalid CFB size '%d', Expected '%d'", size, claimed);
    const uint32_t versions = reader.Read();
    if (reader.IsSound() && (versions & 0xFFFF) != kVersion)
        return message.Tell(
            Mismatch, "Version Mismatch '%d'. CFB Version must be '%d'", versions, kVersion);
    reader.Read<uint16_t>();
    const uint32_t count = reader.Read<uint8_t>();
    if (!filters_.Allocate(count) || !views_.Allocate(count))
        return message.Tell(InternalError, "Internal Error");

    for (uint32_t index = 0; index < count && reader.IsSound(); ++index) {
        SFilter& filter = filters_[index];
        filter.view = &views_[index];
        const EStandaloneStatus status = Follow(reader, [&] {
            filter.id = reader.Read();
            if (const uint32_t type = reader.Read<uint8_t>())
                return message.Tell(Mismatch, "Invalid Filter type '%d'", type);
            if (versions >> 16 != kVersion) {
                return message.Tell(Mismatch,
                    "Standalone Kernel version ('%d') Mismatch. Driver supports '%d'",
                    versions >> 16, kVersion);
            }
            return ParseFilter(reader, filter) ? Success
                                               : message.Tell(InternalError, "Internal Error");
        });
        if (status != Success)
            return status;
    }
    return reader.IsSound() ? Success : message.Tell(InvalidSize, "Invalid CFB size '%d'", size);
}

bool CStandaloneCfb::ParseFilter(CPackageReader& reader, SFilter& filter) {
    const uint16_t selector = reader.Read<uint16_t>();
    filter.constantBytes = reader.Read<uint8_t>();
    const auto block = reader.Read<std::array<uint16_t, 2>>();
    const std::span entries = reader.Take(reader.Read<uint8_t>());
    reader.Take(reader.Read<uint8_t>());
    const uint32_t kernelCount = reader.Read<uint8_t>();
    if (!filter.buffers.Allocate(entries.size()) || !filter.surfaces.Allocate(entries.size()) ||
        !filter.kernels.Allocate(kernelCount) || !filter.kernelData.Allocate(kernelCount))
        return false;
    *filter.view = {.selector = selector,
        .kernels = filter.kernels,
        .buffers = filter.buffers,
        .isReady = false};

    for (uint32_t index = 0; index < entries.size(); ++index)
        filter.buffers[index].entry = entries[index];
    for (uint32_t index = 0; index < kernelCount; ++index) {
        SStandaloneKernel& kernel = filter.kernels[index];
        kernel.stepX = block[0];
        kernel.stepY = block[1];
        if (!Follow(reader, [&] {
                return ParseKernel(reader, filter.constantBytes, kernel, filter.kernelData[index]);
            }))
            return false;
    }
    return true;
}

bool CStandaloneCfb::ParseKernel(
    CPackageReader& reader, uint32_t constantBytes, SStandaloneKernel& kernel, SKernelData& data) {
    reader.Read<uint16_t>();
    const uint32_t codeSize = reader.Read<uint16_t>();
    kernel.registerCount = reader.Read<uint8_t>();
    kernel.threadCount = reader.Read<uint8_t>();

    if (!data.samplers.Allocate(reader.Read<uint8_t>()))
        return false;
    for (SStandaloneSampler& sampler : data.samplers) {
        sampler = reader.Read<SStandaloneSampler>();
        std::swap(sampler.minFilter, sampler.magFilter);
    }
    static_assert(sizeof(SStandaloneSampler) == 6);

    // An input or output is a format and an entry of the binding table. The renderer binds by the
    // first one's entry.
    if (!data.formats.Allocate(reader.Read<uint8_t>()) || !data.constants.Allocate(constantBytes))
        return false;
    for (EMediaFormat& format : data.formats) {
        format = MediaOs_ConvertFourccToFormat(D3DDDIFORMAT{reader.Read()});
        if (const uint32_t entry = reader.Read<uint8_t>(); &format == data.formats.begin())
            kernel.sourceEntry = entry;
    }
    if (const std::span outputs = reader.Take(5 * reader.Read<uint8_t>()); !outputs.empty())
        kernel.outputEntry = outputs[4];

    for (uint32_t runs = reader.Read<uint8_t>(); runs > 0; --runs) {
        const auto [size, offset] = reader.Read<std::array<uint8_t, 2>>();
        reader.Require(uint32_t{offset} + size <= constantBytes);
        if (const std::span run = reader.Take(size); !run.empty())
            std::ranges::copy(run, &data.constants[offset]);
    }
    reader.Take(reader.Read<uint16_t>() & 0xFF);
    kernel.kernel.code = reader.Take(codeSize);
    kernel.formats = {data.formats.data(), data.formats.size()};
    kernel.samplers = {data.samplers.data(), data.samplers.size()};
    kernel.constants = std::as_bytes(std::span(data.constants.data(), data.constants.size()));
    return true;
}

CStandaloneCfb::SFilter* CStandaloneCfb::FindFilter(uint32_t id, CStandaloneMessage message) const {
    const auto filter = std::ranges::find(filters_, id, &SFilter::id);
    if (filter != filters_.end())
        return &*filter;
    message.Tell(Mismatch, "Invalid Filter UniqueId '%d'", id);
    return nullptr;
}

EStandaloneStatus CStandaloneCfb::EnableFilter(
    uint32_t id, bool isEnabled, CStandaloneMessage message) {
    SFilter* filter = FindFilter(id, message);
    if (!filter)
        return Mismatch;
    filter->isEnabled = isEnabled;
    filter->view->isReady = isEnabled && filter->isComplete;
    return Success;
}

EStandaloneStatus CStandaloneCfb::SetArgument(
    uint32_t id, const DpiArg& argument, CStandaloneMessage message) {
    SFilter* filter = FindFilter(id, message);
    if (!filter)
        return Mismatch;
    EStandaloneStatus status = InvalidValue;
    if (argument.name == kStandaloneConstants)
        status = SetConstants(*filter, argument, message);
    else if (argument.name == kStandaloneThreads)
        status = SetThreadCounts(*filter, argument);
    else if (argument.name == kStandaloneSurface)
        status = SetSurface(*filter, argument, message);
    if (status == Success)
        status = CheckCompleteness(*filter, message);
    filter->isComplete = status == Success;
    filter->view->isReady = filter->isEnabled && filter->isComplete;
    return status;
}

EStandaloneStatus CStandaloneCfb::SetConstants(
    SFilter& filter, const DpiArg& argument, CStandaloneMessage message) {
    const uint32_t offset = argument.index;
    if (uint64_t{offset} + argument.size > filter.constantBytes)
        return message.Refuse("Invalid Size '%d' for CURBE data. Must be less than '%d'", offset,
            offset + argument.size);
    if (!argument.buffer)
        return message.Refuse("Invalid Buffer Pointer NULL");
    for (SKernelData& kernel : filter.kernelData)
        std::memcpy(&kernel.constants[offset], argument.buffer, argument.size);
    return Success;
}

EStandaloneStatus CStandaloneCfb::SetThreadCounts(SFilter& filter, const DpiArg& argument) {
    for (SStandaloneKernel& kernel : filter.kernels) {
        kernel.columns = argument.pair[0];
        kernel.rows = argument.pair[1];
    }
    filter.hasThreadCounts = filter.view->needsMediaObjects = true;
    return Success;
}

EStandaloneStatus CStandaloneCfb::SetSurface(
    SFilter& filter, const DpiArg& argument, CStandaloneMessage message) {
    const uint32_t count = filter.surfaces.size();
    if (argument.index >= count)
        return message.Refuse(
            "Invalid Surface Index '%d'. Must be less than '%d'", argument.index, count);
    DpiSurfaceDesc description;
    std::memcpy(&description, argument.buffer, sizeof description);
    COwnedSurface& surface = filter.surfaces[argument.index];
    SStandaloneBuffer& buffer = filter.buffers[argument.index];
    buffer.resource = {};
    if (CreateClientSurface(device_, description, surface) < 0)
        return message.Tell(InternalError, "Internal Error - Create Extra Resource");
    if (description.initialSize &&
        WriteClientSurface(surface, description.initialData, description.initialSize) < 0)
        return message.Tell(InternalError, "Internal Error - Buffer Lock");
    buffer = {surface, MediaOs_ConvertFormatToFourcc(surface.format), surface.width, surface.height,
        surface.depth, surface.pitch, buffer.entry};
    return Success;
}

EStandaloneStatus CStandaloneCfb::CheckCompleteness(
    const SFilter& filter, CStandaloneMessage message) {
    if (!filter.hasThreadCounts)
        return message.Tell(Incomplete, "NumThreads are not set");
    for (uint32_t index = 0; index < filter.buffers.size(); ++index) {
        if (!filter.buffers[index].resource.IsLive())
            return message.Tell(Incomplete, "Surface not set for index '%d'", index);
    }
    return Success;
}

} // namespace Media
