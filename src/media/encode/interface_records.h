// What an application and an encoder exchange, whatever the codec.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "platform/d3dddi_video.h"
#include "platform/results.h"

namespace Media {

// The parameters of the hub's Create.
struct SEncodeCreateParameters {
    static constexpr uint16_t kSearches = 1;
    static constexpr uint16_t kPacks = 2;
    static constexpr uint16_t kDoesBothAtOnce = 4;
    // Bits of the description's Reserved: pictures come in so many parts.
    static constexpr uint32_t kComesInParts = 0x80000000;
    static constexpr uint32_t kPartCountMask = 0xFFFF;

    const DXVADDI_VIDEODESC* video;
    uint16_t functions;
    uint8_t unread[22];
};
static_assert(sizeof(SEncodeCreateParameters) == 32);

struct SEncodeCaps {
    uint32_t codingLimits;
    uint32_t functions;
    uint32_t maxWidth;
    uint32_t maxHeight;
    // The most references in each direction that a picture is predicted from.
    uint8_t maxReferences;
    // The ids of parameter sets are below these.
    uint8_t sequenceIdCount;
    uint8_t pictureIdCount;
    uint8_t zero;
};
static_assert(sizeof(SEncodeCaps) == 20);

// The functions of DecodeExtensionExecute.
enum class EEncodeFunction : uint32_t {
    Search = 256,
    Pack = 257,
    SearchAndPack = 258,
    GetBufferCount = 260,
    GetBufferDescriptions = 261,
    GetControlCaps = 262,
    GetControl = 263,
    SetControl = 264,
    GetMacroblockLayout = 265,
    QueryStatus = 289,
};

enum class EEncodeBuffer : uint32_t {
    Sequence = 160,
    Picture = 161,
    Slices = 162,
    Matrices = 163,
    Bitstream = 164,
    MacroblockData = 165,
    PackedHeaders = 166,
    Display = 167,
    ControlTables = 169,
    ControlInput = 170,
    ControlOutput = 171,
    // Not the type of a request's buffer, but only a role that a resource is bound to; its
    // subresources are the references.
    Reconstructed = 0x3231564E,
};

inline constexpr uint32_t kEncodeMatricesSize = 524;
inline constexpr uint32_t kControlTableSize = 128;
inline constexpr uint32_t kMostControlTables = 8;
// The bytes that a caller who steers the search gives, and gets back, for each macroblock.
inline constexpr uint32_t kControlInputSize = 96;
inline constexpr uint32_t kControlOutputSize = 48;

// For a buffer in video memory, `data` points at the index of its subresource.
struct SEncodeBufferDescriptor {
    void* data;
    EEncodeBuffer type;
    uint32_t offset;
    uint32_t size;
    uint32_t unread[3];
};
static_assert(sizeof(SEncodeBufferDescriptor) == 32);

// The input of the three functions that encode.
struct SEncodeInput {
    uint32_t bufferCount;
    const SEncodeBufferDescriptor* buffers;
};
static_assert(sizeof(SEncodeInput) == 16 && offsetof(SEncodeInput, buffers) == 8);

struct SEncodeBufferCounts {
    uint8_t formats;
    uint8_t descriptions;
};

struct SEncodeBufferDescription {
    EEncodeBuffer type;
    D3DDDIFORMAT format;
    uint16_t width;
    uint16_t height;
    uint8_t count;
    uint8_t isInSystemMemory;
    uint16_t zero;
};
static_assert(sizeof(SEncodeBufferDescription) == 16);

// The output of GetBufferDescriptions.
struct SEncodeBufferLists {
    uint32_t formatsSize;
    uint32_t descriptionsSize;
    D3DDDIFORMAT* formats;
    SEncodeBufferDescription* descriptions;
};
static_assert(sizeof(SEncodeBufferLists) == 24);

struct SEncodeControl {
    // Whether the caller steers the search of each macroblock, and gets the results.
    static constexpr uint32_t kCallerControl = 1 << 20;

    uint32_t unused[3];
    uint32_t flags;
};
static_assert(sizeof(SEncodeControl) == 16);

// Where the macroblock data has the records of one kind, in bytes.
struct SMacroblockRecords {
    uint32_t size;
    uint32_t offset;
    uint32_t secondOffset;
    uint32_t stride;
};

// The output of GetMacroblockLayout.
struct SMacroblockLayout {
    SMacroblockRecords code;
    SMacroblockRecords vectors;
};
static_assert(sizeof(SMacroblockLayout) == 32);

enum class EEncodeStatus : uint8_t { Done, Pending, NoEntry, Failed };

struct SEncodeStatusReport {
    uint32_t feedbackNumber;
    uint8_t picture;
    uint8_t isField;
    EEncodeStatus status;
    uint8_t zero;
    EEncodeFunction function;
    uint32_t bitstreamSize;
    int8_t qp;
    int8_t suggestedQpChange;
    uint8_t passCount;
    uint8_t unused;
};
static_assert(sizeof(SEncodeStatusReport) == 20);

} // namespace Media
