// One question to the sampler for a row of channels, and what a handler must know of the resource
// to ask it.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/translators/resource_shape.h"
#include "dovr3d/compiler/translators/serial/serial_emitter.h"

namespace Dovr3D {

// The resource that a source of the instruction names.
struct SSampledResource {
    uint32_t source;
    EResourceDimension dimension;
    // How many coordinates there are without the layer of an array, which follows them.
    uint32_t coordinateCount = 0;
    bool isArray = false;
    // The instruction's texel offsets, as far as the resource has use for them.
    STexelOffsets offsets{};

    bool IsCube() const { return Dovr3D::IsCube(dimension); }
    uint32_t GetAddressCount() const { return coordinateCount + isArray; }
};

// Fails for a resource that is not declared.
SSampledResource DescribeResource(CSerialEmitter& e, uint32_t source);

struct SSamplerRequest {
    EAluOpcode opcode;
    SSampledResource resource;
    // The source that names the sampler.
    std::optional<uint32_t> sampler{};
    // What the message brings, in the order of lir/channel_serial/sample.h.
    COperandList parameters{};
    // The components that are known to be needed.
    uint32_t writeMask = kAllChannels;
    std::optional<uint32_t> gatherChannel{};
    // SAMPLE_KILLPIX: the pixels die that the sampler would keep.
    bool invertsKill = false;
};

// A request that begins with the resource's address.
SSamplerRequest MakeRequest(
    EAluOpcode opcode, const SSampledResource& resource, const CLirVector& address);

CLirVector AskSampler(CSerialEmitter& e, const SSamplerRequest& request);

// Width, height, depth or layers, and the number of levels, as integers.
CLirVector AskSize(CSerialEmitter& e, const SSampledResource& resource, const SLirOperand& level);

} // namespace Dovr3D
