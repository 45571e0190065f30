/*
 * Fills in primitive commands and writes them behind the state's commands. The setters change a
 * kept packet; MakePacket copies it and adds the current topology, a draw emits the copy, and
 * FinishDraw does the bookkeeping and the optional flush. The two derived classes differ in where
 * a draw gets numbers that the caller doesn't know: generation 6 may read a counter back and
 * compute the vertex count itself, while generation 7 loads registers from memory. The size
 * methods must mirror what the draws write, as the caller reserves space by them.
 */
#include "dovr3d/runtime/processors/primitive_processor.h"

#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/state_record.h"
#include "dovr3d/runtime/state/processor/view_queries.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using V6HDL::S3DPrimitive;

class CVorn6PrimitiveProcessor final : public CPublicPrimitiveProcessor {
public:
    explicit CVorn6PrimitiveProcessor(CContext& context)
        : CPublicPrimitiveProcessor(context, V6HDL::Vorn6::kPrimitiveLayout) {}

    // A single draw is enough, because a count that the hardware lacks is worked out before
    // anything is written.
    uint32_t GetDrawFromStreamOutputSize() const override { return GetDrawSize(); }

    uint32_t DrawFromStreamOutput(uint8_t*& cursor) override {
        if (!cursor)
            return kSuccess;
        const SStreamOutputState& output = GetRecord().streamOutput;
        // If the source counter is also the pending one, the packet tells the hardware to use its
        // own count, and the count written here stays 0.
        const bool hardwareHasCount = output.sourceCounter == output.pendingCounter;
        uint32_t count = 0;
        const uint32_t result = hardwareHasCount ? kSuccess : CountVertices(count);
        // Count and start go into the kept packet, not into a copy, so the caller must set both
        // again before an ordinary draw. After a failure the count is 0.
        SetVertexCountPerInstance(count);
        SetStartVertexLocation(0);
        S3DPrimitive packet = MakePacket();
        packet.Set(layout_.countFromStreamOutput, hardwareHasCount);
        cursor = V6HDL::Emit(cursor, packet);
        FinishDraw(cursor, kUnknownVertexCount);
        return result;
    }

private:
    // Converts what was written into vertices of the current binding, which may have another
    // offset and stride. With 100 vertices of 16 bytes written from 0, the data ends at 1600; a
    // binding at 160 with stride 16 then gets 1440 / 16 = 90 vertices.
    uint32_t CountVertices(uint32_t& count) const {
        const SVertexBufferBinding& binding = GetRecord().vertexBuffers[0];
        CSurfaceState* counters = GetRecord().streamOutput.sourceCounter;
        const CResource* buffer = binding.view ? binding.view->resource : binding.resource;
        // The type check also guards the cast below, which holds only for buffers.
        if (!counters || !buffer || buffer->type != EResourceType::StreamOutputBuffer)
            return kInvalidRequest;
        uint32_t written = 0;
        const uint32_t result =
            context_.GetStateProcessor()->ReadCounterStorage(*counters, written);
        const auto& filled = static_cast<const CBufferResource*>(buffer)->streamOutput;
        // The product is made in 64 bits and cut to the buffer's size, so that the count can't
        // reach past the end.
        const uint64_t end =
            std::min<uint64_t>(filled.offset + uint64_t{written} * filled.stride, buffer->size);
        // Data that ends before the binding starts would make the difference wrap, and a stride of
        // 0 would divide by 0; in both cases the count stays 0.
        if (Succeeded(result) && end > binding.offset && binding.stride)
            count = static_cast<uint32_t>(end - binding.offset) / binding.stride;
        return result;
    }
};

class CVorn7PrimitiveProcessor final : public CPublicPrimitiveProcessor {
public:
    explicit CVorn7PrimitiveProcessor(CContext& context)
        : CPublicPrimitiveProcessor(context, V6HDL::Vorn7::kPrimitiveLayout) {}

    void SetPredicateEnable(bool on) override {
        packet_.Set(V6HDL::Vorn7::kPrimitivePredicated, on);
    }

    // The load is counted only with a source counter, so that counter must not change between this
    // call and the draw.
    uint32_t GetDrawFromStreamOutputSize() const override {
        return GetFlushSize() + (GetSourceCounters() ? GetLoadSize() : 0) + GetDrawSize();
    }

    uint32_t DrawFromStreamOutput(uint8_t*& cursor) override {
        if (!cursor)
            return kSuccess;
        CResource* counters = GetSourceCounters();
        // Listing comes before the first write, so kOutOfBatchSpace leaves the cursor where it
        // was.
        const uint32_t allocation = counters ? List(*counters, EAccess::Write) : 0;
        if (counters && allocation == 0)
            return kOutOfBatchSpace;
        context_.GetResourceManager()->WriteSecondarySequence(cursor, FlushFlags::kStall);
        if (counters)
            Load(cursor, kEndOffsetRegister, *counters, allocation, 0);
        // The flag is set on a copy, so the next ordinary draw is not affected.
        S3DPrimitive packet = MakePacket();
        packet.Set(layout_.countFromStreamOutput, true);
        cursor = V6HDL::Emit(cursor, packet);
        FinishDraw(cursor, kUnknownVertexCount);
        return kSuccess;
    }

    // The two flushes are the one before the loads and the one between loads and draw. An indexed
    // draw needs five loads, another four, so the access type must be set before this is called.
    uint32_t GetDrawIndirectSize() const override {
        return 2 * GetFlushSize() + GetArguments().size() * GetLoadSize() + GetDrawSize();
    }

    bool DrawIndirect(uint8_t*& cursor, CResource& arguments, uint32_t offset) override {
        const uint64_t end = uint64_t{offset} + GetArguments().size() * sizeof(uint32_t);
        // An allocation of 0 stands for a null cursor, arguments that run past the buffer's end,
        // or a buffer that could not be listed. In these cases nothing has been written yet.
        const uint32_t allocation =
            cursor && end <= arguments.size ? List(arguments, EAccess::Read) : 0;
        if (allocation == 0)
            return false;
        context_.GetCommandProcessor()->WriteFlushDefault(cursor, FlushFlags::kEverything);
        for (const SArgument& argument : GetArguments())
            Load(cursor, argument.reg, arguments, allocation, offset + argument.offset);
        context_.GetResourceManager()->WriteSecondarySequence(cursor, FlushFlags::kStall);
        S3DPrimitive packet = MakePacket();
        packet.Set(V6HDL::Vorn7::kPrimitiveFromRegisters, true);
        cursor = V6HDL::Emit(cursor, packet);
        FinishDraw(cursor, kUnknownVertexCount);
        return true;
    }

private:
    enum ERegister : uint32_t {
        kEndOffsetRegister = 0x2420,
        kStartVertexRegister = 0x2430,
        kVertexCountRegister = 0x2434,
        kInstanceCountRegister = 0x2438,
        kStartInstanceRegister = 0x243C,
        kBaseVertexRegister = 0x2440,
    };
    struct SArgument {
        ERegister reg;
        uint32_t offset;
    };

    // The base vertex of an indexed draw sits at byte 12 and pushes the start instance to 16, so
    // the arguments take 20 bytes instead of 16. Each entry carries its own offset, so the order
    // of the entries need not follow the buffer.
    std::span<const SArgument> GetArguments() const {
        static constexpr SArgument kSequential[] = {{kStartVertexRegister, 8},
            {kVertexCountRegister, 0}, {kInstanceCountRegister, 4}, {kStartInstanceRegister, 12}};
        static constexpr SArgument kIndexed[] = {{kStartVertexRegister, 8},
            {kVertexCountRegister, 0}, {kInstanceCountRegister, 4}, {kStartInstanceRegister, 16},
            {kBaseVertexRegister, 12}};
        if (packet_.Get(layout_.indexed))
            return kIndexed;
        return kSequential;
    }

    CResource* GetSourceCounters() const {
        const CSurfaceState* counters = GetRecord().streamOutput.sourceCounter;
        return counters ? counters->resource : nullptr;
    }
    uint32_t List(CResource& resource, EAccess access) const {
        return context_.GetResourceManager()->ResolveResource(resource, access);
    }
    uint32_t GetLoadSize() const {
        return context_.GetCommandProcessor()->GetMemoryToRegisterSize();
    }
    // The allocation matters only with relocations; otherwise the buffer's own address is used.
    void Load(uint8_t*& cursor, uint32_t reg, const CResource& source, uint32_t allocation,
        uint32_t offset) const {
        const CCommandProcessor& commands = *context_.GetCommandProcessor();
        if (context_.UsesRelocations())
            commands.WriteMemoryToRegisterRelocated(cursor, allocation, offset, reg);
        else
            commands.WriteMemoryToRegister(cursor, source.gpuAddress + offset, reg);
    }
};

} // namespace

uint32_t CPublicPrimitiveProcessor::Create(CContext& context, CPublicPrimitiveProcessor*& out) {
    out = nullptr;
    if (context.GetGeneration() == kGeneration6)
        out = new CVorn6PrimitiveProcessor(context);
    else if (context.GetGeneration() == kGeneration7 || context.GetGeneration() == kGeneration7_5)
        out = new CVorn7PrimitiveProcessor(context);
    else
        return kInvalidRequest;
    // The class's allocator may return null instead of throwing, so the result is tested before
    // the reference for the caller is taken.
    if (!out)
        return kOutOfMemory;
    out->IncRefCount();
    return kSuccess;
}

// The adapters that run few threads also want a flush of caches behind every draw.
CPublicPrimitiveProcessor::CPublicPrimitiveProcessor(
    CContext& context, const V6HDL::SPrimitiveLayout& layout)
    : context_(context), layout_(layout), packet_{{{layout.header}}},
      flushesAfterDraws_(context.GetAdapterFlags().IsSet(EAdapterFlag::FewThreads)) {}

const SStateRecord& CPublicPrimitiveProcessor::GetRecord() const {
    return *context_.GetStateProcessor()->GetCurrentRecord();
}

uint32_t CPublicPrimitiveProcessor::GetFlushSize() const {
    return context_.GetCommandProcessor()->GetFlushSize();
}

// Returns a copy, so callers can set flags for one draw without changing the kept fields.
S3DPrimitive CPublicPrimitiveProcessor::MakePacket() const {
    S3DPrimitive packet = packet_;
    packet.Set(layout_.topology, GetHardwareTopology(GetRecord().topology));
    return packet;
}

void CPublicPrimitiveProcessor::FinishDraw(uint8_t*& cursor, uint32_t vertexCount) {
    CPrivateResourceManager& manager = *context_.GetResourceManager();
    manager.AdvanceSequence();
    manager.OnDraw();
    // This must depend on the same flag as GetPostDrawFlushSize, or the draw would write more than
    // was reserved.
    if (flushesAfterDraws_)
        context_.GetCommandProcessor()->WriteFlushDefault(cursor, FlushFlags::kEverything);
    lastVertexCount_ = vertexCount;
}

bool CPublicPrimitiveProcessor::Draw(uint8_t*& cursor) {
    if (!cursor)
        return false;
    cursor = V6HDL::Emit(cursor, MakePacket());
    FinishDraw(cursor, packet_.Get(layout_.vertexCount));
    return true;
}

// With start 10, 6 vertices and 3 draws, the draws begin at 10, 16 and 22, and the kept start is
// left at 28. FinishDraw runs once for the whole series, which is why the size holds just one
// flush; it runs even for a count of 0.
bool CPublicPrimitiveProcessor::DrawRepeated(uint8_t*& cursor, uint32_t count) {
    if (!cursor)
        return false;
    const uint32_t vertexCount = packet_.Get(layout_.vertexCount);
    for (uint32_t draw = 0; draw < count; ++draw) {
        cursor = V6HDL::Emit(cursor, MakePacket());
        SetStartVertexLocation(packet_.Get(layout_.startVertex) + vertexCount);
    }
    FinishDraw(cursor, vertexCount);
    return true;
}

} // namespace Dovr3D
