// The resource that a source of an instruction names, with the sampler where there is one, and the
// way to ask the sampler about it.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/channel_parallel/sample.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "dovr3d/compiler/translators/resource_shape.h"

namespace Dovr3D {

class CBoundResource {
public:
    // Loads the indices of the resource and the sampler, where the running kernel picks them.
    CBoundResource(CVectorTranslation& t, uint32_t resourceSource);

    EResourceDimension GetDimension() const { return dimension_; }
    // How many coordinates address the resource, without the layer of an array; 0 when it is not
    // declared.
    uint32_t GetCoordinateCount() const { return GetResourceShape(dimension_).coordinateCount; }
    bool IsArray() const { return GetResourceShape(dimension_).isArray; }
    bool IsCube() const { return Dovr3D::IsCube(dimension_); }

    uint32_t GetNumber() const { return resource_.number; }
    // The resource's index; none unless the running kernel picks the resource.
    const SLirOperand& GetIndex() const { return resource_.index; }
    // The swizzle of the resource's operand: what each component of the result takes of the answer.
    uint32_t GetSwizzle() const { return swizzle_; }

    // The options of samples and loads: coordinates, and the texel offsets that the resource has a
    // use for.
    SParallelSampleOptions DescribeAddress() const;
    // Answers what the sampler says, without the swizzle. The values stand as sample.h lists them.
    SLirOperand Ask(EParallelOpcode opcode, CLirOperands values,
        SParallelSampleOptions options = {.coordinateCount = 0}) const;

private:
    struct SBinding {
        uint32_t number = 0;
        SLirOperand index{};
    };
    SBinding Bind(uint32_t source, uint32_t tableSize);

    CVectorTranslation& t_;
    SBinding resource_;
    SBinding sampler_;
    EResourceDimension dimension_;
    uint32_t swizzle_;
};

} // namespace Dovr3D
