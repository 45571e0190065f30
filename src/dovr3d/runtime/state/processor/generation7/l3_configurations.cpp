#include "dovr3d/runtime/state/processor/generation7/l3_configurations.h"

#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

// The columns: shared memory, URB, data, read-only, instructions, constants, textures.
constexpr SL3Configuration kConfigurations[] = {
    {0, 256, 128, 128, 0, 0, 0},
    {0, 256, 32, 0, 64, 32, 128},
    {0, 224, 64, 0, 64, 32, 128},
    {0, 224, 128, 0, 64, 32, 64},
    {0, 224, 64, 0, 128, 32, 64},
    {0, 224, 0, 0, 128, 32, 128},
    {0, 256, 0, 0, 128, 0, 128},
    {0, 256, 0, 256, 0, 0, 0},
    {0, 224, 32, 0, 96, 32, 128},
    {128, 128, 128, 128, 0, 0, 0},
    {128, 128, 64, 0, 64, 64, 64},
    {128, 128, 32, 0, 64, 32, 128},
    {128, 128, 32, 0, 128, 32, 64},
    // The rows from here on are those of the smallest model.
    {0, 384, 0, 128, 0, 0, 0},
    {0, 384, 64, 64, 0, 0, 0},
    {0, 256, 128, 128, 0, 0, 0},
    {0, 256, 0, 256, 0, 0, 0},
    {0, 224, 32, 256, 0, 0, 0},
    {256, 128, 0, 128, 0, 0, 0},
    {256, 64, 64, 128, 0, 0, 0},
    {256, 64, 128, 64, 0, 0, 0},
    {0, 0, 0, 0, 0, 0, 15},
};

} // namespace

uint32_t SelectRenderL3Configuration(const CAdapterFlags& adapter) {
    return adapter.IsSet(EAdapterFlag::SmallestConfiguration) ? 15 : 1;
}

uint32_t SelectComputeL3Configuration(const CAdapterFlags& adapter) {
    return adapter.IsSet(EAdapterFlag::SmallestConfiguration) ? 18 : 9;
}

const SL3Configuration& GetL3Configuration(uint32_t row) {
    return kConfigurations[row];
}

uint32_t GetUrbSize(uint32_t row, const CAdapterFlags& adapter) {
    uint32_t size = kConfigurations[row].urb * 1024;
    if (adapter.IsSet(EAdapterFlag::HalfConfiguration))
        size /= 2;
    if (adapter.IsSet(EAdapterFlag::SmallestConfiguration))
        size /= 4;
    return size;
}

} // namespace Dovr3D
