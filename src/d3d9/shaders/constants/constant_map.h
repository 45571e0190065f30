// Stands between the constant registers that one shader reads and the ways in which its kernels get
// them: as immediates, in the direct slots that are loaded with the state, or from a buffer.
//
// A register gets its slot when a translation first reads it and keeps it, so all variants of the
// shader agree. The map owns the constants that the shader defines; the application's stay in their
// array, from which the upload takes them. Only Upload touches that array.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/shaders/constants/constant_array.h"
#include "d3d9/shaders/shader_settings.h"
#include "dovr3d/il/il_builder.h"

namespace Dovr3D {
class CContext;
}

namespace D3d {

class CConstantMap {
public:
    CConstantMap(const SShaderSettings& settings, uint32_t version, CConstantArray& application);

    const CConstantArray& GetOwnConstants() const { return own_; }

    // ---- Before the first translation

    // Takes what def, defi and defb define; the shader's value hides the application's.
    void DefineLiteral(uint32_t reg, const CConstant& value);
    // To be called when the shader indexes constants. An index may reach every register, so the
    // buffer holds them all, each at its own number.
    void MarkRelativeUse() { isWholeFile_ = true; }

    // ---- At any time

    // A value that the driver supplies and may change; it is neither clamped nor inlined.
    void SetFloatDirect(uint32_t reg, const CConstant& value) { own_.Set(reg, value); }

    // ---- While translating

    void ResetUsage();
    // The operand that reads the register with this swizzle.
    Dovr3D::IL::SOperand Read(uint32_t reg, uint32_t swizzle);
    Dovr3D::IL::SOperand ReadIndexed(uint32_t reg, const Dovr3D::IL::SOperand& index);
    void DeclareConstants(Dovr3D::CShader& shader) const;

    // ---- Before a draw

    // The next upload sends every value again. No caller reaches this: Upload itself sees whether
    // another shader has sent its values meanwhile.
    void MarkStale() { isStale_ = true; }
    // False when there was no memory for the buffer; the next call tries again.
    bool Upload(Dovr3D::CContext& context) {
        const bool isCurrent = !isStale_ && application_.GetReader() == this &&
                               !application_.IsChanged() && !own_.IsChanged();
        return isCurrent || UploadChanges(context);
    }

private:
    static constexpr uint32_t kUploadAttempts = 8;

    bool MayInline(uint32_t reg, uint32_t swizzle) const;
    bool IsSingleValue(uint32_t reg, uint32_t swizzle) const;
    uint32_t GetSlot(uint32_t reg);
    CConstant GetValue(uint32_t reg) const;
    bool UploadChanges(Dovr3D::CContext& context);
    bool UploadBuffer(Dovr3D::CContext& context) const;

    CConstantArray& application_;
    CConstantArray own_;
    CConstantSet literals_;
    CConstantSet slotted_;
    // What the translation under way has read so far: which slots, and whether the buffer.
    CConstantSet readDirectly_; // slots
    bool readsBuffer_ = false;

    std::array<uint16_t, kConstantCount> slotOfRegister_{};
    std::array<uint16_t, kConstantCount> registerOfSlot_{};
    uint32_t slotCount_ = 0;
    uint32_t directSlotCount_;
    Dovr3D::EShaderStage stage_;
    bool clampsFloats_;
    bool inlinesLiterals_;
    bool isWholeFile_ = false;
    bool isStale_ = true;
};

} // namespace D3d
