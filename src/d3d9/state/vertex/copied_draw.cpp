#include "d3d9/state/vertex/copied_draw.h"

#include "d3d9/device/context/device_context.h"
#include "services/each_bit.h"
#include "services/graphics_memory_copy.h"

namespace D3d {
namespace {

constexpr uint32_t kVertexUploadLimit = 16 << 20;
// The widest range of indices that the caps allow.
constexpr uint64_t kLargestRemapTable = 1 << 24;
constexpr uint32_t kFetchedAhead = 64;

} // namespace

CCopiedDraw::CCopiedDraw(LH_D3DCONTEXT& context, const SDraw& draw, const CVertexFormat& format,
    const CVertexStreams& streams, CVertexFetch& fetch, SUploadMemory& memory)
    : context_(context), draw_(draw), shape_(*draw.shape), format_(format), streams_(streams),
      fetch_(fetch), memory_(memory), elementCount_(draw.IndexCount()) {
    const uint32_t read = format.GetUsedStreams() & streams.GetBoundStreams();
    for (const uint32_t stream : CEachBit(read))
        constant_ |= uint32_t{streams.GetStream(stream).stride == 0} << stream;
    if (const uint32_t stepping = streams.FindInstanceStreams(format, draw.indices)) {
        instanceCount_ = streams.GetInstanceCount();
        perInstance_ = stepping & ~constant_;
    }
    perVertex_ = read & ~constant_ & ~perInstance_;
    copied_ = perVertex_ & streams.GetSoftwareStreams();
}

void CCopiedDraw::Run() {
    memory_.busyStreams = (perVertex_ | perInstance_ | constant_) & streams_.GetSoftwareStreams();
    memory_.areIndicesBusy = draw_.indices && !draw_.indices->IsHardware();
    if (!PrepareConstantData())
        return;
    for (uint32_t done = 0, drawn = 1; done < instanceCount_ && drawn; done += drawn)
        drawn = DrawInstances(done);
}

uint32_t CCopiedDraw::DrawInstances(uint32_t firstInstance) {
    uint32_t instances = 0;
    for (uint32_t done = 0; done + shape_.overlap < elementCount_;) {
        SPart part = {done, elementCount_ - done};
        const bool isPrepared = !draw_.indices                ? PrepareSequential(part)
                                : draw_.indices->IsHardware() ? PrepareWithIndexBuffer(part)
                                                              : PrepareWithCopiedIndices(part);
        if (!isPrepared)
            return 0;
        // If each instance takes several batches, the instances are drawn one at a time, in their
        // order.
        if (done == 0) {
            const bool isWhole = part.elementCount == elementCount_;
            instances =
                PrepareInstanceData(firstInstance, isWhole ? instanceCount_ - firstInstance : 1);
        }
        const bool isReversed = draw_.type == D3DPT_TRIANGLESTRIP && done % 2;
        if (!instances ||
            (!part.isLeftOut &&
                !fetch_.IssueBatch({isReversed ? Dovr3D::EPrimitiveTopology::ReversedTriangleStrip
                                               : shape_.topology,
                    part.elementCount, instances, draw_.indices != nullptr, part.baseVertex})))
            return 0;
        done += part.elementCount - shape_.overlap;
    }
    return instances;
}

// Binds the data of up to `count` instances, and answers for how many.
uint32_t CCopiedDraw::PrepareInstanceData(uint32_t firstInstance, uint32_t count) {
    const auto countElements = [&](uint32_t stream) {
        return (count - 1) / streams_.GetDivider(stream) + 1;
    };
    for (const uint32_t stream : CEachBit(perInstance_)) {
        // The hardware counts the instances of each packet from 0: a packet must not begin inside
        // one element and go on into the next.
        const uint32_t divider = streams_.GetDivider(stream);
        if (const uint32_t begun = firstInstance % divider)
            count = std::min(count, divider - begun);
        const SStreamSource& source = streams_.GetStream(stream);
        if (source.IsHardware())
            continue;
        const uint32_t room = memory_.vertices[stream].MakeRoom(
            context_, {source.stride, countElements(stream), 1, kVertexUploadLimit});
        if (room == 0)
            return 0;
        count = std::min<uint64_t>(count, uint64_t{room} * divider);
    }
    for (const uint32_t stream : CEachBit(perInstance_)) {
        const uint32_t divider = streams_.GetDivider(stream);
        if (!BindElements(stream, firstInstance / divider, countElements(stream), divider))
            return 0;
    }
    return count;
}

// A stream without a stride has one element for all vertices.
bool CCopiedDraw::PrepareConstantData() {
    for (const uint32_t stream : CEachBit(constant_)) {
        const SStreamSource& source = streams_.GetStream(stream);
        const uint32_t size = format_.GetVertexSize(stream);
        int64_t distance = 0;
        if (!Locate(stream, 0, 1, distance))
            return false;
        if (source.IsHardware()) {
            fetch_.BindVertexStream(stream, *source.resource, source.offset + distance, size, 0);
            continue;
        }
        if (!memory_.vertices[stream].MakeRoom(context_, {size, 1, 1, kVertexUploadLimit}))
            return false;
        CopyToGraphicsMemory(
            AppendAndBind(stream, size, size, 0), source.memory + source.offset + distance, size);
    }
    return true;
}

bool CCopiedDraw::PrepareSequential(SPart& part) {
    const bool isFan = draw_.type == D3DPT_TRIANGLEFAN;
    // Batches after the first must repeat the fan's centre, which is possible only in copied
    // vertices.
    const bool mustBeWhole = isFan && copied_ != perVertex_;
    part.elementCount = RoundDown(MakeVertexRoom(
        part.elementCount, mustBeWhole ? part.elementCount : GetLeastCount(part.elementCount)));
    return part.elementCount &&
           BindVertices(draw_.baseVertex + part.firstElement, part.elementCount,
               isFan && part.firstElement ? &draw_.baseVertex : nullptr);
}

// The processor cannot read these indices, so all vertices that they may name are copied.
bool CCopiedDraw::PrepareWithIndexBuffer(SPart& part) {
    const SStreamSource& indices = *draw_.indices;
    const int64_t first = draw_.baseVertex + draw_.minIndex;
    const uint32_t count = CountVertices(first, draw_.vertexCount);
    if (count == 0 || !MakeVertexRoom(count, count) || !BindVertices(first, count))
        return false;
    fetch_.BindIndexStream(*indices.resource, draw_.indexByteOffset, indices.stride);
    part.baseVertex = -int64_t{draw_.minIndex};
    return true;
}

bool CCopiedDraw::PrepareWithCopiedIndices(SPart& part) {
    const uint32_t indexSize = draw_.indices->stride;
    const uint8_t* const all = draw_.indices->memory + draw_.indexByteOffset;
    const uint8_t* const own = all + uint64_t{part.firstElement} * indexSize;
    SIndexRun run = {draw_.type == D3DPT_TRIANGLEFAN ? all : own, own + indexSize, 0, indexSize};
    run.count = RoundDown(memory_.indices.MakeRoom(context_,
        {indexSize, part.elementCount, GetLeastCount(part.elementCount), memory_.kIndexLimit}));
    if (run.count == 0)
        return false;
    SIndexRange range = {};
    if (!hasStrays_) {
        range = run.FindRange();
        hasStrays_ = !GetPromised().Has(range);
    }
    if (hasStrays_) {
        EndBeforeStray(run, part);
        if (part.isLeftOut)
            return true;
        range = run.FindRange();
    }
    if (range.GetCount() > UINT32_MAX ||
        !HasVertices(draw_.baseVertex + range.least, range.GetCount()))
        return false;

    // If the vertices are packed, a batch needs no more of them than it has indices. A buffer that
    // the GPU reads in place cannot be packed.
    const bool canPack = copied_ && copied_ == perVertex_;
    const uint32_t needed =
        canPack ? std::min<uint64_t>(range.GetCount(), run.count) : range.GetCount();
    const uint32_t room = MakeVertexRoom(needed, canPack ? GetLeastCount(needed) : needed);
    if (room < needed) {
        if (!(run.count = RoundDown(room)))
            return false;
        range = run.FindRange();
    }
    part.elementCount = run.count;
    if (canPack && range.GetCount() > run.count)
        return RemapIndices(run, range);

    if (!BindVertices(draw_.baseVertex + range.least, range.GetCount()))
        return false;
    CopyIndices(run);
    part.baseVertex = -int64_t{range.least};
    return true;
}

void CCopiedDraw::CopyIndices(const SIndexRun& run) {
    const uint32_t size = run.count * run.indexSize;
    const auto [data, offset] = memory_.indices.Append(size, 0);
    CopyToGraphicsMemory(data, run.first, run.indexSize);
    CopyToGraphicsMemory(data + run.indexSize, run.others, size - run.indexSize);
    fetch_.BindIndexStream(*memory_.indices.GetResource(), offset, run.indexSize);
}

bool CCopiedDraw::RemapIndices(const SIndexRun& run, const SIndexRange& range) {
    auto& table = memory_.remapTable;
    if (range.GetCount() > kLargestRemapTable ||
        (range.GetCount() > table.GetSize() && !table.Resize(range.GetCount())))
        return false;
    const uint8_t* sources[kStreamCount];
    uint8_t* copies[kStreamCount];
    for (const uint32_t stream : CEachBit(copied_)) {
        const SStreamSource& source = streams_.GetStream(stream);
        int64_t distance = 0;
        if (!Locate(stream, draw_.baseVertex + range.least, range.GetCount(), distance))
            return false;
        sources[stream] = source.memory + source.offset + distance;
        copies[stream] =
            AppendAndBind(stream, run.count * source.stride, source.stride, fetch_.kPerVertex);
    }

    const auto [indices, offset] = memory_.indices.Append(run.count * run.indexSize, 0);
    uint32_t* const places = table.begin();
    uint32_t written = 0;
    uint32_t packed = 0;
    run.ForEach([&](uint32_t index) {
        const uint64_t vertex = index - range.least;
        if (places[vertex] == 0) {
            for (const uint32_t stream : CEachBit(copied_)) {
                const uint32_t stride = streams_.GetStream(stream).stride;
                std::memcpy(copies[stream] + packed * stride, sources[stream] + vertex * stride,
                    GetCopiedSize(stream, 1));
            }
            places[vertex] = ++packed;
        }
        const uint32_t renumbered = places[vertex] - 1;
        std::memcpy(indices + written++ * run.indexSize, &renumbered, run.indexSize);
    });
    run.ForEach([&](uint32_t index) { places[index - range.least] = 0; });
    fetch_.BindIndexStream(*memory_.indices.GetResource(), offset, run.indexSize);
    return true;
}

uint32_t CCopiedDraw::RoundDown(uint32_t elementCount) const {
    return elementCount < shape_.step + shape_.overlap ? 0
                                                       : elementCount - elementCount % shape_.step;
}

// The fewest elements for which the rest of an upload buffer is used. Cutting an instanced draw
// costs a batch for each instance, and cutting a line strip draws one pixel twice: the rest of a
// buffer is not worth that.
uint32_t CCopiedDraw::GetLeastCount(uint32_t wanted) const {
    constexpr uint32_t kWorthKeepingWhole = 0x4000;
    const bool isBestWhole = instanceCount_ > 1 || draw_.type == D3DPT_LINESTRIP;
    return std::min(wanted, isBestWhole ? kWorthKeepingWhole : shape_.step + shape_.overlap);
}

uint32_t CCopiedDraw::MakeVertexRoom(uint32_t wanted, uint32_t least) {
    for (const uint32_t stream : CEachBit(copied_)) {
        wanted = memory_.vertices[stream].MakeRoom(
            context_, {streams_.GetStream(stream).stride, wanted, least, kVertexUploadLimit});
        if (wanted == 0)
            break;
    }
    return wanted;
}

// In the application's own memory, only the vertices that the draw names are known to exist.
SIndexRange CCopiedDraw::GetPromised() const {
    for (const uint32_t stream : CEachBit(copied_)) {
        if (!streams_.GetStream(stream).IsUserMemory())
            continue;
        const uint64_t end = uint64_t{draw_.minIndex} + draw_.vertexCount;
        return draw_.vertexCount
                   ? SIndexRange{draw_.minIndex, uint32_t(std::min<uint64_t>(end - 1, UINT32_MAX))}
                   : SIndexRange{1, 0};
    }
    return {0, UINT32_MAX};
}

void CCopiedDraw::EndBeforeStray(SIndexRun& run, SPart& part) const {
    const uint32_t stray = run.FindStray(GetPromised());
    if (const uint32_t count = RoundDown(stray)) {
        run.count = count;
        return;
    }
    // The next primitive begins behind the stray index. A fan's primitives begin with its centre,
    // whatever comes first.
    uint64_t spoilt = uint64_t{stray / shape_.step + 1} * shape_.step;
    if (draw_.type == D3DPT_TRIANGLEFAN)
        spoilt = stray ? stray : part.elementCount;
    part.elementCount = std::min<uint64_t>(spoilt + shape_.overlap, part.elementCount);
    part.isLeftOut = true;
}

// Asked before room is made in an upload buffer, because such a buffer never shrinks.
bool CCopiedDraw::HasVertices(int64_t first, uint32_t count) const {
    for (const uint32_t stream : CEachBit(copied_)) {
        if (int64_t distance = 0; !Locate(stream, first, count, distance))
            return false;
    }
    return true;
}

// Answers how many of the vertices that a draw names lie inside its buffers: some programs name as
// many as the whole buffer has, wherever the draw begins.
uint32_t CCopiedDraw::CountVertices(int64_t first, uint32_t named) const {
    uint64_t count = named;
    for (const uint32_t stream : CEachBit(copied_)) {
        int64_t distance = 0;
        if (!Locate(stream, first, 1, distance))
            return 0;
        const SStreamSource& source = streams_.GetStream(stream);
        const uint64_t rest = source.size - (source.offset + distance) - GetCopiedSize(stream, 1);
        count = std::min(count, rest / source.stride + 1);
    }
    return count;
}

bool CCopiedDraw::Locate(
    uint32_t stream, int64_t element, uint64_t count, int64_t& distance) const {
    const SStreamSource& source = streams_.GetStream(stream);
    distance = element * source.stride + (stream == 0 ? draw_.vertexByteOffset : 0);
    // Only copies must end inside the buffer: where the GPU reads in place, it stops at the
    // buffer's end by itself.
    const uint32_t lastSize =
        source.stride ? GetCopiedSize(stream, 1) : format_.GetVertexSize(stream);
    return source.Holds(distance, source.IsHardware() ? 0 : (count - 1) * source.stride + lastSize);
}

// The last vertex may be shorter than the stride: it ends with its last element.
uint32_t CCopiedDraw::GetCopiedSize(uint32_t stream, uint32_t count) const {
    const uint32_t stride = streams_.GetStream(stream).stride;
    return (count - 1) * stride + std::min(stride, format_.GetVertexSize(stream));
}

// Leaves a gap behind the data. On some adapters vertex fetch reads ahead and keeps what it has
// read: it must not have seen the bytes of the next batch before they are written.
uint8_t* CCopiedDraw::AppendAndBind(
    uint32_t stream, uint32_t size, uint32_t stride, uint32_t stepRate) {
    CUploadBuffer& buffer = memory_.vertices[stream];
    const auto [data, offset] = buffer.Append(size, 2 * stride + kFetchedAhead);
    fetch_.BindVertexStream(stream, *buffer.GetResource(), offset, stride, stepRate);
    return data;
}

bool CCopiedDraw::BindElements(
    uint32_t stream, int64_t first, uint32_t count, uint32_t stepRate, const int64_t* replacement) {
    const SStreamSource& source = streams_.GetStream(stream);
    int64_t distance = 0;
    if (!Locate(stream, first, count, distance))
        return false;
    if (source.IsHardware()) {
        fetch_.BindVertexStream(
            stream, *source.resource, source.offset + distance, source.stride, stepRate);
        return true;
    }
    const uint8_t* const start = source.memory + source.offset;
    uint8_t* const copy = AppendAndBind(stream, count * source.stride, source.stride, stepRate);
    uint32_t done = 0;
    if (int64_t other = 0; replacement && Locate(stream, *replacement, 1, other)) {
        CopyToGraphicsMemory(copy, start + other, GetCopiedSize(stream, 1));
        done = source.stride;
    }
    CopyToGraphicsMemory(copy + done, start + distance + done, GetCopiedSize(stream, count) - done);
    return true;
}

bool CCopiedDraw::BindVertices(int64_t first, uint32_t count, const int64_t* replacement) {
    for (const uint32_t stream : CEachBit(perVertex_)) {
        if (!BindElements(stream, first, count, fetch_.kPerVertex, replacement))
            return false;
    }
    return true;
}

} // namespace D3d
