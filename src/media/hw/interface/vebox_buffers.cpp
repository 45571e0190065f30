#include "media/hw/interface/vebox_buffers.h"

#include <algorithm>
#include <optional>

#include "platform/results.h"

namespace Media {

namespace {

using V6HDL::BindVeboxTables;
using V6HDL::DescribeVeboxSurface;
using V6HDL::RunVebox;

enum ETable : uint32_t { kDndiTable, kEnhancementTable, kGamutTable, kVertexTable };

// Two tables by which the engine fits colours into another gamut. We don't have the hardware's
// numbers for them: but for the one flag both are zeros.
struct GamutState : V6HDL::Record<48> {
    static constexpr V6HDL::Flag kIsAdvanced{35, 30};
};
using VertexTable = V6HDL::Record<512>;

uint8_t* GetTable(const CResourceLock& lock, uint32_t instanceOffset, ETable table) {
    return &lock.GetBytes()[instanceOffset + table * CVeboxStateBuffers::kTableBytes];
}

std::optional<uint32_t> GetEngineFormat(EMediaFormat format) {
    using enum EMediaFormat;
    constexpr std::pair<EMediaFormat, uint32_t> kFormats[] = {{A8R8G8B8, 8}, {X8R8G8B8, 8},
        {YUY2, 0}, {YUYV, 0}, {YVYU, 2}, {UYVY, 3}, {VYUY, 1}, {NV12, 4}, {L8, 11}};
    for (const auto& [known, code] : kFormats) {
        if (known == format)
            return code;
    }
    return std::nullopt;
}

uint32_t GetExtent(uint32_t size, int32_t sourceEnd, uint32_t least, uint32_t alignment) {
    constexpr uint32_t kBlock = 16;
    if (size % kBlock == 0 && size - uint32_t(sourceEnd) < kBlock)
        size = sourceEnd;
    return (std::max(size, least) + alignment - 1) / alignment * alignment;
}

void Describe(
    CCommandBuffer& commands, const SMediaSurface& surface, bool isOutput, bool hasFields) {
    constexpr uint32_t kLeastWidth = 64;
    constexpr uint32_t kLeastHeight = 16;
    constexpr uint32_t kLinearPitchAlignment = 64;
    const std::optional<uint32_t> format = GetEngineFormat(surface.format);
    if (!format)
        return commands.Fail();
    const bool isNv12 = surface.format == EMediaFormat::NV12;
    const bool isYuv = IsYuv(surface.format);
    const bool isTiled = surface.tiling != ETiling::Linear;
    const uint32_t rows = (isNv12 ? 2 : 1) * (isYuv && hasFields ? 2 : 1);
    const uint32_t pitch = surface.pitch + (isTiled ? 0 : -surface.pitch % kLinearPitchAlignment);

    DescribeVeboxSurface command;
    command.Set(command.kIsOutput, isOutput);
    command.Set(command.kLastColumn,
        GetExtent(surface.width, surface.sourceRect.right, kLeastWidth, isYuv ? 2 : 1) - 1);
    command.Set(command.kLastRow,
        GetExtent(surface.height, surface.sourceRect.bottom, kLeastHeight, rows) - 1);
    command.Set(command.kFormat, *format);
    command.Set(command.kInterleavedChroma, isNv12);
    command.Set(command.kPitchLess1, pitch - 1);
    command.Set(command.kTiled, isTiled);
    command.Set(command.kYMajor, surface.tiling == ETiling::Y);
    command.Set(command.kChromaRow, isNv12 ? surface.height : 0);
    commands.Write(command);
}

} // namespace

HRESULT CVeboxStateBuffers::Create(CMediaDevice& device) {
    for (COwnedSurface* buffer : {&working_, &engine_}) {
        if (const HRESULT result = buffer->CreateBuffer(device, kInstanceCount * kInstanceBytes);
            result < 0)
            return result;
    }
    workingLock_ = CResourceLock(working_, D3d::kLockDoNotWait);
    std::ranges::fill(workingLock_.GetBytes(), 0);
    return workingLock_ ? S_OK : E_FAIL;
}

void CVeboxStateBuffers::NextVeboxStateBuffer() {
    current_ = std::exchange(next_, (next_ + 1) % kInstanceCount);
}

HRESULT CVeboxStateBuffers::SetVeboxState(const SVeboxTables& tables) {
    if (!tables.dndi && !tables.enhancement && !tables.gamut)
        return E_FAIL;
    const auto store = [&](ETable table, const auto& state) {
        V6HDL::Emit(GetTable(workingLock_, GetInstanceOffset(), table), state);
    };
    if (tables.dndi)
        store(kDndiTable, VeboxDndiState(*tables.dndi));
    if (tables.enhancement)
        store(kEnhancementTable, *tables.enhancement);
    if (tables.gamut) {
        GamutState gamut;
        gamut.Set(gamut.kIsAdvanced, *tables.gamut == EGamutMode::Advanced);
        store(kGamutTable, gamut);
        if (*tables.gamut != EGamutMode::None)
            store(kVertexTable, VertexTable());
    }
    return S_OK;
}

HRESULT CVeboxStateBuffers::CopyToEngine() {
    const CResourceLock lock(engine_, D3d::kLockWriteOnly);
    if (!lock)
        return E_FAIL;
    std::memcpy(GetTable(lock, GetInstanceOffset(), kDndiTable),
        GetTable(workingLock_, GetInstanceOffset(), kDndiTable), kInstanceBytes);
    return S_OK;
}

HRESULT CVeboxStateBuffers::SetVeboxTables(const SDndiParameters* dndi, const SToneCurve* curve) {
    const CResourceLock lock = dndi || curve ? CResourceLock(engine_, 0) : CResourceLock();
    if (!lock)
        return E_FAIL;
    if (dndi)
        V6HDL::Emit(GetTable(lock, GetInstanceOffset(), kDndiTable), VeboxDndiState(*dndi));
    if (curve) {
        uint8_t* table = GetTable(lock, GetInstanceOffset(), kEnhancementTable);
        EnhancementState state;
        std::memcpy(&state, table, sizeof state);
        state.SetToneCurve(*curve);
        V6HDL::Emit(table, state);
    }
    return S_OK;
}

void CVeboxStateBuffers::AddSurfaceAddressCommand(
    CCommandBuffer& commands, uint32_t enables) const {
    const uint32_t index = commands.AddResource(engine_, false);
    for (uint32_t table = 0; table < BindVeboxTables::kTableCount; ++table) {
        commands.AddPatchLocation(index, GetInstanceOffset() + table * kTableBytes,
            commands.GetOffset() + 4 * (BindVeboxTables::kFirstAddressWord + table));
    }
    BindVeboxTables command;
    command.Set(command.kEnables, enables);
    commands.Write(command);
}

void EmitVeboxSurfaceStates(CCommandBuffer& commands, const SMediaSurface& input,
    const SMediaSurface& output, bool deinterlaces) {
    Describe(commands, input, false, deinterlaces);
    Describe(commands, output, true, deinterlaces);
}

void AddMultiSurfaceCommand(CCommandBuffer& commands, const VeboxSurfaces& surfaces,
    uint32_t firstColumn, uint32_t lastColumn) {
    for (uint32_t role = 0; role < surfaces.size(); ++role) {
        if (!surfaces[role])
            continue;
        const bool isWritten = role > RunVebox::kPrevious && role != RunVebox::kMotionHistory;
        commands.AddPatchLocation(commands.AddResource(*surfaces[role], isWritten),
            surfaces[role]->yPlane.offset,
            commands.GetOffset() + 4 * (RunVebox::kFirstAddressWord + role));
    }
    RunVebox command;
    command.Set(command.kFirstColumn, firstColumn);
    command.Set(command.kLastColumn, lastColumn);
    commands.Write(command);
}

} // namespace Media
