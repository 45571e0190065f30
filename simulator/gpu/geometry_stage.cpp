/*
 * Feeds one primitive at a time to the geometry kernel and turns the vertices that it writes back
 * into primitives. Shade lays the input rows into the payload and runs the kernel, while the
 * message callback gathers what is written in entry_ and emitted_. On generation 6 a message
 * completes a single vertex; later, one shared entry is cut up when the thread ends. Both ways
 * fill the same list, which Shade splits into strips and assembles. The primitives point into
 * emitted_, so they must be used up before the next call.
 */
#include "simulator/gpu/geometry_stage.h"

#include "simulator/gpu/vertex_stage.h"

namespace sim {
namespace {

enum EDispatch : uint32_t { kSingle, kTwoInstances, kTwoPrimitives };

} // namespace

bool CGeometryStage::IsEnabled(const SDrawContext& context) {
    const SDrawContext::Words& w = context.Get(ECommand::ConfigureGeometryStage);
    return context.IsSixth() ? Bit(w[6], 15) : Bit(w[5], 0);
}

CGeometryStage::CGeometryStage(const SDrawContext& context)
    : context_(context), words_(context.Get(ECommand::ConfigureGeometryStage)),
      stage_(context, EStage::Geometry, words_), kernel_(stage_.Kernel(words_[1])) {
    // Shade runs the kernel just once for a primitive, so any value but 0 in this field is
    // refused.
    if (!context.IsSixth() && Bits(words_[5], 19, 15))
        Refuse("a geometry kernel with several instances");
}

std::vector<SPrimitive> CGeometryStage::Shade(const SPrimitive& primitive) {
    const uint32_t dispatch = context_.IsSixth() ? kSingle : Bits(words_[5], 12, 11);
    const uint32_t firstRow = 2 * Bits(words_[4], 9, 4);
    const uint32_t rows = 2 * Bits(words_[4], 16, 11);
    const uint32_t firstData = Bits(words_[4], 3, 0);
    CPayload payload;
    std::fill_n(payload.At(0, firstData), 8 * firstData, 0);
    const uint32_t firstInput = stage_.PushConstants(payload, firstData);
    // The rows of all vertices follow each other without a gap. With four rows a vertex, i = 5 is
    // the second row of the second vertex: it goes into the second half of register firstInput +
    // 2, or, when the kernel takes two primitives, into the first half of register firstInput + 5.
    for (uint32_t i = 0; i < primitive.Count() * rows; ++i) {
        const Vector4& row = RowOf(*primitive.vertices[i / rows], firstRow + i % rows);
        if (dispatch == kTwoPrimitives)
            payload.SetRow(firstInput + i, 0, row);
        else
            payload.SetRow(firstInput + i / 2, i % 2, row);
    }

    entry_.clear();
    emitted_.clear();
    stage_.Run(kernel_, payload, 0x0F, [this](const eu::SMessage& message) {
        context_.IsSixth() ? WriteVertex(message) : WriteEntry(message);
    });

    std::vector<SPrimitive> primitives;
    std::vector<const Vertex*> strip;
    for (const SEmitted& next : emitted_) {
        strip.push_back(&next.vertex);
        // The last vertex closes its strip even without a mark; otherwise the vertices behind the
        // last mark would be lost. The vertex that closes a strip also decides its topology.
        if (next.endsStrip || &next == &emitted_.back()) {
            std::ranges::copy(Assemble(next.topology, strip), std::back_inserter(primitives));
            strip.clear();
        }
    }
    if (Bit(words_[5], 10)) {
        ++context_.counters.geometryRuns;
        context_.counters.geometryPrimitives += primitives.size();
    }
    return primitives;
}

void CGeometryStage::StoreRow(uint32_t row, const Vector4& value) {
    // The field holds one less than the number of steps, which are 8 rows on generation 6 and 4
    // rows later: a 2 means 24 or 12 rows.
    const uint32_t entryRows =
        context_.IsSixth() ? 8 * (Bits(context_.Get(ECommand::PartitionUrb)[2], 2, 0) + 1)
                           : 4 * (Bits(context_.Get(ECommand::ReserveGeometryUrb)[1], 24, 16) + 1);
    if (row >= entryRows)
        Refuse("row ", row, " is written, but the URB entry has ", entryRows);
    // Rows may come in any order and with gaps. The entry never shrinks here, so a low row written
    // late doesn't cut off the higher ones.
    entry_.resize(std::max<size_t>(entry_.size(), row + 1), RowOf(Vertex(), 0));
    entry_[row] = value;
}

// On generation 6 each vertex has a URB entry of its own, whose header says where it stands in its
// strip.
void CGeometryStage::WriteVertex(const eu::SMessage& message) {
    const uint32_t d = message.descriptor;
    // The answer is the handle of the next URB entry, always 0.
    std::ranges::fill(message.response, 0);
    const bool isWrite = Bits(d, 3, 0) == 0;
    if (!isWrite)
        return;
    // The first register is the header and each one behind it holds two rows, so three registers
    // bring four rows. The offset in the descriptor counts pairs of rows too.
    const uint32_t rows = 2 * (message.payload.size() / eu::kRegisterSize - 1);
    for (uint32_t i = 0; i < rows; ++i)
        StoreRow(2 * Bits(d, 9, 4) + i, RowOf(message, 1 + i / 2, i % 2));
    const bool isComplete = Bit(d, 15), isUsed = Bit(d, 14);
    const uint32_t control = message.Get<uint32_t>(0, 2);
    // A vertex may take several writes, so its rows stay in the entry until a message is marked
    // complete. A complete entry that isn't marked as used is dropped, but is still cleared, or
    // its rows would turn up in the next vertex.
    if (isComplete && isUsed)
        emitted_.push_back({entry_, Bits(control, 6, 2), Bit(control, 0)});
    if (isComplete)
        entry_.clear();
}

// From generation 7 on all vertices share one URB entry; the last message tells their number.
void CGeometryStage::WriteEntry(const eu::SMessage& message) {
    const uint32_t d = message.descriptor;
    if (Bits(d, 2, 0) > 1)
        Refuse("URB message ", std::hex, d, " is no write");
    const bool isOneRow = Bits(d, 2, 0) == 1;
    const uint32_t offset = Bits(d, 13, 3) + (Bit(d, 16) ? message.Get<uint32_t>(0, 3) : 0);
    const uint32_t rowsEach = Bit(d, 14) || isOneRow ? 1 : 2;
    const uint32_t rows = rowsEach * (message.payload.size() / eu::kRegisterSize - 1);
    // The offset counts single rows in a one-row message and pairs in the others: offset 3 begins
    // at row 3 or at row 6.
    for (uint32_t i = 0; i < rows; ++i)
        StoreRow(
            (isOneRow ? offset : 2 * offset) + i, RowOf(message, 1 + i / rowsEach, i % rowsEach));
    if (message.endsThread)
        CutEntry(Bits(message.Get<uint32_t>(0, 2), 15, 0));
}

// Cuts the entry into vertices. It begins with a bit for each vertex behind which its strip ends.
void CGeometryStage::CutEntry(uint32_t vertexCount) {
    // The control rows come before the vertices even if bit 24 keeps them from being read as cuts.
    // With two control rows and three rows a vertex, vertex 2 begins at row 8.
    const uint32_t controlRows = 2 * Bits(words_[5], 23, 20);
    const bool hasCuts = controlRows && !Bit(words_[5], 24);
    const uint32_t vertexRows = Bits(words_[4], 28, 23) + 1;
    for (uint32_t i = 0; i < vertexCount; ++i) {
        SEmitted& next = emitted_.emplace_back();
        for (uint32_t row = 0; row < vertexRows; ++row)
            next.vertex.push_back(RowOf(entry_, controlRows + i * vertexRows + row));
        next.topology = Bits(words_[4], 22, 17);
        // One row holds the bits of 128 vertices in four words: the bit of vertex 133 is bit 5 of
        // word 0 in row 1.
        next.endsStrip = hasCuts && Bit(AsWord(RowOf(entry_, i / 128)[i / 32 % 4]), i % 32);
    }
}

} // namespace sim
