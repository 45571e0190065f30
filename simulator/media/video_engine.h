// The video engine. It stores and copies, has a decoder make the pixels of each picture (codecs/),
// and refuses a slice, a macroblock or a target that reaches beyond what the batch has named. Of
// what it encodes it makes no bits.
#pragma once

#include <map>

#include "simulator/gpu/memory.h"
#include "simulator/media/codecs/decoding.h"
#include "simulator/media/video_reader.h"

namespace sim {

class CVideoEngine {
public:
    // Makes the pixels of pictures. A program that plays video sets it to DecodePicture, for all
    // engines.
    static inline DecodePictureFunction decodePicture = nullptr;

    // `errors` is the value of the engine's error register; other registers hold 0 unless
    // `registers` has them. Commands that have run are added to `log`, those of second-level
    // batches behind their jump. `leftData` lasts from batch to batch.
    CVideoEngine(const SBatch& batch, uint32_t generation, uint32_t errors,
        const std::map<uint32_t, uint32_t>& registers, CLeftData& leftData,
        std::vector<SVideoCommand>* log)
        : memory_(batch, {}), isGeneration6_(generation == 8), errors_(errors),
          registers_(registers), leftData_(leftData), log_(log), picture_{memory_, generation, {}} {
    }

    // Throws eu::CRefusal for what the engine can't execute.
    void Run(std::vector<SVideoCommand> commands);

private:
    struct SRange {
        uint32_t start = 0;
        uint32_t end = 0; // where the memory ends; 0 if only the allocation's end counts
    };

    void RunLevel(std::vector<SVideoCommand> commands, bool isSecondLevel);
    void Execute(SVideoCommand& command);
    void FinishPicture();
    bool EndsHere(const SVideoCommand& command) const;
    uint32_t ReadRegister(uint32_t reg) const;
    std::span<const uint8_t> Read(SRange range, uint32_t offset, uint32_t size) const;
    void Fetch(SVideoCommand& command, SRange range, uint32_t offset, uint32_t size) const;
    void CheckTargets(const CPipeBuffers& buffers) const;
    void CheckMpeg2Position(uint32_t column, uint32_t row, uint32_t count) const;

    const CMemory memory_;
    const bool isGeneration6_;
    const uint32_t errors_;
    const std::map<uint32_t, uint32_t>& registers_;
    CLeftData& leftData_;
    std::vector<SVideoCommand>* const log_;
    SVideoPicture picture_;

    uint32_t codec_ = ~0u;
    // Whether a slice's header has been inserted, but no macroblocks yet.
    bool awaitsMacroblocks_ = false;
    uint32_t surfaceBytes_ = 0;
    SRange bitstream_;
    SRange coefficients_;
    SRange copySource_;
    uint32_t copyDestination_ = 0;
    uint32_t mpeg2Columns_ = 0;
    uint32_t mpeg2Rows_ = 0;
};

} // namespace sim
