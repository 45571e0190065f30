// Inside the metrics facility: the words of a command and of its answer, and the commands by name.
//
// The tool knows the numbers and the least sizes of the commands. Where their arguments and answers
// lie within those sizes is our own choice.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

enum class EMetricsCommand : uint32_t {
    SetCollection = 1,
    CountReference = 2,
    StartStatistics = 3,
    StopStatistics = 4,
    SetOverride = 7,
    StoreCounters = 10,
    StoreFirstRegisters = 11,
    InstallCounters = 13,
    AskDriver = 14,
    ArmSampling = 15,
    RunSampling = 16,
    StoreSampling = 18,
    StoreStream = 19,
    StoreSecondRegisters = 20,
    StoreSamplingValue = 26,
};

enum class EMetricsSubcommand : uint32_t {
    ReadState = 1,
    ReadRegisterList = 4,
    LearnArchitecture = 6,
    CountReference = 7,
    ReadSampling = 9,
    ReadStream = 10,
    ReadRegisters = 11,
};

// Buffers come from the tool: they need not be aligned, and what lies behind their end reads as 0.
class CCommandInput {
public:
    explicit CCommandInput(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool Has(uint32_t wordCount) const { return bytes_.size() >= wordCount * sizeof(uint32_t); }

    uint32_t GetWord(uint32_t index) const {
        uint32_t word = 0;
        Copy(index, &word, sizeof word);
        return word;
    }
    uint64_t GetLongWord(uint32_t index) const {
        return uint64_t{GetWord(index + 1)} << 32 | GetWord(index);
    }

    // Fills an object with what stands from a word on.
    template <class Object>
    void Read(uint32_t index, Object& object) const {
        Copy(index, &object, sizeof object);
    }

private:
    void Copy(uint32_t index, void* destination, size_t size) const {
        const size_t offset = index * sizeof(uint32_t);
        std::memset(destination, 0, size);
        if (offset < bytes_.size())
            std::memcpy(
                destination, bytes_.data() + offset, std::min(size, bytes_.size() - offset));
    }

    std::span<const uint8_t> bytes_;
};

// What would lie behind the end of the answer is left out.
class CCommandOutput {
public:
    explicit CCommandOutput(std::span<uint8_t> bytes) : bytes_(bytes) {}

    template <class Object>
    void Write(uint32_t index, const Object& object) {
        Copy(index, &object, sizeof object);
    }

    // Writes the path into a field of kPathLength characters, zeroed behind the text.
    void WritePath(uint32_t index, std::u16string_view path) {
        char16_t field[kPathLength] = {};
        path.copy(field, kPathLength - 1);
        Write(index, field);
    }

    static constexpr uint32_t kPathLength = 1024;
    static constexpr uint32_t kPathWords = kPathLength * sizeof(char16_t) / sizeof(uint32_t);

private:
    void Copy(uint32_t index, const void* source, size_t size) {
        const size_t offset = index * sizeof(uint32_t);
        if (offset < bytes_.size())
            std::memcpy(bytes_.data() + offset, source, std::min(size, bytes_.size() - offset));
    }

    std::span<uint8_t> bytes_;
};
