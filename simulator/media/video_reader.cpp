#include "simulator/media/video_reader.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "simulator/gpu/bits.h"

namespace sim {
namespace {

constexpr uint32_t kHeaderWords = 4;
constexpr uint32_t kPage = 4096;

struct SForm {
    uint32_t opcode; // the upper half of the command's first word
    std::string_view name;
    // The lengths in words that the command may have; without any, every length is right.
    std::array<uint32_t, 3> lengths;
    uint32_t firstAddress = 0;
    uint32_t keptBits = 6;
};

constexpr SForm kForms[] = {
    {0x0500, "EndBatch", {1}},
    {0x1000, "WriteMemory", {4}, 2, 2},
    {0x1100, "SetRegister", {3}},
    {0x1200, "SaveRegister", {3}, 2, 2},
    {0x1300, "VideoFlush", {3, 4}, 1, 3},
    {0x1880, "JumpToBatch", {2}, 1, 2},
    {0x1B00, "ConditionalEnd", {3}, 2, 3},
    {0x7000, "PipeMode", {4, 5}},
    {0x7001, "VideoSurface", {6}},
    {0x7002, "PipeBuffers", {24, 25, 58}, 1},
    {0x7003, "IndirectBases", {11, 26}, 1, 12},
    {0x7004, "BitstreamBuffers", {4, 10}, 1},
    {0x7007, "QuantMatrix", {18}},
    {0x7008, "ForwardQuantMatrix", {34}},
    {0x7029, "Macroblock", {13, 18}},
    {0x7048, "InsertBits", {}},
    {0x7100, "AvcPicture", {13, 16, 17}},
    {0x7101, "QuantMatrix", {58}},
    {0x7102, "AvcDirectMode", {69, 55}, 1},
    {0x7103, "AvcSlice", {11}},
    {0x7104, "AvcReferences", {10}},
    {0x7105, "AvcWeights", {98}},
    {0x7125, "AvcPictureIds", {10}},
    {0x7126, "AvcFrameStores", {11, 27}},
    {0x7127, "AvcNextSlice", {3}},
    {0x7128, "AvcSliceData", {6}},
    {0x7142, "ForwardQuantMatrix", {113}},
    {0x7148, "InsertBits", {}},
    {0x7149, "AvcMacroblock", {11}},
    {0x7200, "Vc1Picture", {6}},
    {0x7201, "Vc1Prediction", {7, 6}},
    {0x7202, "Vc1DirectMode", {3, 7}, 1},
    {0x7220, "Vc1ShortPicture", {5}},
    {0x7221, "Vc1Picture", {6}},
    {0x7228, "Vc1SliceData", {4, 5}},
    {0x7300, "Mpeg2Picture", {4, 13}},
    {0x7301, "QuantMatrix", {18}},
    {0x7328, "Mpeg2SliceData", {5}},
    {0x7343, "Mpeg2SliceGroup", {8}},
    {0x7349, "Mpeg2Macroblock", {9}},
    {0x7600, "CopyBases", {4}, 1, 12},
    {0x7608, "Copy", {8}},
    {0x7700, "JpegPicture", {3}},
    {0x7702, "JpegHuffman", {53}},
    {0x7728, "JpegScan", {6}},
};

uint32_t OpcodeOf(uint32_t header) {
    return Bits(header, 30, 16) & (Bits(header, 30, 29) ? 0x7FFF : 0x7F80);
}

uint32_t LengthOf(uint32_t header) {
    if (Bit(header, 31))
        return Bits(header, 7, 0) + 2;
    if (Bits(header, 30, 29))
        return Bits(header, 15, 0) + 2;
    return Bits(header, 28, 23) < 0x10 ? 1 : Bits(header, 5, 0) + 2;
}

const SForm& FormOf(uint32_t header) {
    const SForm* form = std::ranges::find(kForms, OpcodeOf(header), &SForm::opcode);
    if (form == std::end(kForms) || Bit(header, 31))
        Refuse("no command of the video engine begins with ", std::hex, header);
    if (form->lengths[0] && !std::ranges::count(form->lengths, LengthOf(header)))
        Refuse(form->name, " of ", LengthOf(header), " words");
    return *form;
}

// Answers the address of an offset in an allocation. One that is an upper bound may lie at the end
// of the allocation's last page.
uint32_t Resolve(const SBatch& batch, uint32_t index, uint32_t offset, bool mayBeBound) {
    if (index >= batch.allocations.size() || !batch.allocations[index].address)
        Refuse("an address in entry ", index, " of the allocation list, which is empty");
    const SListedMemory& memory = batch.allocations[index];
    const size_t size = memory.bytes.size();
    if (mayBeBound ? offset > (size + kPage - 1) / kPage * kPage : offset >= size)
        Refuse("an address ", offset, " bytes into an allocation of ", size);
    return memory.address + offset;
}

void ApplyBlock(const SBatch& batch, std::span<const uint32_t> block, SVideoCommand& command) {
    const SForm& form = FormOf(command[0]);
    if (OpcodeOf(block[0]) != form.opcode || !form.firstAddress || block.size() % 2 == 0)
        Refuse("the block ", std::hex, block[0], " before ", form.name);
    uint32_t word = form.firstAddress;
    for (size_t i = 1; i < block.size(); i += 2) {
        const bool hasBound = Bit(block[i], 29);
        if (word + hasBound >= command.words.size())
            Refuse("more addresses than ", form.name, " has");
        if (Bit(block[i], 31)) {
            const uint32_t index = Bits(block[i], 15, 0);
            const uint32_t kept = Bits(command[word], form.keptBits - 1, 0);
            command.words[word] = Resolve(batch, index, block[i + 1], false) | kept;
            if (hasBound && command[word + 1])
                command.words[word + 1] = Resolve(batch, index, command[word + 1], true);
        }
        word += 1 + hasBound;
    }
}

} // namespace

std::vector<SVideoCommand> ReadVideoBatch(
    const SBatch& batch, std::span<const D3DDDI_PATCHLOCATIONLIST> patches) {
    std::vector<uint32_t> words = batch.words;
    if (words.size() < kHeaderWords || (words[0] & ~kRepeatsTail) != kMediaHeader)
        Refuse("a batch without a header");
    std::vector<bool> isPatched(words.size());
    for (const D3DDDI_PATCHLOCATIONLIST& patch : patches) {
        if (patch.PatchOffset % 4 || patch.PatchOffset / 4 >= words.size())
            Refuse("a patch at byte ", patch.PatchOffset);
        words[patch.PatchOffset / 4] =
            Resolve(batch, patch.AllocationIndex, patch.AllocationOffset, true);
        isPatched[patch.PatchOffset / 4] = true;
    }

    std::vector<SVideoCommand> commands;
    std::span<const uint32_t> block;
    for (size_t at = kHeaderWords, length; at < words.size(); at += length) {
        length = LengthOf(words[at]);
        if (at + length > words.size() || isPatched[at])
            Refuse("the command at word ", at, " is cut off or patched over");
        const auto next = std::span(words).subspan(at, length);
        if (Bit(next[0], 31) && block.empty()) {
            block = next;
        } else if (next[0] || !block.empty()) {
            commands.push_back({FormOf(next[0]).name, {next.begin(), next.end()}, {}});
            if (!block.empty())
                ApplyBlock(batch, std::exchange(block, {}), commands.back());
        }
    }
    if (!block.empty())
        Refuse("a block of addresses without its command");
    return commands;
}

SNamedWords NameVideoCommand(std::span<const uint32_t> words) {
    if (!Bit(words[0], 31))
        return {FormOf(words[0]).name, LengthOf(words[0])};
    if (!std::ranges::count(kForms, OpcodeOf(words[0]), &SForm::opcode))
        Refuse("a block of addresses for an unknown command");
    return {"AddressBlock", LengthOf(words[0])};
}

std::vector<SVideoCommand> ReadSecondLevelVideoBatch(std::span<const uint8_t> bytes) {
    std::vector<SVideoCommand> commands;
    for (size_t size; bytes.size() >= 4; bytes = bytes.subspan(size)) {
        uint32_t header;
        std::memcpy(&header, bytes.data(), sizeof header);
        size = 4 * LengthOf(header);
        if (size > bytes.size())
            break;
        if (!header)
            continue;
        SVideoCommand command{FormOf(header).name, std::vector<uint32_t>(size / 4), {}};
        if (command.name == "EndBatch")
            return commands;
        std::memcpy(command.words.data(), bytes.data(), size);
        commands.push_back(std::move(command));
    }
    Refuse("a second-level batch without an end");
}

} // namespace sim
