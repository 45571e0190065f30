// What each hardware thread of a compute group is given behind its constants: the numbers of the
// group's threads that its channels run.
#pragma once

#include <array>
#include <cstdint>

namespace Dovr3D {

class CChannelIdentifiers {
public:
    struct SLayout {
        std::array<uint32_t, 3> groupSize{};
        uint32_t channelCount = 0; // of one hardware thread
        bool hasLinearIndex = false;
        uint32_t componentMask = 0; // of x, y and z
        bool isSixteenBits = false;
    };

    explicit CChannelIdentifiers(const SLayout& layout);

    // The bytes that Write fills for each hardware thread: one plane for the linear index, then one
    // for each component.
    uint32_t GetSize() const;
    // Writes the numbers for the next hardware thread.
    void Write(uint8_t* destination);

private:
    struct SPlane {
        uint32_t component; // 3 for the linear index
        uint32_t stride;
    };

    uint32_t GetIdentifier(uint32_t thread, uint32_t component) const;

    SLayout layout_;
    std::array<SPlane, 4> planes_{};
    uint32_t planeCount_ = 0;
    uint32_t firstThread_ = 0;
};

} // namespace Dovr3D
