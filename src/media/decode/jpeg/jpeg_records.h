// What an application puts into the buffers of the JPEG decoder, and what it gets back.
#pragma once

#include <cstdint>

namespace Media {

enum EJpegBuffer : uint32_t {
    kJpegPictureBuffer = 160,
    kJpegQuantisationBuffer,
    kJpegHuffmanBuffer,
    kJpegScanBuffer,
};

#pragma pack(push, 1)

struct SJpegParameters {
    uint16_t width;
    uint16_t height;
    uint16_t componentCount;
    uint8_t componentIds[4];
    uint8_t quantisationTables[4];
    uint8_t chromaType;
    uint8_t orientation;
    uint16_t scanCount;
};
static_assert(sizeof(SJpegParameters) == 18);

struct SJpegQuantisationRecord {
    uint8_t id;
    uint8_t precision;
    uint8_t values[64]; // in zig-zag order
};
static_assert(sizeof(SJpegQuantisationRecord) == 66);

struct SJpegHuffmanRecord {
    uint8_t tableClass; // 0 DC, 1 AC
    uint8_t id;
    uint8_t countsByLength[16];
    uint8_t values[162];
};
static_assert(sizeof(SJpegHuffmanRecord) == 180);

struct SJpegScanRecord {
    uint16_t componentCount;
    uint8_t componentIds[4];
    uint8_t dcTables[4];
    uint8_t acTables[4];
    uint16_t restartInterval;
    uint32_t mcuCount;
    uint16_t column;
    uint16_t row;
    uint32_t dataOffset;
    uint32_t dataSize;
};
static_assert(sizeof(SJpegScanRecord) == 32);

#pragma pack(pop)

struct SJpegStatus {
    uint32_t planeOffsets[4];
    uint32_t pitch;
};
static_assert(sizeof(SJpegStatus) == 20);

} // namespace Media
