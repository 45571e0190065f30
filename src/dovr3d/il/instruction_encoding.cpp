// The encoded form of an instruction: its fields one after another, little-endian and unaligned,
// each present only when the fields before it say so. TransferFields is the one description of it;
// writing, reading and measuring differ in what they do with a field.

#include <algorithm>
#include <bit>
#include <cstring>

#include "dovr3d/il/shader_instruction.h"
#include "services/result.h"

namespace Dovr3D {

static_assert(std::endian::native == std::endian::little);

namespace {

class CFieldWriter {
public:
    static constexpr bool kReads = false;

    explicit CFieldWriter(uint8_t* position) : position_(position) {}

    template <class Field>
    void Transfer(const Field& field) {
        std::memcpy(position_, &field, sizeof field);
        position_ += sizeof field;
    }

private:
    uint8_t* position_;
};

// A field that the bytes don't reach keeps its value and makes the reader fail.
class CFieldReader {
public:
    static constexpr bool kReads = true;

    explicit CFieldReader(std::span<const uint8_t> encoded) : rest_(encoded) {}

    template <class Field>
    void Transfer(Field& field) {
        if (rest_.size() < sizeof field) [[unlikely]] {
            rest_ = {};
            hasFailed_ = true;
            return;
        }
        std::memcpy(&field, rest_.data(), sizeof field);
        rest_ = rest_.subspan(sizeof field);
    }

    bool HasFailed() const { return hasFailed_; }
    size_t GetRestSize() const { return rest_.size(); }

private:
    std::span<const uint8_t> rest_;
    bool hasFailed_ = false;
};

class CFieldCounter {
public:
    static constexpr bool kReads = false;

    template <class Field>
    void Transfer(const Field&) {
        size_ += sizeof(Field);
    }

    uint32_t GetSize() const { return size_; }

private:
    uint32_t size_ = 0;
};

} // namespace

// Goes through all fields that follow the opcode token and the source count.
template <class Instruction, class Stream>
void CShaderInstruction::TransferFields(Instruction& instruction, Stream& stream) {
    const EShaderOpcode opcode = instruction.GetOpcode();
    const auto transferRelativeIndex = [&stream](auto& index) {
        stream.Transfer(index.relative);
        if (index.relative.HasIndexOffset())
            stream.Transfer(index.relativeOffset);
    };

    const uint32_t destinationCount = instruction.GetDestinationOperandCount();
    for (uint32_t slot = 0; slot < destinationCount; ++slot) {
        auto& destination = instruction.destinations_[slot];
        stream.Transfer(destination.token);
        if (destination.token.HasRelativeIndex())
            transferRelativeIndex(destination.index);
        if (destination.token.HasIndexOffset())
            stream.Transfer(destination.index.offset);
    }

    if (instruction.opcodeToken_.IsPredicated())
        stream.Transfer(instruction.predicate_);

    const bool hasParameters = HasSourceCount(opcode);
    const uint32_t sourceCount = instruction.GetSourceOperandCount();
    for (uint32_t slot = 0; slot < sourceCount; ++slot) {
        auto& source = instruction.sources_[slot];
        // The check refuses a parameter of 0, so none is ever written.
        if (hasParameters && (Stream::kReads || source.parameter))
            stream.Transfer(source.parameter);
        stream.Transfer(source.token);
        if (source.token.GetType() == ERegisterType::Immediate) {
            // The check refuses all counts but 1 and 4; there is no room for more.
            const uint32_t valueCount = std::min(source.token.number, 4u);
            for (uint32_t component = 0; component < valueCount; ++component)
                stream.Transfer(source.immediates[component]);
            continue;
        }
        if (!source.token.HasIndexOrOffsets()) [[likely]]
            continue;
        if (source.token.HasSecondRelativeIndex())
            transferRelativeIndex(source.secondIndex);
        if (source.token.HasSecondIndexOffset())
            stream.Transfer(source.secondIndex.offset);
        if (source.token.HasRelativeIndex())
            transferRelativeIndex(source.index);
        if (source.token.HasIndexOffset())
            stream.Transfer(source.index.offset);
        if (source.token.HasTexelOffsets())
            stream.Transfer(instruction.texelOffsets_);
    }

    if (HasLabelIndex(opcode))
        stream.Transfer(instruction.labelIndex_);
    if (HasStreamIndex(opcode))
        stream.Transfer(instruction.streamIndex_);
    if (instruction.HasResourceDimension())
        stream.Transfer(instruction.resourceDimension_);
    if (HasLoopFlag(opcode)) {
        uint8_t flag = instruction.loopFlag_;
        stream.Transfer(flag);
        if constexpr (Stream::kReads)
            instruction.loopFlag_ = flag != 0;
    }
}

uint32_t CShaderInstruction::Check() {
    const bool isAllowed = CheckRules();
    CFieldCounter counter;
    counter.Transfer(opcodeToken_);
    if (HasSourceCount(GetOpcode()))
        counter.Transfer(GetSourceCapacity());
    TransferFields(*this, counter);
    encodedSize_ = counter.GetSize();
    return isAllowed ? kSuccess : kInvalidRequest;
}

uint32_t CShaderInstruction::Encode(uint8_t* encoded) const {
    CFieldWriter writer(encoded);
    writer.Transfer(opcodeToken_);
    uint32_t result = kSuccess;
    if (HasSourceCount(GetOpcode())) {
        writer.Transfer(GetSourceCapacity());
        for (uint32_t slot = 0; slot < GetSourceCapacity(); ++slot) {
            if (GetSourceParameter(slot) == 0)
                result = kInvalidRequest;
        }
    }
    TransferFields(*this, writer);
    return result;
}

uint32_t CShaderInstruction::Decode(std::span<const uint8_t> encoded) {
    Reset();
    CFieldReader reader(encoded);
    reader.Transfer(opcodeToken_);
    if (HasSourceCount(GetOpcode())) {
        constexpr uint32_t kSmallestSource = sizeof(uint32_t) + sizeof(SSourceToken);
        uint32_t sourceCount = 0;
        reader.Transfer(sourceCount);
        // Refused at once: memory would be allocated for sources that the bytes can't hold.
        if (sourceCount > reader.GetRestSize() / kSmallestSource)
            return kInvalidRequest;
        const uint32_t result = AllocateOperandSlots(GetDestinationOperandCount(), sourceCount);
        if (!Succeeded(result))
            return result;
    }
    TransferFields(*this, reader);
    if (reader.HasFailed() || !CheckRules())
        return kInvalidRequest;
    encodedSize_ = static_cast<uint32_t>(encoded.size() - reader.GetRestSize());
    return kSuccess;
}

} // namespace Dovr3D
