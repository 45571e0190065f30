/*
 * Turns a client's stream output declarations into the entries that the hardware command sends,
 * laid out as rows of entries with a column per stream. A declared register is first translated to
 * its row in the vertex; the builder then splits the declaration into single components or joins
 * it to the entry before it. The count of a stream's entries lives in the command itself, where
 * the builder reads and raises it. The command's length comes last, because it depends on the
 * longest stream.
 */
#include "dovr3d/runtime/state/processor/generation7/stream_output_list.h"

#include <algorithm>
#include <bit>

namespace Dovr3D {
namespace {

using V6HDL::Vorn7::DeclareStreamOutputs;
using V6HDL::Vorn7::kStreamCount;
using V6HDL::Vorn7::StreamOutputDeclaration;

constexpr uint32_t kComponentCount = 4;
constexpr uint32_t kDistanceRows = 2;

bool HasDistances(const CShaderOutputDecl& outputs) {
    return std::ranges::any_of(outputs.GetDeclaredIndices(), [&](uint32_t reg) {
        return std::ranges::any_of(outputs.GetRecord(reg).usages, [](EShaderUsage usage) {
            return usage == EShaderUsage::ClipDistance || usage == EShaderUsage::CullDistance;
        });
    });
}

// The declared outputs lie in a vertex without gaps.
uint32_t FindRow(const CShaderOutputDecl& outputs, uint32_t firstRow, uint32_t reg) {
    const std::span<const uint32_t> declared = outputs.GetDeclaredIndices();
    const auto found = std::ranges::find(declared, reg);
    // The position among the declared registers is the row. With registers 0, 2 and 5 declared and
    // a first row of 2, register 5 lies in row 4. An undeclared register gets row 0.
    return found == declared.end() ? 0 : firstRow + static_cast<uint32_t>(found - declared.begin());
}

// Joins `next` to `last` if one entry can say both. On false `last` is unchanged and `next` needs
// its own entry.
bool Merge(StreamOutputDeclaration& last, StreamOutputDeclaration next) {
    if (last.buffer != next.buffer || last.isGap != next.isGap || last.row != next.row)
        return false;
    const uint32_t lastMask = last.componentMask, nextMask = next.componentMask;
    if (last.isGap) {
        // Just the number of bits counts in the mask of a gap. Two words and one make the mask
        // 0b111; three and two exceed an entry.
        const uint32_t words = std::popcount(lastMask) + std::popcount(nextMask);
        if (words <= kComponentCount)
            last.componentMask = (1u << words) - 1;
        return words <= kComponentCount;
    }
    // One declaration writes its components in rising order, and each of them once.
    if (lastMask >> std::countr_zero(nextMask | 1u << kComponentCount))
        return false;
    // Masks 0b0011 and 0b0100 reach this point and become 0b0111, while 0b0011 and 0b0010 do not,
    // as component 1 would come twice. The extra bit above the mask bounds the shift if `nextMask`
    // is empty.
    last.componentMask = lastMask | nextMask;
    return true;
}

class CListBuilder {
public:
    explicit CListBuilder(SStreamOutputDeclarationList& list) : list_(list) {}

    void Append(uint32_t stream, StreamOutputDeclaration declaration) {
        const auto field = DeclareStreamOutputs::EntryCount(stream);
        const uint32_t count = list_.command.Get(field);
        // A full stream drops further entries without an error.
        if (count == DeclareStreamOutputs::kMostEntries)
            return;
        last_ = &(list_.entries[count][stream] = declaration);
        lastStream_ = stream;
        list_.command.Set(field, count + 1);
        // Streams share the rows of the list, so the longest one decides how many are needed.
        list_.entryCount = std::max(list_.entryCount, count + 1);
    }

    void AppendOrMerge(uint32_t stream, StreamOutputDeclaration declaration) {
        if (!last_ || stream != lastStream_ || !Merge(*last_, declaration))
            Append(stream, declaration);
    }

    void AppendComponents(uint32_t stream, StreamOutputDeclaration declaration) {
        for (uint32_t rest = declaration.componentMask; rest; rest &= rest - 1) {
            // `rest & -rest` isolates the lowest bit: 0b1010 gives 0b0010, then 0b1000. A gap of
            // three words gives three entries of mask 1, and an empty mask gives none.
            declaration.componentMask = declaration.isGap ? 1 : rest & -rest;
            Append(stream, declaration);
        }
    }

private:
    SStreamOutputDeclarationList& list_;
    StreamOutputDeclaration* last_ = nullptr;
    uint32_t lastStream_ = 0;
};

} // namespace

std::array<uint32_t, kStreamCount> BuildStreamOutputList(
    std::span<const SStreamOutputDeclaration> declarations, const CShaderOutputDecl& outputs,
    const SStreamOutputListOptions& options, SStreamOutputDeclarationList& list) {
    list = {};
    CListBuilder builder(list);
    const uint32_t firstRow = options.isRasterized && HasDistances(outputs) ? kDistanceRows : 0;
    std::array<uint32_t, kStreamCount> lastRows{};
    for (const SStreamOutputDeclaration& declared : declarations) {
        // Must precede the use of the stream as an index into `lastRows` and the entries.
        if (declared.stream >= kStreamCount)
            continue;
        const auto buffers = DeclareStreamOutputs::Buffers(declared.stream);
        list.command.Set(buffers, list.command.Get(buffers) | 1u << declared.buffer);

        StreamOutputDeclaration declaration;
        declaration.buffer = declared.buffer;
        declaration.componentMask = declared.componentMask;
        declaration.isGap = declared.reg == SStreamOutputDeclaration::kHole;
        declaration.row = declaration.isGap ? 0 : FindRow(outputs, firstRow, declared.reg);
        lastRows[declared.stream] = std::max<uint32_t>(lastRows[declared.stream], declaration.row);
        if (options.isByComponent)
            builder.AppendComponents(declared.stream, declaration);
        else
            builder.AppendOrMerge(declared.stream, declaration);
    }
    if (options.hasFullLength)
        list.entryCount = DeclareStreamOutputs::kMostEntries;
    list.command.Set(DeclareStreamOutputs::kLength,
        V6HDL::HeaderWord(0, DeclareStreamOutputs::kWordCount +
                                 list.entryCount * DeclareStreamOutputs::kEntryWords));
    return lastRows;
}

} // namespace Dovr3D
