#include "dovr3d/runtime/state/processor/state_writer.h"

#include <bit>
#include <cstring>

namespace Dovr3D {
namespace {

static_assert(std::is_trivially_copyable_v<SHardwareStateImage>);
static_assert(sizeof(SHardwareStateImage) <= UINT16_MAX);

const uint8_t* BytesOf(const SHardwareStateImage& image) {
    return reinterpret_cast<const uint8_t*>(&image);
}

} // namespace

bool CBlockTable::AreEqual(
    EBlock block, const SHardwareStateImage& left, const SHardwareStateImage& right) const {
    const SPlace& place = (*this)[block];
    return !std::memcmp(BytesOf(left) + place.offset, BytesOf(right) + place.offset, place.bytes);
}

void CStateWriter::Block(EBlock block) {
    const CBlockTable::SPlace& place = emission_.table[block];
    const uint32_t skipped = emission_.withRecords ? 0 : place.recordBytes;
    Copy(BytesOf(emission_.image) + place.offset + skipped, place.bytes - skipped);
    Remember(block);
}

void CStateWriter::Copy(const void* bytes, uint32_t size) {
    std::memcpy(cursor_, bytes, size);
    cursor_ += size;
}

void CStateWriter::Remember(EBlock block) {
    const CBlockTable::SPlace& place = emission_.table[block];
    std::memcpy(reinterpret_cast<uint8_t*>(&emission_.lastSent) + place.offset,
        BytesOf(emission_.image) + place.offset, place.bytes);
    emission_.sentInBatch.Add(block);
}

void CStateWriter::SamplerTables() {
    constexpr CBlockSet kTables = CBlockSet::Range(EBlock::ChromaKey, kChromaKeyCount) |
                                  CBlockSet{EBlock::Palette0, EBlock::Palette1};
    (emission_.due & kTables).ForEach([this](EBlock block) { Block(block); });
}

void CStateWriter::VertexBuffers() {
    const uint64_t slots = emission_.dueVertexBuffers;
    if (!slots)
        return;
    const auto count = static_cast<uint32_t>(std::popcount(slots));
    const auto send = [&]<typename Part>(uint32_t header, Part SVertexBufferBlock::*part) {
        Command(header);
        for (uint64_t rest = slots; rest; rest &= rest - 1) {
            const int slot = std::countr_zero(rest);
            emission_.lastSent.vertexBuffers[slot].*part =
                emission_.image.vertexBuffers[slot].*part;
            Command(emission_.image.vertexBuffers[slot].*part);
        }
    };
    emission_.sentInBatch.Add(EBlock::VertexBuffers);
    if (emission_.withRecords)
        send(V6HDL::VertexRecordsHeader(count), &SVertexBufferBlock::record);
    send(V6HDL::BindVertexBuffersHeader(count), &SVertexBufferBlock::command);
}

void CStateWriter::VertexLayout() {
    const uint32_t count = emission_.image.vertexElementCount;
    if (!IsDue(EBlock::VertexLayout) || count == 0)
        return;
    Command(V6HDL::SetVertexLayoutHeader(count));
    Copy(emission_.image.vertexElements.data(), count * V6HDL::VertexElement::kBytes);
}

} // namespace Dovr3D
