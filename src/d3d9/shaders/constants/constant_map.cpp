/*
 * Turns the constant reads of a translation into operands, and later sends the values to the
 * places that those operands name. Read prefers an immediate, then a direct slot, then the buffer,
 * and GetSlot fixes a register's place at its first read. UploadChanges follows the same split:
 * direct slots are set one by one, while a change to the buffer sends the buffer anew. GetValue
 * chooses between the shader's value and the application's.
 */
#include "d3d9/shaders/constants/constant_map.h"

#include <algorithm>
#include <cstring>

#include "d3d9/shaders/tokens/instruction.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/constant_buffer_stream.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {

namespace {

namespace IL = Dovr3D::IL;
using Dovr3D::EShaderStage;

constexpr uint32_t kBuffer = 0;

// Clamps to the range that constants have in the pixel shader models below 2.
CConstant Clamp(const CConstant& constant) {
    auto values = std::bit_cast<std::array<float, 4>>(constant);
    for (float& value : values)
        value = std::clamp(value, -1.0f, 1.0f);
    return std::bit_cast<CConstant>(values);
}

} // namespace

CConstantMap::CConstantMap(
    const SShaderSettings& settings, uint32_t version, CConstantArray& application)
    : application_(application),
      own_(IsPixelShader(version) ? EShaderStage::Pixel : EShaderStage::Vertex),
      directSlotCount_(
          IsPixelShader(version) ? settings.pixelDirectConstants : settings.vertexDirectConstants),
      stage_(IsPixelShader(version) ? EShaderStage::Pixel : EShaderStage::Vertex),
      clampsFloats_(IsPixelShader(version) && GetMajorVersion(version) < 2),
      inlinesLiterals_(settings.coreGeneration == Dovr3D::kGeneration7) {}

void CConstantMap::DefineLiteral(uint32_t reg, const CConstant& value) {
    // Integer and boolean registers are numbered from GetFloatCount on; their bits are not floats
    // and must not be clamped.
    own_.Set(reg, clampsFloats_ && reg < own_.GetFloatCount() ? Clamp(value) : value);
    literals_.Add(reg);
}

void CConstantMap::ResetUsage() {
    readDirectly_.Clear();
    readsBuffer_ = false;
}

// An inlined value becomes part of the code, so the register must have come through DefineLiteral.
// Vertex shaders inline a literal only if the read comes down to one value.
bool CConstantMap::MayInline(uint32_t reg, uint32_t swizzle) const {
    const bool isBoolean = reg >= own_.GetBooleanBase() && reg < own_.GetIntegerBase();
    return inlinesLiterals_ && literals_.Contains(reg) && !isBoolean &&
           (stage_ == EShaderStage::Pixel || IsSingleValue(reg, swizzle));
}

// True if the swizzle picks one component throughout or all four hold the same bits. The literal
// (1, 1, 1, 1) passes with any swizzle, (0, 0, 0, 1) only with one such as xxxx.
bool CConstantMap::IsSingleValue(uint32_t reg, uint32_t swizzle) const {
    const CConstant& value = own_.Get(reg);
    return std::has_single_bit(ComponentsReadBySwizzle(kAllComponents, swizzle)) ||
           std::ranges::count(value, value[0]) == 4;
}

uint32_t CConstantMap::GetSlot(uint32_t reg) {
    if (!slotted_.Contains(reg)) {
        slotted_.Add(reg);
        registerOfSlot_[slotCount_] = reg;
        slotOfRegister_[reg] = slotCount_++;
        // The register's value may be old and so missing from the changed sets; a full upload
        // brings it to its new slot.
        isStale_ = true;
    }
    return slotOfRegister_[reg];
}

IL::SOperand CConstantMap::Read(uint32_t reg, uint32_t swizzle) {
    if (MayInline(reg, swizzle)) {
        const CConstant& value = own_.Get(reg);
        // The lowest two bits of the swizzle name its first component, which is enough here
        // because the others read the same value.
        return IsSingleValue(reg, swizzle)
                   ? IL::Integer(value[swizzle & 3])
                   : IL::Integer(value[0], value[1], value[2], value[3]).Select(swizzle);
    }
    const uint32_t slot = GetSlot(reg);
    if (slot < directSlotCount_) {
        readDirectly_.Add(slot);
        return IL::DirectConstant(slot).Select(swizzle);
    }
    readsBuffer_ = true;
    // With 8 direct slots, slot 10 is element 2 of the buffer. A whole file keeps register numbers
    // instead, to agree with ReadIndexed.
    return IL::BufferConstant(kBuffer, isWholeFile_ ? reg : slot - directSlotCount_)
        .Select(swizzle);
}

// Gives the register no slot, so this relies on MarkRelativeUse having made the buffer hold the
// whole file.
IL::SOperand CConstantMap::ReadIndexed(uint32_t reg, const IL::SOperand& index) {
    readsBuffer_ = true;
    return IL::BufferConstant(kBuffer, reg).IndexedBy(index);
}

void CConstantMap::DeclareConstants(Dovr3D::CShader& shader) const {
    if (readsBuffer_)
        shader.DeclareConstantBuffer(kBuffer);
    readDirectly_.ForEach([&](uint32_t slot) { shader.DeclareDirectConstant(slot); });
}

CConstant CConstantMap::GetValue(uint32_t reg) const {
    // The shader's own floats need no clamping here: DefineLiteral has done it where it applies.
    if (own_.GetWritten().Contains(reg))
        return own_.Get(reg);
    return clampsFloats_ ? Clamp(application_.Get(reg)) : application_.Get(reg);
}

bool CConstantMap::UploadChanges(Dovr3D::CContext& context) {
    // If another map uploaded last, the changed set tells what is new since that upload, not since
    // this map's, so it can't be used.
    const bool sendsAll = isStale_ || application_.GetReader() != this;
    CConstantSet changed = slotted_;
    if (!sendsAll) {
        changed = application_.GetChanged();
        changed.Add(own_.GetChanged());
        changed.Keep(slotted_);
    }

    // Registers that are read by index may have no slot and so drop out of the changed set. A
    // whole file is therefore sent each time.
    bool isBufferChanged = sendsAll || isWholeFile_;
    Dovr3D::CPublicStateProcessor& state = *context.GetStateProcessor();
    changed.ForEach([&](uint32_t reg) {
        if (slotOfRegister_[reg] < directSlotCount_)
            state.SetShaderConstant(stage_, slotOfRegister_[reg], GetValue(reg).data());
        else
            isBufferChanged = true;
    });
    // The changed sets are cleared below even if the upload failed. The stale flag then makes the
    // next call send everything.
    isStale_ = isBufferChanged && !UploadBuffer(context);
    application_.MarkSeenBy(this);
    own_.MarkSeenBy(this);
    return !isStale_;
}

bool CConstantMap::UploadBuffer(Dovr3D::CContext& context) const {
    // The minimum keeps the difference from going below zero: with 8 direct slots, 5 used slots
    // give 0 elements and 11 give 3.
    const uint32_t count =
        isWholeFile_ ? kConstantCount : slotCount_ - std::min(slotCount_, directSlotCount_);
    const void* file = isWholeFile_ ? &application_.Get(0) : nullptr;
    void* buffer = nullptr;
    const auto setConstants = [&] {
        return context.GetConstantBufferStream()->SetConstants(
            stage_, kBuffer, file, count, &buffer);
    };
    uint32_t result = setConstants();
    // Makes at most 8 attempts, the first included. A result may carry both memory bits, so each
    // is tested by itself. An invalid request would fail again and ends the loop.
    for (uint32_t attempt = 1; attempt < kUploadAttempts && !Dovr3D::Succeeded(result) &&
                               !(result & Dovr3D::kInvalidRequest);
         ++attempt) {
        if (result & Dovr3D::kOutOfMemory)
            context.ReclaimTransientMemory();
        if (result & Dovr3D::kOutOfTransientMemory)
            context.ReclaimTransientSpace();
        result = setConstants();
    }
    if (!Dovr3D::Succeeded(result))
        return false;

    const auto write = [&](uint32_t element, uint32_t reg) {
        std::memcpy(static_cast<uint8_t*>(buffer) + element * sizeof(CConstant),
            GetValue(reg).data(), sizeof(CConstant));
    };
    if (isWholeFile_) {
        // The application's values come from the array passed as the file, so just the registers
        // that the shader defines are written over them.
        own_.GetWritten().ForEach([&](uint32_t reg) { write(reg, reg); });
    } else {
        for (uint32_t element = 0; element < count; ++element)
            write(element, registerOfSlot_[directSlotCount_ + element]);
    }
    return true;
}

} // namespace D3d
