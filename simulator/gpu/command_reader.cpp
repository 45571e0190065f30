/*
 * Turns a stream of words into a program of commands whose addresses are filled in. CReader goes
 * through the words once: the opening bits choose a row of the table of forms, row and words give
 * the length, and the words are copied, so that patching leaves the caller's buffer alone. A
 * record waits as the last command of the program until the next one is read and takes its
 * addresses from it. Staged tables and surfaces are instead copied into the local area at once.
 */
#include "simulator/gpu/command_reader.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "simulator/gpu/bits.h"

namespace sim {
namespace {

enum EGenerations { kSixth = 1, kSeventh = 2, kAll = 3 };

// `opening` holds the bits that tell the command, left in their place. `words` is the exact length
// where it is not 0; with 1 no length field is looked at, and with 0 the length field decides
// alone.
struct SForm {
    ECommand kind;
    const char* name;
    uint32_t opening;
    EGenerations generations;
    uint32_t words;
};

// AGAIN makes another row here, while the enumeration in the header drops it. So one kind may have
// several rows, and the first that fits is taken.
constexpr SForm kForms[] = {
#define COMMAND(name, ...) {ECommand::name, #name, __VA_ARGS__},
#define AGAIN COMMAND
#include "simulator/gpu/command_list.inc"
#undef COMMAND
#undef AGAIN
};

constexpr uint32_t kHeaderWords = 4;
constexpr uint32_t kRecordBit = 0x80000000;
constexpr uint32_t kStateAlignment = 32;
constexpr uint32_t kFirstLocalOffset = 64;

// Answers which word of a command an address record replaces; 0 for none.
uint32_t AddressWordOf(ECommand kind) {
    switch (kind) {
    case ECommand::SaveCounterReport:
        return 1;
    case ECommand::FlushAndWrite:
    case ECommand::WriteMemory:
    case ECommand::SaveRegister:
    case ECommand::RestoreRegister:
    case ECommand::BindDepthBuffer:
    case ECommand::BindStencilBuffer:
    case ECommand::BindHierarchicalDepth:
        return 2;
    default:
        return 0;
    }
}

EGenerations GenerationsOf(uint32_t generation) {
    return generation == kGeneration6 ? kSixth : kSeventh;
}

// Bits 31 to 29 tell how far down the opening reaches: in 0x7A000003 they are 3, so the bits from
// 16 up count and 0x7A000000 is looked for. An address record fits by its top bit alone, so rows
// that need an exact opening with that bit must come before it to be found.
const SForm& FormOf(uint32_t word, EGenerations generations) {
    const bool isPipeline = Bits(word, 31, 29) != 0;
    const uint32_t opening = Above(word, isPipeline ? 16 : 23);
    for (const SForm& form : kForms) {
        const bool matches = form.kind == ECommand::AddressRecord ? (word & kRecordBit) != 0
                                                                  : form.opening == opening;
        if (matches && form.generations & generations)
            return form;
    }
    Refuse("an unknown command");
}

// The length field holds the number of words less two, so 3 there means 5 words. The answer may
// exceed the words at hand, which the caller has to check; a staged table with only its first word
// left gets at least 2, which is already too long.
uint32_t CountWords(const SForm& form, std::span<const uint32_t> words) {
    if (form.words == 1)
        return 1;
    uint32_t length = Bits(words[0], form.kind == ECommand::DeclareStreamOutputs ? 8 : 7, 0) + 2;
    if (form.kind == ECommand::StagedTable)
        length += words.size() > 1 ? Bits(words[1], 31, 16) : 0;
    if (form.kind == ECommand::StagedSurface)
        length += 8;
    if (form.words && form.words != length)
        Refuse(form.name, " has ", length, " words instead of ", form.words);
    return length;
}

class CReader {
public:
    // Where no list of allocations is given, the reader makes addresses up.
    CReader(uint32_t generation, const std::vector<SListedMemory>* allocations, uint32_t localSize)
        : generations_(GenerationsOf(generation)), allocations_(allocations) {
        program_.localArea.resize(localSize);
    }

    SProgram Read(std::span<const uint32_t> words, size_t at) {
        while (at < words.size()) {
            try {
                // `at` moves only after ReadOne returns, so on a refusal it still stands at the
                // failing command.
                at += words[at] ? ReadOne(words.subspan(at), 4 * at) : 1;
            } catch (const eu::CRefusal& refusal) {
                const std::span<const SCommand> read = program_.commands;
                Refuse("byte ", 4 * at, ", word ", std::hex, words[at], ": ", refusal.what(),
                    ", behind\n", List(read.last(std::min<size_t>(read.size(), 3))));
            }
        }
        if (PendingRecord())
            Refuse("the buffer ends with a record");
        return std::move(program_);
    }

private:
    size_t ReadOne(std::span<const uint32_t> words, uint32_t offset) {
        const SForm& form = FormOf(words[0], generations_);
        const uint32_t length = CountWords(form, words);
        if (length > words.size())
            Refuse(form.name, " reaches beyond the buffer");
        SCommand command = {form.kind, offset, {words.begin(), words.begin() + length}};
        // The record is looked up before this command is appended: afterwards the last command
        // would be this one, and the pointer could dangle when the vector grows. Idle words are
        // not kept, so they may stand between a record and its command.
        if (const SCommand* record = PendingRecord())
            Relocate(*record, command);
        if (form.kind == ECommand::StagedSurface)
            StageSurface(command.words);
        if (form.kind == ECommand::StagedTable)
            Stage(Bits(words[1], 15, 0), std::span(command.words).subspan(2));
        program_.commands.push_back(std::move(command));
        return length;
    }

    const SCommand* PendingRecord() const {
        if (program_.commands.empty())
            return nullptr;
        const SCommand& last = program_.commands.back();
        const bool isStaged =
            last.kind == ECommand::StagedTable || last.kind == ECommand::StagedSurface;
        return last.IsRecord() && !isStaged ? &last : nullptr;
    }

    // Entry 0 of the allocation list stands for no memory.
    uint32_t AddressOf(uint32_t index, uint32_t offset, uint32_t size = 0) const {
        if (!index)
            return 0;
        if (!allocations_)
            return (index << 20) + offset;
        if (index >= allocations_->size() || !(*allocations_)[index].address)
            Refuse("entry ", index, " is not in the allocation list");
        const SListedMemory& memory = (*allocations_)[index];
        // The sum is made in 64 bits, because in 32 a large offset could wrap around and pass.
        if (uint64_t{offset} + size > memory.bytes.size())
            Refuse(size, " bytes at ", offset, " lie outside entry ", index, " of ",
                memory.bytes.size(), " bytes");
        return memory.address + offset;
    }

    uint32_t EndOf(uint32_t index) const {
        const uint32_t start = AddressOf(index, 0);
        return start && allocations_ ? start + (*allocations_)[index].bytes.size() : start;
    }

    // Turns the index, size and offset in an address record into the first and the last address of
    // that memory.
    void RelocateRange(const uint32_t* record, uint32_t* range) const {
        // The end is inclusive: 0x100 bytes at 0x1000 give 0x1000 and 0x10FF. Entry 0 gives 0 for
        // both.
        range[0] = AddressOf(Bits(record[0], 15, 0), record[2], record[1]);
        range[1] = range[0] ? range[0] + record[1] - 1 : 0;
    }

    void Relocate(const SCommand& record, SCommand& command) const {
        const std::vector<uint32_t>& r = record.words;
        std::vector<uint32_t>& w = command.words;
        const uint32_t lowestBit = Bits(w[0], 31, 29) ? 16 : 23;
        // A record repeats in its upper half, the top bit aside, the opening of the command it
        // belongs to, so a mismatched pair is refused instead of patched.
        if (command.IsRecord() || Above(r[0] & ~kRecordBit, 16) != Above(w[0], lowestBit))
            Refuse("this command is not the one that the record before it names");
        switch (record.kind) {
        case ECommand::HeapRecord:
            RelocateHeap(Bits(r[1], 15, 0), w[1], w[6]);
            RelocateHeap(Bits(r[1], 31, 16), w[3], w[7]);
            RelocateHeap(Bits(r[2], 15, 0), w[5], w[9]);
            // Tables and surface states are staged in the local area, so this heap begins there
            // and not in an allocation. Bit 0 is set whatever the command held.
            w[2] = kLocalAreaAddress | Bits(w[2], 11, 0) | 1;
            break;
        case ECommand::IndexRecord:
            RelocateRange(&r[1], &w[1]);
            break;
        case ECommand::StreamOutputRecord:
            RelocateRange(&r[1], &w[2]);
            break;
        case ECommand::VertexRecords:
            // After its first word a command has four words for each buffer and a record three, so
            // two buffers make 9 and 7 words.
            if (w.size() % 4 != 1 || r.size() != 1 + w.size() / 4 * 3)
                Refuse("vertex buffers and their records differ in number");
            for (size_t i = 0; i < w.size() / 4; ++i)
                RelocateRange(&r[1 + 3 * i], &w[2 + 4 * i]);
            break;
        default:
            if (!AddressWordOf(command.kind))
                Refuse("a record for a command without an address");
            w[AddressWordOf(command.kind)] = AddressOf(Bits(r[1], 15, 0), r[2]);
        }
    }

    void RelocateHeap(uint32_t index, uint32_t& base, uint32_t& bound) const {
        // The low 12 bits of both words stay as the command gave them. They are joined to the
        // address by OR, which needs allocations that begin at multiples of 4096.
        base = AddressOf(index, 0) | Bits(base, 11, 0);
        bound = Above(EndOf(index), 12) | Bits(bound, 11, 0);
    }

    void StageSurface(std::vector<uint32_t>& words) {
        // The span looks into the command's own words, so the addresses written here reach both
        // the program and the local area.
        const std::span state = std::span(words).subspan(4);
        state[1] = AddressOf(Bits(words[1], 31, 16), words[2]);
        if (generations_ == kSeventh)
            state[6] = AddressOf(Bits(words[3], 19, 4), 0) | Bits(state[6], 11, 0);
        Stage(Bits(words[1], 15, 0), state);
    }

    // Places count units of 32 bytes, and place 2, at offset 64, is the lowest one allowed. An
    // empty table returns before the check and may name any place.
    void Stage(uint32_t place, std::span<const uint32_t> words) {
        const size_t offset = place * kStateAlignment;
        if (words.empty())
            return;
        if (offset < kFirstLocalOffset || offset + words.size_bytes() > program_.localArea.size())
            Refuse("offset ", offset, " lies outside the ", program_.localArea.size(),
                " bytes that the batch reserves");
        std::memcpy(&program_.localArea[offset], words.data(), words.size_bytes());
    }

    const EGenerations generations_;
    const std::vector<SListedMemory>* allocations_;
    SProgram program_;
};

} // namespace

const char* NameOf(ECommand kind) {
    // The enumeration is made from the same COMMAND entries, so each kind has a row and the search
    // can't run off the table.
    return std::ranges::find(kForms, kind, &SForm::kind)->name;
}

SProgram ReadBatch(const SBatch& batch, uint32_t generation) {
    if (batch.words.size() < kHeaderWords || batch.words[0] != kBatchHeader)
        Refuse("a batch without its header");
    const uint32_t localSize = Bits(batch.words[1], 9, 0) * 1024;
    return CReader(generation, &batch.allocations, localSize).Read(batch.words, kHeaderWords);
}

SProgram ReadCommands(std::span<const uint32_t> words, uint32_t generation) {
    const size_t first = !words.empty() && words[0] == kBatchHeader ? kHeaderWords : 0;
    return CReader(generation, nullptr, 0x10000).Read(words, first);
}

SNamedWords NameCommand(std::span<const uint32_t> words, uint32_t generation) {
    // The first word is read without a check, so `words` must not be empty.
    const SForm& form = FormOf(words[0], GenerationsOf(generation));
    return {form.name, CountWords(form, words)};
}

std::string List(std::span<const SCommand> commands) {
    std::string text;
    for (const SCommand& command : commands)
        text += List(command.offset, NameOf(command.kind), command.words);
    return text;
}

std::string List(uint32_t offset, std::string_view name, std::span<const uint32_t> words) {
    constexpr size_t kWordsInLine = 10;
    char piece[48];
    std::snprintf(piece, sizeof piece, "%6u  %-24.*s", offset, int(name.size()), name.data());
    std::string text = piece;
    for (size_t i = 0; i < words.size(); ++i) {
        const int indent = i && i % kWordsInLine == 0 ? 32 : 0;
        std::snprintf(piece, sizeof piece, "%s%*s %08X", indent ? "\n" : "", indent, "", words[i]);
        text += piece;
    }
    return text + '\n';
}

} // namespace sim
