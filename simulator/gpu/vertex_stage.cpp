/*
 * Runs the vertex kernel over vertices in pairs and puts the rows that it writes in place of the
 * input rows. The constructor sizes the URB entry and, if the stage is on, sets up one payload
 * with the constants in front. For each pair, ShadePair lays the input rows behind those constants
 * and runs the kernel, whose URB messages come back through Write.
 */
#include "simulator/gpu/vertex_stage.h"

namespace sim {
namespace {

constexpr float kNothing = AsFloat(kUndefined);
constexpr Vector4 kUndefinedRow = {kNothing, kNothing, kNothing, kNothing};

} // namespace

const Vector4& RowOf(const Vertex& vertex, size_t row) {
    return row < vertex.size() ? vertex[row] : kUndefinedRow;
}

CVertexStage::CVertexStage(const SDrawContext& context)
    : context_(context), words_(context.Get(ECommand::ConfigureVertexStage)) {
    const uint32_t urb =
        context.Get(context.IsSixth() ? ECommand::PartitionUrb : ECommand::ReserveVertexUrb)[1];
    // The field counts blocks less one, of 8 rows on generation 6 and of 4 otherwise: a field of 2
    // gives 24 rows or 12.
    entryRows_ = context.IsSixth() ? 8 * (Bits(urb, 31, 16) + 1) : 4 * (Bits(urb, 24, 16) + 1);
    if (!Bits(urb, 15, 0))
        Refuse("the URB has no entries for vertices");
    if (!Bit(words_[5], 0))
        return;
    stage_.emplace(context, EStage::Vertex, words_);
    kernel_ = &stage_->Kernel(words_[1]);
    std::fill_n(payload_.At(0), 8, 0);
    firstInput_ = stage_->PushConstants(payload_, Bits(words_[4], 24, 20));
}

void CVertexStage::Shade(std::span<Vertex> vertices) {
    if (!vertices.empty() && vertices[0].size() > entryRows_)
        Refuse("a vertex of ", vertices[0].size(), " elements, but its URB entry has ", entryRows_,
            " rows");
    if (!kernel_)
        return;
    for (size_t i = 0; i < vertices.size(); i += 2)
        ShadePair(vertices.subspan(i, std::min<size_t>(2, vertices.size() - i)));
    if (Bit(words_[5], 10))
        context_.counters.vertexRuns += vertices.size();
}

void CVertexStage::ShadePair(std::span<Vertex> pair) {
    const uint32_t firstRow = 2 * Bits(words_[4], 9, 4);
    const uint32_t rows = 2 * Bits(words_[4], 16, 11);
    for (uint32_t half = 0; half < pair.size(); ++half) {
        for (uint32_t row = 0; row < rows; ++row)
            payload_.SetRow(firstInput_ + row, half, RowOf(pair[half], firstRow + row));
        // The inputs are in the payload now. Without the clearing, input rows that the kernel
        // doesn't overwrite would stay, because Write can only grow a vertex.
        pair[half].clear();
    }
    // A lone last vertex runs with the lower four channels.
    stage_->Run(*kernel_, payload_, pair.size() == 2 ? 0xFF : 0x0F,
        [&](const eu::SMessage& message) { Write(message, pair); });
}

void CVertexStage::Write(const eu::SMessage& message, std::span<Vertex> pair) const {
    const uint32_t d = message.descriptor;
    const bool isSixth = context_.IsSixth();
    const bool isInterleavedWrite = isSixth ? Bits(d, 3, 0) == 0 && Bits(d, 11, 10) == 1
                                            : Bits(d, 2, 0) == 0 && Bit(d, 14) && !Bit(d, 16);
    if (!isInterleavedWrite || !Bit(d, 19))
        Refuse("URB message ", std::hex, d, " is no write of two vertices");
    if (!isSixth && Bits(message.Get<uint32_t>(0, 5), 15, 8) != 0xFF)
        Refuse("the header of a URB write masks channels");
    const uint32_t first = 2 * (isSixth ? Bits(d, 9, 4) : Bits(d, 13, 3));
    // The first register of the message is its header, so 5 registers carry 4 rows.
    const uint32_t count = message.payload.size() / eu::kRegisterSize - 1;
    if (first + count > entryRows_)
        Refuse("a vertex of ", first + count, " rows, but its URB entry has ", entryRows_);
    for (uint32_t half = 0; half < pair.size(); ++half) {
        // A kernel may write a vertex in several messages; rows skipped between them hold
        // kUndefined.
        pair[half].resize(std::max<size_t>(pair[half].size(), first + count), kUndefinedRow);
        for (uint32_t row = 0; row < count; ++row)
            pair[half][first + row] = RowOf(message, 1 + row, half);
    }
}

} // namespace sim
