// Plays MPEG-2 as an application does, by the public interface between players and decoders: it
// cuts each picture into buffers and keeps the surfaces that others refer to. What the driver has
// decoded must be what another decoder makes of the same stream.
#pragma once

#include <set>

#include "media/decode/mpeg2_streams.h"
#include "simulator/media/software_decoder.h"
#include "support/media/decode_test.h"

class Mpeg2PlayerTest : public DecodeTest {
protected:
    struct SPlay {
        GUID guid = Media::DXVA2_ModeMPEG2_VLD;
        uint32_t callsPerPicture = 1;
        bool sharesResource = false;        // between all surfaces
        bool namesFirstFieldItself = false; // where the second one refers to it
        // At once, and looks only at the copies. Not with a shared resource.
        bool copiesPictures = false;
        // Lost slices come, but are said to lie outside of the picture.
        bool damagesLostSlices = false;
        // So do interlaced sequences, even if nothing of the last row is seen.
        bool codesPairsOfRows = false;
        // Parsed macroblocks without anything of their own come as a number behind the first.
        bool countsSkipped = false;
        bool leavesOutSkipped = false; // or don't come at all
        // Parsed macroblocks that don't move come without direction, as in the stream.
        bool tellsNoZeroVectors = false;
        uint32_t surfaceCount = 5;
    };

    class CPlayer {
    public:
        // In pixels.
        CPlayer(Mpeg2PlayerTest& test, uint32_t width, uint32_t height, const SPlay& how);

        // Without the slices of rows that are lost. There a macroblock of another row must be
        // repeated, or a grey one; the last rows may stay as the new surface was.
        void Play(const SMpeg2Unit& unit, const std::set<uint32_t>& lostRows = {});
        void Play(const SMpeg2Stream& stream) {
            for (const SMpeg2Unit& unit : stream)
                Play(unit);
        }
        // Forgets what came before, as a player does when it goes elsewhere in the stream.
        void Jump();
        // All pictures that still are in a surface. Each is also checked before its surface is
        // used again.
        void Check();

    private:
        struct SSurface {
            sim::SResource* resource = nullptr;
            UINT subresource = 0;
            sim::SResource* copy = nullptr;
            std::vector<uint8_t> expected; // empty before anything was decoded
            std::set<uint32_t> lostRows;
            uint32_t number = 0; // of the picture
        };
        struct SPicture {
            DXVA_PictureParameters parameters{};
            uint32_t coding = 1;
            std::vector<DXVA_SliceInfo> slices;
            std::vector<uint8_t> data;
            DXVA_QmatrixData matrices{};
        };

        SPicture Cut(std::span<const uint8_t> bytes, const std::set<uint32_t>& lostRows) const;
        void ChooseSurface(bool isReference);
        std::vector<uint8_t> DecodeInSoftware(std::span<const uint8_t> bytes);
        void Check(SSurface& surface);
        void CheckLostRow(std::span<const uint8_t> pixels, const SSurface& surface, uint32_t row);
        std::vector<SBuffers> MakeCalls(const SPicture& picture, const SMpeg2Unit& unit) const;
        void AddMacroblocks(SBuffers& buffers, const SPicture& picture,
            std::span<const SMpeg2Unit::SMacroblock> macroblocks) const;

        Mpeg2PlayerTest& test_;
        const uint32_t width_;
        const uint32_t height_;
        const SPlay how_;
        HANDLE decoder_ = nullptr;
        std::unique_ptr<sim::CSoftwareDecoder> reference_;

        static constexpr uint16_t kNone = 0xFFFF;
        std::vector<SSurface> surfaces_;
        uint16_t current_ = kNone;
        uint16_t older_ = kNone; // of the two last pictures that others may refer to
        uint16_t newer_ = kNone;
        bool awaitsSecondField_ = false;
        uint32_t number_ = 0;
    };
};
