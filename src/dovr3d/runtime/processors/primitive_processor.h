// Ends a draw. It keeps the hardware's primitive command ready: the caller sets the fields, which
// stay until they are set again, reserves the draw's size together with that of the state, and
// draws behind the state's emission. The topology is that of the state processor's current record.
#pragma once

#include <cstdint>

#include "commands/primitive.h"
#include "containers/allocator.h"
#include "containers/object.h"

namespace Dovr3D {

class CContext;
class CResource;
struct SVorn6StateProcessorContext;

enum class EVertexAccess : uint32_t { Sequential, Indexed };

class CPublicPrimitiveProcessor : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kUnknownVertexCount = ~0u;

    // Makes the processor for the context's generation, and asks the context for none of its other
    // members.
    static uint32_t Create(CContext& context, CPublicPrimitiveProcessor*& out);

    void SetVertexAccessType(EVertexAccess access) {
        if (access <= EVertexAccess::Indexed)
            packet_.Set(layout_.indexed, access == EVertexAccess::Indexed);
    }
    void SetVertexCountPerInstance(uint32_t count) {
        packet_.words[layout_.vertexCount.word] = count;
    }
    // The first vertex, or the first index of an indexed draw.
    void SetStartVertexLocation(uint32_t start) { packet_.words[layout_.startVertex.word] = start; }
    // The number that is added to every index; the sum wraps.
    void SetBaseVertexLocation(uint32_t base) { packet_.words[layout_.baseVertex.word] = base; }
    void SetInstanceCount(uint32_t count) { packet_.words[layout_.instanceCount.word] = count; }
    void SetStartInstanceLocation(uint32_t start) {
        packet_.words[layout_.startInstance.word] = start;
    }
    // Only draws of generation 7 and later can be predicated.
    virtual void SetPredicateEnable(bool) {}

    // Each draw writes as many bytes as its size says and advances the cursor; with a null cursor
    // it writes nothing.

    uint32_t GetDrawSize() const { return V6HDL::S3DPrimitive::kBytes + GetPostDrawFlushSize(); }
    bool Draw(uint8_t*& cursor);

    // ---- Draws that Direct3D 9 doesn't have. No caller reaches this.

    // DrawRepeated draws `count` times, each time from the vertex on at which the last draw ended.
    uint32_t GetDrawRepeatedSize(uint32_t count) const {
        return V6HDL::S3DPrimitive::kBytes * count + GetPostDrawFlushSize();
    }
    bool DrawRepeated(uint8_t*& cursor, uint32_t count);

    // Draws as many vertices as stream output has written into vertex buffer 0. Where their number
    // cannot be found out, the command is written all the same, for no vertices. After
    // kOutOfBatchSpace the number can be found out once the batch was flushed.
    virtual uint32_t GetDrawFromStreamOutputSize() const = 0;
    virtual uint32_t DrawFromStreamOutput(uint8_t*& cursor) = 0;

    // Draws with arguments from a buffer, from generation 7 on. From the offset on the buffer
    // holds: vertex count, instance count, start, the base vertex if the draw is indexed, start
    // instance.
    virtual uint32_t GetDrawIndirectSize() const { return 0; }
    virtual bool DrawIndirect(uint8_t*& /*cursor*/, CResource& /*arguments*/, uint32_t /*offset*/) {
        return false;
    }

    uint32_t GetLastVertexCount() const { return lastVertexCount_; }

protected:
    CPublicPrimitiveProcessor(CContext& context, const V6HDL::SPrimitiveLayout& layout);

    uint32_t GetPostDrawFlushSize() const { return flushesAfterDraws_ ? GetFlushSize() : 0; }
    uint32_t GetFlushSize() const;
    const SVorn6StateProcessorContext& GetRecord() const;
    // The primitive command with the current topology.
    V6HDL::S3DPrimitive MakePacket() const;
    void FinishDraw(uint8_t*& cursor, uint32_t vertexCount);

    CContext& context_;
    const V6HDL::SPrimitiveLayout layout_;
    V6HDL::S3DPrimitive packet_;

private:
    const bool flushesAfterDraws_;
    uint32_t lastVertexCount_ = 0;
};

} // namespace Dovr3D
