// Makes the pixels of decoded pictures with somebody else's decoder: libavcodec on one thread. That
// is given elementary streams a picture at a time, and shows where in its memory it keeps each
// picture. There a picture may be replaced by what lies in the simulated memory, so that later
// pictures refer to that.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace sim {

// Wmv3 is VC-1 without the advanced profile.
enum class ESoftwareCodec { Mpeg2, Vc1, Wmv3, Avc, Jpeg };

// The planes of a picture: one or three, of which the first is luma.
struct SPicturePlanes {
    struct SPlane {
        uint8_t* pixels = nullptr;
        int32_t pitch = 0;
        uint32_t width = 0;
        uint32_t height = 0;

        uint8_t* Row(uint32_t row) const { return pixels + int64_t{pitch} * row; }
    };
    std::vector<SPlane> planes;
};

class CSoftwareDecoder {
public:
    // Both kinds of VC-1 need their sequence header beforehand.
    explicit CSoftwareDecoder(ESoftwareCodec codec, std::span<const uint8_t> header = {},
        uint32_t width = 0, uint32_t height = 0);
    ~CSoftwareDecoder();
    CSoftwareDecoder(const CSoftwareDecoder&) = delete;

    // Takes one frame or field, with all headers that it needs, and answers the frame that it has
    // gone to: for a second field that of the first. The planes stay where they are as long as the
    // decoder may still refer to them. Without planes it has found no picture.
    // `prepare` gets the frame's planes before anything is decoded to them.
    using Prepare = std::function<void(const SPicturePlanes&)>;
    SPicturePlanes Decode(std::span<const uint8_t> data, const Prepare& prepare = {});
    // Forgets all pictures: what comes next is another stream. That is much cheaper than a new one.
    void Restart();
    // Whether the decoder complained about the last picture.
    bool HasFailed() const { return hasFailed_; }
    // Whether it has ever complained about a picture or written an error into its log.
    bool HasFoundDamage() const { return hasFoundDamage_; }

private:
    struct SImplementation;
    std::unique_ptr<SImplementation> implementation_;
    bool hasFailed_ = false;
    bool hasFoundDamage_ = false;
};

} // namespace sim
