#include "simulator/media/media_engine.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "simulator/gpu/bits.h"
#include "simulator/gpu/surface_state.h"

namespace sim {
namespace {

using Words = std::vector<uint32_t>;

enum EOpening : uint32_t {
    kIdle = 0x00000000,
    kFlush = 0x02000000,
    kEndBatch = 0x05000000,
    kWriteMemory = 0x10000000,
    kSetRegister = 0x11000000,
    kSaveRegister = 0x12000000,
    kFlushEngine = 0x13000000,
    kJump = 0x18800000,
    kLoadOldConstants = 0x60020000,
    kSetHeapBases = 0x61010000,
    kSelectPipeline = 0x69040000,
    kFrontEnd = 0x70000000,
    kLoadConstants = 0x70010000,
    kLoadDescriptors = 0x70020000,
    kRunObject = 0x71000000,
    kWalkBlocks = 0x71030000,
    kWalkGroups = 0x71050000,
    kBindVeboxTables = 0x74020000,
    kRunVebox = 0x74030000,
    kOldStagedTable = 0x78010000,
    kFlushAndWrite = 0x7A000000,
    kBatchPatchRecord = 0x90000004,
    kStagedTable = 0xF8FE0001,
    kStagedSurface = 0xF8FF0002,
};

enum EEngines { kOld = 1, kRender = 2, kVebox = 4, kBothRenders = 3, kAll = 7 };

constexpr size_t kReadBehindBatch = 512;

struct SForm {
    const char* name;
    uint32_t opening;
    EEngines engines;
    uint32_t words; // the length of the command in words; 0 where it varies
};

constexpr SForm kForms[] = {
    {"Idle", kIdle, kAll, 1},
    {"Flush", kFlush, kBothRenders, 1},
    {"EndBatch", kEndBatch, kAll, 1},
    {"WriteMemory", kWriteMemory, kAll, 0},
    {"SetRegister", kSetRegister, kAll, 3},
    {"SaveRegister", kSaveRegister, kAll, 3},
    {"FlushEngine", kFlushEngine, kVebox, 0},
    {"JumpToBatch", kJump, kAll, 2},
    {"PartitionUrb", 0x60000000, kOld, 3},
    {"ReserveConstantUrb", 0x60010000, kOld, 2},
    {"LoadConstants", kLoadOldConstants, kOld, 2},
    {"SetHeapBases", kSetHeapBases, kBothRenders, 0},
    {"SetSystemKernel", 0x61020000, kBothRenders, 2},
    {"SelectPipeline", kSelectPipeline, kBothRenders, 1},
    {"PointToFrontEnd", kFrontEnd, kOld, 3},
    {"ConfigureComputeFrontEnd", kFrontEnd, kRender, 8},
    {"LoadComputeConstants", kLoadConstants, kRender, 4},
    {"LoadComputeDescriptors", kLoadDescriptors, kRender, 4},
    {"FlushMediaState", 0x70040000, kRender, 2},
    {"RunMediaObject", kRunObject, kBothRenders, 0},
    {"RunExtendedMediaObject", 0x71010000, kOld, 0},
    {"RunRootThread", 0x71020000, kBothRenders, 0},
    {"WalkBlocks", kWalkBlocks, kRender, 0},
    {"WalkGroups", kWalkGroups, kRender, 11},
    {"DescribeVeboxSurface", 0x74000000, kVebox, 6},
    {"BindVeboxTables", kBindVeboxTables, kVebox, 6},
    {"RunVebox", kRunVebox, kVebox, 10},
    {"PointToFixedStates", 0x78000000, kOld, 7},
    {"StagedTable", kOldStagedTable, kOld, 6},
    {"LoadPalette0", 0x79020000, kBothRenders, 0},
    {"SetChromaKey", 0x79040000, kBothRenders, 4},
    {"LoadPalette1", 0x790C0000, kBothRenders, 0},
    {"FlushAndWrite", kFlushAndWrite, kOld, 4},
    {"FlushAndWrite", kFlushAndWrite, kRender, 0},
};

constexpr uint32_t kHeaderWords = 4;
constexpr uint32_t kCompositionWorkload = 11;
constexpr uint32_t kStateUnit = 32;
constexpr uint32_t kRegisterBytes = 32;
constexpr uint32_t kSeventhGeneration = 9;
constexpr uint32_t kTimeRegister = 0x2358;

uint32_t OpeningOf(uint32_t word) {
    return Above(word, Bits(word, 30, 29) ? 16 : 23);
}

const SForm& FormOf(uint32_t word, EEngines engine) {
    for (const SForm& form : kForms) {
        if (form.opening == OpeningOf(word) && form.engines & engine)
            return form;
    }
    Refuse("the unknown command ", std::hex, word);
}

uint32_t LengthOf(const SForm& form, uint32_t word) {
    if (form.words == 1 || form.opening == kJump)
        return form.words;
    const uint32_t highestBit = word >> 27 == 0xE ? 15 : Bits(word, 30, 29) ? 7 : 5;
    const uint32_t length = Bits(word, highestBit, 0) + 2;
    if (form.words && length != form.words)
        Refuse(form.name, " has ", length, " words instead of ", form.words);
    return length;
}

// Generation 6 reads only the first six words of a surface state; more that a driver gives are
// idle.
uint32_t CountStateWords(uint32_t generation) {
    return generation >= kSeventhGeneration ? 8 : 6;
}

std::span<const uint32_t> Take(std::span<const uint32_t>& words, size_t count) {
    if (count > words.size())
        Refuse("a command reaches beyond its buffer");
    const auto taken = words.first(count);
    words = words.subspan(count);
    return taken;
}

class CWalk {
public:
    CWalk(const SMediaSubmission& submission, std::map<uint32_t, uint32_t>& registers)
        : submission_(submission), generation_(submission.generation), registers_(registers),
          engine_(submission.node == kEnhancementNode ? kVebox
                  : generation_ < kGeneration6        ? kOld
                                                      : kRender),
          words_(submission.batch.words), tail_(submission.tail.begin(), submission.tail.end()) {
        run_.node = submission.node;
        run_.header.assign(words_.begin(), words_.begin() + kHeaderWords);
        run_.allocations = submission.batch.allocations;
        if (4 * words_.size() > submission.tailOffset)
            Refuse("the commands reach into the reserved tail");
        for (const D3DDDI_PATCHLOCATIONLIST& patch : submission.patches)
            Patch(patch, submission.tailOffset);
    }

    SMediaBatch Run() {
        Walk(std::span(words_).subspan(kHeaderWords), false);
        return std::move(run_);
    }

private:
    struct SState {
        Words words;
        bool isWritten = false;
        bool isMediaForm = false;
    };

    // ---- Memory

    uint32_t AddressOf(uint32_t index, uint32_t offset) const {
        if (index >= run_.allocations.size() || !run_.allocations[index].address)
            Refuse("entry ", index, " is not in the allocation list");
        if (offset >= run_.allocations[index].bytes.size())
            Refuse("offset ", offset, " lies outside entry ", index);
        return run_.allocations[index].address + offset;
    }

    bool IsListedAsWritten(uint32_t address) const {
        return std::ranges::any_of(run_.allocations, [&](const SListedMemory& memory) {
            return memory.isWritten && address - memory.address < memory.bytes.size();
        });
    }

    std::span<uint8_t> Bytes(uint32_t address, uint64_t size) const {
        const std::span<uint8_t> memory = run_.MemoryAt(address);
        if (size > memory.size())
            Refuse(size, " bytes at ", std::hex, address, " reach beyond their allocation");
        return memory.first(size);
    }

    Words Load(uint32_t address, size_t count) const {
        Words words(count);
        std::ranges::copy(Bytes(address, 4 * count), reinterpret_cast<uint8_t*>(words.data()));
        return words;
    }

    void Store(uint32_t address, std::span<const uint32_t> words) const {
        const std::span<uint8_t> bytes = Bytes(address, words.size_bytes());
        if (!IsListedAsWritten(address))
            Refuse("a store into an allocation that is listed as only read");
        std::memcpy(bytes.data(), words.data(), bytes.size());
    }

    // ---- The kernel-mode driver's part

    void Patch(const D3DDDI_PATCHLOCATIONLIST& patch, uint32_t tailOffset) {
        const uint32_t address = AddressOf(patch.AllocationIndex, patch.AllocationOffset);
        const uint32_t inTail = patch.PatchOffset - tailOffset;
        if (patch.PatchOffset % 4 == 0 && patch.PatchOffset / 4 < words_.size()) {
            words_[patch.PatchOffset / 4] = address;
        } else if (inTail % 4 == 0 && inTail / 4 < tail_.size()) {
            tail_[inTail / 4] = address;
            const auto first = tail_.begin() + Above(inTail, 5) / 4;
            states_[inTail / kStateUnit] = {
                {first, first + 8}, IsListedAsWritten(address), inTail % kStateUnit == 0};
        } else {
            Refuse("a patch entry for byte ", patch.PatchOffset, ", which is not submitted");
        }
    }

    void Stage(uint32_t offset, size_t wordCount) const {
        if (offset + 4 * wordCount > 4 * tail_.size())
            Refuse("offset ", offset, " lies outside the ", 4 * tail_.size(),
                " bytes that the batch reserves");
    }

    void StageTable(uint32_t offset, std::span<const uint32_t> entries) {
        Stage(offset, entries.size());
        tables_[offset].assign(entries.begin(), entries.end());
    }

    void StageState(uint32_t unit, std::span<const uint32_t> words, bool isMediaForm,
        uint32_t address, bool isWritten) {
        Stage(unit * kStateUnit, words.size());
        if (isWritten && !IsListedAsWritten(address))
            Refuse("a surface is written but listed as only read");
        SState& state = states_[unit] = {{words.begin(), words.end()}, isWritten, isMediaForm};
        if (engine_ != kOld)
            state.words.resize(8);
        state.words[isMediaForm ? 0 : 1] = address;
    }

    void StageOldTable(const Words& command, std::span<const uint32_t>& rest) {
        // The command has a word for each stage. The table belongs to the stage whose word is not
        // 0.
        const uint32_t pointer = command[1] ? command[1] : command[5];
        const auto entries = Take(rest, Bits(pointer, 31, 24));
        StageTable(Bits(pointer, 23, 5) * kStateUnit, entries);
        for (const uint32_t entry : entries) {
            if (!Bit(entry, 1))
                continue;
            const auto state = Take(rest, 6);
            const uint32_t address = AddressOf(state[Bit(entry, 2) ? 0 : 1] >> 16, 0);
            StageState(entry >> 5, state, Bit(entry, 2), address, IsListedAsWritten(address));
        }
    }

    // Reads a record that stands for itself. Answers false for one that belongs to the next
    // command.
    bool ReadStandingRecord(std::span<const uint32_t>& rest) {
        if (Above(rest[0], 1) == Above(kStagedTable, 1)) {
            const uint32_t word = Take(rest, 2)[1];
            StageTable(Bits(word, 15, 0) * kStateUnit, Take(rest, word >> 16));
        } else if (rest[0] == kStagedSurface) {
            const auto r = Take(rest, 4);
            const auto state = Take(rest, CountStateWords(generation_));
            if (const uint32_t index = r[1] >> 16) {
                StageState(
                    Bits(r[1], 15, 0), state, Bit(r[3], 3), AddressOf(index, r[2]), Bit(r[3], 0));
            }
        } else if (rest[0] == kBatchPatchRecord) {
            const auto r = Take(rest, 6);
            if (OpeningOf(Take(rest, 4)[0]) != kWriteMemory)
                Refuse("no store follows a record that patches a batch");
            Store(AddressOf(Bits(r[1], 15, 0), r[2]), Words{AddressOf(Bits(r[3], 15, 0), r[4])});
        } else {
            return false;
        }
        return true;
    }

    void Relocate(std::span<const uint32_t> record, Words& w) const {
        const uint32_t opening = OpeningOf(w[0]);
        if (OpeningOf(record[0] & 0x7FFFFFFF) != opening)
            Refuse("this command is not the one that the record before it names");
        if (opening == kSetHeapBases) {
            // The general heap and the indirect data may be absent, the others may not.
            if (const uint32_t general = Bits(record[1], 15, 0))
                w.at(1) |= AddressOf(general, 0);
            if (const uint32_t indirect = Bits(record[2], 31, 16))
                w.at(4) |= AddressOf(indirect, 0);
            w.at(3) |= AddressOf(Bits(record[1], 31, 16), 0);
            w.at(5) |= AddressOf(Bits(record[2], 15, 0), 0);
        } else if (Bits(record[1], 15, 0)) {
            w.at(opening == kJump || opening == kFlushEngine ? 1 : 2) =
                AddressOf(Bits(record[1], 15, 0), record[2]);
        }
    }

    // A command of the first level that has no record may name its allocation itself.
    void ResolveOwnAddress(Words& w) const {
        const uint32_t opening = OpeningOf(w[0]);
        if (engine_ != kOld) {
            if (opening == kWriteMemory && w.at(2) < kFirstAllocationAddress)
                w[2] = AddressOf(w[2] >> 2, 0);
            if (opening == kSetHeapBases && w.at(2) == 1)
                Refuse("the surface states shall lie at address 0");
        } else if (opening == kSetHeapBases) {
            w.at(1) = AddressOf(w.at(1), 0);
        } else if (opening == kJump) {
            w[1] = AddressOf(w[1] >> 20, Bits(w[1], 19, 0));
        } else if (opening == kSaveRegister) {
            w[2] = AddressOf(w[1] >> 19, w[2]);
            w[1] = Bits(w[1], 18, 0);
        } else if (opening == kFlushAndWrite && Bits(w[0], 15, 14)) {
            w[1] = AddressOf(w[1] >> 16, Bits(w[1], 15, 2) * 4);
        }
    }

    // ---- The engine's part

    void Walk(std::span<const uint32_t> rest, bool isSecondLevel) {
        while (!rest.empty()) {
            std::span<const uint32_t> record;
            if (Bit(rest[0], 31)) {
                if (isSecondLevel)
                    Refuse("a record in a second-level batch");
                if (ReadStandingRecord(rest))
                    continue;
                record = Take(rest, 3);
                if (rest.empty())
                    Refuse("the buffer ends with a record");
            }
            const SForm& form = FormOf(rest[0], engine_);
            const auto taken = Take(rest, LengthOf(form, rest[0]));
            Words w(taken.begin(), taken.end());
            if (!record.empty())
                Relocate(record, w);
            else if (!isSecondLevel)
                ResolveOwnAddress(w);

            if (form.opening == kEndBatch) {
                if (isSecondLevel && submission_.readsBehindBatches &&
                    4 * rest.size() < kReadBehindBatch)
                    Refuse("only ", 4 * rest.size(), " bytes behind the end of a batch");
                return;
            }
            if (form.opening != kIdle && form.opening != kRunObject)
                run_.commands.push_back({form.name, w});
            if (form.opening == kOldStagedTable)
                StageOldTable(w, rest);
            else if (form.opening != kJump)
                Execute(form.opening, w);
            else if (isSecondLevel)
                Refuse("a jump from a second-level batch");
            else
                return Walk(Load(Above(w[1], 2), run_.MemoryAt(Above(w[1], 2)).size() / 4), true);
        }
        if (isSecondLevel)
            Refuse("a second-level batch without an end");
    }

    void Execute(uint32_t opening, const Words& w) {
        if (opening != kRunObject && opening != kIdle)
            running_.reset();
        switch (opening) {
        case kWriteMemory:
            return Store(Above(w.at(2), 2), std::span(w).subspan(3));
        case kSetRegister:
            registers_[Above(w[1], 2)] = w[2];
            return;
        case kSaveRegister:
            return Store(Above(w[2], 2), Words{registers_[Bits(w[1], 25, 2) << 2]});
        case kFlushEngine:
            return WriteAfterFlush(Bits(w[0], 15, 14), w, 1);
        case kFlushAndWrite:
            hasWaited_ |= engine_ == kRender && Bit(w[1], 20);
            return WriteAfterFlush(
                Bits(w[engine_ == kOld ? 0 : 1], 15, 14), w, engine_ == kOld ? 1 : 2);
        case kSelectPipeline:
            isMediaSelected_ = Bits(w[0], 1, 0) != 0;
            return;
        case kSetHeapBases:
            if (submission_.waitsBeforeBases && !hasWaited_ && engine_ == kRender)
                Refuse("the heaps' bases change while earlier work is under way");
            dynamicBase_ = engine_ == kOld ? Above(w.at(1), 12) : HeapBase(w.at(3));
            kernelBase_ = engine_ == kOld ? dynamicBase_ : HeapBase(w.at(5));
            indirectBase_ = engine_ == kOld ? 0 : Above(w[4], 12);
            return;
        case kFrontEnd:
            hasFrontEnd_ = true;
            constantRegisters_ = engine_ == kOld ? 0 : Bits(w[4], 15, 0);
            if (engine_ == kOld)
                descriptors_ = run_.MemoryAt(
                    dynamicBase_ + Above(Load(dynamicBase_ + Above(w[2], 5), 3)[2], 4));
            return;
        case kLoadOldConstants:
            constants_ = Bytes(dynamicBase_ + Above(w[1], 6), 64 * (Bits(w[1], 5, 0) + 1));
            return;
        case kLoadConstants:
            if (Bits(w[2], 16, 0) > kRegisterBytes * constantRegisters_)
                Refuse(Bits(w[2], 16, 0), " bytes of constants for ", constantRegisters_,
                    " registers of the URB");
            constants_ = Bytes(dynamicBase_ + w[3], Bits(w[2], 16, 0));
            return;
        case kLoadDescriptors:
            descriptors_ = Bytes(dynamicBase_ + w[3], Bits(w[2], 16, 0));
            return;
        case kRunObject:
            return RunObject(w);
        case kWalkBlocks:
        case kWalkGroups:
            return Dispatch(Bits(w[1], 4, 0));
        case kBindVeboxTables:
        case kRunVebox:
            for (const uint32_t address : std::span(w).subspan(2)) {
                if (address)
                    run_.MemoryAt(address);
            }
        }
    }

    // Writes what a flush asks for. Time goes on by a tick whenever it is written.
    void WriteAfterFlush(uint32_t what, const Words& w, uint32_t addressWord) {
        constexpr uint32_t kValue = 1;
        if (what == kValue)
            Store(Above(w.at(addressWord), 3), std::span(w).subspan(addressWord + 1));
        else if (what)
            Store(Above(w.at(addressWord), 3), Words{++registers_[kTimeRegister], 0});
    }

    void RunObject(const Words& w) {
        const size_t headerWords = engine_ == kOld ? 4 : 6;
        if (w.size() < headerWords)
            Refuse("a media object of ", w.size(), " words");
        const uint32_t index = Bits(w[1], engine_ == kOld ? 6 : 5, 0);
        if (running_ != index)
            Dispatch(index);
        running_ = index;
        if (indirectBase_ && Bits(w[2], 16, 0))
            Bytes(indirectBase_, uint64_t{w[3]} + Bits(w[2], 16, 0));
        run_.dispatches.back().objectHeads.emplace_back(w.begin(), w.begin() + headerWords);
        run_.dispatches.back().objects.emplace_back(w.begin() + headerWords, w.end());
    }

    void Dispatch(uint32_t index) {
        hasWaited_ = false;
        const bool isOld = engine_ == kOld;
        const size_t size = isOld ? 16 : 32;
        if (!isMediaSelected_ || !hasFrontEnd_ || (index + 1) * size > descriptors_.size())
            Refuse("a kernel is started without the pipeline, the front end or its descriptor ",
                index);
        SMediaDispatch& dispatch = run_.dispatches.emplace_back();
        Words& d = dispatch.descriptor;
        d.resize(size / 4);
        std::memcpy(d.data(), &descriptors_[index * size], size);

        const std::span kernel = Bytes(kernelBase_ + Above(d[0], 6), 16);
        dispatch.kernel.assign(kernel.begin(), kernel.end());
        const size_t first = 32 * (isOld ? Bits(d[1], 25, 20) : Bits(d[4], 15, 0));
        const size_t length = 32 * (isOld ? Bits(d[1], 31, 26) : Bits(d[4], 31, 16));
        if (first + length > constants_.size())
            Refuse("a kernel reads constants that are not loaded");
        dispatch.constants.assign(constants_.begin() + first, constants_.begin() + first + length);
        dispatch.samplers = Load(dynamicBase_ + Above(d[2], 5), 64);
        dispatch.heap = run_.MemoryAt(dynamicBase_);

        const Words entries = TableAt(Above(d[3], 5));
        // The marks in a binding table tell which entries count. Without any marks, those count
        // whose surface states are in the batch.
        const bool hasMarks =
            std::ranges::any_of(entries, [](uint32_t entry) { return Bits(entry, 4, 0) != 0; });
        for (uint32_t entry = 0; entry < entries.size(); ++entry) {
            if (const auto state = states_.find(entries[entry] >> 5);
                !hasMarks && state != states_.end())
                dispatch.surfaces[entry] = Decode(state->second, state->second.isMediaForm);
            if (!Bit(entries[entry], 1))
                continue;
            if (!states_.contains(entries[entry] >> 5))
                Refuse("entry ", entry, " of a binding table has no surface state");
            dispatch.surfaces[entry] =
                Decode(states_.at(entries[entry] >> 5), Bit(entries[entry], 2));
        }
    }

    // Answers a binding table. One in the tail doesn't tell its length: it is taken to end where
    // the states begin, or at the first word that is no entry. Entries without marks name one state
    // after the other, whether it has come or not.
    Words TableAt(uint32_t offset) const {
        if (tables_.contains(offset))
            return tables_.at(offset);
        Words entries;
        const size_t end = states_.empty() ? 0 : states_.begin()->first * kStateUnit;
        const auto isEntry = [&](size_t at) {
            if (tail_[offset / 4] && Bits(tail_[offset / 4], 4, 0) == 0)
                return tail_[at] == tail_[offset / 4] + entries.size() * kStateUnit;
            return !tail_[at] || states_.contains(tail_[at] >> 5);
        };
        for (size_t at = offset / 4; at < end / 4 && isEntry(at); ++at)
            entries.push_back(tail_[at]);
        return entries;
    }

    SBoundSurface Decode(const SState& state, bool isMediaForm) const {
        const Words& s = state.words;
        SBoundSurface surface = {s, s[isMediaForm ? 0 : 1], {}, state.isWritten, isMediaForm};
        surface.memory = run_.MemoryAt(surface.address);
        const uint64_t lastRow =
            isMediaForm ? DecodeMediaForm(surface) : DecodePlainForm(s, surface);
        // Surface states of the old engine don't tell of tiles.
        if (engine_ == kOld)
            surface.tiling = ETiling::Linear;
        // In tiled memory a plane may begin amid a row of tiles, which must lie in the allocation
        // as a whole.
        if (surface.tiling == ETiling::Linear) {
            Bytes(surface.address, lastRow * surface.pitch + 1);
        } else {
            const uint32_t tileRows = TileHeight(surface.tiling);
            Bytes(surface.address, lastRow / tileRows * tileRows * surface.pitch + kTileBytes);
        }
        return surface;
    }

    // DecodeMediaForm and DecodePlainForm read the two forms of a surface state, and answer the
    // last row of the surface.
    uint64_t DecodeMediaForm(SBoundSurface& surface) const {
        constexpr ETiling kTilings[] = {ETiling::Linear, ETiling::Linear, ETiling::X, ETiling::Y};
        const Words& s = surface.words;
        const bool isSeventh = generation_ >= kSeventhGeneration;
        surface.format = Bits(s[2], 31, 28);
        surface.width = (isSeventh ? Bits(s[1], 17, 4) : Bits(s[1], 18, 6)) + 1;
        surface.height = Bits(s[1], 31, isSeventh ? 18 : 19) + 1;
        surface.pitch = Bits(s[2], isSeventh ? 20 : 19, 3) + 1;
        surface.tiling = kTilings[Bits(s[2], 1, 0)];
        return Bit(s[2], 27) ? Bits(s[3], 13, 0) + (surface.height - 1) / 2 : surface.height - 1;
    }

    uint64_t DecodePlainForm(Words s, SBoundSurface& surface) const {
        constexpr uint32_t kLargestElement = 16;
        SSurfaceState state = SSurfaceState::Decode(s, surface.isWritten, generation_);
        // No element of a buffer is as large as a row. A buffer that says so is described as a
        // surface would be.
        if (state.type == ESurfaceType::Buffer && state.pitch > kLargestElement) {
            s[0] = Bits(s[0], 28, 0) | uint32_t(ESurfaceType::Plane) << 29;
            state = SSurfaceState::Decode(s, surface.isWritten, generation_);
        }
        if (state.type == ESurfaceType::None)
            Refuse("a surface that is none is bound");
        surface.format = state.formatCode;
        surface.width = state.width;
        surface.height = state.height;
        surface.pitch = state.pitch;
        surface.tiling = state.tiling;
        surface.firstColumn = state.origin.x;
        surface.firstRow = state.origin.y;
        return state.type == ESurfaceType::Buffer
                   ? state.width - 1
                   : state.origin.y + uint64_t{state.height - 1} * state.rowStep;
    }

    const SMediaSubmission& submission_;
    const uint32_t generation_;
    std::map<uint32_t, uint32_t>& registers_;
    const EEngines engine_;
    Words words_;
    Words tail_;
    SMediaBatch run_;
    // Binding tables, by their offset in the tail of the command buffer.
    std::map<uint32_t, Words> tables_;
    std::map<uint32_t, SState> states_; // surface states, by their offset, counted in states

    bool hasWaited_ = false;
    bool isMediaSelected_ = false;
    bool hasFrontEnd_ = false;
    uint32_t constantRegisters_ = 0;
    uint32_t dynamicBase_ = 0;
    uint32_t kernelBase_ = 0;
    uint32_t indirectBase_ = 0;
    std::span<uint8_t> constants_;
    std::span<uint8_t> descriptors_;
    std::optional<uint32_t> running_; // the descriptor of the last command, if that was an object
};

} // namespace

uint32_t SBoundSurface::ReadPixel(uint32_t x, uint32_t y) const {
    uint32_t pixel = 0;
    const uint64_t offset =
        TiledOffset(tiling, pitch, (firstColumn + x) * sizeof pixel, firstRow + y);
    std::memcpy(&pixel, memory.subspan(offset, sizeof pixel).data(), sizeof pixel);
    return pixel;
}

std::vector<SMediaCommand> SMediaBatch::Find(std::string_view name) const {
    std::vector<SMediaCommand> found;
    std::ranges::copy_if(commands, std::back_inserter(found),
        [&](const SMediaCommand& command) { return command.name == name; });
    return found;
}

std::span<uint8_t> SMediaBatch::MemoryAt(uint32_t address) const {
    for (const SListedMemory& memory : allocations) {
        if (memory.address && address - memory.address < memory.bytes.size())
            return memory.bytes.subspan(address - memory.address);
    }
    Refuse("address ", std::hex, address, " lies in no listed allocation");
}

// The desktop compositor's batches are for the kernel-mode driver alone.
int32_t GetMediaTailSize(std::span<const uint32_t> words, uint32_t node) {
    if (words.size() < kHeaderWords || Bits(words[0], 19, 0) != kMediaHeader ||
        (node && node != kEnhancementNode) ||
        (Bits(words[3], 15, 12) == kCompositionWorkload && words.size() <= 2 * kHeaderWords))
        return -1;
    return Bits(words[1], 9, 0) * 1024;
}

SNamedWords NameMediaCommand(std::span<const uint32_t> words, uint32_t node, uint32_t generation) {
    if (Above(words[0], 1) == Above(kStagedTable, 1))
        return {"StagedTable", 2 + (words.size() > 1 ? words[1] >> 16 : 0)};
    if (words[0] == kStagedSurface)
        return {"StagedSurface", 4 + CountStateWords(generation)};
    if (words[0] == kBatchPatchRecord)
        return {"BatchPatchRecord", 6};
    if (Bit(words[0], 31))
        return {"AddressRecord", 3};
    const SForm& form = FormOf(words[0], node == kEnhancementNode ? kVebox : kRender);
    return {form.name, LengthOf(form, words[0])};
}

SMediaBatch RunMediaBatch(
    const SMediaSubmission& submission, std::map<uint32_t, uint32_t>& registers) {
    try {
        return CWalk(submission, registers).Run();
    } catch (const std::out_of_range&) {
        Refuse("a command is too short for its fields");
    }
}

} // namespace sim
