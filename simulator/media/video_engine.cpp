#include "simulator/media/video_engine.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/encoding.h"

namespace sim {
namespace {

constexpr uint32_t kMpeg2 = 0;
constexpr uint32_t kErrorRegister = 0x12400;

// Whether a slice's records of macroblocks are still empty. They are the work of kernels, and none
// runs here.
bool IsUnwritten(std::span<const uint8_t> records) {
    constexpr size_t kRecordSize = 64;
    return records.size() >= kRecordSize && std::ranges::max(records.first(kRecordSize)) == 0;
}

} // namespace

void CVideoEngine::Run(std::vector<SVideoCommand> commands) {
    RunLevel(std::move(commands), false);
    FinishPicture();
}

void CVideoEngine::FinishPicture() {
    const SVideoCommand* mode = picture_.Find("PipeMode");
    if (mode && Bit((*mode)[1], 4))
        EncodePicture(picture_, leftData_);
    else if (mode && !decodePicture)
        Refuse("a picture to decode, in a program that has not set CVideoEngine::decodePicture");
    else if (mode)
        decodePicture(picture_, codec_, leftData_);
    picture_.commands.clear();
}

void CVideoEngine::RunLevel(std::vector<SVideoCommand> commands, bool isSecondLevel) {
    for (SVideoCommand& command : commands) {
        if (command.name == "PipeMode")
            FinishPicture();
        try {
            Execute(command);
        } catch (const eu::CRefusal& refusal) {
            Refuse(command.name, ": ", refusal.what());
        }
        if (log_)
            log_->push_back(command);
        picture_.commands.push_back(command);
        if (command.name == "ConditionalEnd" && EndsHere(command))
            return;
        if (command.name != "JumpToBatch")
            continue;
        if (isSecondLevel)
            Refuse("a batch of the third level");
        const auto batch = memory_.From(Above(command[1], 2), "the batch").bytes;
        if (!std::exchange(awaitsMacroblocks_, false) || !IsUnwritten(batch))
            RunLevel(ReadSecondLevelVideoBatch(batch), true);
    }
}

bool CVideoEngine::EndsHere(const SVideoCommand& command) const {
    uint32_t value;
    std::memcpy(&value, memory_.From(Above(command[2], 3), "the condition").Read(0, 4), 4);
    return value <= command[1];
}

uint32_t CVideoEngine::ReadRegister(uint32_t reg) const {
    const auto found = registers_.find(reg);
    return reg == kErrorRegister ? errors_ : found != registers_.end() ? found->second : 0;
}

void CVideoEngine::Execute(SVideoCommand& command) {
    const std::string_view name = command.name;
    const size_t length = command.words.size();
    if (name == "Macroblock") {
        if (length == 13)
            CheckMpeg2Position(Bits(command[8], 7, 0), Bits(command[8], 15, 8), 1);
        Fetch(command, coefficients_, Bits(command[4], 28, 0), Bits(command[3], 11, 0));
    } else if (name == "Mpeg2SliceData") {
        CheckMpeg2Position(
            Bits(command[3], 30, 24), Bits(command[3], 22, 16), Bits(command[3], 14, 8));
        Fetch(command, bitstream_, Bits(command[2], 28, 0), Bits(command[1], 16, 0));
    } else if (name == "AvcSliceData" || name == "Vc1SliceData" || name == "JpegScan") {
        Fetch(command, bitstream_, Bits(command[2], 28, 0), Bits(command[1], 23, 0));
    } else if (name == "WriteMemory") {
        memory_.Store(Above(command[2], 2), command[3]);
    } else if (name == "SaveRegister") {
        memory_.Store(Above(command[2], 2), ReadRegister(command[1]));
    } else if (name == "VideoFlush" && Bits(command[0], 15, 14) == 1) {
        memory_.Store(Above(command[1], 3), command[2]);
    } else if (name == "InsertBits") {
        if (length < 3 || Bits(command[1], 13, 8) - 1 >= 32)
            Refuse("no bits, or more than the last word has");
        awaitsMacroblocks_ = Bit(command[1], 2);
    } else if (name == "PipeMode") {
        codec_ = Bits(command[1], 1, 0);
    } else if (name == "VideoSurface") {
        // The size of the surface that a picture must have room for. It ends with the last row that
        // the command names: the last of its first chroma plane, if any.
        const uint32_t height =
            (isGeneration6_ ? Bits(command[2], 31, 19) : Bits(command[2], 31, 18)) + 1;
        const uint32_t chromaEnd = Bit(command[3], 27) ? Bits(command[4], 13, 0) + height / 2 : 0;
        surfaceBytes_ = std::max(height, chromaEnd) * (Bits(command[3], 19, 3) + 1);
    } else if (name == "PipeBuffers") {
        CheckTargets(CPipeBuffers(command));
    } else if (name == "IndirectBases") {
        const auto range = [&](uint32_t which) {
            const uint32_t word = 1 + which * (length == 26 ? 5 : 2);
            return SRange{
                Above(command[word], 12), Above(command[word + (length == 26 ? 3 : 1)], 12)};
        };
        bitstream_ = range(0);
        coefficients_ = range(2);
    } else if (name == "Mpeg2Picture") {
        mpeg2Columns_ = Bits(command[3], 15, 0) + (length == 13);
        mpeg2Rows_ =
            (Bits(command[3], 31, 16) + (length == 13)) / (Bits(command[1], 13, 12) == 3 ? 1 : 2);
    } else if (name == "CopyBases") {
        copySource_ = {Above(command[1], 12), Above(command[2], 12)};
        copyDestination_ = Above(command[3], 12);
    } else if (name == "Copy") {
        const auto source = Read(copySource_, Bits(command[2], 27, 0), Bits(command[1], 22, 0));
        const SRegion destination = memory_.From(copyDestination_, "the destination");
        // The copy counts as the picture that was copied, so that later pictures can refer to it.
        if (const auto copied = leftData_.targets.find(copySource_.start);
            copied != leftData_.targets.end())
            leftData_.targets[copyDestination_] = copied->second;
        else
            leftData_.targets.erase(copyDestination_);
        std::memmove(destination.Write(Bits(command[3], 27, 0), source.size()), source.data(),
            source.size());
    }
}

std::span<const uint8_t> CVideoEngine::Read(SRange range, uint32_t offset, uint32_t size) const {
    if (range.end && uint64_t{range.start} + offset + size > range.end)
        Refuse(size, " bytes at ", offset, " end behind the upper bound");
    return {memory_.From(range.start, "the data").Read(offset, size), size};
}

void CVideoEngine::Fetch(
    SVideoCommand& command, SRange range, uint32_t offset, uint32_t size) const {
    if (codec_ == ~0u)
        Refuse("no pipe mode has come");
    if (size) {
        const auto bytes = Read(range, offset, size);
        command.data.assign(bytes.begin(), bytes.end());
    }
}

void CVideoEngine::CheckTargets(const CPipeBuffers& buffers) const {
    for (const uint32_t address : {buffers.BeforeDeblocking(), buffers.AfterDeblocking()}) {
        if (address)
            memory_.From(address, "the target").Write(0, surfaceBytes_);
    }
    if (const uint32_t address = buffers.PictureToEncode())
        memory_.From(address, "the picture to encode").Read(0, surfaceBytes_);
    for (uint32_t store = 0; store < buffers.kReferences; ++store) {
        if (const uint32_t address = buffers.Reference(store))
            memory_.From(address, "a reference").Read(0, surfaceBytes_);
    }
}

void CVideoEngine::CheckMpeg2Position(uint32_t column, uint32_t row, uint32_t count) const {
    if (codec_ != kMpeg2 || column >= mpeg2Columns_ || row >= mpeg2Rows_ ||
        row * mpeg2Columns_ + column + count > mpeg2Columns_ * mpeg2Rows_)
        Refuse(
            count, " macroblocks from column ", column, " of row ", row, " are not in the picture");
}

} // namespace sim
