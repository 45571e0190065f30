/*
 * Joins components into one block of code and resolves the jumps between them. The linker copies
 * each component behind the last and notes its exports and jumps in a shared table of links, with
 * offsets from the start of the kernel. The order is fixed: first the recipe's components with
 * their dependencies, then the components that are called, and last the jump distances, which need
 * the final place of every target.
 */
#include "media/hw/kernels/kernel_linker.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "services/platform_descriptor.h"

namespace Media {

namespace {

constexpr uint32_t kMostLinks = 99;
// The most components of one kernel. The limit ends dependencies that go round in a circle.
constexpr uint32_t kMostComponents = 512;
constexpr uint32_t kInstructionBytes = 16;

class CLinker {
public:
    explicit CLinker(std::span<uint8_t> code) : code_(code) {}

    uint32_t GetLength() const { return length_; }

    // Copies one component, then calls itself for each dependency, which lands behind it and gets
    // the same patches. After a failure the code and the links are left half done, so the caller
    // must give up the kernel.
    bool Append(
        const CComponentTable& table, uint32_t number, const MediaKernelPatchRecord* patches) {
        const std::span<const uint8_t> component = table.GetCode(number);
        if (component.empty() || component.size() > code_.size() - length_ ||
            ++componentCount_ > kMostComponents)
            return false;
        const std::span<uint8_t> place = code_.subspan(length_, component.size());
        std::ranges::copy(component, place.begin());
        // AddLinks takes length_ as the start of this component, so it must run before length_
        // moves on.
        if (!AddLinks(table.GetLinks(number), place.size()) || (patches && !Patch(place, *patches)))
            return false;
        length_ += place.size();

        return std::ranges::all_of(table.GetLinks(number), [&](const MediaKernelLinkEntry& link) {
            if (!link.IsDependency() || link.IsExport())
                return true;
            const MediaKernelLinkEntry* exported = table.FindExport(link.symbol);
            return exported && Append(table, exported->kernel, patches);
        });
    }

    // Appends the components that are called. Those bring links of their own, which this loop
    // reaches, too.
    bool AppendCallees(const CComponentTable& table) {
        // linkCount_ grows while the loop runs, as Append adds the links of each callee. Exports
        // pass through here as well, but find themselves and append nothing.
        for (uint32_t index = 0; index < linkCount_; ++index) {
            const uint32_t symbol = links_[index].symbol;
            const MediaKernelLinkEntry* exported = table.FindExport(symbol);
            if (!exported)
                return false;
            // The second FindSymbol makes sure that the appended component does export the symbol,
            // since WriteJumps uses the result without a test for null.
            if (!FindSymbol(symbol) &&
                (!Append(table, exported->kernel, nullptr) || !FindSymbol(symbol)))
                return false;
        }
        return true;
    }

    // A jump counts from the instruction behind it, and has its distance in its last word.
    void WriteJumps(uint32_t bytesInUnit) {
        for (const SLink& link : std::span(links_).first(linkCount_)) {
            if (link.isExport)
                continue;
            // A jump at 32 to a target at 128 spans 128 - 32 - 16 = 80 bytes: 5 in units of 16, 10
            // in units of 8. A target at 0 gives -48, or -3 in units of 16.
            const int32_t bytes = FindSymbol(link.symbol)->offset - link.offset - kInstructionBytes;
            // The shift stands for a division, so the unit must be a power of two.
            const int32_t distance = bytes >> std::countr_zero(bytesInUnit);
            std::memcpy(&code_[link.offset + kInstructionBytes - sizeof distance], &distance,
                sizeof distance);
        }
    }

private:
    struct SLink {
        uint32_t symbol;
        uint32_t offset;
        bool isExport;
    };

    // Finds who exports the symbol: where a component stands twice, the later one.
    const SLink* FindSymbol(uint32_t symbol) const {
        for (uint32_t index = linkCount_; index-- > 0;) {
            if (links_[index].isExport && links_[index].symbol == symbol)
                return &links_[index];
        }
        return nullptr;
    }

    bool AddLinks(std::span<const MediaKernelLinkEntry> links, uint32_t size) {
        // Dependencies count towards the limit here although they aren't stored, so the test may
        // refuse slightly early but never late.
        if (linkCount_ + links.size() > kMostLinks)
            return false;
        for (const MediaKernelLinkEntry& link : links) {
            if (link.IsDependency())
                continue;
            // A jump needs its whole instruction inside the component, because WriteJumps later
            // writes into the last four bytes of it. An export may point right behind the code.
            if (link.GetOffset() + (link.IsExport() ? 0 : kInstructionBytes) > size)
                return false;
            links_[linkCount_++] = {link.symbol, length_ + link.GetOffset(), link.IsExport()};
        }
        return true;
    }

    static bool Patch(std::span<uint8_t> component, const MediaKernelPatchRecord& record) {
        for (const SKernelPatch& patch : std::span(record.patches).first(record.patchCount)) {
            // The sums are made in size_t, so that narrow fields can't wrap past the test.
            if (size_t{patch.destination} + patch.length > component.size() ||
                size_t{patch.source} + patch.length > record.data.size())
                return false;
            std::copy_n(record.data.begin() + patch.source, patch.length,
                component.begin() + patch.destination);
        }
        return true;
    }

    std::span<uint8_t> code_;
    uint32_t length_ = 0;
    uint32_t componentCount_ = 0;
    std::array<SLink, kMostLinks> links_;
    uint32_t linkCount_ = 0;
};

uint32_t GetJumpUnit(uint32_t generation) {
    // This test must come first, as 7.5 would also pass the one for 5.75 and later.
    if (generation == Dovr3D::kGeneration7_5)
        return 1;
    return generation >= Dovr3D::kGeneration5_75 ? kInstructionBytes / 2 : kInstructionBytes;
}

} // namespace

uint32_t MediaHw_BuildKernel(const SKernelRecipe& recipe, SComponentTables tables,
    uint32_t generation, std::span<uint8_t> code) {
    CLinker linker(code);
    for (const SKernelRecipe::SComponent& component :
        std::span(recipe.components).first(recipe.componentCount)) {
        const CComponentTable* table = component.isSecondary ? tables.secondary : &tables.primary;
        const MediaKernelPatchRecord* patches =
            component.patchRecord < 0 ? nullptr : &recipe.patchRecords[component.patchRecord];
        if (!table || !linker.Append(*table, component.kernel, patches))
            return 0;
    }
    // Callees are looked up in the primary table alone, even for components that came from the
    // secondary one.
    if (!linker.AppendCallees(tables.primary))
        return 0;
    linker.WriteJumps(GetJumpUnit(generation));
    return linker.GetLength();
}

} // namespace Media
