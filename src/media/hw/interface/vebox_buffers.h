// The tables that the enhancement engine of generation 7.5 reads, and the commands that run it.
//
// Each frame takes the next instance of a ring. The CPU fills it in the working buffer; a copy,
// by the CPU or by a kernel, brings it into the engine's buffer, where statistics may amend it.
#pragma once

#include <array>
#include <cstdint>

#include "commands/vebox.h"
#include "media/hw/common/denoise_state.h"
#include "media/hw/common/enhancement_state.h"
#include "media/hw/interface/surface_planes.h"
#include "media/os/command_buffer.h"

namespace Media {

enum class EGamutMode { None, Basic, Advanced };

struct SVeboxTables {
    const SDndiParameters* dndi = nullptr;
    const EnhancementState* enhancement = nullptr;
    const EGamutMode* gamut = nullptr;
};

class CVeboxStateBuffers {
public:
    static constexpr uint32_t kInstanceCount = 16;
    static constexpr uint32_t kTableBytes = 4096;
    static constexpr uint32_t kInstanceBytes = V6HDL::BindVeboxTables::kTableCount * kTableBytes;

    HRESULT Create(CMediaDevice& device);

    // To be called before a frame's tables are filled.
    void NextVeboxStateBuffer();
    uint32_t GetInstanceOffset() const { return current_ * kInstanceBytes; }
    const MediaOsSurface& GetWorkingBuffer() const { return working_; }
    const MediaOsSurface& GetEngineBuffer() const { return engine_; }

    // Writes the tables into the working buffer. E_FAIL without any table.
    HRESULT SetVeboxState(const SVeboxTables& tables);
    HRESULT CopyToEngine();
    // Amends the tables in the engine's buffer. E_FAIL when there is neither.
    HRESULT SetVeboxTables(const SDndiParameters* dndi, const SToneCurve* curve);

    // `enables` are BindVeboxTables::EEnable.
    void AddSurfaceAddressCommand(CCommandBuffer& commands, uint32_t enables) const;

private:
    COwnedSurface working_;
    COwnedSurface engine_;
    CResourceLock workingLock_;
    uint32_t current_ = 0;
    uint32_t next_ = 0;
};

// A format that the engine doesn't know fails the writer.
void EmitVeboxSurfaceStates(CCommandBuffer& commands, const SMediaSurface& input,
    const SMediaSurface& output, bool deinterlaces);

// The surfaces of a run, by RunVebox::ESurface; null for those that the run does without.
using VeboxSurfaces = std::array<const MediaOsSurface*, V6HDL::RunVebox::kSurfaceCount>;
void AddMultiSurfaceCommand(CCommandBuffer& commands, const VeboxSurfaces& surfaces,
    uint32_t firstColumn, uint32_t lastColumn);

} // namespace Media
