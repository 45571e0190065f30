// The 32-bit words that tell a shared function what the message of a "send" asks for. The emitter
// gives the word to the send as immediate source 1:
//
//     const uint32_t descriptor = library.BuildDataPortWriteDescriptor({.messageLength = 3,
//         .header = true, .kind = EUDataPortWrite::DWordScattered, .bindingTableIndex = 255});
//
// A number too large for its field is cut to the field's width.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

// All lengths count registers. Fields named after bits are those whose meaning only the shared
// function knows.

enum class EUDataPortRead : uint32_t {
    OWordBlock = 0,
    OWordDualBlock = 1,
    DWordScattered = 3,
    UnalignedOWordBlock = 6, // its offset counts bytes
    ByteScattered = 7,       // from generation 7 on
    UntypedSurface = 8,
    TypedSurface = 9,
};

struct SDataPortRead {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool header = false;
    EUDataPortRead kind = {};
    uint32_t control = 0;
    bool controlFlag = false; // sets the control's top bit, from generation 7 on
    EUDataPort target = {};   // the port given to the encoder's SetDataPortTarget
    uint32_t bindingTableIndex = 0;
};

enum class EUDataPortWrite : uint32_t {
    OWordBlock = 0,
    OWordDualBlock = 1,
    DWordScattered = 3,
    RenderTarget = 4,
    StreamedVertexBuffer = 5,
    Vorn6Atomic = 8,   // generation 6 alone
    ByteScattered = 8, // from generation 7 on
    UntypedSurface = 9,
    TypedSurface = 10,
    UntypedAtomic = 11,
    TypedAtomic = 12,
    MemoryFence = 13,
};

struct SDataPortWrite {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool header = false;
    bool commit = false; // whether the message is answered once the write is done
    bool endOfThread = false;
    EUDataPortWrite kind = {};
    uint32_t control = 0;
    uint32_t bindingTableIndex = 0;
};

struct SSamplerMessage {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool header = false;
    uint32_t simdMode = 0;
    uint32_t messageType = 0;
    uint32_t samplerIndex = 0;
    uint32_t bindingTableIndex = 0;
};

struct SGatewayMessage {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    uint32_t bits15To16 = 0;
    bool bit14 = false;
    uint32_t subFunction = 0;
};

struct SThreadSpawnerMessage {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool header = false;
    bool endOfThread = false;
    bool bit4 = false;
    bool bit1 = false;
    bool bit0 = false;
};

struct SVorn6UrbMessage {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    uint32_t globalOffset = 0;
    bool endOfThread = false;
    bool complete = false;
    bool used = false;
    bool allocate = false;
    uint32_t swizzleControl = 0;
    uint32_t operation = 0;
};

// What one URB access moves: whole registers or rows of four doublewords.
enum class EUUrbUnit : uint32_t { Registers = 0, Rows = 1 };

struct SUrbMessage {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool endOfThread = false;
    EUUrbUnit unit = {};
    uint32_t globalOffset = 0;
    // Whether the header has an offset for each object, which is added.
    bool hasObjectOffsets = false;
    // Has a read free the entry, because nobody will read it again.
    bool releasesEntry = false;
    // Whether the message is for two objects, whose vectors lie side by side in each register.
    bool isForTwoObjects = false;
};

enum class EUUrbAtomic : uint32_t { Move = 0, Increment = 1 };

struct SUrbAtomic {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool endOfThread = false;
    EUUrbAtomic operation = {};
    uint32_t globalOffset = 0;
    bool bit14 = false;
};

// The places in a pixel at which an attribute can be evaluated.
enum class EUEvalPlace : uint32_t { Offset = 0, Sample = 1, Centroid = 2, OffsetOfEachPixel = 3 };

struct SEvalMessage {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool channelGroup = false;
    bool simd16 = false;
    EUEvalPlace place = {};
    bool isLinear = false; // whether perspective is left out of account
};

struct SOffsetMessage {
    uint32_t messageLength = 0;
    uint32_t responseLength = 0;
    bool header = false;
    bool endOfThread = false;
    bool bit16 = false;
    uint32_t bits14To15 = 0;
    uint32_t bits12To13 = 0;
    uint32_t offset = 0;
};

// Builds the descriptors of one generation; holds no state. A message that the generation lacks,
// and a kind or target of the data port that it doesn't know, gives 0.
class CVorn6MessageDescriptorKernelLibrary : public Ktl::CObject<CAllocator> {
public:
    // Answers a library with one reference. A generation without one is an invalid request here,
    // not an unsupported generation.
    static uint32_t Create(
        const SPlatformDescriptor& platform, CVorn6MessageDescriptorKernelLibrary*& library);

    // Builds the same descriptor on every generation.
    uint32_t BuildVorn6UrbWriteDescriptor(const SVorn6UrbMessage& message) const;
    // No caller reaches this.
    uint32_t BuildUrbDescriptor(
        uint32_t messageLength, uint32_t responseLength, bool allocate, uint32_t operation) const;
    uint32_t BuildGatewayDescriptor(const SGatewayMessage& message) const;
    // The message always has one register and no answer, whatever its lengths say.
    uint32_t BuildEndOfThreadDescriptor(const SThreadSpawnerMessage& message) const;

    virtual uint32_t BuildDataPortReadDescriptor(const SDataPortRead& message) const;
    virtual uint32_t BuildDataPortWriteDescriptor(const SDataPortWrite& message) const;
    virtual uint32_t BuildSamplerDescriptor(const SSamplerMessage& message) const;

    // The messages of the functions below exist from generation 7 on.
    virtual uint32_t BuildChannelSerialSamplerDescriptor(const SSamplerMessage&) const { return 0; }
    virtual uint32_t BuildGatewayDescriptorWithEnd(const SGatewayMessage&, bool) const { return 0; }
    virtual uint32_t BuildThreadSpawnerDescriptor(const SThreadSpawnerMessage&) const { return 0; }
    virtual uint32_t BuildUrbWriteDescriptor(const SUrbMessage&) const { return 0; }
    virtual uint32_t BuildUrbReadDescriptor(const SUrbMessage&) const { return 0; }
    virtual uint32_t BuildUrbOperation4Descriptor(const SUrbAtomic&) const { return 0; }
    virtual uint32_t BuildEvalDescriptor(const SEvalMessage&) const { return 0; }
    virtual uint32_t BuildEvalOffsetDescriptor(const SEvalMessage&, uint32_t, uint32_t) const {
        return 0;
    }
    virtual uint32_t BuildEvalSampleIndexDescriptor(const SEvalMessage&, uint32_t) const {
        return 0;
    }
    // No caller reaches this, nor the next function.
    virtual uint32_t BuildOffsetReadDescriptor(const SOffsetMessage&) const { return 0; }
    virtual uint32_t BuildOffsetWriteDescriptor(const SOffsetMessage&) const { return 0; }
};

class CVorn7MessageDescriptorKernelLibrary : public CVorn6MessageDescriptorKernelLibrary {
public:
    uint32_t BuildDataPortReadDescriptor(const SDataPortRead& message) const override;
    uint32_t BuildDataPortWriteDescriptor(const SDataPortWrite& message) const override;
    uint32_t BuildSamplerDescriptor(const SSamplerMessage& message) const override;
    uint32_t BuildChannelSerialSamplerDescriptor(const SSamplerMessage& message) const override;
    uint32_t BuildGatewayDescriptorWithEnd(
        const SGatewayMessage& message, bool endOfThread) const override;
    uint32_t BuildThreadSpawnerDescriptor(const SThreadSpawnerMessage& message) const override;
    uint32_t BuildUrbWriteDescriptor(const SUrbMessage& message) const override;
    uint32_t BuildUrbReadDescriptor(const SUrbMessage& message) const override;
    uint32_t BuildUrbOperation4Descriptor(const SUrbAtomic& message) const override;
    uint32_t BuildEvalDescriptor(const SEvalMessage& message) const override;
    uint32_t BuildEvalOffsetDescriptor(
        const SEvalMessage& message, uint32_t offsetX, uint32_t offsetY) const override;
    uint32_t BuildEvalSampleIndexDescriptor(
        const SEvalMessage& message, uint32_t sampleIndex) const override;
    uint32_t BuildOffsetReadDescriptor(const SOffsetMessage& message) const override;
    uint32_t BuildOffsetWriteDescriptor(const SOffsetMessage& message) const override;

protected:
    // Answer the generation's message type, and ~0 for a kind or target beyond its tables.
    virtual uint32_t GetReadType(EUDataPort target, EUDataPortRead kind) const;
    virtual uint32_t GetWriteType(EUDataPortWrite kind) const;
};

// Differs from generation 7 only in the message types of the data port.
class CVorn7_5MessageDescriptorKernelLibrary final : public CVorn7MessageDescriptorKernelLibrary {
protected:
    uint32_t GetReadType(EUDataPort target, EUDataPortRead kind) const override;
    uint32_t GetWriteType(EUDataPortWrite kind) const override;
};

} // namespace Dovr3D
