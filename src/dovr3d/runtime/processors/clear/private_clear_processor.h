// How the clear processor draws: one rectangle at a time, in a state record of its own, through a
// primitive processor of its own. It owns the record, the primitive processor and the shaders.
#pragma once

#include <array>
#include <cassert>
#include <cstdint>

#include "dovr3d/runtime/processors/clear/clear_processor.h"
#include "dovr3d/runtime/processors/clear/clear_shaders.h"
#include "dovr3d/runtime/state/processor/record_scope.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {

class CBatchJournal;
class CPublicPrimitiveProcessor;

struct SClearVertex {
    SFloat4 position;
    // The colour, or the place in the source.
    SFloat4 value;
    // The first and the last slice, or another pair that the shader asks for.
    std::array<uint32_t, 2> integers;
};
static_assert(sizeof(SClearVertex) == 40);

// Three corners of a rectangle: right-bottom, left-bottom, left-top.
using SRectangleVertices = std::array<SClearVertex, 3>;

SRectangleVertices BuildClearVertices(
    const SClearRectangle& rectangle, const SFloat4& color, float depth);
// Each pixel of `to` gets the place in the middle of its part of `from`.
SRectangleVertices BuildCopyVertices(const SClearRectangle& to, const SClearRectangle& from);
SRectangleVertices BuildCubeFaceVertices(const SClearRectangle& to, uint32_t face);

SClearRectangle GetRectangle(SExtent extent);
// The part of the rectangle that lies within the extent; NaN counts as 0.
SClearRectangle ClipRectangle(const SClearRectangle& rectangle, SExtent extent);
inline bool IsEmpty(const SClearRectangle& rectangle) {
    return rectangle.left >= rectangle.right || rectangle.top >= rectangle.bottom;
}

class CPrivateClearProcessor : public CPublicClearProcessor {
public:
    ~CPrivateClearProcessor() override;
    uint32_t Initialize();

    SStateRecord* GetRecord() const final { return record_; }
    SStateRecord* GetSpareRecord() const final { return spareRecord_; }

protected:
    // While a CDrawScope lives, the clear processor's own record is current. The record begins with
    // nothing bound, tested or written, and ends so: it keeps no view alive.
    class CDrawScope {
    public:
        explicit CDrawScope(CPrivateClearProcessor& processor);
        ~CDrawScope();
        CDrawScope(const CDrawScope&) = delete;
        CDrawScope& operator=(const CDrawScope&) = delete;

    private:
        CVorn6PrivateStateProcessor& state_;
        const CRecordScope record_;
    };

    // While a CUnpredicatedScope lives, the GPU skips no draw: a resolve that is noted as done must
    // have happened.
    class CUnpredicatedScope {
    public:
        explicit CUnpredicatedScope(CPrivateClearProcessor& processor);
        ~CUnpredicatedScope();
        CUnpredicatedScope(const CUnpredicatedScope&) = delete;
        CUnpredicatedScope& operator=(const CUnpredicatedScope&) = delete;

    private:
        CPrivateClearProcessor& processor_;
    };

    CPrivateClearProcessor(CContext& context, uint32_t maxOutputVertices);

    void BindTarget(CSurfaceState& view, SChannelMask channels = {});
    uint32_t DrawVertices(const SRectangleVertices& vertices);
    // Draws into each slice of the bound view, through the geometry shader where there are several.
    uint32_t DrawSlices(
        const CSurfaceState& view, SRectangleVertices vertices, EClearGeometryShader layers);
    uint32_t WriteClearFlush(uint32_t flags);
    CBatchJournal& GetJournal() const;
    // Reserves room for commands, lets `write` fill it from the cursor on, and gives back the rest.
    template <typename Write>
    uint32_t WriteCommands(uint32_t size, Write write) {
        uint8_t* start = nullptr;
        uint32_t result = Reserve(size, start);
        if (!Succeeded(result))
            return result;
        uint8_t* cursor = start;
        result = write(cursor);
        assert(cursor <= start + size);
        Release(size - static_cast<uint32_t>(cursor - start));
        return result;
    }

    CContext& context_;
    CVorn6PrivateStateProcessor& state_;
    CPublicPrimitiveProcessor* primitives_ = nullptr;
    CClearShaders shaders_;
    // True while the GPU may skip the draws, so that nothing may be noted as cleared.
    bool isPredicated_ = false;

private:
    void SetLastingState();
    // Emits the state, and behind it what `write` adds. Where there is no room, makes some and
    // tries again, a few times.
    template <typename Write>
    uint32_t EmitClearState(uint32_t addedSize, Write write);
    uint32_t Reserve(uint32_t size, uint8_t*& cursor);
    void Release(uint32_t unusedSize);

    SStateRecord* record_ = nullptr;
    SStateRecord* spareRecord_ = nullptr;
};

} // namespace Dovr3D
