// Reads the fields of native instructions, whichever of the two layouts they have.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "containers/text_string.h"
#include "dovr3d/compiler/backend/eu/create_for_platform.h"
#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

// Looks at one instruction at a time; the instruction stays its owner's. Types are answered as
// codes: those of EUType, for an instruction with three sources those of EUThreeSourceType.
class CVorn6EUInstructionDecoder : public Ktl::CObject<CAllocator> {
public:
    // Answers a decoder with one reference.
    static uint32_t Create(
        const SPlatformDescriptor& platform, CVorn6EUInstructionDecoder*& decoder) {
        return CreateForPlatform(platform, decoder);
    }
    explicit CVorn6EUInstructionDecoder(uint32_t generation) : generation_(generation) {}

    void Attach(const SEUInstruction& instruction) {
        instruction_ = &instruction;
        UpdateThreeSourceMode();
    }
    // To be called when the opcode of the attached instruction has changed.
    void UpdateThreeSourceMode() {
        isThreeSource_ = IsThreeSource(Get<EUOpcode>(EUField::kOpcode));
    }

    // Appends the instruction as one line of text.
    void Disassemble(Ktl::CString<CAllocator>& text) const;

    // ---- Fields that stand at the same place in both layouts

    uint32_t GetFlagRegister() const {
        return isThreeSource_ ? GetThreeSourceFlagRegister() : Get(EUField::kFlagRegister);
    }
    EURegisterFile GetDestinationRegisterFile() const {
        return isThreeSource_ ? GetThreeSourceDestinationRegisterFile()
                              : Get<EURegisterFile>(EUField::kDestinationRegisterFile);
    }
    uint32_t GetDestinationType() const {
        return Get(
            isThreeSource_ ? EUField::kThreeSourceDestinationType : EUField::kDestinationType);
    }
    // A source that the layout doesn't have is a general register of type F.
    EURegisterFile GetSourceRegisterFile(uint32_t source) const {
        constexpr auto kGeneral = static_cast<uint32_t>(EURegisterFile::General);
        return static_cast<EURegisterFile>(
            isThreeSource_ ? kGeneral
                           : GetOfSource(EUField::kSourceRegisterFile, source, kGeneral));
    }
    uint32_t GetSourceType(uint32_t source) const {
        return isThreeSource_
                   ? Get(EUField::kThreeSourceSourceType)
                   : GetOfSource(EUField::kSourceType, source, static_cast<uint32_t>(EUType::F));
    }

    uint32_t GetCompressionControl() const { return Get(EUField::kCompressionControl); }
    uint32_t GetNibbleControl() const { return Get(EUField::kNibbleControl); }

    // ---- More of these fields. No caller reaches this.

    EUDependencyControl GetDependencyControl() const {
        return Get<EUDependencyControl>(EUField::kDependencyControl);
    }
    bool GetMaskControl() const { return Get(EUField::kNoMask); }
    EUSharedFunction GetSharedFunctionId() const {
        return Get<EUSharedFunction>(EUField::kSharedFunction);
    }
    EUMathFunction GetMathFunction() const { return Get<EUMathFunction>(EUField::kMathFunction); }
    bool GetAccumulatorWriteEnable() const { return Get(EUField::kAccumulatorWrite); }
    // Jump targets are labels before they are resolved, distances afterwards.
    uint32_t GetJumpTargetField() const { return Get(EUField::kJumpTarget); }
    uint32_t GetUpdateTargetField() const { return Get(EUField::kUpdateTarget); }

    // ---- The three-source layout. Sub-registers are in doublewords.

    bool IsThreeSourceMode() const { return isThreeSource_; }
    uint32_t GetThreeSourceFlagRegister() const {
        return Get(generation_ == kGeneration6 ? EUField::kThreeSourceFlagSubRegister
                                               : EUField::kThreeSourceFlagRegister);
    }
    EURegisterFile GetThreeSourceDestinationRegisterFile() const {
        return generation_ == kGeneration6 && Get(EUField::kThreeSourceMessageDestination)
                   ? EURegisterFile::Message
                   : EURegisterFile::General;
    }
    uint32_t GetThreeSourceDestinationRegister() const {
        return Get(EUField::kThreeSourceDestinationRegister);
    }
    uint32_t GetThreeSourceDestinationSubRegister() const {
        return Get(EUField::kThreeSourceDestinationSubRegister);
    }
    // Bit 0 of the mask stands for x.
    uint32_t GetThreeSourceWriteMask() const { return Get(EUField::kThreeSourceWriteMask); }
    uint32_t GetThreeSourceSourceRegister(uint32_t source) const {
        return GetOfSource(EUField::kThreeSourceRegister, source);
    }
    uint32_t GetThreeSourceSourceSubRegister(uint32_t source) const {
        return GetOfSource(EUField::kThreeSourceSubRegister, source);
    }
    SEUSwizzle GetThreeSourceSwizzle(uint32_t source) const {
        return SEUSwizzle::Unpack(GetOfSource(EUField::kThreeSourceSwizzle, source));
    }
    bool GetThreeSourceReplicate(uint32_t source) const {
        return GetOfSource(EUField::kThreeSourceReplicate, source);
    }
    bool GetThreeSourceNegate(uint32_t source) const {
        return GetOfSource(EUField::kThreeSourceNegate, source);
    }
    bool GetThreeSourceAbsolute(uint32_t source) const {
        return GetOfSource(EUField::kThreeSourceAbsolute, source);
    }

private:
    uint32_t Get(SEUField field) const { return instruction_->Get(field); }
    template <class Value>
    Value Get(SEUField field) const {
        return instruction_->Get<Value>(field);
    }
    template <size_t Sources>
    uint32_t GetOfSource(
        const SEUField (&fields)[Sources], uint32_t source, uint32_t otherwise = 0) const {
        return source < Sources ? Get(fields[source]) : otherwise;
    }

    const SEUInstruction* instruction_ = nullptr;
    bool isThreeSource_ = false;
    const uint32_t generation_;
};

} // namespace Dovr3D
