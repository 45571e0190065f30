#include "dovr3d/il/instruction_list.h"

#include <cstring>

#include "services/block_copy.h"

namespace Dovr3D {

uint32_t CShaderInstructionList::Append(CShaderInstruction& instruction) {
    const uint32_t result = instruction.Check();
    if (!Succeeded(result))
        return result;
    auto* encoded = static_cast<uint8_t*>(stream_.Reserve(instruction.GetEncodedSize()));
    return encoded ? instruction.Encode(encoded) : kOutOfMemory;
}

uint32_t CShaderInstructionList::AppendEncoded(std::span<const uint8_t> encoded) {
    if (encoded.empty())
        return kSuccess;
    void* place = encoded.size() <= UINT32_MAX
                      ? stream_.Reserve(static_cast<uint32_t>(encoded.size()))
                      : nullptr;
    if (!place)
        return kOutOfMemory;
    FastMemCopy(place, encoded.data(), encoded.size());
    return kSuccess;
}

uint32_t CShaderInstructionList::BuildIndex() {
    offsets_.Delete();
    if (IsEmpty())
        return kSuccess;
    if (GetEncoded().empty())
        return kOutOfMemory;
    CShaderInstruction instruction;
    for (uint32_t offset = 0; offset < joined_.size(); offset += instruction.GetEncodedSize()) {
        const uint32_t result = instruction.Decode(joined_.subspan(offset));
        if (!Succeeded(result))
            return result;
        if (!offsets_.Append(offset))
            return kOutOfMemory;
    }
    return kSuccess;
}

uint32_t CShaderInstructionList::GetInstruction(uint32_t number, CShaderInstruction& out) const {
    if (!offsets_.IsValidIndex(number))
        return kSuccess;
    return out.Decode(joined_.subspan(offsets_.GetElement(number)));
}

EShaderOpcode CShaderInstructionList::GetOpcode(uint32_t number) const {
    SOpcodeToken token;
    if (offsets_.IsValidIndex(number))
        std::memcpy(&token.bits, &joined_[offsets_.GetElement(number)], sizeof token.bits);
    return token.GetOpcode();
}

std::span<const uint8_t> CShaderInstructionList::GetEncoded(uint32_t first, uint32_t count) const {
    const auto locate = [&](uint64_t number) -> size_t {
        return number < offsets_.GetSize() ? offsets_.GetElement(uint32_t(number)) : joined_.size();
    };
    return joined_.subspan(locate(first), locate(uint64_t{first} + count) - locate(first));
}

std::span<const uint8_t> CShaderInstructionList::GetEncoded() {
    const uint8_t* encoded = stream_.GetLinearBuffer();
    if (!encoded)
        return {};
    joined_ = {encoded, stream_.GetSize()};
    return joined_;
}

} // namespace Dovr3D
